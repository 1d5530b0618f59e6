#include "tamber-encoding/format.h"

#include <fmt/format.h>

#include "tamber-encoding/v0/format.h"
#include "tamber-encoding/v2_0/format.h"
#include "tamber-encoding/v2_1/format.h"

namespace tamber {
namespace {

std::unexpected<Error> unsupported(const Field& field, std::string_view what) {
  return fail(kNotSupported, fmt::format("column \"{}\": {}", field.name, what));
}

// Fixed-size lists hold plain values or further such lists.
bool can_hold_items(const DataType& item) {
  if (item.id == TypeId::FixedSizeList) return item.size > 0 && can_hold_items(*item.item()->type);
  Layout layout = layout_of(item);
  return layout == Layout::Fixed || layout == Layout::Bits;
}

// Doesn't check members and items: they are fields of their own.
Result<> check_field(const Field& field) {
  TypePtr type = field.type();
  switch (type->id) {
    case TypeId::Struct:
    case TypeId::List:
    case TypeId::LargeList: return {};
    case TypeId::FixedSizeList:
      if (type->size <= 0 || !can_hold_items(*type->item()->type))
        return unsupported(field, fmt::format("{} cannot be stored", type->display()));
      return {};
    case TypeId::Dictionary:
      if (is_nested(type->value->id) || type->value->id == TypeId::Dictionary)
        return fail(kNotSupported,
                    fmt::format("cannot encode a dictionary column whose value type is a logical type ({})",
                                type->value->display()));
      // Manifests can store dictionaries of these types only.
      if (!is_numeric(type->value->id) && !is_text(type->value->id) && !is_bytes(type->value->id))
        return fail(kIo, fmt::format("Does not support {} as dictionary value type", type->value->display()));
      return {};
    case TypeId::IntervalYearMonth:
    case TypeId::IntervalDayTime:
    case TypeId::IntervalMonthDayNano: return unsupported(field, "intervals cannot be stored");
    default:
      if (type->id > TypeId::Dictionary) return unsupported(field, fmt::format("{} cannot be stored", type->display()));
      return {};
  }
}

}  // namespace

Result<const FileFormat*> find_format(FileVersion version) {
  switch (resolve(version)) {
    case FileVersion::Legacy: return &v0::kFormat;
    case FileVersion::V2_0: return &v2_0::kFormat;
    case FileVersion::V2_1: return &v2_1::kFormat;
    default: return fail(kNotSupported, fmt::format("Unsupported version: {}", to_text(version)));
  }
}

Result<> check_types(const Schema& schema) {
  for (const Field* field : schema.all_fields()) TRY(check_field(*field));
  return {};
}

uint64_t count_rows(std::span<const RowRange> rows) {
  uint64_t count = 0;
  for (const RowRange& range : rows) count += range.size();
  return count;
}

}  // namespace tamber
