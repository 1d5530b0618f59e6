# One library a folder. A library's CMakeLists.txt is a single call:
#
#   tamber_library(tamber-io LINKS platform-arrow platform-store PACKAGES ZSTD)
#
# It builds the folder's sources, generates code from its .proto and .fbs files, and makes `tamber-io_test` from its
# *_test.cc and `tamber-io_bench` from its *_bench.cc. A library sees its own headers and those of what it links,
# nothing else: each has an include root of its own in the build folder, which holds a link to the library's folder.
# TEST_LINKS names what only tests and benchmarks need, which may stand above the library.

function(tamber_library name)
  cmake_parse_arguments(ARG "" "" "LINKS;PACKAGES;TEST_LINKS" ${ARGN})
  file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  set(root ${TAMBER_TREE}/include/${name})
  get_filename_component(parent ${root}/${path} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${root}/${path} SYMBOLIC)

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cc)
  # A folder with a CMakeLists.txt of its own is a library of its own.
  file(GLOB_RECURSE nested RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS */CMakeLists.txt)
  foreach(file IN LISTS nested)
    get_filename_component(folder ${file} DIRECTORY)
    list(FILTER sources EXCLUDE REGEX "^${CMAKE_CURRENT_SOURCE_DIR}/${folder}/")
  endforeach()
  set(tests ${sources})
  set(benches ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  list(FILTER benches INCLUDE REGEX "_bench\\.cc$")
  list(FILTER sources EXCLUDE REGEX "_(test|bench)\\.cc$")

  set(generated_root ${TAMBER_TREE}/generated/${name})
  set(generated_path ${generated_root}/${path})
  file(MAKE_DIRECTORY ${generated_path})
  file(GLOB_RECURSE protos RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS *.proto)
  # Whole messages register their names with the library, which ends a process that loads a second copy of the addon.
  # Only the tests look into messages by name.
  set(lite "lite:")
  if(TAMBER_TESTS)
    set(lite "")
  endif()
  foreach(proto IN LISTS protos)
    string(REGEX REPLACE "proto$" "pb" out ${generated_path}/${proto})
    set(proto ${CMAKE_CURRENT_SOURCE_DIR}/${proto})
    add_custom_command(
      OUTPUT ${out}.cc ${out}.h DEPENDS ${proto}
      COMMAND protoc -I ${PROJECT_SOURCE_DIR}/src --cpp_out=${lite}${generated_root} ${proto})
    set_source_files_properties(${out}.cc PROPERTIES COMPILE_OPTIONS "-w" SKIP_PRECOMPILE_HEADERS ON)
    list(APPEND sources ${out}.cc)
    list(APPEND generated ${out}.h)
  endforeach()
  file(GLOB flat CONFIGURE_DEPENDS *.fbs)
  foreach(fbs IN LISTS flat)
    get_filename_component(stem ${fbs} NAME_WE)
    set(out ${generated_path}/${stem}_generated.h)
    add_custom_command(OUTPUT ${out} DEPENDS ${flat} COMMAND flatc --cpp --scoped-enums -o ${generated_path} ${fbs})
    list(APPEND generated ${out})
  endforeach()

  if(sources)
    add_library(${name} STATIC ${sources} ${generated})
    set_property(GLOBAL APPEND PROPERTY tamber_libraries ${name})
    target_precompile_headers(${name} PRIVATE ${PROJECT_SOURCE_DIR}/cmake/precompiled.h)
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE ${generated})
    set(scope INTERFACE)
  endif()
  target_compile_features(${name} ${scope} cxx_std_23)
  target_include_directories(${name} ${scope} ${root})
  if(generated)
    target_include_directories(${name} SYSTEM ${scope} ${generated_root})
  endif()
  target_link_libraries(${name} ${scope} ${ARG_LINKS} ${ARG_PACKAGES})

  if(tests AND TAMBER_TESTS)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} ${ARG_TEST_LINKS} GTest::gtest_main)
    target_precompile_headers(${name}_test PRIVATE ${PROJECT_SOURCE_DIR}/cmake/precompiled.h)
    set_property(GLOBAL APPEND PROPERTY tamber_tests ${name}_test)
  endif()
  if(benches AND TAMBER_BENCHES)
    add_executable(${name}_bench ${benches})
    target_link_libraries(${name}_bench PRIVATE ${name} ${ARG_TEST_LINKS} benchmark::benchmark_main)
    set_property(GLOBAL APPEND PROPERTY tamber_benches ${name}_bench)
  endif()
endfunction()
