// Literals that take the type of the column they are compared with.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/error.h"

namespace tamber {

// A value (an array of one row) as one of another type, or null where that is not allowed: numbers keep their value or
// are refused, text never becomes a number or a date. An untyped null stays as it is. A value for a dictionary type
// takes the type of its entries.
ArrayPtr coerce_value(const ArrayPtr& value, const TypePtr& type);

// Gives the column's type to literals compared with a column or nested field, and to those in BETWEEN and IN. Looks
// into AND and OR, into nothing else.
Result<ExpressionPtr> coerce_literals(const ExpressionPtr& expression, const ArrowSchema& schema);

}  // namespace tamber
