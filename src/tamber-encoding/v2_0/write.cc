/*
 * Splits the arrays of a schema's fields into columns, holds their rows until a column has enough
 * for a page, and hands on each page as a closure that encodes it. feed() walks a field and its
 * children in step with the columns, so it relies on find_columns() listing a parent right before
 * its children. gather() counts and holds the rows, and add_pages() empties a column, cutting a
 * lone large array into several pages. finish() has to come last, since it writes what is still
 * held and the row counts of structs.
 */
#include <fmt/format.h>

#include "platform/arrow/dictionaries.h"
#include "tamber-encoding/arrays.h"
#include "tamber-encoding/packed_rows.h"
#include "tamber-encoding/v2_0/blobs.h"
#include "tamber-encoding/v2_0/encode.h"
#include "tamber-encoding/v2_0/format.h"

namespace tamber::v2_0 {
namespace {

// A column, with the rows that wait for their page.
struct Column {
  uint32_t index;
  // Rows is for structs that aren't packed: they hold no arrays, only count their rows.
  enum { Values, Blobs, Lists, Rows } kind;
  const Field* field;
  std::vector<ArrayPtr> held = {};
  uint64_t held_bytes = 0;
  uint64_t rows = 0;  // all so far; structs need them for their only page, which is written last
};

// The size of lists without their items, which are a column of their own.
size_t offsets_size(const Array& lists) {
  // Used only against the limits, so validity is counted even if there is none. 1000 lists with
  // 32-bit offsets give 1001 * 4 + 1000 / 8 = 4129 bytes.
  return (lists.length + 1) * (lists.type->id == TypeId::List ? 4 : 8) + lists.length / 8;
}

auto kind_of(const Field& field) {
  switch (field.type_id()) {
    case TypeId::List:
    case TypeId::LargeList: return Column::Lists;
    case TypeId::Struct: return is_packed(field) ? Column::Values : Column::Rows;
    default: return has_blobs(field) ? Column::Blobs : Column::Values;
  }
}

class Writer : public ColumnWriter {
 public:
  Writer(const Schema& schema, const PageLimits& limits, AddBytes add_bytes)
      : schema_(schema), limits_(limits), add_bytes_(std::move(add_bytes)) {
    // The columns keep pointers into `schema_`, not into the argument, and the search below
    // compares these addresses.
    for (const Field* field : find_columns(schema_))
      columns_.push_back({.index = static_cast<uint32_t>(columns_.size()), .kind = kind_of(*field), .field = field});
    for (const Field& field : schema_.fields)
      first_columns_.push_back(std::ranges::find(columns_, &field, &Column::field)->index);
  }

  Result<> write(std::span<const ArrayPtr> fields, const AddPages& add) override {
    for (size_t i = 0; i < fields.size(); ++i) {
      uint32_t column = first_columns_[i];
      TRY(feed(schema_.fields[i], fields[i], column, add));
    }
    return {};
  }

  // For lists that write() got without children. Items belong to the column right after that of
  // their lists, hence the + 1.
  Result<> write_items(size_t field, const ArrayPtr& items, const AddPages& add) override {
    uint32_t column = first_columns_[field] + 1;
    return feed(schema_.fields[field].children[0], items, column, add);
  }

  Result<> finish(const AddPages& add) override {
    for (Column& column : columns_) {
      TRY(add_pages(column, add));
      // Readers look at the first page to see that a struct is packed, so write an empty one.
      if (column.rows == 0 && is_packed(*column.field))
        TRY(add_page(column, add, {make_nulls(column.field->type(), 0)}));
      if (column.kind == Column::Rows)
        TRY(add(column.index, [rows = column.rows] { return std::vector{encode_struct_header(rows)}; }));
    }
    return {};
  }

  uint64_t buffered_bytes() const override { return held_bytes_; }
  Result<> flush_largest(const AddPages& add) override {
    return add_pages(*std::ranges::max_element(columns_, {}, &Column::held_bytes), add);
  }

 private:
  // Adds an array and its children to their columns. `column`: the field's column; advanced past those of its children.
  Result<> feed(const Field& field, const ArrayPtr& array, uint32_t& column, const AddPages& add) {
    if (!field.nullable && has_nulls(*array))
      return fail(kInvalidInput, fmt::format("The field `{}` contained null values even though the field is marked "
                                             "non-null in the schema",
                                             field.name));
    // `columns_` doesn't grow after the constructor, so `own` stays valid while children are fed.
    Column& own = columns_[column++];
    own.rows += array->length;
    switch (own.kind) {
      case Column::Values: {
        if (!same_layout(*array->type, *field.type())) return other_type(field, *array);
        return gather(own, array, sliced_size(*array), add);
      }
      case Column::Blobs: {
        if (array->type->id != TypeId::LargeBinary) return other_type(field, *array);
        // What is held and counted is the array that write_blobs() returns, not the blobs
        // themselves.
        auto places = TRY(write_blobs(*array, add_bytes_));
        return gather(own, places, sliced_size(*places), add);
      }
      case Column::Lists: {
        if (array->type->id != field.type_id()) return other_type(field, *array);
        if (array->children.empty()) return gather(own, array, offsets_size(*array), add);  // write_items() brings them
        const ArrayPtr lists = TRY(without_hidden_values({array}))[0];
        TRY(gather(own, lists, offsets_size(*lists), add));
        bool narrow = lists->type->id == TypeId::List;
        // The offsets of a slice need not start at 0. Offsets 5, 7, 12 refer to items 5 to 11, so
        // slice(5, 7) passes on just these.
        size_t first = narrow ? lists->offsets<int32_t>()[0] : lists->offsets<int64_t>()[0];
        size_t last = narrow ? lists->offsets<int32_t>().back() : lists->offsets<int64_t>().back();
        return feed(field.children[0], lists->children[0]->slice(first, last - first), column, add);
      }
      case Column::Rows: break;
    }
    // The format can't store nulls of structs, so they become nulls of the members.
    if (array->type->id != TypeId::Struct || array->children.size() != field.children.size())
      return other_type(field, *array);
    // Members are found by name, so the array may have them in another order. They must be fed in
    // the schema's order, though, as each takes the next column.
    for (const Field& child : field.children) {
      auto fields = std::span(array->type->fields);
      auto found = std::ranges::find(fields, child.name, [](const auto& each) { return each->name; });
      if (found == fields.end()) return other_type(field, *array);
      ArrayPtr member = array->children[found - fields.begin()];
      // A member stays valid only where its struct is valid too. Members of type Null have no
      // valid rows to clear.
      if (array->null_count() > 0 && member->type->id != TypeId::Null)
        member = with_validity(*member, bitmap_and(member->validity, array->validity));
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
    held_bytes_ += size;
    // Over the limit, the array goes straight into a page with all that was held before, so it
    // needs no copy.
    if (column.held_bytes > limits_.column_cache_bytes) {
      column.held.push_back(array);
      return add_pages(column, add);
    }
    // Copy, so that waiting rows don't keep the caller's whole batch in memory. Lists are copied without their items.
    ArrayPtr copy = array;
    if (column.kind == Column::Lists) {
      auto bare = std::make_shared<Array>(*array);
      bare->children.clear();
      bare->values =
          Buffer::copy_of(array->values.bytes().first((array->length + 1) * (array->type->id == TypeId::List ? 4 : 8)));
      // The copied bitmap starts at bit 0, so its offset is 0 here.
      if (array->validity.present())
        bare->validity = Bitmap(Buffer::copy_of(array->validity.to_buffer().bytes()), 0, array->length);
      copy = std::move(bare);
    } else {
      copy = deep_copy(*array);
    }
    column.held.push_back(std::move(copy));
    return {};
  }

  Result<> add_pages(Column& column, const AddPages& add) {
    // Emptying the column first keeps its size and the total in step, even if `add` fails.
    auto arrays = std::exchange(column.held, {});
    uint64_t size = std::exchange(column.held_bytes, 0);
    held_bytes_ -= size;
    if (arrays.empty()) return {};
    // Several held arrays become one page; only a lone one is split. 20 bytes with pages of 8 give
    // (20 + 7) / 8 = 3 parts, but never more than there are rows. An array without rows gives 0
    // parts and returns below, before the division by `parts`.
    size_t parts = 1;
    if (arrays.size() == 1)
      parts = std::min<uint64_t>(arrays[0]->length, (size + limits_.max_page_bytes - 1) / limits_.max_page_bytes);
    if (parts <= 1) return add_page(column, add, std::move(arrays));
    // Rounded up, so 10 rows in 3 parts become pages of 4, 4 and 2 rows.
    size_t rows = arrays[0]->length, length = (rows + parts - 1) / parts;
    for (size_t at = 0; at < rows; at += length) {
      std::vector<ArrayPtr> part = {arrays[0]->slice(at, std::min(length, rows - at))};
      // Pages of lists have no items, and so no dictionaries.
      if (column.kind != Column::Lists) part = TRY(compact_dictionaries(std::move(part)));
      TRY(add_page(column, add, std::move(part)));
    }
    return {};
  }

  Result<> add_page(const Column& column, const AddPages& add, std::vector<ArrayPtr> arrays) {
    // The closure owns the arrays but only refers to the column, so the writer must outlive it.
    return add(column.index, [arrays = std::move(arrays), &column]() -> Result<std::vector<EncodedPage>> {
      return std::vector{TRY(column.kind == Column::Lists ? encode_list_offsets(arrays)
                                                          : encode_values(arrays, column.field->metadata))};
    });
  }

  Schema schema_;
  PageLimits limits_;
  AddBytes add_bytes_;
  std::vector<Column> columns_;          // pages that are being encoded refer to them
  std::vector<uint32_t> first_columns_;  // for each field of the schema
  uint64_t held_bytes_ = 0;              // of all columns
};

}  // namespace

// Packed structs need a fixed width and blobs must be large_binary; the rest is left to
// check_types().
Result<> check_storable(const Schema& schema) {
  for (const Field* field : find_columns(schema)) {
    if (is_packed(*field) && !packed_width(*field->type()))
      return fail(kInvalidInput, "Packed struct encoder currently only implemented for fixed-width data blocks");
    if (has_blobs(*field) && field->type_id() != TypeId::LargeBinary)
      return fail(kInvalidInput, "Expected large_binary and received " + field->type()->display());
  }
  return check_types(schema);
}

// The writer keeps its own copies of the schema and the limits.
std::unique_ptr<ColumnWriter> write_columns(const Schema& schema, const PageLimits& limits, AddBytes add_bytes) {
  return std::make_unique<Writer>(schema, limits, std::move(add_bytes));
}

}  // namespace tamber::v2_0
