/*
 * Plans a row filter: filter_rows() binds the predicate to the input's schema while the plan is
 * built, so a wrong type fails before the node exists, and the node then applies the bound
 * condition batch by batch.
 */
#include "platform/engine/filter.h"

namespace tamber::platform {
namespace {

class FilterNode final : public MapNode {
 public:
  FilterNode(PlanNodePtr input, BoundExpressionPtr condition)
      : MapNode(std::move(input)), condition_(std::move(condition)) {}

  std::string describe() const override { return "Filter: " + condition_->display(); }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    // Captures the condition rather than `this`, so the map doesn't depend on the node's lifetime.
    return [condition = condition_](RecordBatch batch) -> Result<RecordBatch> {
      return filter(batch, TRY(select(*condition, batch)));
    };
  }

 private:
  BoundExpressionPtr condition_;
};

}  // namespace

Result<BoundExpressionPtr> bind_condition(const ExpressionPtr& condition, const ArrowSchema& schema) {
  auto bound = TRY(bind_expression(condition, schema));
  TypeId type = bound->type()->id;
  // The Null type passes too, so an untyped NULL is accepted as a condition.
  if (type != TypeId::Boolean && type != TypeId::Null)
    return fail(kPlanError, "Filter predicate must return BOOLEAN values, got " + bound->type()->display());
  return bound;
}

Result<PlanNodePtr> filter_rows(PlanNodePtr input, const ExpressionPtr& condition) {
  // Must come before `input` is moved below.
  auto bound = TRY(bind_condition(condition, *input->schema()));
  return std::make_shared<const FilterNode>(std::move(input), std::move(bound));
}

}  // namespace tamber::platform
