#include <fmt/format.h>

#include "tamber-encoding/v2_0/encode.h"
#include "tamber-encoding/v2_0/format.h"

namespace tamber::v2_0 {
namespace {

// The rows of one column that wait for their page.
struct Column {
  uint32_t index;
  enum { Values, Lists, Rows } kind;
  Metadata metadata;
  std::vector<ArrayPtr> held = {};
  uint64_t held_bytes = 0;
  uint64_t rows = 0;  // of a struct: its one page is written at the end
};

// What lists take without their items, which are a column of their own.
size_t offsets_size(const Array& lists) {
  return (lists.length + 1) * (lists.type->id == TypeId::List ? 4 : 8) + lists.length / 8;
}

class Writer : public ColumnWriter {
 public:
  Writer(const Schema& schema, const PageLimits& limits) : fields_(schema.fields), limits_(limits) {
    for (const Field* field : schema.all_fields()) {
      TypeId type = field->type_id();
      columns_.push_back({.index = static_cast<uint32_t>(columns_.size()),
                          .kind = type == TypeId::Struct                              ? Column::Rows
                                  : type == TypeId::List || type == TypeId::LargeList ? Column::Lists
                                                                                      : Column::Values,
                          .metadata = field->metadata});
    }
  }

  Result<> write(std::span<const ArrayPtr> fields, const AddPages& add) override {
    uint32_t column = 0;
    for (size_t i = 0; i < fields_.size(); ++i) TRY(feed(fields_[i], fields[i], column, add));
    return {};
  }

  Result<> finish(const AddPages& add) override {
    for (Column& column : columns_) {
      TRY(add_pages(column, add));
      if (column.kind == Column::Rows)
        TRY(add(column.index, [rows = column.rows] { return std::vector{encode_struct_header(rows)}; }));
    }
    return {};
  }

 private:
  // Hands an array and those below it to their columns. `column` is the field's, and then the next one to use.
  Result<> feed(const Field& field, const ArrayPtr& array, uint32_t& column, const AddPages& add) {
    if (!field.nullable && array->null_count() > 0)
      return fail(kInvalidInput, fmt::format("The field `{}` contained null values even though the field is marked "
                                             "non-null in the schema",
                                             field.name));
    Column& own = columns_[column++];
    switch (own.kind) {
      case Column::Values: {
        if (!same_layout(*array->type, *field.type())) return other_type(field, *array);
        return gather(own, array, sliced_size(*array), add);
      }
      case Column::Lists: {
        if (array->type->id != field.type_id()) return other_type(field, *array);
        TRY(gather(own, array, offsets_size(*array), add));
        bool narrow = array->type->id == TypeId::List;
        size_t first = narrow ? array->offsets<int32_t>()[0] : array->offsets<int64_t>()[0];
        size_t last = narrow ? array->offsets<int32_t>().back() : array->offsets<int64_t>().back();
        return feed(field.children[0], array->children[0]->slice(first, last - first), column, add);
      }
      case Column::Rows: break;
    }
    // The format has no place for a struct's own nulls, so they become nulls of its members.
    own.rows += array->length;
    if (array->type->id != TypeId::Struct || array->children.size() != field.children.size())
      return other_type(field, *array);
    for (const Field& child : field.children) {
      auto fields = std::span(array->type->fields);
      auto found = std::ranges::find(fields, child.name, [](const auto& each) { return each->name; });
      if (found == fields.end()) return other_type(field, *array);
      ArrayPtr member = array->children[found - fields.begin()];
      if (array->null_count() > 0 && member->type->id != TypeId::Null)
        member = with_validity(*member, both(member->validity, array->validity));
      TRY(feed(child, member, column, add));
    }
    return {};
  }

  static std::unexpected<Error> other_type(const Field& field, const Array& array) {
    return fail(kInvalidInput, fmt::format("column \"{}\" of type {} was given {}", field.name, field.type()->display(),
                                           array.type->display()));
  }

  Result<> gather(Column& column, const ArrayPtr& array, uint64_t size, const AddPages& add) {
    column.held_bytes += size;
    if (column.held_bytes > limits_.column_cache_bytes) {
      column.held.push_back(array);
      return add_pages(column, add);
    }
    // What waits must not keep the caller's whole batch alive. A list's items are not wanted here at all.
    ArrayPtr kept = array;
    if (column.kind == Column::Lists) {
      auto bare = std::make_shared<Array>(*array);
      bare->children.clear();
      bare->values =
          Buffer::copy_of(array->values.bytes().first((array->length + 1) * (array->type->id == TypeId::List ? 4 : 8)));
      kept = std::move(bare);
    } else {
      kept = deep_copy(*array);
    }
    column.held.push_back(std::move(kept));
    return {};
  }

  Result<> add_pages(Column& column, const AddPages& add) {
    auto arrays = std::exchange(column.held, {});
    uint64_t size = std::exchange(column.held_bytes, 0);
    if (arrays.empty()) return {};
    size_t parts = 1;
    if (arrays.size() == 1)
      parts = std::min<uint64_t>(arrays[0]->length, (size + limits_.max_page_bytes - 1) / limits_.max_page_bytes);
    if (parts <= 1) return add_page(column, add, std::move(arrays));
    size_t rows = arrays[0]->length, length = (rows + parts - 1) / parts;
    for (size_t at = 0; at < rows; at += length)
      TRY(add_page(column, add, {arrays[0]->slice(at, std::min(length, rows - at))}));
    return {};
  }

  Result<> add_page(const Column& column, const AddPages& add, std::vector<ArrayPtr> arrays) {
    return add(column.index, [arrays = std::move(arrays), &column]() -> Result<std::vector<EncodedPage>> {
      return std::vector{
          TRY(column.kind == Column::Lists ? encode_list_offsets(arrays) : encode_values(arrays, column.metadata))};
    });
  }

  std::vector<Field> fields_;
  PageLimits limits_;
  std::vector<Column> columns_;  // pages on their way refer to them
};

}  // namespace

Result<> check_storable(const Schema& schema) {
  for (const Field* field : schema.all_fields()) {
    if (field->type_id() != TypeId::Struct) continue;
    auto packed = field->metadata.find("packed");
    if (packed != field->metadata.end() ? packed->second == "true" : field->metadata.contains("tamber-encoding:packed"))
      return fail(kNotSupported, fmt::format("column \"{}\": packed structs cannot be stored yet", field->name));
  }
  return check_types(schema);
}

std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits) {
  return std::make_unique<Writer>(schema, limits);
}

}  // namespace tamber::v2_0
