// Type coercion: the common type of operands of different types.
#pragma once

#include "platform/arrow/type.h"

namespace tamber::platform {

// The type of the values: a dictionary's value type, otherwise the type itself.
const TypePtr& plain_type(const TypePtr& type);

// The type for comparisons, which holds the values of both without loss; null if there is none. Text beside a date or
// time is parsed as one, but never as a number.
TypePtr common_type(const TypePtr& left, const TypePtr& right);

// The type for arithmetic with numbers, dates and times; null if there is none.
TypePtr arithmetic_type(const TypePtr& left, const TypePtr& right, bool is_sum);

// Parses a type name as DataType::display() writes it, also with plain items: "Int32", "Timestamp(Microsecond, None)",
// "List(Int64)". Null if it is invalid.
TypePtr parse_type(std::string_view text);

}  // namespace tamber::platform
