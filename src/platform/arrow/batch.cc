#include "platform/arrow/batch.h"

#include <fmt/format.h>

#include "platform/arrow/list.h"

namespace tamber::platform {
namespace {

// Whether both are lists of structs, or lists of such lists.
bool are_lists_of_structs(const DataType& left, const DataType& right) {
  if (left.id != right.id || !is_variable_list(left.id)) return false;
  const DataType &item = *left.item()->type, &other = *right.item()->type;
  return (item.id == TypeId::Struct && other.id == TypeId::Struct) || are_lists_of_structs(item, other);
}

TypePtr list_type(TypeId id, ArrowFieldPtr item) { return id == TypeId::List ? list(item) : large_list(item); }

struct Columns {
  std::vector<ArrowFieldPtr> fields;
  std::vector<ArrayPtr> arrays;

  void append(ArrowFieldPtr field, ArrayPtr array) {
    fields.push_back(std::move(field));
    arrays.push_back(std::move(array));
  }
};

// Finds fields by name. Starts each search after the last hit, since fields are mostly asked for in order.
class FieldFinder {
 public:
  explicit FieldFinder(const std::vector<ArrowFieldPtr>& fields) : fields_(fields) {}

  std::optional<size_t> find(std::string_view name) {
    for (size_t i = 0; i < fields_.size(); ++i) {
      size_t at = next_ + i < fields_.size() ? next_ + i : next_ + i - fields_.size();
      if (fields_[at]->name != name) continue;
      next_ = at + 1 < fields_.size() ? at + 1 : 0;
      return at;
    }
    return std::nullopt;
  }

 private:
  const std::vector<ArrowFieldPtr>& fields_;
  size_t next_ = 0;
};

// -- Choosing columns ----------------------------------------------------------------------------------------------

Result<ArrayPtr> project_members(const ArrayPtr& array, const DataType& wanted, bool skip_missing);

Result<Columns> choose(const std::vector<ArrowFieldPtr>& fields, const std::vector<ArrayPtr>& arrays,
                       const std::vector<ArrowFieldPtr>& wanted, bool skip_missing) {
  Columns chosen;
  FieldFinder finder(fields);
  for (const auto& field : wanted) {
    auto at = finder.find(field->name);
    if (!at) {
      if (skip_missing) continue;
      return fail(kArrowSchema, fmt::format("field {} does not exist in the RecordBatch", field->name));
    }
    ArrayPtr array = TRY(project_members(arrays[*at], *field->type, skip_missing));
    if (*array->type == *field->type)
      chosen.append(field, std::move(array));
    else if (skip_missing)
      chosen.append(field->with_type(array->type), array);
    else
      return fail(kInvalidArgument, fmt::format("Incorrect datatype for field {}, expected {} got {}", field->name,
                                                field->type->display(), array->type->display()));
  }
  return chosen;
}

// Projects nested structs to the members that `wanted` has. Other types are returned unchanged, even if they differ
// from `wanted`.
Result<ArrayPtr> project_members(const ArrayPtr& array, const DataType& wanted, bool skip_missing) {
  const DataType& type = *array->type;
  if (type.id != wanted.id || type == wanted) return array;
  if (type.id == TypeId::Struct) {
    Columns chosen = TRY(choose(type.fields, array->children, wanted.fields, skip_missing));
    return make_struct(struct_type(std::move(chosen.fields)), array->length, std::move(chosen.arrays), array->validity);
  }
  if (!is_variable_list(type.id)) return array;
  auto list = std::make_shared<Array>(*array);
  list->children = {TRY(project_members(array->children[0], *wanted.item()->type, skip_missing))};
  list->type = list_type(type.id, wanted.item()->with_type(list->children[0]->type));
  return list;
}

// -- Joining columns -----------------------------------------------------------------------------------------------

ArrowFieldPtr joined_field(const ArrowField& left, const TypePtr& type) {
  return field(left.name, type, left.nullable);
}

Result<Columns> join(const std::vector<ArrowFieldPtr>& left_fields, const std::vector<ArrayPtr>& left,
                     const std::vector<ArrowFieldPtr>& right_fields, const std::vector<ArrayPtr>& right);

// A merged struct may be valid where one side was null: moves that side's nulls into its members.
void push_nulls_down(const Array& side, const Bitmap& joined, std::vector<ArrowFieldPtr>& fields,
                     std::vector<ArrayPtr>& members) {
  size_t valid = joined.present() ? joined.count() : side.length;
  if (side.length - side.null_count() == valid) return;
  for (size_t i = 0; i < members.size(); ++i) {
    if (members[i]->type->id != TypeId::Null)
      members[i] = with_validity(*members[i], bitmap_and(members[i]->validity, side.validity));
    fields[i] = fields[i]->with_nullable(true);
  }
}

Result<ArrayPtr> join_structs(const Array& left, const Array& right) {
  Bitmap validity;
  if (left.validity.present() && right.validity.present())
    validity = combine_bits(left.validity, right.validity, [](uint64_t a, uint64_t b) { return a | b; });
  auto left_fields = left.type->fields, right_fields = right.type->fields;
  auto left_members = left.children, right_members = right.children;
  push_nulls_down(left, validity, left_fields, left_members);
  push_nulls_down(right, validity, right_fields, right_members);
  Columns columns = TRY(join(left_fields, left_members, right_fields, right_members));
  return make_struct(struct_type(std::move(columns.fields)), left.length, std::move(columns.arrays),
                     std::move(validity));
}

// Adds the members of structs, at any depth, that either type has; new ones are null.
ArrayPtr add_missing_members(const ArrayPtr& array, const DataType& left, const DataType& right) {
  if (left.id != right.id || left == right) return array;
  if (is_variable_list(left.id)) {
    auto result = std::make_shared<Array>(*array);
    result->children = {add_missing_members(array->children[0], *left.item()->type, *right.item()->type)};
    result->type = list_type(left.id, field(left.item()->name, result->children[0]->type));
    return result;
  }
  if (left.id != TypeId::Struct) return array;
  auto members = left.fields;
  FieldFinder in_left(left.fields), in_right(right.fields), mine(array->type->fields);
  for (const auto& field : right.fields)
    if (!in_left.find(field->name)) members.push_back(field);
  std::vector<ArrayPtr> children;
  for (auto& field : members) {
    auto at = mine.find(field->name), at_left = in_left.find(field->name), at_right = in_right.find(field->name);
    if (!at) {
      children.push_back(make_missing(field->type, array->length));
      field = field->with_nullable(true);
      continue;
    }
    children.push_back(array->children[*at]);
    if (at_left && at_right)
      children.back() =
          add_missing_members(children.back(), *left.fields[*at_left]->type, *right.fields[*at_right]->type);
    // The side that has data decides the type.
    field = array->type->fields[*at]->with_type(children.back()->type);
  }
  return make_struct(struct_type(std::move(members)), array->length, std::move(children), array->validity);
}

Result<ArrayPtr> join_lists(const ArrayPtr& left_lists, const ArrayPtr& right_lists) {
  const Array &left = *left_lists, &right = *right_lists;
  if (left.null_count() == left.length) return add_missing_members(right_lists, *left.type, *right.type);
  if (right.null_count() == right.length) return add_missing_members(left_lists, *left.type, *right.type);
  ArrayPtr mine = trimmed(left), theirs = trimmed(right);
  size_t offsets = (left.length + 1) * (left.type->id == TypeId::List ? 4 : 8);
  if (std::memcmp(mine->values.data(), theirs->values.data(), offsets) != 0)
    return fail(kInvalidArgument, "Attempt to merge list struct arrays which do not have same offsets");
  const ArrayPtr &left_items = mine->children[0], &right_items = theirs->children[0];
  ArrayPtr items = TRY(left_items->type->id == TypeId::Struct ? join_structs(*left_items, *right_items)
                                                              : join_lists(left_items, right_items));
  const ArrowField& item = *left.type->item();
  TypePtr type = list_type(left.type->id, field(item.name, items->type, item.nullable));
  return make_list(std::move(type), left.length, mine->values, std::move(items), left.validity);
}

Result<Columns> join(const std::vector<ArrowFieldPtr>& left_fields, const std::vector<ArrayPtr>& left,
                     const std::vector<ArrowFieldPtr>& right_fields, const std::vector<ArrayPtr>& right) {
  Columns joined;
  FieldFinder in_right(right_fields), in_left(left_fields);
  for (size_t i = 0; i < left.size(); ++i) {
    const DataType& type = *left_fields[i]->type;
    auto at = in_right.find(left_fields[i]->name);
    const DataType* other = at ? &*right_fields[*at]->type : nullptr;
    ArrayPtr both;
    if (other && other->id == type.id && type != *other) {
      if (type.id == TypeId::Struct) both = TRY(join_structs(*left[i], *right[*at]));
      if (are_lists_of_structs(type, *other)) both = TRY(join_lists(left[i], right[*at]));
    }
    if (both)
      joined.append(joined_field(*left_fields[i], both->type), both);
    else
      joined.append(left_fields[i], left[i]);
  }
  for (size_t i = 0; i < right.size(); ++i)
    if (!in_left.find(right_fields[i]->name)) joined.append(right_fields[i], right[i]);
  return joined;
}

}  // namespace

Result<ArrowSchemaPtr> with_column(const ArrowSchema& schema, ArrowFieldPtr field, std::optional<size_t> at) {
  if (schema.index_of(field->name)) {
    if (!at)
      return fail(kArrowSchema, fmt::format("Can not append column {} on schema: {}", field->name, schema.display()));
    return fail(kArrowSchema,
                fmt::format("Failed to modify schema: Inserting column {} would create a duplicate column "
                            "in schema: {}",
                            field->name, schema.display()));
  }
  auto fields = schema.fields;
  fields.insert(fields.begin() + at.value_or(fields.size()), std::move(field));
  return platform::schema(std::move(fields), schema.metadata);
}

Result<RecordBatch> with_column(const RecordBatch& batch, ArrowFieldPtr field, ArrayPtr column,
                                std::optional<size_t> at) {
  auto schema = TRY(with_column(*batch.schema, std::move(field), at));
  auto columns = batch.columns;
  columns.insert(columns.begin() + at.value_or(columns.size()), std::move(column));
  return RecordBatch::make(std::move(schema), std::move(columns), batch.num_rows);
}

RecordBatch without_column(const RecordBatch& batch, std::string_view name) {
  std::vector<size_t> other_columns;
  for (size_t i = 0; i < batch.columns.size(); ++i)
    if (batch.schema->fields[i]->name != name) other_columns.push_back(i);
  return batch.project(other_columns);
}

Result<RecordBatch> replace_column(const RecordBatch& batch, std::string_view name, ArrayPtr column, TypePtr type) {
  auto at = batch.schema->index_of(name);
  if (!at) return fail(kArrowSchema, fmt::format("Field {} does not exist", name));
  ArrowSchemaPtr schema = batch.schema;
  if (type) {
    auto fields = schema->fields;
    fields[*at] = field(std::string(name), std::move(type), fields[*at]->nullable);
    schema = platform::schema(std::move(fields), schema->metadata);
  }
  auto columns = batch.columns;
  columns[*at] = std::move(column);
  return RecordBatch::make(std::move(schema), std::move(columns), batch.num_rows);
}

Result<RecordBatch> project(const RecordBatch& batch, const ArrowSchema& schema) {
  Columns chosen = TRY(choose(batch.schema->fields, batch.columns, schema.fields, false));
  return RecordBatch::make(platform::schema(std::move(chosen.fields), batch.schema->metadata), std::move(chosen.arrays),
                           batch.num_rows);
}

ArrayPtr make_missing(const TypePtr& type, size_t length) {
  if (type->id != TypeId::Struct) return make_nulls(type, length);
  std::vector<ArrayPtr> members;
  for (const auto& field : type->fields) members.push_back(make_missing(field->type, length));
  return make_struct(type, length, std::move(members));
}

Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right) {
  if (left.num_rows != right.num_rows)
    return fail(kInvalidArgument, fmt::format("Attempt to merge two RecordBatch with different sizes: {} != {}",
                                              left.num_rows, right.num_rows));
  Columns joined = TRY(join(left.schema->fields, left.columns, right.schema->fields, right.columns));
  return RecordBatch{platform::schema(std::move(joined.fields), left.schema->metadata), left.num_rows,
                     std::move(joined.arrays)};
}

Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right, const ArrowSchema& schema) {
  RecordBatch all = TRY(merge(left, right));
  Columns chosen = TRY(choose(all.schema->fields, all.columns, schema.fields, true));
  return RecordBatch::make(platform::schema(std::move(chosen.fields), all.schema->metadata), std::move(chosen.arrays),
                           all.num_rows);
}

}  // namespace tamber::platform
