// Which type operands of different types are computed in.
#pragma once

#include "platform/arrow/type.h"

namespace tamber::platform {

// What the values are: a dictionary's value type, else the type itself.
const TypePtr& plain_type(const TypePtr& type);

// The type that holds the values of both without loss, so that they can be compared; null when there is none. Text
// beside a date or time is read as one, but never as a number.
TypePtr common_type(const TypePtr& left, const TypePtr& right);

// The type that numbers and moments are added, multiplied… in; null when there is none.
TypePtr arithmetic_type(const TypePtr& left, const TypePtr& right, bool is_sum);

// The reverse of DataType::display(), also with plain items: "Int32", "Timestamp(Microsecond, None)", "List(Int64)".
// Null when it is none.
TypePtr parse_type(std::string_view text);

}  // namespace tamber::platform
