// The columns of a table: names, types and the ids that tie them to data files for the life of the table.
#pragma once

#include <span>
#include <unordered_set>

#include "platform/engine/expression.h"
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
  // OneWay: a nullable field does not go where nulls are not expected; the other way round is fine.
  Nullability nullability = Nullability::Strict;
};

// One column of a table or a member of one. Lists have their item as only child, structs their members; fixed-size
// lists and dictionaries are whole types without children. A plain value: copies are deep, but share dictionary values.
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

  // Ids are left unassigned. Refuses types that a table cannot store and read again.
  static Result<Field> from_arrow(const ArrowField& field);

  // The Arrow type. A nested one follows the children and is made anew by each call; others are shared.
  TypePtr type() const;
  TypeId type_id() const { return type_->id; }
  // Lists and structs also need their children; the type's own are not looked at.
  void set_type(TypePtr type) { type_ = std::move(type); }
  ArrowFieldPtr to_arrow() const;

  // The stored text of the type: "int32", "list.struct", "fixed_size_list:float:128".
  std::string logical_type() const;
  // "Field(id=3, name=x, type=int64)", for messages.
  std::string display() const;

  const Field* child(std::string_view name) const;
  const Field* find(int32_t id) const;  // among this field and all below it
  Field* find(int32_t id) { return const_cast<Field*>(std::as_const(*this).find(id)); }
  int32_t max_id() const;
  void reset_ids();
  // Gives ids from `next` on to this field and those below it that have none, and sets the parents' ids.
  void assign_ids(int32_t parent, int32_t& next);

  // Whether a row may lack it. A null struct is stored in its members, so these must all take nulls too.
  bool may_be_missing() const;

  // Without the other children; an empty path keeps them all, one that leads nowhere keeps none.
  Field project(std::span<const std::string> path) const;
  // This field with the members that `other` has, in its order.
  Result<Field> project(const Field& other, OnTypeMismatch on_mismatch) const;
  // What the ids select: a struct's id alone means all of it, with ids of members only those.
  std::optional<Field> project(const std::unordered_set<int32_t>& ids, bool include_all_children) const;
  // What is left without the members that `other` names, if anything.
  std::optional<Field> exclude(const Field& other) const;
  Result<Field> intersection(const Field& other, bool ignore_types) const;
  // Adds the members that only `other` has. On failure this field may be half merged.
  Result<> merge(const Field& other);
  // Two parts of one field, each with its members in the order of `reference`, put together in that order.
  Field merge_in_order(const Field& other, const Field& reference) const;

  bool matches(const Field& expected, const SchemaCompareOptions& options) const;

  // Takes the dictionaries of a column of this field's type for the field's own.
  void set_dictionaries(const Array& column);

 private:
  TypePtr type_;  // for lists and structs only its id counts
};

struct Schema;
using SchemaPtr = std::shared_ptr<const Schema>;

// The columns of a table or of a data file, in order. A plain value, shared read-only as SchemaPtr.
struct Schema {
  std::vector<Field> fields;
  Metadata metadata;

  // Ids are given from 0 on, parents before their children.
  static Result<Schema> from_arrow(const ArrowSchema& schema);
  // Made anew by each call: keep the result where it is needed often.
  ArrowSchemaPtr to_arrow() const;
  std::string display() const;

  // All fields, parents before their children. The pointers live as long as the schema is not changed.
  std::vector<const Field*> all_fields() const;
  std::vector<int32_t> field_ids() const;
  int32_t max_field_id() const;  // -1 without fields

  // By a path as users write it, "a.b"; null when there is none. Names within structs may hold dots themselves: of
  // several meanings, the one whose first name is the shortest counts.
  const Field* field(std::string_view path) const;
  const Field* field(int32_t id) const;
  Field* field(int32_t id) { return const_cast<Field*>(std::as_const(*this).field(id)); }
  // The exact names of what users write as "a.b"; the text as one name when there is no such field.
  ColumnPath exact_path(std::string_view path) const;
  // From the top down to the field itself; empty when there is none.
  std::vector<const Field*> path_to(std::string_view path) const;
  std::vector<const Field*> path_to(const ColumnPath& path) const;
  std::vector<const Field*> path_to(int32_t id) const;

  // New ids lie above every id here and above `base`.
  void assign_missing_ids(int32_t base = -1);
  // Names without dots at the top, ids assigned, no id and no top-level name twice.
  Result<> validate() const;

  // In the order in which the columns are first named.
  Result<Schema> project(std::span<const ColumnPath> columns) const;
  Result<Schema> project(std::span<const std::string> columns) const;  // as users write them
  Result<Schema> project(std::initializer_list<std::string> columns) const {
    return project(std::span(columns.begin(), columns.size()));
  }
  // In the order of this schema.
  Schema project(const std::unordered_set<int32_t>& ids, bool include_all_children = false) const;
  // In the order of the other schema, with this schema's ids.
  Result<Schema> project(const Schema& other, OnMissing on_missing = OnMissing::Error,
                         OnTypeMismatch on_mismatch = OnTypeMismatch::Error) const;
  Result<Schema> project(const ArrowSchema& other, OnMissing on_missing = OnMissing::Error,
                         OnTypeMismatch on_mismatch = OnTypeMismatch::Error) const;

  // Both; what only `other` has comes last and has no ids yet.
  Result<Schema> merge(const ArrowSchema& other) const;
  // What both have, in the order of `other`.
  Result<Schema> intersection(const Schema& other, bool ignore_types = false) const;
  // What `other` does not have. Structs lose only the members that it names, lists are dropped as a whole.
  Schema exclude(const Schema& other) const;
  // The top-level fields of one storage class.
  Schema of_class(StorageClass storage_class) const;

  // Whether rows of this schema may go where `expected` is wanted; the error, kSchemaMismatch, says why not.
  Result<> check_compatible(const Schema& expected, const SchemaCompareOptions& options) const;
};

// What takes a field's type to its stored text and back. List and struct types have no text that says all of them:
// logical_type() names their kind, parse_logical_type() refuses them.
Result<std::string> logical_type(const DataType& type);
Result<TypePtr> parse_logical_type(std::string_view text);
// For new tables. Others take the texts apart at their colons, and give up on dictionaries whose values' type has some,
// and on time zones with one that are no offset.
Result<> check_readable_by_others(const Schema& schema);

// Metadata keys with a meaning.
inline constexpr std::string_view kStorageClassKey = "tamber-schema:storage-class";
inline constexpr std::string_view kPrimaryKeyKey = "tamber-schema:unenforced-primary-key";
inline constexpr std::string_view kExtensionNameKey = "ARROW:extension:name";
inline constexpr std::string_view kExtensionMetadataKey = "ARROW:extension:metadata";
inline constexpr std::string_view kBfloat16 = "tamber.bfloat16";

// Two-byte floats with the exponent of a single: the items of a fixed-size list of bfloat16.
bool is_bfloat16(const ArrowField& item);
ArrowFieldPtr bfloat16_item();

// Where a blob lies in its file: what a blob column shows instead of its bytes.
const Field& blob_description_field();

Result<StorageClass> parse_storage_class(std::string_view text);
std::string_view to_text(StorageClass storage_class);

// For the budgets of caches.
size_t memory_size(const Field& field);
size_t memory_size(const Schema& schema);

}  // namespace tamber
