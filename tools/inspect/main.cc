// Prints the stored parts of a table, and checks them:
//
//   scripts/build.sh check inspect && build/check/tools/inspect/inspect [--pages] [--version N] TABLE [NAME=VALUE…]
//
// TABLE is a folder ("data/items.tamber") or a URL. NAME=VALUE are storage options. The exit code is 1 if there are
// faults.
#include <fmt/format.h>

#include <cstdlib>

#include "tools/inspect/inspect.h"

int main(int argc, char** argv) {
  tamber::InspectOptions options;
  std::string uri;
  for (int i = 1; i < argc; ++i) {
    std::string_view word = argv[i];
    auto equals = word.find('=');
    if (word == "--pages")
      options.with_pages = true;
    else if (word == "--version" && i + 1 < argc)
      options.open.version = std::strtoull(argv[++i], nullptr, 10);
    else if (uri.empty())
      uri = word;
    else if (equals != word.npos)
      options.open.store.storage_options[std::string(word.substr(0, equals))] = word.substr(equals + 1);
  }
  if (uri.empty()) {
    fmt::print(stderr, "usage: inspect [--pages] [--version N] TABLE [NAME=VALUE...]\n");
    return 2;
  }
  auto found = tamber::inspect(uri, options);
  if (!found) {
    fmt::print(stderr, "{}\n", found.error().display());
    return 2;
  }
  fmt::print("{}{} faults\n", found->text, found->faults);
  return found->faults ? 1 : 0;
}
