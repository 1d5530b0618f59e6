/*
 * Cuts a window of rows out of a stream. LimitNode starts its input and wraps it in a LimitStream,
 * which counts `skip_` and `fetch_` down across batches and releases the input once the window is
 * full or the input ends.
 */
#include "platform/engine/limit.h"

#include <fmt/format.h>

namespace tamber::platform {
namespace {

class LimitStream final : public BatchStream {
 public:
  LimitStream(BatchStreamPtr input, uint64_t skip, uint64_t fetch)
      : schema_(input->schema()), input_(std::move(input)), skip_(skip), fetch_(fetch) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (input_ && fetch_ > 0) {
      auto batch = TRY(input_->next());
      if (!batch) break;
      // With skip 5, fetch 10 and batches of 4 rows, the batches yield 0, 3, 4 and 3 rows, and the
      // fourth ends the stream.
      size_t skipped = std::min<uint64_t>(skip_, batch->num_rows);
      skip_ -= skipped;
      size_t rows = std::min<uint64_t>(fetch_, batch->num_rows - skipped);
      fetch_ -= rows;
      if (fetch_ == 0) input_ = nullptr;  // cancels the work behind it
      // A batch that is skipped entirely is not returned; the loop pulls the next one. A batch
      // used entirely is passed on unsliced.
      if (rows > 0) return rows == batch->num_rows ? *std::move(batch) : batch->slice(skipped, rows);
    }
    input_ = nullptr;
    return std::nullopt;
  }

 private:
  // Declared before `input_`, because the constructor reads the schema from the stream before
  // moving it. It also outlasts the input, which is dropped early.
  ArrowSchemaPtr schema_;
  BatchStreamPtr input_;
  uint64_t skip_, fetch_;
};

class LimitNode final : public PlanNode {
 public:
  LimitNode(PlanNodePtr input, uint64_t skip, std::optional<uint64_t> fetch)
      : input_(std::move(input)), skip_(skip), fetch_(fetch) {}
  std::string describe() const override {
    return fmt::format("Limit: skip={}, fetch={}", skip_, fetch_ ? std::to_string(*fetch_) : "None");
  }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    // With LIMIT 0 there is nothing to start.
    if (fetch_ == 0) return stream_of(schema(), {});
    // Without a fetch count, the largest number stands for no limit.
    return std::make_unique<LimitStream>(TRY(input_->execute(context)), skip_, fetch_.value_or(UINT64_MAX));
  }

 private:
  PlanNodePtr input_;
  uint64_t skip_;
  std::optional<uint64_t> fetch_;
};

}  // namespace

PlanNodePtr limit_rows(PlanNodePtr input, uint64_t skip, std::optional<uint64_t> fetch) {
  if (skip == 0 && !fetch) return input;
  return std::make_shared<const LimitNode>(std::move(input), skip, fetch);
}

}  // namespace tamber::platform
