/*
 * Builds, compares and prints Arrow types, fields and schemas, and tells the layout, width and
 * family of a type. The factories fill a DataType by value and then put it behind a pointer to
 * const, so one object can be shared by many owners and a change means a copy. Equality and
 * display() recurse from a schema through its fields into their types and the fields nested there;
 * equality stops early where both sides hold the same pointer. The name table and the range checks
 * at the end depend on the order of the enumerators in TypeId.
 */
#include "platform/arrow/type.h"

#include <fmt/format.h>

#include <array>

namespace tamber::platform {
namespace {

// Indexed by TypeId, so the entries must keep the order of the enumerators, one for each: List is
// enumerator 29 and entry 29. The repeated "Interval" entries hold the places of three ids that
// DataType::display() spells out itself. The length also sizes the table in simple_type().
constexpr std::string_view kNames[] = {
    "Null",      "Boolean",       "Int8",       "Int16",      "Int32",           "Int64",
    "UInt8",     "UInt16",        "UInt32",     "UInt64",     "Float16",         "Float32",
    "Float64",   "Decimal128",    "Decimal256", "Date32",     "Date64",          "Time32",
    "Time64",    "Timestamp",     "Duration",   "Interval",   "Interval",        "Interval",
    "Binary",    "LargeBinary",   "Utf8",       "LargeUtf8",  "FixedSizeBinary", "List",
    "LargeList", "FixedSizeList", "Struct",     "Dictionary", "BinaryView",      "Utf8View",
    "ListView",  "LargeListView", "Map",        "Union",      "RunEndEncoded"};
constexpr std::string_view kUnits[] = {"Second", "Millisecond", "Microsecond", "Nanosecond"};

template <class T, class Same>
bool same_items(const std::vector<T>& left, const std::vector<T>& right, Same same) {
  // The sizes must be compared first: std::equal() with three iterators reads as many items from
  // right as left has.
  return left.size() == right.size() && std::equal(left.begin(), left.end(), right.begin(), same);
}

// Unless both pointers are the same, neither may be null, as both are dereferenced.
bool same_field(const ArrowFieldPtr& a, const ArrowFieldPtr& b) { return a == b || *a == *b; }

DataType with_unit(TypeId id, TimeUnit unit) {
  DataType type(id);
  type.unit = unit;
  return type;
}

TypePtr shared(DataType type) { return std::make_shared<const DataType>(std::move(type)); }

// The item becomes fields[0], which is where DataType::item() reads it.
DataType with_items(TypeId id, ArrowFieldPtr item) {
  DataType type(id);
  type.fields.push_back(std::move(item));
  return type;
}

DataType decimal(TypeId id, uint8_t precision, int8_t scale) {
  DataType type(id);
  type.precision = precision;
  type.scale = scale;
  return type;
}

std::string join(const std::vector<ArrowFieldPtr>& fields) {
  std::string text;
  // The text is empty only before the first field, because a displayed field never is, so this
  // puts separators just between fields.
  for (const auto& field : fields) text += (text.empty() ? "" : ", ") + field->display();
  return text;
}

std::string display(const Metadata& metadata) {
  std::string text;
  for (const auto& [key, value] : metadata)
    text += fmt::format("{}\"{}\": \"{}\"", text.empty() ? "" : ", ", key, value);
  return "{" + text + "}";
}

}  // namespace

bool DataType::operator==(const DataType& other) const {
  if (this == &other) return true;
  // Types other than Dictionary leave key and value null. Two nulls are equal, and a null beside a
  // set pointer is unequal without being dereferenced.
  auto same_type = [](const TypePtr& a, const TypePtr& b) { return a == b || (a && b && *a == *b); };
  // Every parameter is compared whatever the id is. That works because the factories leave
  // parameters that a type does not use at their defaults, which are equal on both sides.
  return id == other.id && unit == other.unit && timezone == other.timezone && size == other.size &&
         precision == other.precision && scale == other.scale && same_items(fields, other.fields, same_field) &&
         same_type(key, other.key) && same_type(value, other.value);
}

std::string DataType::display() const {
  auto name = kNames[static_cast<size_t>(id)];
  // Looked up before the switch for all types: unit defaults to Second, so the index is valid even
  // where the type has no unit.
  auto unit_name = kUnits[static_cast<size_t>(unit)];
  switch (id) {
    case TypeId::Time32:
    case TypeId::Time64:
    case TypeId::Duration: return fmt::format("{}({})", name, unit_name);
    case TypeId::Timestamp:
      return timezone ? fmt::format("Timestamp({}, Some(\"{}\"))", unit_name, *timezone)
                      : fmt::format("Timestamp({}, None)", unit_name);
    case TypeId::Decimal128:
    case TypeId::Decimal256: return fmt::format("{}({}, {})", name, precision, scale);
    case TypeId::IntervalYearMonth: return "Interval(YearMonth)";
    case TypeId::IntervalDayTime: return "Interval(DayTime)";
    case TypeId::IntervalMonthDayNano: return "Interval(MonthDayNano)";
    case TypeId::FixedSizeBinary: return fmt::format("{}({})", name, size);
    case TypeId::List:
    case TypeId::LargeList: return fmt::format("{}({})", name, item()->display());
    case TypeId::FixedSizeList: return fmt::format("{}({}, {})", name, item()->display(), size);
    case TypeId::Struct: return fmt::format("Struct([{}])", join(fields));
    case TypeId::Dictionary: return fmt::format("Dictionary({}, {})", key->display(), value->display());
    // Types without parameters print their bare name, and so do the unsupported ones, whose
    // parameters would not show.
    default: return std::string(name);
  }
}

bool ArrowField::operator==(const ArrowField& other) const {
  return name == other.name && nullable == other.nullable && metadata == other.metadata &&
         (type == other.type || *type == *other.type);
}

std::string ArrowField::display() const {
  return fmt::format("Field {{ name: \"{}\", data_type: {}, nullable: {}, metadata: {} }}", name, type->display(),
                     nullable, platform::display(metadata));
}

// Copies the whole field, including metadata and dictionary_ordered, and changes the copy before
// it is returned as const. Other holders of this field see no change, and the type object stays
// shared.
ArrowFieldPtr ArrowField::renamed(std::string to) const {
  auto copy = std::make_shared<ArrowField>(*this);
  copy->name = std::move(to);
  return copy;
}
ArrowFieldPtr ArrowField::with_type(TypePtr to) const {
  auto copy = std::make_shared<ArrowField>(*this);
  copy->type = std::move(to);
  return copy;
}
ArrowFieldPtr ArrowField::with_nullable(bool to) const {
  auto copy = std::make_shared<ArrowField>(*this);
  copy->nullable = to;
  return copy;
}

bool ArrowSchema::operator==(const ArrowSchema& other) const {
  return this == &other || (metadata == other.metadata && same_items(fields, other.fields, same_field));
}

std::string ArrowSchema::display() const {
  return fmt::format("Schema {{ fields: [{}], metadata: {} }}", join(fields), platform::display(metadata));
}

// A linear scan that compares names exactly, with case. Later fields of the same name can't be
// found this way.
std::optional<size_t> ArrowSchema::index_of(std::string_view name) const {
  for (size_t i = 0; i < fields.size(); ++i)
    if (fields[i]->name == name) return i;
  return std::nullopt;
}

ArrowSchemaPtr ArrowSchema::with_metadata(Metadata to) const {
  // Copies the vector of pointers but not the fields, so comparing them with the old schema's ends
  // at equal pointers.
  return std::make_shared<const ArrowSchema>(ArrowSchema{fields, std::move(to)});
}

ArrowFieldPtr field(std::string name, TypePtr type, bool nullable, Metadata metadata) {
  return std::make_shared<const ArrowField>(
      ArrowField{std::move(name), std::move(type), nullable, std::move(metadata)});
}
ArrowSchemaPtr schema(std::vector<ArrowFieldPtr> fields, Metadata metadata) {
  return std::make_shared<const ArrowSchema>(ArrowSchema{std::move(fields), std::move(metadata)});
}

TypePtr simple_type(TypeId id) {
  // Made once, on first use, and never freed, so it stays usable while other static objects are
  // destroyed. Repeated calls return the same object for an id, which lets comparisons end at the
  // pointers.
  static const auto* types = [] {
    auto* made = new std::array<TypePtr, std::size(kNames)>;
    // Ids that take parameters get an entry too, but with defaults: Timestamp would be in seconds
    // without a timezone, and List has no fields, so calling item() on it would read past the end
    // of an empty vector.
    for (size_t i = 0; i < made->size(); ++i) (*made)[i] = std::make_shared<const DataType>(static_cast<TypeId>(i));
    return made;
  }();
  return (*types)[static_cast<size_t>(id)];
}

TypePtr time32(TimeUnit unit) { return shared(with_unit(TypeId::Time32, unit)); }
TypePtr time64(TimeUnit unit) { return shared(with_unit(TypeId::Time64, unit)); }
TypePtr duration(TimeUnit unit) { return shared(with_unit(TypeId::Duration, unit)); }
TypePtr timestamp(TimeUnit unit, std::optional<std::string> timezone) {
  DataType type = with_unit(TypeId::Timestamp, unit);
  type.timezone = std::move(timezone);
  return shared(std::move(type));
}
TypePtr decimal128(uint8_t precision, int8_t scale) { return shared(decimal(TypeId::Decimal128, precision, scale)); }
TypePtr decimal256(uint8_t precision, int8_t scale) { return shared(decimal(TypeId::Decimal256, precision, scale)); }
TypePtr fixed_size_binary(int32_t width) {
  DataType type(TypeId::FixedSizeBinary);
  type.size = width;
  return shared(std::move(type));
}
TypePtr list(ArrowFieldPtr item) { return shared(with_items(TypeId::List, std::move(item))); }
TypePtr large_list(ArrowFieldPtr item) { return shared(with_items(TypeId::LargeList, std::move(item))); }
TypePtr fixed_size_list(ArrowFieldPtr item, int32_t size) {
  DataType type = with_items(TypeId::FixedSizeList, std::move(item));
  type.size = size;
  return shared(std::move(type));
}
TypePtr struct_type(std::vector<ArrowFieldPtr> fields) {
  DataType type(TypeId::Struct);
  type.fields = std::move(fields);
  return shared(std::move(type));
}
TypePtr dictionary(TypePtr key, TypePtr value) {
  DataType type(TypeId::Dictionary);
  type.key = std::move(key);
  type.value = std::move(value);
  return shared(std::move(type));
}

// The default takes all fixed-width types, from integers to FixedSizeBinary. It also takes the
// unsupported ids, for which byte_width() returns nullopt, so a Fixed result alone does not prove
// that there is a width.
Layout layout_of(const DataType& type) {
  switch (type.id) {
    case TypeId::Null: return Layout::Null;
    case TypeId::Boolean: return Layout::Bits;
    case TypeId::Binary:
    case TypeId::Utf8: return Layout::Bytes32;
    case TypeId::LargeBinary:
    case TypeId::LargeUtf8: return Layout::Bytes64;
    case TypeId::List: return Layout::List32;
    case TypeId::LargeList: return Layout::List64;
    case TypeId::FixedSizeList: return Layout::FixedList;
    case TypeId::Struct: return Layout::Struct;
    case TypeId::Dictionary: return Layout::Dictionary;
    default: return Layout::Fixed;
  }
}

// Boolean has no width here because its values are bits. Types with offsets, and Struct, have none
// either.
std::optional<size_t> byte_width(const DataType& type) {
  switch (type.id) {
    case TypeId::Int8:
    case TypeId::UInt8: return 1;
    case TypeId::Int16:
    case TypeId::UInt16:
    case TypeId::Float16: return 2;
    case TypeId::Int32:
    case TypeId::UInt32:
    case TypeId::Float32:
    case TypeId::Date32:
    case TypeId::Time32:
    case TypeId::IntervalYearMonth: return 4;
    case TypeId::Int64:
    case TypeId::UInt64:
    case TypeId::Float64:
    case TypeId::Date64:
    case TypeId::Time64:
    case TypeId::Timestamp:
    case TypeId::Duration:
    case TypeId::IntervalDayTime: return 8;
    case TypeId::IntervalMonthDayNano:
    case TypeId::Decimal128: return 16;
    case TypeId::Decimal256: return 32;
    case TypeId::FixedSizeBinary: return static_cast<size_t>(type.size);
    // Rows of a dictionary store only keys: with Int8 keys the width is 1, however long the values
    // are.
    case TypeId::Dictionary: return byte_width(*type.key);
    case TypeId::FixedSizeList:
      // Recurses into the item type: 3 Float32 items give 4 * 3 = 12 bytes, and a list of 2 such
      // lists gives 24. Items without a width, such as Utf8 or Boolean, leave the list without
      // one.
      if (auto width = byte_width(*type.item()->type)) return *width * static_cast<size_t>(type.size);
      return std::nullopt;
    default: return std::nullopt;
  }
}

// This and the other range checks rely on the order of TypeId. An enumerator inserted between the
// bounds of a range joins that family silently.
bool is_integer(TypeId id) { return id >= TypeId::Int8 && id <= TypeId::UInt64; }
bool is_signed_integer(TypeId id) { return id >= TypeId::Int8 && id <= TypeId::Int64; }
bool is_floating(TypeId id) { return id >= TypeId::Float16 && id <= TypeId::Float64; }
bool is_decimal(TypeId id) { return id == TypeId::Decimal128 || id == TypeId::Decimal256; }
bool is_numeric(TypeId id) { return id >= TypeId::Int8 && id <= TypeId::Decimal256; }
// Ends at Duration, so the three interval types that follow it are not temporal here.
bool is_temporal(TypeId id) { return id >= TypeId::Date32 && id <= TypeId::Duration; }
bool is_text(TypeId id) { return id == TypeId::Utf8 || id == TypeId::LargeUtf8; }
bool is_bytes(TypeId id) { return id == TypeId::Binary || id == TypeId::LargeBinary; }
bool is_list(TypeId id) { return id >= TypeId::List && id <= TypeId::FixedSizeList; }
bool is_variable_list(TypeId id) { return id == TypeId::List || id == TypeId::LargeList; }
bool is_nested(TypeId id) {
  // Two ranges, because Dictionary, BinaryView and Utf8View lie between Struct and ListView and
  // are not nested. RunEndEncoded, after Union, is left out too.
  return (id >= TypeId::List && id <= TypeId::Struct) || (id >= TypeId::ListView && id <= TypeId::Union);
}

}  // namespace tamber::platform
