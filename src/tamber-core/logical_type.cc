// Converts types to and from the short text in which schemas store them.
#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/utf8.h"
#include "platform/base/ascii.h"
#include "tamber-core/number.h"
#include "tamber-core/schema.h"

namespace tamber {
namespace {

// Limits recursion, since texts come from files. No real type is nested this deep.
constexpr int kMaxNesting = 100;

constexpr std::pair<std::string_view, TypeId> kNames[] = {
    {"null", TypeId::Null},
    {"bool", TypeId::Boolean},
    {"int8", TypeId::Int8},
    {"int16", TypeId::Int16},
    {"int32", TypeId::Int32},
    {"int64", TypeId::Int64},
    {"uint8", TypeId::UInt8},
    {"uint16", TypeId::UInt16},
    {"uint32", TypeId::UInt32},
    {"uint64", TypeId::UInt64},
    {"halffloat", TypeId::Float16},
    {"float", TypeId::Float32},
    {"double", TypeId::Float64},
    {"string", TypeId::Utf8},
    {"large_string", TypeId::LargeUtf8},
    {"binary", TypeId::Binary},
    {"large_binary", TypeId::LargeBinary},
    {"date32:day", TypeId::Date32},
    {"date64:ms", TypeId::Date64},
};

constexpr std::string_view kUnits[] = {"s", "ms", "us", "ns"};

Result<TimeUnit> parse_time_unit(std::string_view text) {
  for (size_t i = 0; i < std::size(kUnits); ++i)
    if (text == kUnits[i]) return static_cast<TimeUnit>(i);
  return fail(kArrowError, fmt::format("Unsupported TimeUnit: {}", text));
}

// Splits at the last ":".
std::optional<std::pair<std::string_view, std::string_view>> split_last(std::string_view text) {
  size_t at = text.rfind(':');
  if (at == std::string_view::npos) return std::nullopt;
  return std::pair(text.substr(0, at), text.substr(at + 1));
}

bool is_offset(std::string_view zone) {
  return zone.size() == 5 && (zone[0] == '+' || zone[0] == '-') && std::ranges::all_of(zone.substr(1), is_digit);
}
// Stores "+05:30" as "+0530", since other programs split these texts at their colons.
std::string stored_zone(std::string zone) {
  std::string short_form = zone.size() == 6 && zone[3] == ':' ? zone.substr(0, 3) + zone.substr(4) : "";
  return is_offset(short_form) ? short_form : zone;
}
std::string zone_of(std::string stored) { return is_offset(stored) ? stored.insert(3, 1, ':') : stored; }

Result<TypePtr> parse(std::string_view text, int nesting) {
  auto unsupported = [&](std::string_view what = "logical") {
    return fail(kSchemaError, fmt::format("Unsupported {} type: {}", what, text));
  };
  if (nesting > kMaxNesting) return unsupported();
  for (const auto& [name, id] : kNames)
    if (text == name) return simple_type(id);

  size_t colon = text.find(':');
  std::string_view form = text.substr(0, colon);
  std::string_view rest = colon == std::string_view::npos ? "" : text.substr(colon + 1);

  if (form == "time32" && (rest == "s" || rest == "ms")) return time32(*parse_time_unit(rest));
  if (form == "time64" && (rest == "us" || rest == "ns")) return time64(*parse_time_unit(rest));
  if (form == "duration")
    if (auto unit = parse_time_unit(rest)) return duration(*unit);

  if (form == "timestamp") {
    size_t end = rest.find(':');
    if (end == std::string_view::npos) return unsupported("timestamp");
    // Older files keep the colon in "+05:30".
    auto unit = TRY(parse_time_unit(rest.substr(0, end)));
    std::string zone = zone_of(std::string(rest.substr(end + 1)));
    return zone == "-" ? timestamp(unit) : timestamp(unit, zone);
  }
  if (form == "decimal") {
    auto scale = split_last(rest);
    auto precision = scale ? split_last(scale->first) : std::nullopt;
    if (!precision || precision->first.contains(':')) return unsupported("decimal");
    int16_t width = TRY(parse_number<int16_t>(precision->first));
    uint8_t digits = TRY(parse_number<uint8_t>(precision->second));
    int8_t places = TRY(parse_number<int8_t>(scale->second));
    if (width == 128) return decimal128(digits, places);
    if (width == 256) return decimal256(digits, places);
    return fail(kSchemaError, fmt::format("Only Decimal128 and Decimal256 is supported. Found {}", width));
  }
  if (form == "dict") {
    // Value type, key type, and an "ordered" flag, which is ignored. The value type may contain colons.
    auto flag = split_last(rest);
    auto key = flag ? split_last(flag->first) : std::nullopt;
    if (!key) return unsupported("dictionary");
    TypePtr value_type = TRY(parse(key->first, nesting + 1));
    TypePtr key_type = TRY(parse(key->second, nesting + 1));
    if (!is_integer(key_type->id)) return unsupported("dictionary");
    return dictionary(std::move(key_type), std::move(value_type));
  }
  if (form == "fixed_size_list") {
    auto size = split_last(rest);
    if (!size) return unsupported();
    int32_t items = TRY(parse_number<int32_t>(size->second));
    if (items < 0) return unsupported();
    if (size->first == kBfloat16) return fixed_size_list(bfloat16_item(), items);
    return fixed_size_list(item_field(TRY(parse(size->first, nesting + 1))), items);
  }
  if (form == "fixed_size_binary" && colon != std::string_view::npos && !rest.contains(':')) {
    int32_t width = TRY(parse_number<int32_t>(rest));
    if (width < 0) return unsupported();
    return fixed_size_binary(width);
  }
  return unsupported();
}

}  // namespace

bool is_bfloat16(const ArrowField& item) {
  auto extension = item.metadata.find(kExtensionNameKey);
  return item.type->id == TypeId::FixedSizeBinary && item.type->size == 2 && extension != item.metadata.end() &&
         extension->second == kBfloat16;
}

ArrowFieldPtr bfloat16_item() {
  return field("item", fixed_size_binary(2), true,
               {{std::string(kExtensionNameKey), std::string(kBfloat16)}, {std::string(kExtensionMetadataKey), ""}});
}

Result<std::string> logical_type(const DataType& type) {
  for (const auto& [name, id] : kNames)
    if (type.id == id) return std::string(name);
  auto unit = kUnits[static_cast<size_t>(type.unit)];
  switch (type.id) {
    case TypeId::Time32: return fmt::format("time32:{}", unit);
    case TypeId::Time64: return fmt::format("time64:{}", unit);
    case TypeId::Duration: return fmt::format("duration:{}", unit);
    case TypeId::Timestamp: return fmt::format("timestamp:{}:{}", unit, stored_zone(type.timezone.value_or("-")));
    case TypeId::FixedSizeBinary: return fmt::format("fixed_size_binary:{}", type.size);
    case TypeId::Decimal128: return fmt::format("decimal:128:{}:{}", type.precision, type.scale);
    case TypeId::Decimal256: return fmt::format("decimal:256:{}:{}", type.precision, type.scale);
    case TypeId::List: return type.item()->type->id == TypeId::Struct ? "list.struct" : "list";
    case TypeId::LargeList: return type.item()->type->id == TypeId::Struct ? "large_list.struct" : "large_list";
    case TypeId::Struct: return "struct";
    case TypeId::FixedSizeList:
      return fmt::format("fixed_size_list:{}:{}",
                         is_bfloat16(*type.item()) ? std::string(kBfloat16) : TRY(logical_type(*type.item()->type)),
                         type.size);
    case TypeId::Dictionary:
      return fmt::format("dict:{}:{}:false", TRY(logical_type(*type.value)), TRY(logical_type(*type.key)));
    default: return fail(kSchemaError, fmt::format("Unsupported data type: {}", type.display()));
  }
}

Result<TypePtr> parse_logical_type(std::string_view text) { return parse(text, 0); }

Result<> check_readable_by_others(const Schema& schema) {
  // Manifests have no place for other texts: nobody could open the table.
  auto are_texts = [](const Metadata& metadata) {
    return std::ranges::all_of(metadata, [](auto& entry) { return platform::is_utf8(entry.first); });
  };
  if (!are_texts(schema.metadata)) return fail(kSchemaError, "A key of the metadata is not UTF-8");
  for (const Field* field : schema.all_fields()) {
    if (!are_texts(field->metadata)) return fail(kSchemaError, "A key of the metadata is not UTF-8");
    if (auto name = field->metadata.find(kExtensionNameKey);
        name != field->metadata.end() && !platform::is_utf8(name->second))
      return fail(kSchemaError, fmt::format("The extension type of column {} is not UTF-8", field->name));
    TypePtr type = field->type();
    std::string values = type->id == TypeId::Dictionary ? TRY(logical_type(*type->value)) : "";
    if (std::ranges::count(values, ':') > 0)
      return fail(kSchemaError, fmt::format("Column {} is a dictionary of {}, which no other program could read",
                                            field->name, type->value->display()));
    const DataType* items = type.get();
    int levels = 0;
    for (; items->id == TypeId::FixedSizeList; ++levels) items = items->item()->type.get();
    if (levels > 15)  // readers refuse descriptions of pages that are nested more deeply
      return fail(kNotSupported, fmt::format("Column {} has lists nested too deeply", field->name));
    if (std::string zone = items->timezone.value_or(""); stored_zone(zone).contains(':'))
      return fail(kSchemaError,
                  fmt::format("Column {} has the time zone {}, which no other program could read", field->name, zone));
  }
  return {};
}

}  // namespace tamber
