// Errors as values: a function that can fail returns a Result (std::expected); exceptions are only for failures of
// libraries. An Error has a kind, a message, and the source location where it was raised. Compare kinds, never texts:
// `error.is(kTimedOut)`. Each library declares its kinds beside its code.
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

// The layer that a kind belongs to. Higher layers translate the errors of lower ones by domain.
enum class ErrorDomain : uint8_t { System, Arrow, Engine, Store, Library, Database };

// A kind of error. Compared by address, so declare each as one `inline constexpr` object.
struct ErrorKind {
  std::string_view name;
  // What users read. "{subject}", "{message}" and "{location}" stand for those of the error.
  std::string_view text;
  ErrorDomain domain;
  // Set if this is another kind with a different text: Error::is() treats both as equal.
  const ErrorKind* same_as = nullptr;

  constexpr bool operator==(const ErrorKind& other) const {
    return (same_as ? same_as : this) == (other.same_as ? other.same_as : &other);
  }
};

// An immutable error. Copies are cheap: they share one record.
class Error {
 public:
  Error(const ErrorKind& kind, std::string message, std::source_location where = std::source_location::current());

  // `subject` is what failed, for kinds whose text names it: a path, a table, a version.
  Error(const ErrorKind& kind, std::string subject, std::string message,
        std::source_location where = std::source_location::current());

  // Wraps this error in another kind, with its whole text as the message. Keeps the source location.
  Error as(const ErrorKind& kind, std::string subject = {}) const;

  bool is(const ErrorKind& kind) const { return *record_->kind == kind; }
  const ErrorKind& kind() const { return *record_->kind; }
  const std::string& subject() const { return record_->subject; }
  const std::string& message() const { return record_->message; }
  const std::source_location& where() const { return record_->where; }

  // "file:line:column", with the file's path below src/.
  std::string location() const;

  // The text for users.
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

// `return fail(kInternal, "…");`
inline std::unexpected<Error> fail(const ErrorKind& kind, std::string message,
                                   std::source_location where = std::source_location::current()) {
  return std::unexpected(Error(kind, std::move(message), where));
}
inline std::unexpected<Error> fail(const ErrorKind& kind, std::string subject, std::string message,
                                   std::source_location where = std::source_location::current()) {
  return std::unexpected(Error(kind, std::move(subject), std::move(message), where));
}

// Kinds that any layer may raise.
//
// A bug in this program.
inline constexpr ErrorKind kInternal{
    "Internal",
    "Encountered internal error. Please file a bug report at the project's issue tracker. {message}, {location}",
    ErrorDomain::Library};
// A C++ exception that was caught; the message is its what().
inline constexpr ErrorKind kException{"Exception", "Internal error: {message}", ErrorDomain::System};
inline constexpr ErrorKind kCancelled{"Cancelled", "Cancelled: {message}", ErrorDomain::System};
inline constexpr ErrorKind kOutOfMemory{"OutOfMemory", "Out of memory: {message}", ErrorDomain::System};
// An environment variable or a setting with an unusable value.
inline constexpr ErrorKind kBadSetting{"BadSetting", "Invalid setting: {message}", ErrorDomain::System};
// A failed system call. The subject is the file or resource.
inline constexpr ErrorKind kSystem{"System", "{subject}: {message}", ErrorDomain::System};
// An object or file that doesn't exist. The subject is its path.
inline constexpr ErrorKind kObjectNotFound{"ObjectNotFound", "Object {subject} was not found: {message}",
                                           ErrorDomain::Store};

// Converts the exception that is being handled. Doesn't allocate memory for std::bad_alloc.
Error caught() noexcept;

// Calls `work`, and converts exceptions to errors. Every Task does this already, so you need it only for code that
// continues after the exception.
template <class Work>
auto catching(Work&& work) noexcept -> decltype(work()) {
  try {
    return work();
  } catch (...) {
    return std::unexpected(caught());
  }
}

}  // namespace tamber::platform

// Returns the error to the caller, or evaluates to the value: `auto bytes = TRY(reader.read(range));`
// In braces and lambda captures, use it only for the first item: g++ 12 doesn't destroy earlier items if TRY returns.
#define TRY(...)                                              \
  __extension__({                                             \
    auto&& try_result_ = (__VA_ARGS__);                       \
    if (!try_result_) [[unlikely]]                            \
      return std::unexpected(std::move(try_result_).error()); \
    *std::move(try_result_);                                  \
  })

// Higher layers use the names of the platform libraries without a prefix.
namespace tamber {
using namespace platform;
}
