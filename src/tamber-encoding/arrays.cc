#include "tamber-encoding/arrays.h"

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "tamber-encoding/damaged.h"

namespace tamber {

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
