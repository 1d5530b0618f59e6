// Type coercion of literals: a literal takes the type of the column that it is compared with.
#pragma once

#include "platform/engine/expression.h"
#include "tamber-core/error.h"

namespace tamber {

// Converts a value (an array of one row) to another type, or returns null if that isn't allowed. Numbers must keep
// their value; text never becomes a number or a date. An untyped null stays as it is. For a dictionary type, the value
// gets the type of its entries.
ArrayPtr coerce_value(const ArrayPtr& value, const TypePtr& type);

// For casts to UInt64: a number too large for Int64 is a Float64, which can't hold all its digits. Takes them from the
// text then.
ExpressionPtr keep_digits(ExpressionPtr value, const std::string& sql, const TypePtr& type);

// Converts literals that are compared with a column or nested field, or stand in BETWEEN and IN. Descends only into AND
// and OR.
Result<ExpressionPtr> coerce_literals(const ExpressionPtr& expression, const ArrowSchema& schema);

}  // namespace tamber
