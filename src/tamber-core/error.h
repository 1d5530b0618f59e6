// Error kinds of the table format and everything built on it. Users see the texts unchanged.
//
// Errors of the platform libraries are passed up unchanged. library_error() in tamber-query/error.h converts them at
// the public API.
#pragma once

#include "platform/base/error.h"

namespace tamber {

inline constexpr ErrorKind kInvalidInput{"InvalidInput", "Invalid user input: {message}, {location}",
                                         ErrorDomain::Library};
inline constexpr ErrorKind kDatasetAlreadyExists{"DatasetAlreadyExists",
                                                 "Dataset already exists: {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kSchemaMismatch{
    "SchemaMismatch", "Append with different schema: {message}, location: {location}", ErrorDomain::Library};
// Subject: the path.
inline constexpr ErrorKind kDatasetNotFound{
    "DatasetNotFound", "Dataset at path {subject} was not found: {message}, {location}", ErrorDomain::Library};
// Subject: the path.
inline constexpr ErrorKind kCorruptFile{"CorruptFile", "Encountered corrupt file {subject}: {message}, {location}",
                                        ErrorDomain::Library};
inline constexpr ErrorKind kNotSupported{"NotSupported", "Not supported: {message}, {location}", ErrorDomain::Library};
// Subject of both conflicts: the version. The second kind may succeed when the whole operation is run again.
inline constexpr ErrorKind kCommitConflict{
    "CommitConflict", "Commit conflict for version {subject}: {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kRetryableCommitConflict{
    "RetryableCommitConflict", "Retryable commit conflict for version {subject}: {message}, {location}",
    ErrorDomain::Library};
inline constexpr ErrorKind kTooMuchWriteContention{
    "TooMuchWriteContention", "Too many concurrent writers. {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kArrowError{"Arrow", "TamberError(Arrow): {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kSchemaError{"Schema", "TamberError(Schema): {message}, {location}", ErrorDomain::Library};
// The same as kObjectNotFound, with the text that users read when an object can't be opened.
inline constexpr ErrorKind kNotFound{"NotFound", "Not found: {message}, {location}", ErrorDomain::Library,
                                     &kObjectNotFound};
inline constexpr ErrorKind kIo{"IO", "TamberError(IO): {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kIndexError{"Index", "TamberError(Index): {message}, {location}", ErrorDomain::Library};
inline constexpr ErrorKind kIndexNotFound{"IndexNotFound", "Tamber index not found: {message}, {location}",
                                          ErrorDomain::Library};
inline constexpr ErrorKind kExecution{"Execution", "Query Execution error: {message}, {location}",
                                      ErrorDomain::Library};
inline constexpr ErrorKind kInvalidRef{"InvalidRef", "Ref is invalid: {message}", ErrorDomain::Library};
inline constexpr ErrorKind kRefConflict{"RefConflict", "Ref conflict error: {message}", ErrorDomain::Library};
inline constexpr ErrorKind kRefNotFound{"RefNotFound", "Ref not found error: {message}", ErrorDomain::Library};
inline constexpr ErrorKind kCleanup{"Cleanup", "Cleanup error: {message}", ErrorDomain::Library};
inline constexpr ErrorKind kVersionNotFound{"VersionNotFound", "Version not found error: {message}",
                                            ErrorDomain::Library};
inline constexpr ErrorKind kVersionConflict{"VersionConflict", "Version conflict error: {message}",
                                            ErrorDomain::Library};

}  // namespace tamber
