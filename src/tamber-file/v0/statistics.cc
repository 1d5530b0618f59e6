/*
 * Computes one row of zone maps for each batch. The constructor sets up a column for each chosen
 * field that isn't a struct and has a supported type. Each add() walks down the structs, finds the
 * bounds of these fields and appends them with the null count; finish() then joins them into one
 * struct column per field. Every add() must bring the same fields, because the row count is taken
 * from a single column, and finish() moves the collected values out, so it comes last.
 */
#include "tamber-file/v0/statistics.h"

#include <limits>

#include "platform/arrow/compute.h"
#include "platform/arrow/utf8.h"

namespace tamber::v0 {
namespace {

constexpr size_t kLongestText = 64;

bool has_statistics(TypeId id) {
  return id == TypeId::Boolean || is_integer(id) || id == TypeId::Float32 || id == TypeId::Float64 ||
         id == TypeId::Date32 || id == TypeId::Date64 || id == TypeId::Decimal128 || is_text(id) || is_bytes(id);
}

template <class T>
MinMax float_bounds(const Array& values) {
  constexpr T kInfinity = std::numeric_limits<T>::infinity();
  T min = kInfinity, max = -kInfinity;
  auto numbers = values.as<T>();
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (values.is_null(i)) continue;
    // Comparisons with NaN are false, so NaN changes neither bound.
    min = numbers[i] < min ? numbers[i] : min;
    max = numbers[i] > max ? numbers[i] : max;
  }
  // Only without any number is the minimum still above the maximum. Swapped, the bounds are
  // -infinity and infinity, which exclude nothing.
  if (min > max) std::swap(min, max);
  // -0 equals 0, so bounds include both.
  if (min == 0) min = -T(0);
  if (max == 0) max = T(0);
  return {make_fixed(values.type, std::vector{min}), make_fixed(values.type, std::vector{max})};
}

// The smallest and the largest value of a type.
MinMax all_numbers(const TypePtr& type) {
  size_t width = *byte_width(*type);
  bool is_signed = !is_integer(type->id) || is_signed_integer(type->id);
  std::vector<uint8_t> min(width), max(width, 0xFF);
  // The last byte is the highest one and has the sign. For int8 this gives 0x80 = -128 and 0x7F =
  // 127; for int16 the bytes 00 80 are -32768. Dates and decimals count as signed.
  if (is_signed) min.back() = 0x80, max.back() = 0x7F;
  return {make_fixed(type, 1, Buffer::adopt(std::move(min))), make_fixed(type, 1, Buffer::adopt(std::move(max)))};
}

std::string_view cut(std::string_view text, bool characters) {
  if (text.size() <= kLongestText) return text;
  // `text[size]` is the first byte to be dropped. If it continues a character, the cut moves back
  // to where that character starts: after 63 letters "a", a two-byte character is dropped whole
  // and 63 bytes remain.
  size_t size = kLongestText;
  while (characters && size > 0 && (text[size] & 0xC0) == 0x80) --size;
  return text.substr(0, size);
}

// Rounds up a truncated text, so that it is greater than all texts with this prefix. False if that is not possible.
bool raise_bytes(std::string& text) {
  // 0xFF wraps to 0 and carries into the byte before it: "a\xFF" becomes "b\x00". If all bytes are
  // 0xFF, nothing is left to raise.
  for (size_t i = text.size(); i-- > 0;)
    if (++text[i] != 0) return true;
  return false;
}
// Tries larger values for the last byte until the text is valid UTF-8, and moves left if there is
// none. For "a\x7F" no larger last byte is valid, so it is restored and the result is "b\x7F".
bool raise_characters(std::string& text) {
  for (size_t i = text.size(); i-- > 0;) {
    char old = text[i];
    for (int byte = static_cast<uint8_t>(old) + 1; byte < 256; ++byte) {
      text[i] = static_cast<char>(byte);
      if (is_utf8(text)) return true;
    }
    text[i] = old;
  }
  return false;
}

// A cut minimum needs no rounding, since a prefix is never greater than its text. The maximum is
// raised if any text was cut, even if the greatest one is whole: a cut text may have the same
// first bytes.
MinMax text_bounds(const Array& values) {
  bool characters = is_text(values.type->id), any_cut = false;
  std::optional<std::string_view> min, max;
  for (size_t i = 0; i < values.length; ++i) {
    if (values.is_null(i)) continue;
    std::string_view whole = values.text(i), text = cut(whole, characters);
    any_cut |= text.size() < whole.size();
    if (!min || text < *min) min = text;
    if (!max || text > *max) max = text;
  }
  auto single_text = [&](std::string text) { return make_text({std::move(text)}, values.type); };
  ArrayPtr none = make_nulls(values.type, 1);
  if (!min) return {none, none};
  std::string greatest(*max);
  bool bounded = !any_cut || (characters ? raise_characters(greatest) : raise_bytes(greatest));
  return {single_text(std::string(*min)), bounded ? single_text(std::move(greatest)) : none};
}

ArrayPtr one_boolean(bool value) {
  BitmapBuilder bits;
  bits.append(value);
  return make_boolean(std::move(bits).finish());
}

Result<MinMax> bounds_of(const Array& values) {
  switch (values.type->id) {
    case TypeId::Boolean: {
      size_t set = values.bits.count();
      // The minimum is true only if all bits are set, and the maximum is false only if none is. An
      // empty batch gets false and true. Bits of nulls are counted too, which can only widen the
      // bounds.
      bool all = set > 0 && set == values.length, none = set == 0 && values.length > 0;
      return MinMax{one_boolean(all), one_boolean(!none)};
    }
    case TypeId::Float32: return float_bounds<float>(values);
    case TypeId::Float64: return float_bounds<double>(values);
    default: break;
  }
  if (layout_of(*values.type) != Layout::Fixed) return text_bounds(values);
  auto bounds = TRY(min_max(values));
  // Without values, the bounds are the whole range of the type.
  return bounds.min->is_null(0) ? all_numbers(values.type) : bounds;
}

}  // namespace

Statistics::Statistics(const Schema& schema, const std::optional<std::vector<int32_t>>& ids) {
  // A null pointer selects all fields, but an empty list selects none.
  prepare(schema.fields, ids ? &*ids : nullptr);
}

void Statistics::prepare(std::span<const Field> fields, const std::vector<int32_t>* ids) {
  for (const Field& field : fields) {
    bool wanted = !ids || std::ranges::count(*ids, field.id) > 0;
    // A chosen struct brings all of its children. One that isn't chosen is still searched, since
    // `ids` may name a child.
    if (field.type_id() == TypeId::Struct)
      prepare(field.children, wanted ? nullptr : ids);
    else if (wanted && has_statistics(field.type_id()))
      columns_.emplace(field.id, Column{{}, ColumnAppender(field.type()), ColumnAppender(field.type())});
  }
}

Result<> Statistics::add(std::span<const Field> fields, std::span<const ArrayPtr> columns) {
  for (size_t i = 0; i < fields.size(); ++i) {
    if (fields[i].type_id() == TypeId::Struct) {
      std::vector<ArrayPtr> members;
      // Members are matched by name and put in the order of the schema, because the recursive call
      // pairs fields and arrays by position.
      for (const Field& child : fields[i].children)
        for (size_t k = 0; k < columns[i]->children.size(); ++k)
          if (columns[i]->type->fields[k]->name == child.name) members.push_back(columns[i]->children[k]);
      TRY(add(fields[i].children, members));
    }
    auto found = columns_.find(fields[i].id);
    if (found == columns_.end()) continue;
    auto& [null_counts, min, max] = found->second;
    MinMax bounds = TRY(bounds_of(*columns[i]));
    null_counts.push_back(static_cast<int64_t>(columns[i]->null_count()));
    TRY(min.append(*bounds.min, 0, 1));
    TRY(max.append(*bounds.max, 0, 1));
  }
  return {};
}

Result<RecordBatch> Statistics::finish() && {
  std::vector<ArrowFieldPtr> fields;
  std::vector<ArrayPtr> columns;
  size_t rows = 0;
  for (auto& [id, column] : columns_) {
    rows = column.null_counts.size();
    std::vector<ArrayPtr> members = {make_fixed(int64(), std::move(column.null_counts)), std::move(column.min).finish(),
                                     std::move(column.max).finish()};
    TypePtr type = struct_type({field("null_count", int64(), false), field("min_value", members[1]->type),
                                field("max_value", members[2]->type)});
    fields.push_back(field(std::to_string(id), type, false));
    columns.push_back(make_struct(type, rows, std::move(members)));
  }
  return RecordBatch{schema(std::move(fields)), rows, std::move(columns)};
}

}  // namespace tamber::v0
