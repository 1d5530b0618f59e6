#pragma once

#include "platform/engine/expression.h"

namespace tamber::platform {

// AND or OR of any number of conditions, with short-circuit evaluation: each operand sees only the rows that earlier
// ones left undecided, where that saves work or avoids errors. Cheap operands go first.
class Chain final : public BoundExpression {
 public:
  Chain(ExpressionPtr source, std::vector<BoundExpressionPtr> operands, const ArrowSchema& schema);

  Result<Datum> evaluate(const RecordBatch& batch) const override { return run(batch, false); }
  Result<Bitmap> select(const RecordBatch& batch) const override;

 private:
  enum class Effort {
    Vectorized,  // so cheap that filtering the rows first would cost more
    Search,      // scans text
    MayFail,     // must not see rows that are decided
  };
  struct Operand {
    BoundExpressionPtr condition;
    Effort effort;
    std::vector<size_t> columns;  // that it reads
  };
  static Effort effort_of(const Expression& expression);

  // With `only_true`, a null may be returned as false.
  Result<Datum> run(const RecordBatch& batch, bool only_true) const;
  Bitmap open_rows(const Array& answers, bool only_true) const;
  Result<Datum> evaluate_open(const Operand& operand, const RecordBatch& batch, const Bitmap& open) const;

  bool is_and_;
  std::vector<Operand> operands_;
};

}  // namespace tamber::platform
