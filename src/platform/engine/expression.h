// Expression trees over the columns of a batch: filters (predicates) and assignments.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber::platform {

struct Expression;
using ExpressionPtr = std::shared_ptr<const Expression>;

enum class Operator {
  Add,
  Subtract,
  Multiply,
  Divide,
  Remainder,
  Concat,
  Equal,
  NotEqual,
  Less,
  LessOrEqual,
  Greater,
  GreaterOrEqual,
};

// One node of an expression: immutable and shared. AND and OR hold any number of operands: a condition of a hundred
// thousand terms is one node, so that no recursion, destructors included, grows with its length.
struct Expression {
  enum class Kind {
    Column,   // name
    Literal,  // value
    Binary,   // op, args[0], args[1]
    And,      // args, two or more
    Or,       // args, two or more
    Not,      // args[0]
    Negate,   // args[0]
    IsNull,   // args[0]; the forms with NOT are negated
    IsTrue,
    IsFalse,
    Between,  // args[0] between args[1] and args[2]; may be negated
    Like,     // args[0] like args[1]; may be negated; escape, ignore_case
    In,       // args[0] in args[1…]; may be negated
    Cast,     // args[0] to type
    Call,     // name(args…)
  };

  Kind kind;
  Operator op = {};
  bool negated = false;
  bool ignore_case = false;
  std::optional<char32_t> escape = {};
  std::string name = {};
  ArrayPtr value = {};  // one row; of type Null: the untyped NULL
  std::vector<ExpressionPtr> args = {};
  TypePtr type = {};

  // Stable text, for plans and messages.
  std::string display() const;
};

bool equal(const Expression& left, const Expression& right);
size_t hash(const Expression& expression);

ExpressionPtr column(std::string name);
ExpressionPtr literal(ArrayPtr value);
ExpressionPtr literal(int64_t value);
inline ExpressionPtr literal(int value) { return literal(static_cast<int64_t>(value)); }
ExpressionPtr literal(double value);
ExpressionPtr literal(bool value);
ExpressionPtr literal(std::string_view value);
inline ExpressionPtr literal(const char* value) { return literal(std::string_view(value)); }
ExpressionPtr null_literal();
ExpressionPtr binary(Operator op, ExpressionPtr left, ExpressionPtr right);
ExpressionPtr all_of(std::vector<ExpressionPtr> operands);  // AND; flattens nested ones; one operand is itself
ExpressionPtr any_of(std::vector<ExpressionPtr> operands);  // OR
ExpressionPtr negation(ExpressionPtr operand);              // NOT
ExpressionPtr is_null(ExpressionPtr operand);
ExpressionPtr is_not_null(ExpressionPtr operand);
ExpressionPtr cast_to(ExpressionPtr operand, TypePtr type);
ExpressionPtr call(std::string function, std::vector<ExpressionPtr> args);
// Field of a struct. Always the form call("get_field", {parent, literal(name)}), which other code recognises.
ExpressionPtr get_field(ExpressionPtr parent, std::string_view name);

ExpressionPtr column_path(const ColumnPath& path);
// The columns and nested fields that an expression reads: sorted, each once.
std::vector<ColumnPath> referenced_columns(const Expression& expression);

// An expression bound to one schema: columns, types and functions are resolved. Immutable; thread-safe.
class BoundExpression {
 public:
  BoundExpression(ExpressionPtr source, TypePtr type, bool nullable)
      : source_(std::move(source)), type_(std::move(type)), nullable_(nullable) {}
  virtual ~BoundExpression() = default;

  virtual Result<Datum> evaluate(const RecordBatch& batch) const = 0;
  // The rows for which this, a condition, is true.
  virtual Result<Bitmap> select(const RecordBatch& batch) const;
  // The position of the column if the expression is just a column.
  virtual std::optional<size_t> column_index() const { return {}; }

  const TypePtr& type() const { return type_; }
  bool nullable() const { return nullable_; }
  // The equivalent simplified expression.
  const ExpressionPtr& source() const { return source_; }
  std::string display() const { return source_->display(); }

 private:
  ExpressionPtr source_;
  TypePtr type_;
  bool nullable_;
};
using BoundExpressionPtr = std::shared_ptr<const BoundExpression>;

// Resolves columns, types and functions. Fails with kUnknownColumn for a missing column and with kPlanError for types
// that do not fit.
//
// AND and OR short-circuit: an operand sees only the rows that those before it left undecided. So `b <> 0 AND a / b >
// 1` never divides by zero. Operands that are cheap and cannot fail go first.
Result<BoundExpressionPtr> bind_expression(const ExpressionPtr& expression, const ArrowSchema& schema);

// Constant folding, simplification and type coercion, with equal meaning under three-valued logic. A condition that is
// always true or false becomes that literal; `5 < x` becomes `x > 5`; a literal beside a column takes the column's type
// where that is exact; `x = 1 OR x = 2` becomes `x IN (1, 2)`. Constants that fail to evaluate are kept, so that they
// fail only if a row needs them.
Result<ExpressionPtr> simplify(const ExpressionPtr& expression, const ArrowSchema& schema);

// The rows of a batch for which a bound condition is true.
inline Result<Bitmap> select(const BoundExpression& condition, const RecordBatch& batch) {
  return condition.select(batch);
}

}  // namespace tamber::platform
