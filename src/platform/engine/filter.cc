#include "platform/engine/filter.h"

#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

class FilterNode final : public MapNode {
 public:
  FilterNode(PlanNodePtr input, BoundExpressionPtr condition, std::optional<std::vector<size_t>> columns)
      : MapNode(std::move(input)), condition_(std::move(condition)), columns_(std::move(columns)) {
    schema_ = columns_ ? make_empty(input_->schema()).project(*columns_).schema : input_->schema();
  }

  std::string describe() const override { return "Filter: " + condition_->display(); }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [condition = condition_, columns = columns_, schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      Bitmap keep = TRY(select(*condition, batch));
      RecordBatch wanted{schema, batch.num_rows, {}};
      if (!columns)
        wanted.columns = std::move(batch.columns);
      else
        for (size_t i : *columns) wanted.columns.push_back(batch.columns[i]);
      return filter(wanted, keep);
    };
  }

 private:
  BoundExpressionPtr condition_;
  std::optional<std::vector<size_t>> columns_;
  ArrowSchemaPtr schema_;
};

}  // namespace

Result<BoundExpressionPtr> bind_condition(const ExpressionPtr& condition, const ArrowSchema& schema) {
  auto bound = TRY(bind_expression(condition, schema));
  TypeId type = bound->type()->id;
  if (type != TypeId::Boolean && type != TypeId::Null)
    return fail(kPlanError, "Filter predicate must return BOOLEAN values, got " + bound->type()->display());
  return bound;
}

Result<PlanNodePtr> filter_rows(PlanNodePtr input, const ExpressionPtr& condition,
                                std::optional<std::vector<size_t>> columns) {
  auto bound = TRY(bind_condition(condition, *input->schema()));
  return std::make_shared<const FilterNode>(std::move(input), std::move(bound), std::move(columns));
}

}  // namespace tamber::platform
