// Memory limit for the text that functions produce, so that a filter can't exhaust the memory.
#pragma once

#include "platform/engine/expression.h"

namespace tamber::platform {

// Scope in which the functions of this thread may produce at most `bytes` of text; more is kTooMuchText. Scopes may be
// nested; the innermost applies.
class TextLimit {
 public:
  explicit TextLimit(size_t bytes);
  TextLimit(const TextLimit&) = delete;
  ~TextLimit();

 private:
  friend Result<> count_texts(size_t bytes);
  size_t left_;
  TextLimit* outer_;
};

// For a batch. Each core may work on one.
inline constexpr size_t kMaxBatchText = 64 << 20;

inline constexpr ErrorKind kTooMuchText{"TooMuchText", "functions make too much text for one batch",
                                        ErrorDomain::Engine};

// Functions call this with the size of the text that they produce for a row. More than 1 GiB in one value is
// kResourcesExhausted, with or without a limit.
Result<> count_text(size_t bytes);
// The same for the texts of several rows together.
Result<> count_texts(size_t bytes);
// Appends to a value that is being built. More than 1 GiB is kResourcesExhausted.
Result<> append_text(std::string& value, std::string_view more);

// Calls work(batch) with the text limit for batches. If functions produce more, the batch is split in halves, down to
// single rows, which have only the limit for values.
Result<> with_text_limit(const RecordBatch& batch, const std::function<Result<>(const RecordBatch& part)>& work);

// Evaluates an expression for a batch, in parts if the text limit requires it.
Result<ArrayPtr> compute(const BoundExpression& expression, const RecordBatch& batch);

}  // namespace tamber::platform
