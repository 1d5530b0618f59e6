// Type dispatch for numeric columns: once per column instead of once per value.
#pragma once

#include "platform/arrow/array.h"
#include "platform/arrow/decimal.h"
#include "platform/arrow/float16.h"

namespace tamber::platform {

// Calls visit with a value of the C++ type of an integer or float column, or of the integer behind a date, time,
// timestamp or duration. False for every other type.
template <class Visit>
bool visit_number(const DataType& type, Visit&& visit) {
  switch (type.id) {
    case TypeId::Int8: visit(int8_t()); return true;
    case TypeId::Int16: visit(int16_t()); return true;
    case TypeId::Int32:
    case TypeId::Date32:
    case TypeId::Time32: visit(int32_t()); return true;
    case TypeId::Int64:
    case TypeId::Date64:
    case TypeId::Time64:
    case TypeId::Timestamp:
    case TypeId::Duration: visit(int64_t()); return true;
    case TypeId::UInt8: visit(uint8_t()); return true;
    case TypeId::UInt16: visit(uint16_t()); return true;
    case TypeId::UInt32: visit(uint32_t()); return true;
    case TypeId::UInt64: visit(uint64_t()); return true;
    case TypeId::Float16: visit(Float16()); return true;
    case TypeId::Float32: visit(float()); return true;
    case TypeId::Float64: visit(double()); return true;
    default: return false;
  }
}

template <class T>
constexpr bool is_float_value = std::is_floating_point_v<T> || std::is_same_v<T, Float16>;

// Half-precision values are widened to float for computing; all others stay as they are.
template <class T>
auto widened(T value) {
  if constexpr (std::is_same_v<T, Float16>)
    return static_cast<float>(value);
  else
    return value;
}

}  // namespace tamber::platform
