/*
 * Converts a schema between the in-memory Arrow form and the flatbuffers tables of the IPC format,
 * in both directions. The two directions meet in a tree that mirrors the nested fields and holds
 * the dictionary id of each encoded one. Reading builds that tree bottom-up from a stored schema,
 * checks what it finds and keeps the stored ids; one allowance for text is passed by reference
 * through the whole walk. A schema made in memory first gets its ids from `number_dictionaries`,
 * and then `write_schema` stores the tree, finishing inner objects before the tables that refer to
 * them.
 */
#include "platform/arrow/ipc_schema.h"

#include <fmt/format.h>

#include "platform/arrow/utf8.h"

namespace tamber::platform {
namespace {

using flatbuffers::FlatBufferBuilder;
using flatbuffers::Offset;

// Strips dictionary encoding down to the type of the values, through several layers if they are
// nested. The result refers into `type`, so it lives no longer than that.
const DataType& plain(const DataType& type) { return type.id == TypeId::Dictionary ? plain(*type.value) : type; }

// Hands out ids depth-first, a parent before its children. All calls for one schema share `next`,
// which keeps ids unique across columns: a dictionary column, a struct holding a dictionary field
// and another dictionary column get 0, 1 and 2.
IpcField number(const ArrowFieldPtr& field, int64_t& next) {
  IpcField numbered{field};
  const DataType* type = field->type.get();
  if (type->id == TypeId::Dictionary) {
    numbered.dictionary = next++;
    // The children of an encoded field are those of its values, so a dictionary of structs still
    // gets a node for each struct field.
    type = type->value.get();
  }
  for (const auto& child : type->fields) numbered.children.push_back(number(child, next));
  return numbered;
}

// Returns the bare error rather than a `Result`, so that functions with different result types can
// all return it.
std::unexpected<Error> unknown(std::string what) { return fail(kIpc, "the schema has " + std::move(what)); }

Result<TypePtr> integer_type(const ipc::Int& type) {
  // The row is the signedness and the column the width: a signed 16-bit integer is `ids[1][1]`,
  // Int16.
  constexpr TypeId ids[2][4] = {{TypeId::UInt8, TypeId::UInt16, TypeId::UInt32, TypeId::UInt64},
                                {TypeId::Int8, TypeId::Int16, TypeId::Int32, TypeId::Int64}};
  switch (type.bit_width()) {
    case 8: return simple_type(ids[type.is_signed()][0]);
    case 16: return simple_type(ids[type.is_signed()][1]);
    case 32: return simple_type(ids[type.is_signed()][2]);
    case 64: return simple_type(ids[type.is_signed()][3]);
    default: return unknown(fmt::format("integers of {} bits", type.bit_width()));
  }
}

// Tables may share a text, so a few kilobytes could stand for gigabytes. `text_budget` is what all texts may take.
Result<std::string> read_text(const flatbuffers::String* stored, uint64_t& text_budget) {
  // Flatbuffers gives a null pointer for an absent string. It reads as empty and costs nothing.
  if (!stored) return "";
  // Compared before subtracting, since the unsigned budget would otherwise wrap around to a huge
  // value. The charge also comes before the copy, and a text that several tables share is charged
  // at each reading.
  if (stored->size() > text_budget) return unknown("more texts than fit into it");
  text_budget -= stored->size();
  if (!is_utf8(stored->string_view())) return unknown("a text that is not UTF-8");
  return stored->str();
}

// Entries without a key are skipped, a missing value becomes an empty text, and of entries with
// the same key the last one wins.
Result<Metadata> read_metadata(const flatbuffers::Vector<Offset<ipc::KeyValue>>* entries, uint64_t& text_budget) {
  Metadata metadata;
  if (entries)
    for (const auto* entry : *entries)
      if (entry->key())
        metadata[TRY(read_text(entry->key(), text_budget))] = TRY(read_text(entry->value(), text_budget));
  return metadata;
}

// A stored enum can hold a number outside its declared values, so the range is checked before the
// cast. The cast needs `TimeUnit` to number its units as `ipc::Unit` does; `write_type` relies on
// the same when casting back.
Result<TimeUnit> time_unit(ipc::Unit unit) {
  if (unit < ipc::Unit::Second || unit > ipc::Unit::Nanosecond) return unknown("an unknown unit of time");
  return static_cast<TimeUnit>(unit);
}

// The stored type, without its dictionary encoding.
Result<TypePtr> read_type(const ipc::Field& field, const std::vector<IpcField>& children, uint64_t& text_budget) {
  // Called from the list cases alone, because other types may have any number of children here.
  // Zero children fail just as two do.
  auto one_child = [&]() -> Result<ArrowFieldPtr> {
    if (children.size() != 1) return unknown(fmt::format("a list with {} kinds of items", children.size()));
    return children[0].field;
  };
  // The flatbuffers verifier accepts a union's tag without its value.
  if (!field.type() && field.type_type() != ipc::Type::NONE) return unknown("a column without its type");
  switch (field.type_type()) {
    case ipc::Type::Null: return null_type();
    case ipc::Type::Int: return integer_type(*field.type_as_Int());
    case ipc::Type::FloatingPoint:
      switch (field.type_as_FloatingPoint()->precision()) {
        case ipc::Precision::Half: return float16();
        case ipc::Precision::Single: return float32();
        case ipc::Precision::Double: return float64();
        default: return unknown("floats of unknown precision");
      }
    case ipc::Type::Binary: return binary();
    case ipc::Type::LargeBinary: return large_binary();
    case ipc::Type::Utf8: return utf8();
    case ipc::Type::LargeUtf8: return large_utf8();
    case ipc::Type::Bool: return boolean();
    case ipc::Type::Decimal: {
      auto& decimal = *field.type_as_Decimal();
      // Any width other than 128 gets 76 here, and the check below then rejects all but 256. After
      // it, `most == 38` is the same as a width of 128. Thus 39 digits fail in 128 bits but pass
      // in 256.
      int most = decimal.bit_width() == 128 ? 38 : 76;
      if ((decimal.bit_width() != 128 && decimal.bit_width() != 256) || decimal.precision() < 1 ||
          decimal.precision() > most || decimal.scale() < -most || decimal.scale() > most)
        return unknown(fmt::format("decimals of {} bits with {} digits, {} of them fractional", decimal.bit_width(),
                                   decimal.precision(), decimal.scale()));
      // The casts lose nothing, as the check has limited precision to 1 to 76 and scale to -76 to
      // 76.
      return (most == 38 ? decimal128 : decimal256)(static_cast<uint8_t>(decimal.precision()),
                                                    static_cast<int8_t>(decimal.scale()));
    }
    case ipc::Type::Date: return field.type_as_Date()->unit() == ipc::DateUnit::Day ? date32() : date64();
    case ipc::Type::Time: {
      auto unit = TRY(time_unit(field.type_as_Time()->unit()));
      // Relies on `TimeUnit` running from coarse to fine. Seconds and milliseconds take 32 bits,
      // finer units 64, so microseconds stored with 32 bits are refused.
      bool narrow = unit <= TimeUnit::Millisecond;
      if (field.type_as_Time()->bit_width() != (narrow ? 32 : 64))
        return unknown("a time whose width and unit disagree");
      return narrow ? time32(unit) : time64(unit);
    }
    case ipc::Type::Timestamp: {
      auto& moment = *field.type_as_Timestamp();
      // `read_text` would turn a missing zone into an empty text, so the pointer is tested first
      // and a timestamp without a zone stays distinct from one with an empty zone.
      std::optional<std::string> zone;
      if (moment.timezone()) zone = TRY(read_text(moment.timezone(), text_budget));
      return timestamp(TRY(time_unit(moment.unit())), std::move(zone));
    }
    case ipc::Type::Duration: return duration(TRY(time_unit(field.type_as_Duration()->unit())));
    case ipc::Type::Interval:
      switch (field.type_as_Interval()->unit()) {
        case ipc::IntervalUnit::YearMonth: return simple_type(TypeId::IntervalYearMonth);
        case ipc::IntervalUnit::DayTime: return simple_type(TypeId::IntervalDayTime);
        case ipc::IntervalUnit::MonthDayNano: return simple_type(TypeId::IntervalMonthDayNano);
        default: return unknown("an unknown kind of interval");
      }
    case ipc::Type::FixedSizeBinary:
      // The stored width is signed. Zero is accepted.
      if (field.type_as_FixedSizeBinary()->width() < 0) return unknown("binary values of negative size");
      return fixed_size_binary(field.type_as_FixedSizeBinary()->width());
    case ipc::Type::List: return list(TRY(one_child()));
    case ipc::Type::LargeList: return large_list(TRY(one_child()));
    case ipc::Type::FixedSizeList:
      if (field.type_as_FixedSizeList()->size() < 0) return unknown("lists of negative size");
      return fixed_size_list(TRY(one_child()), field.type_as_FixedSizeList()->size());
    case ipc::Type::Struct: {
      std::vector<ArrowFieldPtr> fields;
      for (const auto& child : children) fields.push_back(child.field);
      return struct_type(std::move(fields));
    }
    default:
      // A different error code from `unknown`: this one is for type tags without a case above,
      // including a field with no type at all, rather than for contradictory contents.
      return fail(kArrowNotYet,
                  fmt::format("column \"{}\" has type {}, which is not supported",
                              field.name() ? field.name()->str() : "", ipc::EnumNameType(field.type_type())));
  }
}

// Children come first because `read_type` builds lists and structs from the finished child fields.
// The first failure anywhere below ends the whole read.
Result<IpcField> read_field(const ipc::Field& stored, uint64_t& text_budget) {
  IpcField result;
  if (stored.children())
    for (const auto* child : *stored.children()) result.children.push_back(TRY(read_field(*child, text_budget)));
  std::string name = TRY(read_text(stored.name(), text_budget));
  TypePtr type = TRY(read_type(stored, result.children, text_budget));
  Metadata metadata = TRY(read_metadata(stored.metadata(), text_budget));
  ArrowField field{std::move(name), std::move(type), stored.nullable(), std::move(metadata)};
  // Tested while `field.type` is still the type of the values, so a dictionary of nulls becomes
  // nullable as well.
  if (field.type->id == TypeId::Null) field.nullable = true;  // some writers declare null columns as not nullable
  if (const auto* encoding = stored.dictionary()) {
    // The stored id is kept as it is, not renumbered, because dictionary batches refer to their
    // field by it.
    result.dictionary = encoding->id();
    // Wraps the value type read above. An encoding that names no key type means signed 32-bit
    // indices.
    field.type = dictionary(encoding->key() ? TRY(integer_type(*encoding->key())) : int32(), field.type);
    field.dictionary_ordered = encoding->ordered();
  }
  // The field becomes const and shared here, so every change to it has to happen before this line.
  result.field = std::make_shared<const ArrowField>(std::move(field));
  return result;
}

// Returns the union's tag together with its value, since a field stores both. Expects a type
// already stripped by `plain`, and leaves children to `write_field`.
std::pair<ipc::Type, Offset<void>> write_type(FlatBufferBuilder& to, const DataType& type) {
  // Means something just for the time, timestamp and duration cases; the others ignore it.
  auto unit = static_cast<ipc::Unit>(type.unit);
  auto integer = [&](int bits, bool is_signed) {
    return std::pair(ipc::Type::Int, ipc::CreateInt(to, bits, is_signed).Union());
  };
  auto floating = [&](ipc::Precision precision) {
    return std::pair(ipc::Type::FloatingPoint, ipc::CreateFloatingPoint(to, precision).Union());
  };
  auto interval = [&](ipc::IntervalUnit kind) {
    return std::pair(ipc::Type::Interval, ipc::CreateInterval(to, kind).Union());
  };
  switch (type.id) {
    case TypeId::Boolean: return {ipc::Type::Bool, ipc::CreateBool(to).Union()};
    case TypeId::Int8: return integer(8, true);
    case TypeId::Int16: return integer(16, true);
    case TypeId::Int32: return integer(32, true);
    case TypeId::Int64: return integer(64, true);
    case TypeId::UInt8: return integer(8, false);
    case TypeId::UInt16: return integer(16, false);
    case TypeId::UInt32: return integer(32, false);
    case TypeId::UInt64: return integer(64, false);
    case TypeId::Float16: return floating(ipc::Precision::Half);
    case TypeId::Float32: return floating(ipc::Precision::Single);
    case TypeId::Float64: return floating(ipc::Precision::Double);
    case TypeId::Decimal128:
    case TypeId::Decimal256:
      return {ipc::Type::Decimal,
              ipc::CreateDecimal(to, type.precision, type.scale, type.id == TypeId::Decimal128 ? 128 : 256).Union()};
    case TypeId::Date32: return {ipc::Type::Date, ipc::CreateDate(to, ipc::DateUnit::Day).Union()};
    case TypeId::Date64: return {ipc::Type::Date, ipc::CreateDate(to, ipc::DateUnit::Millisecond).Union()};
    case TypeId::Time32: return {ipc::Type::Time, ipc::CreateTime(to, unit, 32).Union()};
    case TypeId::Time64: return {ipc::Type::Time, ipc::CreateTime(to, unit, 64).Union()};
    case TypeId::Timestamp: {
      // A string has to be finished before the table that refers to it is begun. A default offset
      // leaves the zone out, which `read_type` turns back into no zone.
      auto zone = type.timezone ? to.CreateString(*type.timezone) : Offset<flatbuffers::String>();
      return {ipc::Type::Timestamp, ipc::CreateTimestamp(to, unit, zone).Union()};
    }
    case TypeId::Duration: return {ipc::Type::Duration, ipc::CreateDuration(to, unit).Union()};
    case TypeId::IntervalYearMonth: return interval(ipc::IntervalUnit::YearMonth);
    case TypeId::IntervalDayTime: return interval(ipc::IntervalUnit::DayTime);
    case TypeId::IntervalMonthDayNano: return interval(ipc::IntervalUnit::MonthDayNano);
    case TypeId::Binary: return {ipc::Type::Binary, ipc::CreateBinary(to).Union()};
    case TypeId::LargeBinary: return {ipc::Type::LargeBinary, ipc::CreateLargeBinary(to).Union()};
    case TypeId::Utf8: return {ipc::Type::Utf8, ipc::CreateUtf8(to).Union()};
    case TypeId::LargeUtf8: return {ipc::Type::LargeUtf8, ipc::CreateLargeUtf8(to).Union()};
    case TypeId::FixedSizeBinary:
      return {ipc::Type::FixedSizeBinary, ipc::CreateFixedSizeBinary(to, type.size).Union()};
    case TypeId::List: return {ipc::Type::List, ipc::CreateList(to).Union()};
    case TypeId::LargeList: return {ipc::Type::LargeList, ipc::CreateLargeList(to).Union()};
    case TypeId::FixedSizeList: return {ipc::Type::FixedSizeList, ipc::CreateFixedSizeList(to, type.size).Union()};
    case TypeId::Struct: return {ipc::Type::Struct, ipc::CreateStruct(to).Union()};
    // Also catches any id without a case above, so a newly added `TypeId` needs its own case or it
    // is stored as Null.
    default: return {ipc::Type::Null, ipc::CreateNull(to).Union()};
  }
}

Offset<flatbuffers::Vector<Offset<ipc::KeyValue>>> write_metadata(FlatBufferBuilder& to, const Metadata& metadata) {
  // Offset 0 leaves the member out of the table, and `read_metadata` reads that as empty.
  if (metadata.empty()) return 0;
  std::vector<Offset<ipc::KeyValue>> entries;
  for (const auto& [key, value] : metadata) {
    auto stored_key = to.CreateString(key), stored_value = to.CreateString(value);
    entries.push_back(ipc::CreateKeyValue(to, stored_key, stored_value));
  }
  return to.CreateVector(entries);
}

// The builder cannot nest objects, so children, encoding, type, name and metadata are all complete
// before `CreateField` begins its table.
Offset<ipc::Field> write_field(FlatBufferBuilder& to, const IpcField& numbered) {
  const ArrowField& field = *numbered.field;
  std::vector<Offset<ipc::Field>> children;
  for (const auto& child : numbered.children) children.push_back(write_field(to, child));
  // A field without children stores an empty vector, not a missing one.
  auto stored_children = to.CreateVector(children);
  Offset<ipc::DictionaryEncoding> encoding;
  // A negative number stands for a field that is not encoded; its encoding stays at the null
  // offset and is left out.
  if (numbered.dictionary >= 0) {
    bool is_signed = is_signed_integer(field.type->key->id);
    // The key's width is converted from bytes to bits: Int32 gives 4 * 8 = 32. The key type must
    // have a fixed width for the dereference to hold.
    auto key = ipc::CreateInt(to, static_cast<int>(*byte_width(*field.type->key) * 8), is_signed);
    encoding = ipc::CreateDictionaryEncoding(to, numbered.dictionary, key, field.dictionary_ordered);
  }
  // The stored type is that of the values; the key type lives in the encoding alone.
  auto [kind, type] = write_type(to, plain(*field.type));
  auto name = to.CreateString(field.name);
  return ipc::CreateField(to, name, field.nullable, kind, type, encoding, stored_children,
                          write_metadata(to, field.metadata));
}

}  // namespace

// Counting restarts at 0 with each call, so the same schema gets the same ids every time.
IpcSchema number_dictionaries(const ArrowSchemaPtr& schema) {
  IpcSchema numbered{schema, {}};
  int64_t next = 0;
  for (const auto& field : schema->fields) numbered.fields.push_back(number(field, next));
  return numbered;
}

Result<IpcSchema> read_schema(const ipc::Schema& stored, uint64_t size) {
  // `size` plus 16 MiB, which leaves room for modest sharing. With a `size` of 1 MiB the budget is
  // 17 MiB, so a text of 1 MiB shared by 20 fields fails at the 18th reading.
  uint64_t text_budget = size + (16 << 20);
  if (stored.endianness() != ipc::Endianness::Little)
    return fail(kIpc, "the endianness of the source system does not match the endianness of the target system.");
  IpcSchema result;
  std::vector<ArrowFieldPtr> fields;
  if (stored.fields())
    for (const auto* field : *stored.fields()) {
      result.fields.push_back(TRY(read_field(*field, text_budget)));
      // Shares the field just read instead of copying it, so the schema's columns and the numbered
      // tree match index by index.
      fields.push_back(result.fields.back().field);
    }
  result.schema = schema(std::move(fields), TRY(read_metadata(stored.metadata(), text_budget)));
  return result;
}

// Columns come from `schema.fields` and the metadata from `schema.schema`, so the two must
// describe the same schema. The returned offset is valid within `to` alone, and finishing the
// buffer is left to the caller.
Offset<ipc::Schema> write_schema(FlatBufferBuilder& to, const IpcSchema& schema) {
  std::vector<Offset<ipc::Field>> fields;
  for (const auto& field : schema.fields) fields.push_back(write_field(to, field));
  auto stored = to.CreateVector(fields);
  return ipc::CreateSchema(to, ipc::Endianness::Little, stored, write_metadata(to, schema.schema->metadata));
}

}  // namespace tamber::platform
