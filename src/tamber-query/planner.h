// Parses SQL predicates and expressions over the columns of one table, simplifies them and binds them to the schema.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/error.h"

namespace tamber {

// What to do with text after a complete expression. Reads ignore it with a warning. Writes refuse it, so that "id = 1
// adn owner = 2" can't delete too much.
enum class TrailingText { Ignore, Refuse };

// Parses, simplifies and binds the expressions of one operation. Immutable; any thread may use it; cheap to make. now()
// has the same value in all expressions of one planner.
class Planner {
 public:
  explicit Planner(ArrowSchemaPtr schema);

  // Parses a predicate as written after WHERE. Literals compared with a column are converted to its type, or refused.
  Result<ExpressionPtr> parse_filter(std::string_view text, TrailingText trailing) const;
  // Parses an expression as written in a SELECT list.
  Result<ExpressionPtr> parse_expression(std::string_view text, TrailingText trailing) const;

  // simplify() and bind_expression() of platform/engine/expression.h, for this schema. For referenced_columns() see
  // there.
  Result<ExpressionPtr> optimize(const ExpressionPtr& expression) const;
  Result<BoundExpressionPtr> bind(const ExpressionPtr& expression) const;

  const ArrowSchemaPtr& schema() const { return schema_; }

 private:
  ArrowSchemaPtr schema_;
  int64_t now_;  // nanoseconds since 1970
};

}  // namespace tamber
