/*
 * Rewrites list arrays so that their offsets begin at 0 and their child holds just the items in
 * use, builds vectors from flat arrays and turns integer vectors into floats. The two rewriting
 * functions pick the offset width once, from the type, and hand over to a template. Without a
 * validity bitmap no row is null and can hide items, so the cleaning function then falls back to
 * the cheaper trimming.
 */
#include "platform/arrow/list.h"

#include <fmt/format.h>

#include <algorithm>

namespace tamber::platform {
namespace {

// Rewrites the offsets only if they start above 0 and takes a slice of the child to match. Offsets
// 5, 7, 10 become 0, 2, 5 over the child's items 5 to 9.
template <class Offset>
ArrayPtr trim(const Array& list) {
  auto offsets = list.offsets<Offset>();
  Offset first = offsets.front(), last = offsets.back();
  Buffer from_zero = list.values;
  if (first != 0) {
    MutableBuffer shifted(offsets.size() * sizeof(Offset));
    std::ranges::transform(offsets, shifted.as<Offset>(), [&](Offset offset) { return Offset(offset - first); });
    from_zero = std::move(shifted).freeze();
  }
  return make_list(list.type, list.length, std::move(from_zero), list.children[0]->slice(first, last - first),
                   list.validity);
}

template <class Offset>
Result<ArrayPtr> clean(const Array& list) {
  auto offsets = list.offsets<Offset>();
  MutableBuffer kept_offsets(offsets.size() * sizeof(Offset));
  // The mask has one bit per child item, including those before the first offset and after the
  // last, since filter() pairs it with the whole child. For offsets 2, 4, 7, 8, a null middle row
  // and 9 items it is 0 0 1 1 0 0 0 1 0, and the new offsets are 0, 2, 2, 3.
  BitmapBuilder keep(list.children[0]->length);
  keep.append(offsets[0], false);
  Offset end = 0;
  kept_offsets.as<Offset>()[0] = 0;
  for (size_t i = 0; i < list.length; ++i) {
    Offset size = offsets[i + 1] - offsets[i];
    keep.append(size, list.validity[i]);
    if (list.validity[i]) end += size;
    kept_offsets.as<Offset>()[i + 1] = end;
  }
  keep.append(list.children[0]->length - offsets[list.length], false);
  ArrayPtr items = TRY(filter(*list.children[0], std::move(keep).finish()));
  return make_list(list.type, list.length, std::move(kept_offsets).freeze(), std::move(items), list.validity);
}

}  // namespace

ArrayPtr trimmed(const Array& list) {
  return list.type->id == TypeId::List ? trim<int32_t>(list) : trim<int64_t>(list);
}

Result<ArrayPtr> without_hidden_items(const Array& list) {
  if (!list.validity.present()) return trimmed(list);
  return list.type->id == TypeId::List ? clean<int32_t>(list) : clean<int64_t>(list);
}

Result<ArrayPtr> make_vectors(ArrayPtr items, int32_t dimension) {
  // The sign is tested first, so the modulo never divides by zero and the cast never sees a
  // negative number.
  if (dimension <= 0 || items->length % static_cast<size_t>(dimension) != 0)
    return fail(kInvalidArgument, fmt::format("{} items are no whole vectors of {}", items->length, dimension));
  size_t rows = items->length / static_cast<size_t>(dimension);
  TypePtr type = fixed_size_list(item_field(items->type), dimension);
  return make_fixed_list(std::move(type), rows, std::move(items));
}

Result<ArrayPtr> vectors_to_float(const ArrayPtr& vectors) {
  const DataType& type = *vectors->type;
  if (type.id != TypeId::FixedSizeList)
    return fail(kArrowParse, fmt::format("Expect either FixedSizeList got {}", type.display()));
  const ArrowField& item = *type.item();
  if (is_floating(item.type->id)) return vectors;
  TypePtr to;
  // Float32 has 24 bits of precision, so some Int32 values, such as 16777217, have no exact
  // counterpart; the same holds for Int64 beyond 2^53 in Float64.
  switch (item.type->id) {
    case TypeId::Int8:
    case TypeId::Int16:
    case TypeId::Int32: to = float32(); break;
    case TypeId::Int64:
    case TypeId::UInt8:
    case TypeId::UInt32: to = float64(); break;
    default:
      return fail(kArrowParse, fmt::format("Expect either floating type or integer got {}", item.type->display()));
  }
  // The item field keeps its name and nullability, so only the number type changes.
  return cast(vectors, fixed_size_list(field(item.name, std::move(to), item.nullable), type.size));
}

}  // namespace tamber::platform
