// How much text functions may make, so that a filter can't take all memory.
#pragma once

#include "platform/engine/expression.h"

namespace tamber::platform {

// While one of these exists, the functions that its thread runs make no more than so many bytes of text: more is
// kTooMuchText. Scopes may lie in each other; the innermost counts.
class TextLimit {
 public:
  explicit TextLimit(size_t bytes);
  TextLimit(const TextLimit&) = delete;
  ~TextLimit();

 private:
  friend Result<> count_text(size_t bytes);
  size_t left_;
  TextLimit* outer_;
};

inline constexpr ErrorKind kTooMuchText{"TooMuchText", "functions make too much text for one batch",
                                        ErrorDomain::Engine};

// For functions that make text: counts what one row got. A value beyond 1 GiB is kResourcesExhausted, limit or not.
Result<> count_text(size_t bytes);
// Appends to a value in the making, or fails as above.
Result<> append_text(std::string& value, std::string_view more);

// Calls work(batch) under a limit for batches. Where functions make more text, both halves of the batch take its place,
// down to single rows, which have no limit but that of a value.
Result<> in_parts(const RecordBatch& batch, const std::function<Result<>(const RecordBatch& part)>& work);

// The column that an expression gives for a batch, computed in parts.
Result<ArrayPtr> compute(const BoundExpression& expression, const RecordBatch& batch);

}  // namespace tamber::platform
