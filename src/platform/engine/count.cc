/*
 * A plan node that drains its input stream, adds up the row counts of the batches and emits the
 * total as a single one-row batch.
 */
#include "platform/engine/count.h"

namespace tamber::platform {
namespace {

class CountNode final : public PlanNode {
 public:
  explicit CountNode(PlanNodePtr input) : input_(std::move(input)) {}
  std::string describe() const override { return "Count"; }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }

  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    class Stream final : public BatchStream {
     public:
      Stream(ArrowSchemaPtr schema, BatchStreamPtr input) : schema_(std::move(schema)), input_(std::move(input)) {}
      const ArrowSchemaPtr& schema() const override { return schema_; }
      Result<std::optional<RecordBatch>> next() override {
        // A null input_ means the total has been delivered, so later calls report the end of the
        // stream.
        if (!input_) return std::nullopt;
        // An input without batches still gives one row, with the value 0. The batches' columns are
        // never looked at, just their num_rows.
        int64_t rows = 0;
        while (auto batch = TRY(input_->next())) rows += static_cast<int64_t>(batch->num_rows);
        input_ = nullptr;
        return RecordBatch{schema_, 1, {make_fixed(int64(), std::vector<int64_t>{rows})}};
      }

     private:
      ArrowSchemaPtr schema_;
      BatchStreamPtr input_;
    };
    return std::make_unique<Stream>(schema_, TRY(input_->execute(context)));
  }

 private:
  PlanNodePtr input_;
  // Qualified with the namespace because the member function schema() hides the free function of
  // that name.
  ArrowSchemaPtr schema_ = platform::schema({field("count_rows", int64(), false)});
};

}  // namespace

PlanNodePtr count_rows(PlanNodePtr input) { return std::make_shared<const CountNode>(std::move(input)); }

}  // namespace tamber::platform
