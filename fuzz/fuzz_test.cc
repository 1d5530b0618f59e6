// Reads damaged bytes of every format: each input must end soon, in an error or in sound values, with memory in
// proportion to it. Without arguments a short run of a few hundred inputs each, always the same damage.
//
//   scripts/test.sh fuzz -- --gtest_filter='*manifest' 600     for ten minutes, each time with other damage
//   scripts/test.sh fuzz -- --gtest_filter='*manifest' FOLDER  the input that failed; a failure says where it was put
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "fuzz/mutate.h"
#include "platform/base/environment.h"

// Of the sanitizers' runtime.
extern "C" {
int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, size_t), void (*)(const volatile void*));
size_t __sanitizer_get_allocated_size(const volatile void*);
void __sanitizer_set_death_callback(void (*)());
__attribute__((visibility("default"))) const char* __asan_default_options() { return "handle_abort=1"; }
// Has a runtime of its own, which doesn't know of the death callback.
__attribute__((visibility("default"))) const char* __ubsan_default_options() { return "abort_on_error=1"; }
}

namespace tamber::fuzz {
namespace {

constexpr unsigned kMostSeconds = 30;  // a busy machine under sanitizers
constexpr int64_t kMostMemory = 1 << 30;

std::string argument;
const Format* current_format = nullptr;
const Files* current = nullptr;  // what is being read
std::atomic<int64_t> memory = 0;

void save_input() {
  const Files* files = std::exchange(current, nullptr);
  if (!files) return;
  auto folder =
      std::filesystem::temp_directory_path() / fmt::format("tamber-fuzz-{}-{}", current_format->name, getpid());
  for (const auto& [path, bytes] : *files) {
    auto place = folder / (path.empty() ? "input" : path);
    std::filesystem::create_directories(place.parent_path());
    std::ofstream(place, std::ios::binary) << bytes;
  }
  fmt::print(stderr, "The input is in {}\n", folder.string());
}

Files load_input(const std::filesystem::path& folder) {
  Files files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    std::string path = entry.path().lexically_relative(folder);
    files[path == "input" ? "" : path] = {std::istreambuf_iterator<char>(file), {}};
  }
  return files;
}

void count_memory(const volatile void*, size_t size) {
  if ((memory += static_cast<int64_t>(size)) < kMostMemory || !current) return;
  memory = INT64_MIN / 2;
  fmt::print(stderr, "Too much memory for so small an input\n");
  abort();
}
void uncount_memory(const volatile void* place) {
  if (place) memory -= static_cast<int64_t>(__sanitizer_get_allocated_size(place));
}

void read(const Format& format, const Files& files) {
  current_format = &format;
  current = &files;
  memory = 0;
  alarm(kMostSeconds);
  format.read(files);
  alarm(0);
  if (testing::Test::HasFailure()) save_input();
  current = nullptr;
}

class Formats : public testing::TestWithParam<Format> {};

TEST_P(Formats, AnyBytesEndWell) {
  const Format& format = GetParam();
  if (std::filesystem::is_directory(argument)) return read(format, load_input(argument));
  const std::vector<Files> seeds = format.seeds();
  for (const Files& seed : seeds) read(format, seed);

  Random random(argument.empty() ? 1 : std::random_device()());
  auto end = std::chrono::steady_clock::now() + std::chrono::seconds(atoi(argument.c_str()));
  auto goes_on = [&](int round) {
    if (HasFailure()) return false;
    return argument.empty() ? round < 50 : std::chrono::steady_clock::now() < end;
  };
  int round = 0;
  for (; goes_on(round); ++round) {
    Files files = seeds[random() % seeds.size()];
    std::vector<std::string> paths;
    for (const auto& [path, bytes] : files)
      if (path.starts_with(format.damaged)) paths.push_back(path);
    ASSERT_FALSE(paths.empty());
    for (uint64_t i = 0, count = 1 + random() % 3; i < count; ++i) {
      const std::string& path = paths[random() % paths.size()];
      mutate(path, files[path], files[paths[random() % paths.size()]], random);
    }
    read(format, files);
  }
  if (!argument.empty()) fmt::print("{}: {} inputs\n", format.name, round);
}

INSTANTIATE_TEST_SUITE_P(All, Formats, testing::ValuesIn(formats()),
                         [](const auto& format) { return std::string(format.param.name); });

}  // namespace
}  // namespace tamber::fuzz

int main(int argc, char** argv) {
  using namespace tamber::fuzz;
  testing::InitGoogleTest(&argc, argv);
  if (argc > 1) argument = argv[1];
  // What damaged tables are warned of is no news here.
  tamber::platform::ScopedEnvironment quiet("TAMBER_LOG", "off");
  signal(SIGALRM, [](int) { abort(); });
  __sanitizer_set_death_callback(save_input);
  __sanitizer_install_malloc_and_free_hooks(count_memory, uncount_memory);
  return RUN_ALL_TESTS();
}
