// Conditions of a filter as questions on one column.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/schema.h"

namespace tamber {

// Conditions without a "not", of which one is true where this one is as wanted: nulls are neither true nor false. None
// when there are no such conditions.
std::vector<ExpressionPtr> alternatives(const ExpressionPtr& condition, bool wanted);

// The column, or the member of a struct, that an expression is; null for all else.
const Field* field_of(const Schema& schema, const Expression& expression);

}  // namespace tamber
