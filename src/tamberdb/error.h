// The kinds of failure that users of the database meet. `error.is(kConflict)` tells them apart, `error.display()` is
// the text for people.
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

// Failures of the table format below. They read alike.
// A column that the table lacks, SQL that doesn't parse, a value that doesn't fit, an index that can't be built.
inline constexpr ErrorKind kInvalidRequest{"InvalidRequest", "tamber error: {message}", ErrorDomain::Database};
// Others changed the same rows or columns meanwhile. The same call may succeed now.
inline constexpr ErrorKind kConflict{"Conflict", "tamber error: {message}", ErrorDomain::Database};
// The connection broke off while a change was published, so the table may have it or not. Look before you repeat it,
// after checkout_latest(): an `add` that is just called again may add its rows twice. After any other error the table
// is without the change.
inline constexpr ErrorKind kUnknownOutcome{"UnknownOutcome", "tamber error: {message}", ErrorDomain::Database};
// An index, a version or a tag, or a table that was dropped while it was open.
inline constexpr ErrorKind kNotFound{"NotFound", "tamber error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kCorruptFile{"CorruptFile", "tamber error: {message}", ErrorDomain::Database};
// A search took longer than its `timeout`.
inline constexpr ErrorKind kQueryTimeout{"QueryTimeout", "tamber error: {message}", ErrorDomain::Database};
// All others: the disk, the network, memory.
inline constexpr ErrorKind kTamber{"Tamber", "tamber error: {message}", ErrorDomain::Database};

// An error of any floor as this one reports it; its own stay as they are.
Error database_error(const Error& error);
// The same of a search that runs. Whatever ends it reads like a failure to read.
Error reading_error(const Error& error);
// What the steps of a search fail with when its time is up.
inline constexpr ErrorKind kTimeIsUp{"Execution", "Execution error: {message}", ErrorDomain::Engine};

template <class T>
Result<T> reported(Result<T> result) {
  if (!result) return std::unexpected(database_error(result.error()));
  return result;
}

}  // namespace tamber::db
