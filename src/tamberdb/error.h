// Failures as users of the database read them. Errors of the floors below are wrapped with their own text inside.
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
inline constexpr ErrorKind kTamber{"Tamber", "tamber error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kArrow{"Arrow", "Arrow error: {message}", ErrorDomain::Database};
inline constexpr ErrorKind kNotSupported{"NotSupported", "TamberDBError: not supported: {message}",
                                         ErrorDomain::Database};

// An error of any floor as this one reports it; its own stay as they are.
inline Error database_error(const Error& error) {
  return error.kind().domain == ErrorDomain::Database ? error : library_error(error).as(kTamber);
}
template <class T>
Result<T> reported(Result<T> result) {
  if (!result) return std::unexpected(database_error(result.error()));
  return result;
}

}  // namespace tamber::db
