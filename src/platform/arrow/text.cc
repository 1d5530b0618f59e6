/*
 * Writes column values as text or JSON and builds columns from JSON. For writing, value_text
 * handles scalars and json_value handles nesting, and each passes to the other what it has no case
 * for. For reading, the type is checked and the JSON parsed, then build goes down the type,
 * collecting for each column one pointer per row into the parsed document. Leaves become a column
 * of texts that a cast turns into the wanted type. The document must therefore outlive the whole
 * build.
 */
#include "platform/arrow/text.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

#include "platform/arrow/appender.h"
#include "platform/arrow/calendar.h"
#include "platform/arrow/check.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/decimal.h"
#include "platform/arrow/float16.h"

namespace tamber::platform {
namespace {

using Json = nlohmann::ordered_json;

template <class T>
std::string float_text(T value) {
  // These return early because "inf" has neither a point nor an exponent and would get ".0"
  // appended.
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  auto text = fmt::format("{}", value);
  // Marks whole numbers as floats: "3" becomes "3.0", while "2.5" and "1e+20" stay.
  return text.find_first_of(".e") == text.npos ? text + ".0" : text;
}

// The rows of the child array that belong to a list, with the end excluded. Fixed-size lists have
// no offsets: row 2 of a list of size 3 covers 6 to 9.
std::pair<size_t, size_t> items_of(const Array& array, size_t row) {
  auto between = [&](auto offsets) { return std::pair<size_t, size_t>(offsets[row], offsets[row + 1]); };
  switch (layout_of(*array.type)) {
    case Layout::List32: return between(array.offsets<int32_t>());
    case Layout::List64: return between(array.offsets<int64_t>());
    default: return {row * array.type->size, (row + 1) * array.type->size};
  }
}

// Recurses into children and dictionaries. A type needs a case of its own here or in value_text,
// since the two defaults call each other and would not end.
Json json_value(const Array& array, size_t row) {
  if (array.is_null(row)) return nullptr;
  switch (array.type->id) {
    case TypeId::Boolean: return array.bits[row];
    case TypeId::Int8: return array.as<int8_t>()[row];
    case TypeId::Int16: return array.as<int16_t>()[row];
    case TypeId::Int32: return array.as<int32_t>()[row];
    case TypeId::Int64: return array.as<int64_t>()[row];
    case TypeId::UInt8: return array.as<uint8_t>()[row];
    case TypeId::UInt16: return array.as<uint16_t>()[row];
    case TypeId::UInt32: return array.as<uint32_t>()[row];
    case TypeId::UInt64: return array.as<uint64_t>()[row];
    case TypeId::Float16:
    case TypeId::Float32:
    case TypeId::Float64: {
      double value = array.type->id == TypeId::Float64   ? array.as<double>()[row]
                     : array.type->id == TypeId::Float32 ? array.as<float>()[row]
                                                         : double(array.as<Float16>()[row]);
      // JSON has no NaN or infinity, so they are written as strings.
      if (!std::isfinite(value)) return value_text(array, row);
      if (array.type->id == TypeId::Float64) return value;
      // The shortest text of the narrow type, not of the double that equals it. Not std::stod(), which depends on the
      // locale.
      auto text = value_text(array, row);
      // A 32-bit 0.1 widened directly would print as 0.10000000149011612; through its text "0.1"
      // it becomes the double that prints as 0.1.
      std::from_chars(text.data(), text.data() + text.size(), value);
      return value;
    }
    case TypeId::List:
    case TypeId::LargeList:
    case TypeId::FixedSizeList: {
      Json items = Json::array();
      auto [begin, end] = items_of(array, row);
      for (size_t i = begin; i < end; ++i) items.push_back(json_value(*array.children[0], i));
      return items;
    }
    case TypeId::Struct: {
      // The ordered JSON type keeps members as inserted, so they follow the order of the fields.
      Json object = Json::object();
      for (size_t i = 0; i < array.children.size(); ++i)
        object[array.type->fields[i]->name] = json_value(*array.children[i], row);
      return object;
    }
    case TypeId::Dictionary: return json_value(*array.dictionary, key_at(array, row));
    default: return value_text(array, row);
  }
}

std::unexpected<Error> unfit(const DataType& type, const Json& value) {
  return fail(kArrowParse, fmt::format("{} is no {}", value.dump(), type.display()));
}

Result<ArrayPtr> build(const TypePtr& type, const std::vector<const Json*>& values);

// Flattens the items of all rows into one vector, builds the child from it once and records where
// each row ends. [[1, null], null, []] gives the items 1 and null, the ends 0, 2, 2, 2 and a
// validity of 1, 0, 1.
Result<ArrayPtr> build_lists(const TypePtr& type, const std::vector<const Json*>& values) {
  std::vector<const Json*> items;
  std::vector<int64_t> ends = {0};
  ValidityBuilder validity;
  // Never destroyed, so pointers to it stay valid even while the program exits.
  static const Json& null = *new Json;
  for (const Json* value : values) {
    if (!value->is_null() && !value->is_array()) return unfit(*type, *value);
    for (const Json& item : *value)
      if (value->is_array()) items.push_back(&item);
    if (type->id == TypeId::FixedSizeList) {
      if (value->is_array() && value->size() != static_cast<size_t>(type->size)) return unfit(*type, *value);
      // Rows of a fixed-size list are found by multiplication, so a null must take up its full
      // number of items too.
      if (value->is_null()) items.insert(items.end(), type->size, &null);
    }
    ends.push_back(static_cast<int64_t>(items.size()));
    validity.append(!value->is_null());
  }
  auto children = TRY(build(type->item()->type, items));
  if (type->id == TypeId::FixedSizeList)
    return make_fixed_list(type, values.size(), std::move(children), std::move(validity).finish());
  // The ends are collected with 64 bits and narrowed for the type with 32-bit offsets.
  Buffer offsets = type->id == TypeId::LargeList ? Buffer::adopt(std::move(ends))
                                                 : Buffer::adopt(std::vector<int32_t>(ends.begin(), ends.end()));
  return make_list(type, values.size(), std::move(offsets), std::move(children), std::move(validity).finish());
}

// Goes field by field, so each child gets its own vector with one entry per row. Members that the
// type doesn't have are ignored.
Result<ArrayPtr> build_structs(const TypePtr& type, const std::vector<const Json*>& values) {
  static const Json& null = *new Json;
  std::vector<ArrayPtr> children;
  for (const auto& field : type->fields) {
    std::vector<const Json*> column;
    for (const Json* value : values) {
      if (!value->is_null() && !value->is_object()) return unfit(*type, *value);
      auto member = value->is_null() ? value->end() : value->find(field->name);
      // A null struct or an absent member still adds a null, which keeps all children as long as
      // the struct column.
      column.push_back(value->is_null() || member == value->end() ? &null : &*member);
    }
    children.push_back(TRY(build(field->type, column)));
  }
  ValidityBuilder validity;
  for (const Json* value : values) validity.append(!value->is_null());
  return make_struct(type, values.size(), std::move(children), std::move(validity).finish());
}

Result<ArrayPtr> build(const TypePtr& type, const std::vector<const Json*>& values) {
  switch (layout_of(*type)) {
    case Layout::List32:
    case Layout::List64:
    case Layout::FixedList: return build_lists(type, values);
    case Layout::Struct: return build_structs(type, values);
    case Layout::Null: return make_nulls(type, values.size());
    default: break;
  }
  // All other types are parsed by a cast from text.
  BytesBuilder<int64_t> texts(large_utf8());
  for (const Json* value : values) {
    // Strings go in without their quotes, and numbers and booleans as their JSON text, so 12 and
    // "12" reach the cast alike. Objects and arrays can't be a single value.
    if (value->is_null())
      texts.append_null();
    else if (value->is_structured())
      return unfit(*type, *value);
    else
      TRY(texts.append(value->is_string() ? value->get<std::string>() : value->dump()));
  }
  return cast(std::move(texts).finish(), type);
}

Result<Json> parse(std::string_view text) {
  // The last argument turns exceptions off. A syntax error gives a discarded value, which is no
  // array either, so both failures end in the same error.
  Json json = Json::parse(text, nullptr, false);
  if (!json.is_array()) return fail(kArrowParse, "no JSON array: " + std::string(text));
  return json;
}

}  // namespace

std::string value_text(const Array& array, size_t row) {
  if (array.is_null(row)) return "null";
  const DataType& type = *array.type;
  // Works just for types of four or eight bytes, as it picks between these two widths.
  auto integer = [&]() -> int64_t {
    return *byte_width(type) == 4 ? array.as<int32_t>()[row] : array.as<int64_t>()[row];
  };
  switch (type.id) {
    case TypeId::Boolean: return array.bits[row] ? "true" : "false";
    case TypeId::Float16: return float_text(float(array.as<Float16>()[row]));
    case TypeId::Float32: return float_text(array.as<float>()[row]);
    case TypeId::Float64: return float_text(array.as<double>()[row]);
    case TypeId::Decimal128: return decimal_text(Int256(array.as<Int128>()[row]), type.scale);
    case TypeId::Decimal256: return decimal_text(array.as<Int256>()[row], type.scale);
    case TypeId::Date32: return date_text(integer());
    // Milliseconds are rounded down to days, so that -1 is the last day of 1969; plain division
    // would give day 0.
    case TypeId::Date64: return date_text(floor_divide(integer(), kSecondsPerDay * 1000));
    case TypeId::Time32:
    case TypeId::Time64: return time_text(integer(), type.unit);
    case TypeId::Timestamp: return timestamp_text(integer(), type.unit, type.timezone.has_value());
    case TypeId::Duration:
    case TypeId::IntervalYearMonth: return std::to_string(integer());
    // Each value is a pair of 32-bit numbers, hence the step of two.
    case TypeId::IntervalDayTime: {
      auto parts = reinterpret_cast<const int32_t*>(array.values.data()) + row * 2;
      return fmt::format("{} days {} ms", parts[0], parts[1]);
    }
    // A value takes 16 bytes: months and days with 32 bits each, then nanoseconds with 64, which
    // is index 1 when read as 64-bit numbers.
    case TypeId::IntervalMonthDayNano: {
      auto parts = reinterpret_cast<const int32_t*>(array.values.data()) + row * 4;
      return fmt::format("{} months {} days {} ns", parts[0], parts[1], reinterpret_cast<const int64_t*>(parts)[1]);
    }
    case TypeId::Utf8:
    case TypeId::LargeUtf8:
    case TypeId::Binary:
    case TypeId::LargeBinary:
    case TypeId::FixedSizeBinary: return std::string(array.text(row));
    case TypeId::Dictionary: return value_text(*array.dictionary, key_at(array, row));
    // Lists and structs end up here as JSON on one line. Invalid UTF-8 is replaced, where the
    // default handler would throw.
    default: return json_value(array, row).dump(-1, ' ', false, Json::error_handler_t::replace);
  }
}

Result<ArrayPtr> parse_array(const TypePtr& type, std::string_view text) {
  // The check takes a schema, so the type is wrapped in one with a single field.
  TRY(check(schema({item_field(type)})));
  Json json = TRY(parse(text));
  std::vector<const Json*> values;
  // Pointers into `json`, which must not change or go away before build returns.
  for (const Json& value : json) values.push_back(&value);
  return build(type, values);
}

Result<RecordBatch> parse_batch(const ArrowSchemaPtr& schema, std::string_view text) {
  TRY(check(schema));
  auto rows = TRY(parse_array(struct_type(schema->fields), text));
  // Takes over just the children and the length, so a null element of the JSON array becomes a row
  // of nulls.
  return RecordBatch::make(schema, rows->children, rows->length);
}

std::string to_json(const Array& array) {
  Json values = Json::array();
  for (size_t i = 0; i < array.length; ++i) values.push_back(json_value(array, i));
  return values.dump(-1, ' ', false, Json::error_handler_t::replace);
}

// As a struct column, the batch is written as one object per row, the form that parse_batch reads.
std::string to_json(const RecordBatch& batch) { return to_json(*to_struct(batch)); }

}  // namespace tamber::platform
