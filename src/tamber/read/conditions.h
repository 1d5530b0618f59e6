// Splits predicates into simple conditions on one column each, which indexes and zone maps can answer.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/schema.h"

namespace tamber {

// Negation pushdown: conditions without a NOT, at least one of which is true exactly where `condition` is true, or with
// `wanted` = false, where it is false. Null is neither. Empty if there are no such conditions.
std::vector<ExpressionPtr> alternatives(const ExpressionPtr& condition, bool wanted);

// The field that an expression refers to, if it is just a column or a member of a struct; null otherwise.
const Field* field_of(const Schema& schema, const Expression& expression);

}  // namespace tamber
