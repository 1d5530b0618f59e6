// Errors as values. Every function that can fail returns a Result and says so in its type; nothing throws.
//
// An Error knows its kind, what it is about and where it was raised. Each floor declares the kinds it raises as
// constants beside its code; callers compare kinds (`error.is(kNotFound)`) and never texts.
#pragma once

#include <cstdint>
#include <exception>
#include <expected>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>

namespace tamber::platform {

// Which library a kind belongs to. The floors above translate whole domains at their boundary.
enum class ErrorDomain : uint8_t { System, Arrow, Engine, Store, Library, Database };

// A kind of failure. `text` is what users see: "{subject}", "{message}" and "{location}" are replaced by the error's
// own. Kinds are compared by address, so each is one `inline constexpr` object.
struct ErrorKind {
  std::string_view name;
  std::string_view text;
  ErrorDomain domain;
};

// An immutable error. Copies are cheap and share one record, so several waiters can receive the same error.
class Error {
 public:
  Error(const ErrorKind& kind, std::string message, std::source_location where = std::source_location::current());

  // `subject` is what the failure is about, where the kind's text names one: a path, a table, a version.
  Error(const ErrorKind& kind, std::string subject, std::string message,
        std::source_location where = std::source_location::current());

  // The same failure seen by the floor above: a new kind whose message is this error's text. Keeps the place where
  // the first error was raised, which is the one worth knowing.
  Error as(const ErrorKind& kind, std::string subject = {}) const;

  bool is(const ErrorKind& kind) const { return record_->kind == &kind; }
  const ErrorKind& kind() const { return *record_->kind; }
  const std::string& subject() const { return record_->subject; }
  const std::string& message() const { return record_->message; }
  const std::source_location& where() const { return record_->where; }

  // "file:line:column", the file as the build names it below src/.
  std::string location() const;

  // What users read.
  std::string display() const;

 private:
  struct Record {
    const ErrorKind* kind;
    std::string subject;
    std::string message;
    std::source_location where;
  };
  std::shared_ptr<const Record> record_;
};

template <class T = void>
using Result = std::expected<T, Error>;

// `return fail(kNotFound, "…");`
inline std::unexpected<Error> fail(const ErrorKind& kind, std::string message,
                                   std::source_location where = std::source_location::current()) {
  return std::unexpected(Error(kind, std::move(message), where));
}
inline std::unexpected<Error> fail(const ErrorKind& kind, std::string subject, std::string message,
                                   std::source_location where = std::source_location::current()) {
  return std::unexpected(Error(kind, std::move(subject), std::move(message), where));
}

// Kinds that any floor may raise.
inline constexpr ErrorKind kInternal{"Internal", "Internal error: {message}", ErrorDomain::System};
inline constexpr ErrorKind kCancelled{"Cancelled", "Cancelled: {message}", ErrorDomain::System};
inline constexpr ErrorKind kOutOfMemory{"OutOfMemory", "Out of memory: {message}", ErrorDomain::System};
// A value of the environment or a setting that cannot be used.
inline constexpr ErrorKind kBadSetting{"BadSetting", "Invalid setting: {message}", ErrorDomain::System};
// An operating-system call that failed; the subject is the file, the message says what was tried and why not.
inline constexpr ErrorKind kSystem{"System", "{subject}: {message}", ErrorDomain::System};

// The exception that is being handled, as an error. Takes no memory when that is what was missing.
Error caught() noexcept;

// Runs code that calls a library which may throw, and turns what it throws into an error. The runtime does this for
// every task, so only code that must go on after a failure needs it.
template <class Work>
auto catching(Work&& work) noexcept -> decltype(work()) {
  try {
    return work();
  } catch (...) {
    return std::unexpected(caught());
  }
}

}  // namespace tamber::platform

// Hands an error on, or gives the value: `auto bytes = TRY(reader.read(range));`
// In a braced list only as the first item: g++ does not destroy the items before it when TRY returns.
#define TRY(...)                                              \
  __extension__({                                             \
    auto&& try_result_ = (__VA_ARGS__);                       \
    if (!try_result_) [[unlikely]]                            \
      return std::unexpected(std::move(try_result_).error()); \
    *std::move(try_result_);                                  \
  })

// The floors above speak of the ground's types without a prefix.
namespace tamber {
using namespace platform;
}
