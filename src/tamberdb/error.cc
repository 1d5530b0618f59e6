#include "tamberdb/error.h"

#include <algorithm>
#include <array>

#include "platform/sql/token.h"
#include "tamber-query/error.h"
#include "tamber-table/versions.h"

namespace tamber::db {
namespace {

bool is_any(const Error& error, std::initializer_list<const ErrorKind*> kinds) {
  return std::ranges::any_of(kinds, [&](const ErrorKind* kind) { return error.is(*kind); });
}

const ErrorKind& kind_of(const Error& error) {
  if (is_any(error, {&tamber::kInvalidInput, &kSchemaError, &kSchemaMismatch, &tamber::kNotSupported, &kIndexError,
                     &kInvalidRef, &kRefConflict, &kArrowError}))
    return kInvalidRequest;
  if (is_any(error, {&kCommitConflict, &kRetryableCommitConflict, &kTooMuchWriteContention, &kVersionConflict}))
    return kConflict;
  if (is_any(error, {&kDatasetNotFound, &kIndexNotFound, &kRefNotFound, &kVersionNotFound, &tamber::kNotFound}))
    return kNotFound;
  if (error.is(tamber::kUnknownOutcome)) return kUnknownOutcome;
  return error.is(tamber::kCorruptFile) ? kCorruptFile : kTamber;
}

}  // namespace

Error database_error(const Error& error) {
  if (error.kind().domain == ErrorDomain::Database) return error;
  Error library = library_error(error);
  return library.as(error.is(platform::sql::kSyntaxError) ? kInvalidRequest : kind_of(library));
}

Error reading_error(const Error& error) {
  if (error.kind().domain == ErrorDomain::Database) return error;
  const ErrorKind& kind = error.is(kTimeIsUp) ? kQueryTimeout : kind_of(library_error(error));
  return error.as(tamber::kIo).as(kind);
}

}  // namespace tamber::db
