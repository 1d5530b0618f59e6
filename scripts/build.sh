#!/usr/bin/env bash
# Builds one kind of tree: `scripts/build.sh KIND [TARGET…]`, by default all of it.
#   release  the addon as users run it
#   bench    the C++ benchmarks, compiled alike
#   check    the C++ tests under AddressSanitizer and much of UndefinedBehaviorSanitizer
#   thread   the C++ tests under ThreadSanitizer
#   debug    the C++ tests for gdb: without optimisation, with all variables and lines
#   example  examples/documents.cc, as a project of its own that uses the library
# JOBS limits parallel compilers. To keep the trees on another disk, make build/ a link.
set -euo pipefail
cd "$(dirname "$0")/.."
kind=$1
shift
tree=build/$kind
source=.
case $kind in
  release) options=(-DCMAKE_CXX_FLAGS="-O2 -g1 -DNDEBUG" -DTAMBER_TESTS=OFF) ;;
  bench) options=(-DCMAKE_CXX_FLAGS="-O2 -g1 -DNDEBUG" -DTAMBER_TESTS=OFF -DTAMBER_BENCHES=ON) ;;
  debug) options=(-DCMAKE_CXX_FLAGS="-O0 -g" -DTAMBER_SAME_PATHS=OFF) ;;
  # Without the checks of pointers, which take as long to compile as all else and find little that the first one misses.
  check) options=(-DCMAKE_CXX_FLAGS="-O1 -g1"
                  -DTAMBER_SANITIZE=address,signed-integer-overflow,shift,integer-divide-by-zero,bounds,bool,enum) ;;
  thread) options=(-DCMAKE_CXX_FLAGS="-O1 -g1" -DTAMBER_SANITIZE=thread) ;;
  example) source=examples; options=(-DCMAKE_CXX_FLAGS="-O2 -g1 -DNDEBUG" -DTAMBER_SAME_TREE=ON) ;;
  *) echo "unknown kind of build: $kind" >&2; exit 2 ;;
esac
mkdir -p "${tree%/*}"
if [[ ! -f $tree/build.ninja || scripts/build.sh -nt $tree/build.ninja ]]; then
  cmake -S "$source" -B "$tree" -G Ninja -DCMAKE_BUILD_TYPE= "${options[@]}" >"$tree.log" 2>&1 ||
    { cat "$tree.log"; exit 1; }
  [[ $source != . ]] || ln -sf "$kind/compile_commands.json" build/compile_commands.json  # where editors look for it
fi
NINJA_STATUS="[$kind %f/%t] " ninja -C "$tree" ${JOBS:+-j "$JOBS"} "$@" | { grep -v '^ninja: Entering' || true; }
