#pragma once

#include "platform/engine/expression.h"

namespace tamber::platform {

// AND or OR of any number of conditions, with short-circuit evaluation: each operand sees only the rows that earlier
// ones left undecided, where that saves work or avoids errors. Cheap operands go first.
class AndOrExpression final : public BoundExpression {
 public:
  AndOrExpression(ExpressionPtr source, std::vector<BoundExpressionPtr> operands, const ArrowSchema& schema);

  Result<Datum> evaluate(const RecordBatch& batch) const override { return run(batch, false); }
  Result<Bitmap> select(const RecordBatch& batch) const override;

 private:
  enum class Cost {
    Vectorized,  // so cheap that filtering the rows first would cost more
    Search,      // scans text
    MayFail,     // must not see rows that are decided
  };
  struct Operand {
    BoundExpressionPtr condition;
    Cost cost;
    std::vector<size_t> columns;  // that it reads
  };
  static Cost cost_of(const Expression& expression);

  // With `only_true`, a null may be returned as false.
  Result<Datum> run(const RecordBatch& batch, bool only_true) const;
  Bitmap undecided_rows(const Array& answers, bool only_true) const;
  Result<Datum> evaluate_undecided(const Operand& operand, const RecordBatch& batch, const Bitmap& undecided) const;

  bool is_and_;
  std::vector<Operand> operands_;
};

}  // namespace tamber::platform
