// The fuzzer: reads mutated inputs of every format. Each must end in an error or in valid values, within a time limit
// and a memory limit. Without arguments it runs 50 inputs per format with a fixed random seed.
//
//   scripts/test.sh fuzz -- --gtest_filter='*manifest' 600     runs for 600 seconds, with a new random seed
//   scripts/test.sh fuzz -- --gtest_filter='*manifest' FOLDER  repeats a failure, which printed this folder
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "fuzz/mutate.h"
#include "platform/base/testing.h"

// Functions of the sanitizers' runtime library.
extern "C" {
int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, size_t), void (*)(const volatile void*));
size_t __sanitizer_get_allocated_size(const volatile void*);
void __sanitizer_set_death_callback(void (*)());
__attribute__((visibility("default"))) const char* __asan_default_options() { return "handle_abort=1"; }
// UBSan has its own runtime, which doesn't call the death callback unless it aborts.
__attribute__((visibility("default"))) const char* __ubsan_default_options() { return "abort_on_error=1"; }
}

namespace tamber::fuzz {
namespace {

constexpr unsigned kTimeLimit = 120;  // in seconds: enough for a busy machine with sanitizers
constexpr int64_t kMemoryLimit = 1 << 30;

std::string argument;
const Format* current_format = nullptr;
const Files* current = nullptr;  // the input that is being read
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
  if ((memory += static_cast<int64_t>(size)) < kMemoryLimit || !current) return;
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
  alarm(kTimeLimit);
  format.read(files);
  alarm(0);
  if (testing::Test::HasFailure()) save_input();
  current = nullptr;
}

class Formats : public testing::TestWithParam<Format> {};

TEST_P(Formats, survive_mutated_input) {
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
  // Damaged tables would log thousands of warnings.
  tamber::platform::ScopedEnvironment quiet("TAMBER_LOG", "off");
  signal(SIGALRM, [](int) { abort(); });
  __sanitizer_set_death_callback(save_input);
  __sanitizer_install_malloc_and_free_hooks(count_memory, uncount_memory);
  return RUN_ALL_TESTS();
}
