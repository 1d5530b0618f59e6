#include "platform/base/error.h"

#include <new>

namespace tamber::platform {
namespace {

// Created in advance, because there is no memory for it later. Never destroyed: threads may still run at exit.
const Error& out_of_memory = *new Error(kOutOfMemory, "an allocation failed");

}  // namespace

Error::Error(const ErrorKind& kind, std::string message, std::source_location where)
    : Error(kind, {}, std::move(message), where) {}

Error::Error(const ErrorKind& kind, std::string subject, std::string message, std::source_location where)
    : record_(std::make_shared<const Record>(&kind, std::move(subject), std::move(message), where)) {}

Error Error::as(const ErrorKind& kind, std::string subject) const {
  return Error(kind, std::move(subject), display(), where());
}

std::string Error::location() const {
  std::string_view file = where().file_name();
  if (auto source = file.rfind("/src/"); source != file.npos) file.remove_prefix(source + 5);
  // Headers are found through a link for each library: include/tamber-io/tamber-io/scheduler.h
  if (auto links = file.rfind("include/"); links != file.npos) file.remove_prefix(file.find('/', links + 8) + 1);
  return std::string(file) + ":" + std::to_string(where().line()) + ":" + std::to_string(where().column());
}

Error caught() noexcept {
  try {
    try {
      throw;
    } catch (const std::bad_alloc&) {
      return out_of_memory;
    } catch (const std::exception& thrown) {
      return Error(kException, thrown.what());
    } catch (...) {
      return Error(kException, "unknown exception");
    }
  } catch (const std::bad_alloc&) {
    return out_of_memory;
  }
}

std::string Error::display() const {
  std::string text;
  std::string_view rest = kind().text;
  while (!rest.empty()) {
    auto open = rest.find('{');
    text += rest.substr(0, open);
    if (open == rest.npos) break;
    auto close = rest.find('}', open);
    auto name = rest.substr(open + 1, close - open - 1);
    text += name == "subject" ? subject() : name == "message" ? message() : location();
    rest.remove_prefix(close + 1);
  }
  return text;
}

}  // namespace tamber::platform
