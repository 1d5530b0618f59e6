// Error kinds of the public API. `error.is(kConflict)` tells them apart; `error.display()` is the message.
#pragma once

#include "tamber-core/error.h"

namespace tamber::db {

inline constexpr ErrorKind kInvalidTableName{"InvalidTableName", "Invalid table name (\"{subject}\"): {message}",
                                             ErrorDomain::Database};
inline constexpr ErrorKind kInvalidInput{"InvalidInput", "Invalid input, {message}", ErrorDomain::Database};
inline constexpr ErrorKind kTableNotFound{"TableNotFound", "Table '{message}' was not found", ErrorDomain::Database};
inline constexpr ErrorKind kEmbeddingFunctionNotFound{
    "EmbeddingFunctionNotFound", "Embedding function '{subject}' was not found. : {message}", ErrorDomain::Database};
inline constexpr ErrorKind kTableAlreadyExists{"TableAlreadyExists", "Table '{message}' already exists",
                                               ErrorDomain::Database};
inline constexpr ErrorKind kCreateDir{"CreateDir", "Unable to created tamber dataset at {subject}: {message}",
                                      ErrorDomain::Database};
inline constexpr ErrorKind kSchema{"Schema", "Schema Error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kRuntime{"Runtime", "Runtime error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kTimeout{"Timeout", "Timeout error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kArrow{"Arrow", "Arrow error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kNotSupported{"NotSupported", "TamberDBError: not supported: {message}",
                                         ErrorDomain::Database};

// Errors of the table format. Their messages have the same prefix.
//
// A missing column, invalid SQL, a value that doesn't fit its column, an index that can't be built, a tag that exists.
inline constexpr ErrorKind kInvalidRequest{"InvalidRequest", "tamber error: {message}", ErrorDomain::Database};
// A concurrent writer changed the same rows or columns. Retry the call.
inline constexpr ErrorKind kConflict{"Conflict", "tamber error: {message}", ErrorDomain::Database};
// The connection was lost during a commit, so the table may or may not have the change. Call checkout_latest() and look
// before you retry: a repeated `add` may add its rows twice. After all other errors the table doesn't have the change.
inline constexpr ErrorKind kUnknownOutcome{"UnknownOutcome", "tamber error: {message}", ErrorDomain::Database};
// A missing index, version or tag, or a table that was dropped while it was open.
inline constexpr ErrorKind kNotFound{"NotFound", "tamber error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kCorruptFile{"CorruptFile", "tamber error: {message}", ErrorDomain::Database};
// The rows found exceed the limit of Table::find().
inline constexpr ErrorKind kResultTooLarge{"ResultTooLarge", "tamber error: {message}", ErrorDomain::Database};
// A search took longer than its `timeout`.
inline constexpr ErrorKind kQueryTimeout{"QueryTimeout", "tamber error: {message}", ErrorDomain::Database};
// All other errors: disk, network, memory, cancelled calls.
inline constexpr ErrorKind kTamber{"Tamber", "tamber error: {message}", ErrorDomain::Database};

// Converts an error of a lower layer to one of these kinds.
Error database_error(const Error& error);
// The same for errors while a search runs: all of them are reported as read errors.
Error reading_error(const Error& error);
// Raised inside a search when its time limit has passed.
inline constexpr ErrorKind kTimeIsUp{"Execution", "Execution error: {message}", ErrorDomain::Engine};

// Calls a function of the program: what it throws becomes a kRuntime error with its own text.
template <std::invocable Work>
std::invoke_result_t<Work> call_program(Work&& work) {
  auto result = catching(work);
  if (!result && result.error().is(kException)) return fail(kRuntime, result.error().message());
  return result;
}

template <class T>
Result<T> reported(Result<T> result) {
  if (!result) return std::unexpected(database_error(result.error()));
  return result;
}
// Runs a whole operation. Exceptions become errors, too, for example when there is no memory.
template <std::invocable Work>
std::invoke_result_t<Work> reported(Work&& work) {
  return reported(catching(work));
}

}  // namespace tamber::db
