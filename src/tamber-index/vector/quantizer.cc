/*
 * Converts a column's items to the floats that clustering and encoding work with, and floats back
 * to items.
 */
#include "tamber-index/vector/quantizer.h"

#include <algorithm>
#include <limits>

#include "platform/arrow/float16.h"

namespace tamber {

Buffer to_float32(const Array& items) {
  if (items.type->id == TypeId::Float32) return items.values;
  MutableBuffer floats(items.length * floats_per_item(items.type->id) * sizeof(float));
  float* to = floats.as<float>();
  auto widen = [&](auto values) {
    for (auto value : values) *to++ = static_cast<float>(value);
  };
  // Without the clamp, a large double could become infinity, and differences of infinities are
  // NaN.
  constexpr double kMost = std::numeric_limits<float>::max();
  switch (items.type->id) {
    case TypeId::Float16: widen(items.as<Float16>()); break;
    case TypeId::Float64:
      for (double value : items.as<double>()) *to++ = static_cast<float>(std::clamp(value, -kMost, kMost));
      break;
    case TypeId::Int8: widen(items.as<int8_t>()); break;
    // Other types are read as bytes, lowest bit first: 0x02 becomes {0, 1, 0, 0, 0, 0, 0, 0}.
    default:
      for (uint8_t byte : items.as<uint8_t>())
        for (int bit = 0; bit < 8; ++bit) *to++ = static_cast<float>(byte >> bit & 1);
  }
  return std::move(floats).freeze();
}

ArrayPtr from_float32(std::span<const float> floats, const TypePtr& item) {
  // The argument serves just to pick T.
  auto narrow = [&]<class T>(T) {
    std::vector<T> values;
    values.reserve(floats.size());
    for (float value : floats) values.push_back(static_cast<T>(value));
    return make_fixed(item, std::move(values));
  };
  switch (item->id) {
    case TypeId::Float16: return narrow(Float16());
    case TypeId::Float32: return narrow(float());
    case TypeId::Float64: return narrow(double());
    default: break;
  }
  // Eight floats make one byte, and the first gives the lowest bit: {1, 0, 0, 0, 0, 0, 0, 1}
  // becomes 0x81.
  std::vector<uint8_t> bytes(floats.size() / 8);
  for (size_t i = 0; i < bytes.size() * 8; ++i) bytes[i / 8] |= static_cast<uint8_t>((floats[i] > 0.5f) << i % 8);
  return make_fixed(item, std::move(bytes));
}

}  // namespace tamber
