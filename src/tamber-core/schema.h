// The schema of a table: column names, types, and the field ids that tie columns to data files for the life of the
// table.
#pragma once

#include <span>
#include <unordered_set>

#include "platform/arrow/array.h"
#include "tamber-core/error.h"

namespace tamber {

// Columns of class Blob are kept in a side dataset.
enum class StorageClass : uint8_t { Default, Blob };

// How files of the 0.x format store a field. The numbers are stored.
enum class FieldEncoding : uint8_t { None, Plain, VarBinary, Dictionary, Rle };

// The dictionary of a dictionary field: where a 0.x file keeps it, and its values once they are loaded.
struct FieldDictionary {
  uint64_t offset = 0;
  uint64_t length = 0;
  ArrayPtr values = {};
};

enum class OnTypeMismatch { TakeSelf, Error };
enum class OnMissing { Error, Ignore };

struct SchemaCompareOptions {
  enum class Nullability { Strict, OneWay, Ignore };

  bool compare_metadata = false;
  bool compare_dictionary = false;
  bool compare_field_ids = false;
  bool allow_missing_if_nullable = false;
  bool ignore_field_order = false;
  // OneWay: nullable data is refused where the expected field is not nullable; the reverse is fine.
  Nullability nullability = Nullability::Strict;
};

// A column of a table, or a nested field. Lists have their item as the only child, structs their members. Fixed-size
// lists and dictionaries have no children: their type says everything. A plain value: copies are deep, but share
// dictionary values.
class Field {
 public:
  std::string name;
  int32_t id = -1;         // -1 until assigned, then unique in the schema
  int32_t parent_id = -1;  // -1 at the top
  bool nullable = true;
  Metadata metadata;
  FieldEncoding encoding = FieldEncoding::None;
  std::vector<Field> children;
  std::optional<FieldDictionary> dictionary;
  StorageClass storage_class = StorageClass::Default;
  bool unenforced_primary_key = false;

  Field() : type_(null_type()) {}

  // Leaves ids unassigned. Refuses types that a table can't store and read again.
  static Result<Field> from_arrow(const ArrowField& field);

  // The Arrow type. Types of lists and structs are built from the children by each call; others are shared.
  TypePtr type() const;
  TypeId type_id() const { return type_->id; }
  // For lists and structs set `children` as well: those of `type` are ignored.
  void set_type(TypePtr type) { type_ = std::move(type); }
  ArrowFieldPtr to_arrow() const;

  // The stored text of the type: "int32", "list.struct", "fixed_size_list:float:128".
  std::string logical_type() const;
  // "Field(id=3, name=x, type=int64)", for messages.
  std::string display() const;

  const Field* child(std::string_view name) const;
  const Field* find(int32_t id) const;  // this field or one nested in it
  Field* find(int32_t id) { return const_cast<Field*>(std::as_const(*this).find(id)); }
  int32_t max_id() const;
  void reset_ids();
  // Assigns ids from `next` on to this field and nested ones that have none, and sets parent ids.
  void assign_ids(int32_t parent, int32_t& next);

  // Whether rows may come without this field. A null struct is stored as null members, so all its members must be
  // nullable, too.
  bool may_be_missing() const;

  // This field with only the nested field at `path`. An empty path keeps all children, an unknown one keeps none.
  Field project(std::span<const std::string> path) const;
  // This field with the members that `other` has, in the order of `other`.
  Result<Field> project(const Field& other, OnTypeMismatch on_mismatch) const;
  // The part of this field that the ids select. The id of a struct alone selects all members; with ids of members, only
  // these.
  std::optional<Field> project(const std::unordered_set<int32_t>& ids, bool include_all_children) const;
  // This field without the members that `other` names; nullopt if nothing is left.
  std::optional<Field> exclude(const Field& other) const;
  Result<Field> intersection(const Field& other, bool ignore_types) const;
  // Adds the members that only `other` has. On failure this field may be half merged.
  Result<> merge(const Field& other);
  // Merges two parts of one field, whose members are in the order of `reference`. The result has that order, too.
  Field merge_in_order(const Field& other, const Field& reference) const;

  bool matches(const Field& expected, const SchemaCompareOptions& options) const;

  // Copies the dictionary values of a column of this type into this field.
  void set_dictionaries(const Array& column);

 private:
  TypePtr type_;  // for lists and structs only the id is used
};

struct Schema;
using SchemaPtr = std::shared_ptr<const Schema>;

// The columns of a table or of a data file, in order. A plain value, shared read-only as SchemaPtr.
struct Schema {
  std::vector<Field> fields;
  Metadata metadata;

  // Assigns ids from 0 on, depth first.
  static Result<Schema> from_arrow(const ArrowSchema& schema);
  // Built by each call: keep the result if you need it often.
  ArrowSchemaPtr to_arrow() const;
  std::string display() const;

  // All fields, depth first. The pointers are valid until the schema changes.
  std::vector<const Field*> all_fields() const;
  std::vector<int32_t> field_ids() const;
  int32_t max_field_id() const;  // -1 without fields

  // Finds a field by a dotted path, "a.b"; null if there is none. Names of nested fields may contain dots: if a path is
  // ambiguous, the shortest first name wins.
  const Field* field(std::string_view path) const;
  const Field* field(int32_t id) const;
  Field* field(int32_t id) { return const_cast<Field*>(std::as_const(*this).field(id)); }
  // Splits a dotted path into exact names; returns the text as one name if there is no such field.
  ColumnPath exact_path(std::string_view path) const;
  // The fields from the top level down to the field itself; empty if there is none.
  std::vector<const Field*> path_to(std::string_view path) const;
  std::vector<const Field*> path_to(const ColumnPath& path) const;
  std::vector<const Field*> path_to(int32_t id) const;

  // New ids are greater than every id in this schema and than `base`.
  void assign_missing_ids(int32_t base = -1);
  // Checks that top-level names have no dots and are unique, and that all ids are assigned and unique.
  Result<> validate() const;

  // The result has the columns in the order in which they are first named.
  Result<Schema> project(std::span<const ColumnPath> columns) const;
  Result<Schema> project(std::span<const std::string> columns) const;  // dotted paths
  Result<Schema> project(std::initializer_list<std::string> columns) const {
    return project(std::span(columns.begin(), columns.size()));
  }
  // The result has the order of this schema.
  Schema project(const std::unordered_set<int32_t>& ids, bool include_all_children = false) const;
  // The result has the order of `other` and the ids of this schema.
  Result<Schema> project(const Schema& other, OnMissing on_missing = OnMissing::Error,
                         OnTypeMismatch on_mismatch = OnTypeMismatch::Error) const;
  Result<Schema> project(const ArrowSchema& other, OnMissing on_missing = OnMissing::Error,
                         OnTypeMismatch on_mismatch = OnTypeMismatch::Error) const;

  // The union of both schemas. Fields that only `other` has come last, without ids.
  Result<Schema> merge(const ArrowSchema& other) const;
  // The fields that both have, in the order of `other`.
  Result<Schema> intersection(const Schema& other, bool ignore_types = false) const;
  // The fields that `other` doesn't have. Structs lose only the members that `other` names; lists are removed as a
  // whole.
  Schema exclude(const Schema& other) const;
  // The top-level fields of one storage class.
  Schema of_class(StorageClass storage_class) const;

  // Checks that rows of this schema can be written where `expected` is required. The error, kSchemaMismatch, says why
  // not.
  Result<> check_compatible(const Schema& expected, const SchemaCompareOptions& options) const;
};

// Converts types to their stored text and back. The text of lists and structs only names their kind, so
// parse_logical_type() refuses them.
Result<std::string> logical_type(const DataType& type);
Result<TypePtr> parse_logical_type(std::string_view text);
// Refuses types in new tables that other programs couldn't read: they split the text at its colons, and fail for
// dictionaries whose value type contains a colon, and for time zones with a colon that are not offsets.
Result<> check_readable_by_others(const Schema& schema);

// Metadata keys with a meaning.
inline constexpr std::string_view kStorageClassKey = "tamber-schema:storage-class";
inline constexpr std::string_view kPrimaryKeyKey = "tamber-schema:unenforced-primary-key";
inline constexpr std::string_view kExtensionNameKey = "ARROW:extension:name";
inline constexpr std::string_view kExtensionMetadataKey = "ARROW:extension:metadata";
inline constexpr std::string_view kBfloat16 = "tamber.bfloat16";

// The item field of bfloat16 vectors: two bytes, marked as bfloat16 in the metadata.
bool is_bfloat16(const ArrowField& item);
ArrowFieldPtr bfloat16_item();

// The struct (position, size) that a blob column shows instead of its bytes.
const Field& blob_description_field();

Result<StorageClass> parse_storage_class(std::string_view text);
std::string_view to_text(StorageClass storage_class);

// Bytes in memory, for cache budgets.
size_t memory_size(const Field& field);
size_t memory_size(const Schema& schema);

}  // namespace tamber
