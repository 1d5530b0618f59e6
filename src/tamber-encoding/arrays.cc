#include "tamber-encoding/arrays.h"

#include <cstring>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "tamber-encoding/damaged.h"

namespace tamber {
namespace {

// Whether any of these rows has a number other than 0, a text, or an item. A row has `width` values of the array.
bool any_value(const Array& array, const Bitmap& rows, size_t width = 1) {
  auto any = [&](auto&& has_value) {
    bool found = false;
    for (size_t begin = 0; begin < rows.length(); begin += 64) {
      uint64_t word = rows.word(begin);
      // Nulls often lie side by side: a null vector has hundreds of null items.
      if (word == ~uint64_t(0)) {
        found |= has_value(begin * width, (begin + 64) * width);
        continue;
      }
      for (; word; word &= word - 1) {
        size_t row = begin + std::countr_zero(word);
        found |= has_value(row * width, (row + 1) * width);
      }
    }
    return found;
  };
  auto any_item = [&](auto offsets) {
    return any([=](size_t begin, size_t end) { return offsets[begin] != offsets[end]; });
  };
  switch (layout_of(*array.type)) {
    case Layout::Null:
    case Layout::Dictionary: return false;  // see compact_dictionaries()
    case Layout::Bits:
      if (width == 1) return bitmap_and(array.bits, rows).count() > 0;
      return any([&](size_t begin, size_t end) { return array.bits.slice(begin, end - begin).count() > 0; });
    case Layout::Fixed:
      return any([values = array.values.data(), size = *byte_width(*array.type)](size_t begin, size_t end) {
        const uint8_t* bytes = values + begin * size;
        size_t count = (end - begin) * size;
        // Compares each byte with the next one.
        return count > 0 && (bytes[0] != 0 || std::memcmp(bytes, bytes + 1, count - 1) != 0);
      });
    case Layout::Bytes32:
    case Layout::List32: return any_item(array.offsets<int32_t>());
    case Layout::Bytes64:
    case Layout::List64: return any_item(array.offsets<int64_t>());
    case Layout::FixedList: return any_value(*array.children[0], rows, width * array.type->size);
    case Layout::Struct:
      return std::ranges::any_of(array.children, [&](auto& member) { return any_value(*member, rows, width); });
  }
  return false;
}

// Items of a null vector are zeros, not nulls: otherwise the items of all vectors would need a validity bitmap.
ArrayPtr null_row(const TypePtr& type) {
  ArrayPtr null = make_nulls(type, 1);
  if (type->id != TypeId::FixedSizeList || !byte_width(*type)) return null;
  MutableBuffer zeros;
  zeros.pad(*byte_width(*type));
  return with_validity(*array_over(type, 1, std::move(zeros).freeze()), null->validity);
}

}  // namespace

Result<std::vector<ArrayPtr>> without_hidden_values(std::vector<ArrayPtr> arrays) {
  for (ArrayPtr& array : arrays) {
    if (array->type->id == TypeId::FixedSizeList && array->children[0]->validity.present())
      array = make_fixed_list(array->type, array->length, TRY(without_hidden_values({array->children[0]}))[0],
                              array->validity);
    const Bitmap& valid = array->validity;
    if (!valid.present()) continue;
    if (!any_value(*array, combine_bits(valid, valid, [](auto bits, auto) { return ~bits; }))) continue;
    // take() has fast loops for rows that lie here and there.
    const ArrayPtr with_null = TRY(concat(std::vector{array, null_row(array->type)}));
    std::vector<uint32_t> rows(array->length, static_cast<uint32_t>(array->length));
    valid.for_each_set([&](size_t row) { rows[row] = static_cast<uint32_t>(row); });
    array = TRY(take(*with_null, rows));
  }
  return arrays;
}

bool has_nulls(const Array& array) {
  return array.null_count() > 0 ||
         (array.dictionary && array.dictionary->null_count() > 0 && !logical_validity(array).all());
}

ArrayPtr array_over(const TypePtr& type, size_t rows, Buffer values) {
  if (type->id == TypeId::FixedSizeList)
    return make_fixed_list(type, rows, array_over(type->item()->type, rows * type->size, std::move(values)));
  if (type->id == TypeId::Boolean) return make_boolean(Bitmap(std::move(values), 0, rows));
  size_t width = *byte_width(*type);
  size_t alignment = type->id == TypeId::FixedSizeBinary ? 1 : std::min<size_t>(width & -width, 16);
  return make_fixed(type, rows, values.slice(0, rows * width).aligned_to(alignment));
}

Result<ArrayPtr> dictionary_column(const Array& keys, const ArrayPtr& items, const TypePtr& type) {
  size_t rows = keys.length;
  size_t entries = items->length;
  bool own_keys = *keys.type == *type->key;
  Bitmap validity = keys.validity;
  bool inside = true;
  visit_width(*byte_width(*keys.type), [&]<class T>(T) {
    auto stored = keys.as<T>();
    for (size_t i = 0; i < rows; ++i) inside &= stored[i] < entries || keys.is_null(i);
    if (!inside || items->null_count() == 0) return;
    ValidityBuilder valid;
    for (size_t i = 0; i < rows; ++i) valid.append(keys.is_valid(i) && items->is_valid(stored[i]));
    validity = std::move(valid).finish();
  });
  if (!inside) return damaged("a key lies outside of its dictionary");
  if (own_keys && !keys.validity.present()) return make_dictionary(type, rows, keys.values, items, std::move(validity));
  if (entries == 0) return make_nulls(type, rows);
  // Null rows get key 0, which always exists.
  std::vector<uint64_t> wide(rows);
  visit_width(*byte_width(*keys.type), [&]<class T>(T) {
    auto stored = keys.as<T>();
    for (size_t i = 0; i < rows; ++i) wide[i] = !validity.present() || validity[i] ? stored[i] : 0;
  });
  if (auto narrow = cast(make_fixed(uint64(), wide), type->key))
    return make_dictionary(type, rows, (*narrow)->values, items, std::move(validity));
  // The dictionary is too large for the key type. These rows may use fewer entries: build a new dictionary for them.
  auto plain = make_dictionary(dictionary(uint64(), type->value), rows, Buffer::adopt(std::move(wide)), items,
                               std::move(validity));
  return TRY(cast(TRY(cast(plain, type->value)), type));
}

}  // namespace tamber
