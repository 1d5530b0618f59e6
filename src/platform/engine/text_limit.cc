/*
 * Charges the text that functions make to a budget per thread. with_text_limit() opens a scope,
 * count_texts() draws on the innermost one, and its kTooMuchText error makes with_text_limit()
 * retry with halves. compute() joins the results of the parts.
 */
#include "platform/engine/text_limit.h"

#include "platform/engine/plan.h"

namespace tamber::platform {
namespace {

constexpr size_t kMaxValueBytes = 1 << 30;

thread_local TextLimit* innermost = nullptr;

std::unexpected<Error> too_long() { return fail(kResourcesExhausted, "a function makes a text of more than 1 GiB"); }

}  // namespace

TextLimit::TextLimit(size_t bytes) : left_(bytes), outer_(std::exchange(innermost, this)) {}
TextLimit::~TextLimit() { innermost = outer_; }

Result<> count_text(size_t bytes) { return bytes > kMaxValueBytes ? too_long() : count_texts(bytes); }

Result<> count_texts(size_t bytes) {
  if (!innermost) return {};
  if (bytes > innermost->left_) return fail(kTooMuchText, "");
  innermost->left_ -= bytes;
  return {};
}

Result<> append_text(std::string& value, std::string_view more) {
  // Subtracting can't overflow as adding the sizes could, but needs a value of at most 1 GiB.
  if (more.size() > kMaxValueBytes - value.size()) return too_long();
  value += more;
  return {};
}

Result<> with_text_limit(const RecordBatch& batch, const std::function<Result<>(const RecordBatch& part)>& work) {
  if (batch.num_rows <= 1) return work(batch);
  {
    TextLimit limit(kMaxBatchText);
    auto done = work(batch);
    if (done || !done.error().is(kTooMuchText)) return done;
  }
  // The scope above has ended, so each half starts with a full budget. 5 rows become 2 and 3.
  size_t half = batch.num_rows / 2;
  TRY(with_text_limit(batch.slice(0, half), work));
  return with_text_limit(batch.slice(half, batch.num_rows - half), work);
}

Result<ArrayPtr> compute(const BoundExpression& expression, const RecordBatch& batch) {
  std::vector<ArrayPtr> parts;
  TRY(with_text_limit(batch, [&](const RecordBatch& part) -> Result<> {
    // Reached only on success, so a part that gets split adds nothing. First halves run first,
    // which keeps the row order.
    parts.push_back(TRY(TRY(expression.evaluate(part)).expand(part.num_rows)));
    return {};
  }));
  return concat(parts);
}

}  // namespace tamber::platform
