// From SQL text to expressions over the columns of one table.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/error.h"

namespace tamber {

// What to make of text behind a complete expression. Reads leave it out with a warning. Whatever changes data refuses
// it, so that nobody deletes too much by "id = 1 adn owner = 2".
enum class TrailingText { Ignore, Refuse };

// Parses, simplifies and binds the expressions of one operation. Immutable, so any thread may use it; cheap to make.
// now() is the same moment in all its texts.
class Planner {
 public:
  explicit Planner(ArrowSchemaPtr schema);

  // A condition as written after WHERE. Literals beside a column take the column's type or are refused.
  Result<ExpressionPtr> parse_filter(std::string_view text, TrailingText trailing) const;
  // A value as written in a SELECT list.
  Result<ExpressionPtr> parse_expression(std::string_view text, TrailingText trailing) const;

  // simplify() and bind_expression() of platform/engine/expression.h over this schema. referenced_columns() is there,
  // too.
  Result<ExpressionPtr> optimize(const ExpressionPtr& expression) const;
  Result<BoundExpressionPtr> bind(const ExpressionPtr& expression) const;

  const ArrowSchemaPtr& schema() const { return schema_; }

 private:
  ArrowSchemaPtr schema_;
  int64_t now_;  // nanoseconds since 1970
};

}  // namespace tamber
