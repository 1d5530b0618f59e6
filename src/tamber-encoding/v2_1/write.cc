#include <fmt/format.h>

#include "platform/arrow/list.h"
#include "platform/base/unicode.h"
#include "tamber-encoding/arrays.h"
#include "tamber-encoding/v2_1/encode.h"
#include "tamber-encoding/v2_1/format.h"

namespace tamber::v2_1 {
namespace {

// A column, with the rows that wait for their page.
struct Column {
  ColumnOptions options;
  std::vector<ColumnPart> held = {};
  uint64_t held_bytes = 0;
  uint64_t first_row = 0;  // the position in the file of the first row of `held`
};

class Writer : public ColumnWriter {
 public:
  Writer(const Schema& schema, const PageLimits& limits) : fields_(schema.fields), limits_(limits) {
    for (const Field& field : fields_) {
      std::optional<std::string> layout;
      if (auto found = field.metadata.find("tamber-encoding:structural-encoding"); found != field.metadata.end())
        layout = to_lower(found->second);
      add_columns(field, layout);
    }
  }

  // Splits large batches into several pages.
  Result<> write(std::span<const ArrayPtr> fields, const AddPages& add) override {
    size_t first_column = 0;
    for (size_t i = 0; i < fields_.size(); ++i) {
      size_t column = first_column, rows = fields[i]->length;
      uint64_t parts = std::clamp<uint64_t>(sliced_size(*fields[i]) / limits_.max_page_bytes + 1, 1, rows);
      size_t length = (rows + parts - 1) / parts;
      for (size_t at = 0; at < rows; at += length) {
        ArrayPtr part = parts == 1 ? fields[i] : fields[i]->slice(at, std::min(length, rows - at));
        column = first_column;
        TRY(feed(fields_[i], part, Nesting(part->length), {}, {part->length, column, add}));
      }
      first_column = column;
    }
    return {};
  }

  Result<> finish(const AddPages& add) override {
    for (uint32_t column = 0; column < columns_.size(); ++column) TRY(add_page(column, add));
    return {};
  }

  uint64_t buffered_bytes() const override { return held_bytes_; }
  Result<> flush_largest(const AddPages& add) override {
    auto largest = std::ranges::max_element(columns_, {}, &Column::held_bytes);
    return add_page(static_cast<uint32_t>(largest - columns_.begin()), add);
  }

 private:
  // State of one write(), passed down to the leaf fields.
  struct Feeding {
    size_t rows;
    size_t& column;  // the next one to fill
    const AddPages& add;
  };

  void add_columns(const Field& field, const std::optional<std::string>& layout) {
    if (has_column(field))
      columns_.push_back({{field.name, field.metadata, layout}});
    else
      for (const Field& child : field.children) add_columns(child, layout);
  }

  // `present`: the rows of the array that are not inside a null struct; absent if all are.
  Result<> feed(const Field& field, const ArrayPtr& array, const Nesting& around, const Bitmap& present,
                const Feeding& feeding) {
    if (!field.nullable && has_nulls(*array) &&
        (!present.present() || bitmap_and(present, logical_validity(*array)).count() < present.count()))
      return fail(kInvalidInput, fmt::format("The field `{}` contained null values even though the field is marked "
                                             "non-null in the schema",
                                             field.name));
    if (has_column(field)) {
      if (!same_layout(*array->type, *field.type())) return other_type(field, *array);
      return gather(static_cast<uint32_t>(feeding.column++), array, around, feeding);
    }
    if (array->type->id != field.type_id()) return other_type(field, *array);
    Bitmap inside = bitmap_and(present, array->validity);
    if (array->type->id == TypeId::Struct) {
      Nesting members = around.in_items(array->validity);
      if (array->children.size() != field.children.size()) return other_type(field, *array);
      const ArrayPtr rows = TRY(without_hidden_values({array}))[0];
      for (const Field& child : field.children) {
        auto found = std::ranges::find(array->type->fields, child.name, [](const auto& each) { return each->name; });
        if (found == array->type->fields.end()) return other_type(field, *array);
        TRY(feed(child, rows->children[found - array->type->fields.begin()], members, inside, feeding));
      }
      return {};
    }
    // Arrow allows items in lists that are null or inside a null struct. Drop them.
    ArrayPtr lists = inside.present() ? TRY(without_hidden_items(*with_validity(*array, inside))) : trimmed(*array);
    std::vector<int64_t> offsets(lists->length + 1);
    if (array->type->id == TypeId::List)
      std::ranges::copy(lists->offsets<int32_t>(), offsets.begin());
    else
      std::ranges::copy(lists->offsets<int64_t>(), offsets.begin());
    return feed(field.children[0], lists->children[0], around.in_lists(array->validity, offsets), {}, feeding);
  }

  static std::unexpected<Error> other_type(const Field& field, const Array& array) {
    return fail(kInvalidInput, fmt::format("column \"{}\" of type {} was given {}", field.name, field.type()->display(),
                                           array.type->display()));
  }

  Result<> gather(uint32_t index, const ArrayPtr& values, const Nesting& around, const Feeding& feeding) {
    Column& column = columns_[index];
    uint64_t size = sliced_size(*values) + around.memory();
    if (size > limits_.column_cache_bytes) {
      // Large enough for a page of its own: no copy needed.
      TRY(add_page(index, feeding.add));
      column.held.push_back({values, around, feeding.rows});
      return add_page(index, feeding.add);
    }
    // Copy, so that waiting rows don't keep the caller's whole batch in memory.
    column.held.push_back({deep_copy(*values), around, feeding.rows});
    column.held_bytes += size;
    held_bytes_ += size;
    return column.held_bytes > limits_.column_cache_bytes ? add_page(index, feeding.add) : Result<>();
  }

  Result<> add_page(uint32_t index, const AddPages& add) {
    Column& column = columns_[index];
    auto held = std::exchange(column.held, {});
    if (held.empty()) return {};
    held_bytes_ -= std::exchange(column.held_bytes, 0);
    uint64_t first = column.first_row;
    for (const ColumnPart& part : held) column.first_row += part.rows;
    return add(index, [held = std::move(held), &options = column.options, first] {
      return encode_column(held, options, first);
    });
  }

  std::vector<Field> fields_;
  PageLimits limits_;
  std::vector<Column> columns_;  // pages that are being encoded refer to them
  uint64_t held_bytes_ = 0;      // of all columns
};

}  // namespace

Result<> check_storable(const Schema& schema) {
  for (const Field* field : schema.all_fields()) {
    if (!field->nullable && byte_width(*field->type()) == 0)  // of such columns it has only the nulls
      return fail(kNotSupported,
                  fmt::format("column \"{}\": {} cannot be stored", field->name, field->type()->display()));
    if (field->type_id() != TypeId::Struct) continue;
    // The nulls of a struct are stored with its members.
    if (field->children.empty())
      return fail(kNotSupported, fmt::format("column \"{}\": structs without members cannot be stored", field->name));
    if (!has_column(*field)) continue;
    for (const Field& member : field->children)
      if (layout_of(*member.type()) != Layout::Fixed || byte_width(*member.type()) == 0)
        return fail(kNotSupported, fmt::format("column \"{}\": packed struct encoding currently only supports "
                                               "fixed-width fields.",
                                               field->name));
  }
  return check_types(schema);
}

std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes) {
  return std::make_unique<Writer>(schema, limits);
}

}  // namespace tamber::v2_1
