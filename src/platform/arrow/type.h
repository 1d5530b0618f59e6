// Arrow's types, fields and schemas: immutable, shared, compared by value.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform {

enum class TypeId : uint8_t {
  Null,
  Boolean,
  Int8,
  Int16,
  Int32,
  Int64,
  UInt8,
  UInt16,
  UInt32,
  UInt64,
  Float16,
  Float32,
  Float64,
  Decimal128,
  Decimal256,
  Date32,
  Date64,
  Time32,
  Time64,
  Timestamp,
  Duration,
  IntervalYearMonth,
  IntervalDayTime,
  IntervalMonthDayNano,
  Binary,
  LargeBinary,
  Utf8,
  LargeUtf8,
  FixedSizeBinary,
  List,
  LargeList,
  FixedSizeList,
  Struct,
  Dictionary,
  // Not supported. Listed so that errors can name them; no array has one of these.
  BinaryView,
  Utf8View,
  ListView,
  LargeListView,
  Map,
  Union,
  RunEndEncoded,
};

enum class TimeUnit : uint8_t { Second, Millisecond, Microsecond, Nanosecond };

class DataType;
struct ArrowField;
struct ArrowSchema;
using TypePtr = std::shared_ptr<const DataType>;
using ArrowFieldPtr = std::shared_ptr<const ArrowField>;
using ArrowSchemaPtr = std::shared_ptr<const ArrowSchema>;
using Metadata = std::map<std::string, std::string, std::less<>>;

class DataType {
 public:
  TypeId id;
  TimeUnit unit = TimeUnit::Second;     // Time32, Time64, Timestamp, Duration
  std::optional<std::string> timezone;  // Timestamp
  int32_t size = 0;                     // FixedSizeBinary: bytes; FixedSizeList: items
  uint8_t precision = 0;                // decimals
  int8_t scale = 0;
  std::vector<ArrowFieldPtr> fields;  // Struct: its columns; lists: the item
  TypePtr key, value;                 // Dictionary

  explicit DataType(TypeId id) : id(id) {}

  const ArrowFieldPtr& item() const { return fields[0]; }

  // Deep, with names, nullability and metadata of nested fields.
  bool operator==(const DataType& other) const;

  // "Int32", "Timestamp(Microsecond, Some("UTC"))", "List(Field { … })": appears in errors.
  std::string display() const;
};

struct ArrowField {
  std::string name;
  TypePtr type;
  bool nullable = true;
  Metadata metadata = {};
  bool dictionary_ordered = false;  // a hint of Arrow's; no part of equality

  bool operator==(const ArrowField& other) const;
  std::string display() const;

  ArrowFieldPtr renamed(std::string name) const;
  ArrowFieldPtr with_type(TypePtr type) const;
  ArrowFieldPtr with_nullable(bool nullable) const;
};

struct ArrowSchema {
  std::vector<ArrowFieldPtr> fields;
  Metadata metadata = {};

  bool operator==(const ArrowSchema& other) const;
  std::string display() const;
  // The first field of this name.
  std::optional<size_t> index_of(std::string_view name) const;
  ArrowSchemaPtr with_metadata(Metadata metadata) const;
};

// A column, or a field nested in one: the exact names from the top down. Names may contain dots, so a dotted text could
// be ambiguous.
using ColumnPath = std::vector<std::string>;

ArrowFieldPtr field(std::string name, TypePtr type, bool nullable = true, Metadata metadata = {});
ArrowSchemaPtr schema(std::vector<ArrowFieldPtr> fields, Metadata metadata = {});

// Types without parameters are shared objects: any TypeId that needs none.
TypePtr simple_type(TypeId id);
inline TypePtr null_type() { return simple_type(TypeId::Null); }
inline TypePtr boolean() { return simple_type(TypeId::Boolean); }
inline TypePtr int8() { return simple_type(TypeId::Int8); }
inline TypePtr int16() { return simple_type(TypeId::Int16); }
inline TypePtr int32() { return simple_type(TypeId::Int32); }
inline TypePtr int64() { return simple_type(TypeId::Int64); }
inline TypePtr uint8() { return simple_type(TypeId::UInt8); }
inline TypePtr uint16() { return simple_type(TypeId::UInt16); }
inline TypePtr uint32() { return simple_type(TypeId::UInt32); }
inline TypePtr uint64() { return simple_type(TypeId::UInt64); }
inline TypePtr float16() { return simple_type(TypeId::Float16); }
inline TypePtr float32() { return simple_type(TypeId::Float32); }
inline TypePtr float64() { return simple_type(TypeId::Float64); }
inline TypePtr date32() { return simple_type(TypeId::Date32); }
inline TypePtr date64() { return simple_type(TypeId::Date64); }
inline TypePtr utf8() { return simple_type(TypeId::Utf8); }
inline TypePtr large_utf8() { return simple_type(TypeId::LargeUtf8); }
inline TypePtr binary() { return simple_type(TypeId::Binary); }
inline TypePtr large_binary() { return simple_type(TypeId::LargeBinary); }
TypePtr time32(TimeUnit unit);
TypePtr time64(TimeUnit unit);
TypePtr timestamp(TimeUnit unit, std::optional<std::string> timezone = {});
TypePtr duration(TimeUnit unit);
TypePtr decimal128(uint8_t precision, int8_t scale);
TypePtr decimal256(uint8_t precision, int8_t scale);
TypePtr fixed_size_binary(int32_t width);
TypePtr list(ArrowFieldPtr item);
TypePtr large_list(ArrowFieldPtr item);
TypePtr fixed_size_list(ArrowFieldPtr item, int32_t size);
TypePtr struct_type(std::vector<ArrowFieldPtr> fields);
TypePtr dictionary(TypePtr key, TypePtr value);
// A list's item field with the conventional name: "item", nullable.
inline ArrowFieldPtr item_field(TypePtr type) { return field("item", std::move(type)); }

// Memory layout of a type's values. Kernels are written once for each layout.
enum class Layout : uint8_t {
  Null,     // nothing but a length
  Bits,     // Boolean
  Fixed,    // byte_width() bytes per value
  Bytes32,  // Binary, Utf8: 32-bit offsets into bytes
  Bytes64,  // LargeBinary, LargeUtf8
  List32,   // 32-bit offsets into a child
  List64,
  FixedList,   // `size` items per row in a child
  Struct,      // one child per field
  Dictionary,  // fixed-width keys and a shared dictionary
};
Layout layout_of(const DataType& type);

// Bytes per value of a Fixed layout, of a dictionary's key, or of a FixedSizeList of such values; otherwise nullopt.
std::optional<size_t> byte_width(const DataType& type);

bool is_integer(TypeId id);
bool is_signed_integer(TypeId id);
bool is_floating(TypeId id);
bool is_decimal(TypeId id);
bool is_numeric(TypeId id);        // integers, floats and decimals
bool is_temporal(TypeId id);       // dates, times, timestamps, durations
bool is_text(TypeId id);           // Utf8, LargeUtf8
bool is_bytes(TypeId id);          // Binary, LargeBinary
bool is_list(TypeId id);           // List, LargeList, FixedSizeList
bool is_variable_list(TypeId id);  // List, LargeList
bool is_nested(TypeId id);         // lists, structs, maps, unions

// Calls visit with a value of the integer type that stores a width: 1, 2, 4 or 8 bytes.
template <class Visit>
decltype(auto) visit_width(size_t width, Visit&& visit) {
  switch (width) {
    case 1: return visit(uint8_t());
    case 2: return visit(uint16_t());
    case 4: return visit(uint32_t());
    default: return visit(uint64_t());
  }
}

// Errors of this layer, as users read them.
inline constexpr ErrorKind kArrowSchema{"SchemaError", "Schema error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kInvalidArgument{"InvalidArgumentError", "Invalid argument error: {message}",
                                            ErrorDomain::Arrow};
// The texts or lists of these rows are too long together for the 32-bit offsets of one batch. Fewer rows may fit.
inline constexpr ErrorKind kBatchTooLarge{"BatchTooLarge", "{message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kArrowParse{"ParseError", "Parser error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kCast{"CastError", "Cast error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kCompute{"ComputeError", "Compute error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kIpc{"IpcError", "Ipc error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kArrowIo{"IoError", "Io error: {message}", ErrorDomain::Arrow};
inline constexpr ErrorKind kDivideByZero{"DivideByZero", "Divide by zero error", ErrorDomain::Arrow};
inline constexpr ErrorKind kArithmeticOverflow{"ArithmeticOverflow", "Arithmetic overflow: {message}",
                                               ErrorDomain::Arrow};
inline constexpr ErrorKind kKeyOverflow{"DictionaryKeyOverflowError", "Dictionary key bigger than the key type",
                                        ErrorDomain::Arrow};
inline constexpr ErrorKind kArrowNotYet{"NotYetImplemented", "Not yet implemented: {message}", ErrorDomain::Arrow};

inline std::unexpected<Error> batch_too_large(std::source_location where = std::source_location::current()) {
  return fail(kBatchTooLarge, "A single batch had more than i32::MAX values and so a large container type is required",
              where);
}

}  // namespace tamber::platform
