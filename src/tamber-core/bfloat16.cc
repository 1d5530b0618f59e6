#include "tamber-core/bfloat16.h"

#include <fmt/format.h>

#include <bit>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"

namespace tamber {
namespace {

uint16_t upper_half(float value) {
  auto bits = std::bit_cast<uint32_t>(value);
  if (value != value) return static_cast<uint16_t>(bits >> 16 | 0x40);     // keeps a NaN from becoming infinity
  return static_cast<uint16_t>((bits + 0x7fff + (bits >> 16 & 1)) >> 16);  // ties to even
}

}  // namespace

Result<ArrayPtr> convert_items(const ArrayPtr& numbers, const TypePtr& type) {
  if (type->id != TypeId::FixedSizeBinary || type->size != 2) return cast(numbers, type);
  ArrayPtr floats = TRY(cast(numbers, float32()));
  FixedBuilder<uint16_t> items(type, floats->length);
  for (float value : floats->as<float>()) items.append(upper_half(value));
  return std::move(items).finish();
}

std::string bfloat16_text(const Array& column) {
  FixedBuilder<float> floats(float32(), column.length);
  for (size_t row = 0; row < column.length; ++row) {
    if (column.is_null(row))
      floats.append_null();
    else
      floats.append(std::bit_cast<float>(uint32_t(column.as<uint16_t>()[row]) << 16));
  }
  ArrayPtr wide = std::move(floats).finish();
  std::string text = "BFloat16Array\n[\n";
  for (size_t row = 0; row < column.length; ++row) {
    if (row == 10 && column.length > 20) {
      text += fmt::format("  ...{} elements...,\n", column.length - 20);
      row = column.length - 10;
    }
    std::string number = value_text(*wide, row);
    // Shortens exponents: "1e+16" to "1e16", "1.5e-05" to "1.5e-5".
    if (auto e = number.find('e'); e != number.npos)
      number.erase(e + 1 + (number[e + 1] == '-'), number[e + 1] == '+' || number[e + 2] == '0');
    text += "  " + number + ",\n";
  }
  return text + "]";
}

}  // namespace tamber
