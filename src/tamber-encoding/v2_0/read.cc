#include <fmt/format.h>

#include <algorithm>

#include "platform/base/settings.h"
#include "tamber-core/protobuf.h"
#include "tamber-encoding/packed_rows.h"
#include "tamber-encoding/v2_0/blobs.h"
#include "tamber-encoding/v2_0/decode.h"
#include "tamber-encoding/v2_0/format.h"

namespace tamber::v2_0 {
namespace {

std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", std::move(what), where);
}

// The pages that contain the rows. `rows` must be ascending.
Result<std::vector<PageRows>> find_pages(const std::vector<StoredPage>& pages, std::span<const RowRange> rows) {
  std::vector<PageRows> page_rows;
  if (rows.empty()) return page_rows;
  if (pages.empty() || rows.back().end > pages.back().first_row + pages.back().num_rows)
    return damaged("a column has fewer rows than its file");
  auto page = std::ranges::upper_bound(pages, rows[0].begin, {}, &StoredPage::first_row) - 1;
  for (RowRange range : rows) {
    while (range.begin < range.end) {
      while (page->first_row + page->num_rows <= range.begin) ++page;
      if (page_rows.empty() || page_rows.back().page != &*page) page_rows.push_back({&*page, {}});
      uint64_t end = std::min(range.end, page->first_row + page->num_rows);
      page_rows.back().rows.push_back({range.begin - page->first_row, end - page->first_row});
      range.begin = end;
    }
  }
  return page_rows;
}

uint64_t unpacked_size(const StoredPage& page) {
  uint64_t size = 0, most = kPageBytes.value();
  for (const ByteRange& buffer : page.buffers) size += buffer.size();
  const auto& dictionary = page.description.dictionary();
  // The last buffer of a dictionary has its texts, which many rows may share. Compressed values can be of any size, but
  // writers limit the size of pages.
  if (uint64_t entries = dictionary.num_dictionary_items(); entries > 0 && !page.buffers.empty())
    size = std::max(size, std::min(page.buffers.back().size() / entries * page.num_rows, most));
  const auto& values = page.description.has_dictionary() ? dictionary.items() : page.description;
  const std::string& scheme = values.binary().bytes().flat().compression().scheme();
  return scheme.empty() || scheme == "none" ? size : std::max(size, most);
}

struct Column {
  std::vector<StoredPage> pages;
  bool has_blobs;
  std::vector<PageSize> sizes;
  uint64_t unpacked_size = 0;

  // All pages of a column are of the same kind as its first one.
  const encodings::ArrayEncoding* kind() const { return pages.empty() ? nullptr : &pages[0].description; }
};

class Reader : public ColumnReader {
 public:
  Reader(std::vector<Column> columns, PackedMembers packed)
      : columns_(std::move(columns)), packed_(std::move(packed)) {}

  // Continues if bytes are missing, so that one fetch() reads them for all columns.
  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                        const FieldColumns& columns, PageBytes& bytes) const override {
    // Members of packed structs have no columns, whatever the kind of the page is.
    auto found_column = columns.find(field.id);
    if (found_column == columns.end()) return damaged("a member of a struct has no column");
    uint32_t at = found_column->second;
    const Column& column = columns_[at];
    if (type->id == TypeId::Struct && !column.has_blobs) return read_struct(field, type, column, rows, columns, bytes);
    auto page_rows = TRY(find_pages(column.pages, rows));
    if (column.has_blobs) return read_places_or_blobs(type, page_rows, bytes);
    if (type->id == TypeId::List || type->id == TypeId::LargeList)
      return read_lists(field, type, page_rows, columns, bytes);
    if (column.kind() && column.kind()->has_list()) return read_byte_lists(at, type, page_rows, bytes);
    return decode_values(page_rows, type, bytes);
  }

  uint64_t unpacked_size(uint32_t column) const override { return columns_[column].unpacked_size; }
  std::vector<PageSize> page_sizes(uint32_t column) const override { return columns_[column].sizes; }

 private:
  // Reads the values, or their positions and sizes if `type` is the type of these.
  static Result<ArrayPtr> read_places_or_blobs(const TypePtr& type, std::span<const PageRows> pages, PageBytes& bytes) {
    const TypePtr places = blob_description_field().type();
    std::vector<size_t> members;  // a filter may need one of them only
    for (size_t i = 0; i < places->fields.size() && type->id == TypeId::Struct; ++i)
      for (const auto& wanted : type->fields)
        if (wanted->name == places->fields[i]->name && *wanted->type == *places->fields[i]->type) members.push_back(i);
    if (type->id != TypeId::LargeBinary && (type->id != TypeId::Struct || members.size() != type->fields.size()))
      return damaged("it has large values for a column of type " + type->display());
    auto found = TRY(decode_values(pages, places, bytes));
    if (!found) return nullptr;
    if (type->id == TypeId::LargeBinary) return read_blobs(*found, bytes);
    std::vector<ArrayPtr> children;
    for (size_t i : members) children.push_back(found->children[i]);
    return make_struct(type, found->length, std::move(children), valid_blobs(*found));
  }

  // Text as older writers stored it: a list column, followed by the column of its bytes.
  Result<ArrayPtr> read_byte_lists(uint32_t column, const TypePtr& type, std::span<const PageRows> pages,
                                   PageBytes& bytes) const {
    if ((!is_text(type->id) && !is_bytes(type->id)) || column + 1 == columns_.size())
      return damaged("it has lists for a column of type " + type->display());
    auto lists = TRY(decode_lists(pages, bytes));
    if (!lists) return nullptr;
    auto items = TRY(decode_values(TRY(find_pages(columns_[column + 1].pages, lists->items)), uint8(), bytes));
    if (!items) return nullptr;
    auto texts = TRY(make_texts(type, std::move(lists->offsets), items->values, std::move(lists->validity)));
    TRY(check(*texts, true));
    return texts;
  }

  Result<ArrayPtr> read_struct(const Field& field, const TypePtr& type, const Column& column,
                               std::span<const RowRange> rows, const FieldColumns& columns, PageBytes& bytes) const {
    if (column.kind() ? column.kind()->has_packed_struct() : is_packed(field))
      return read_packed(field, type, column, rows, bytes);
    const auto& header = column.pages;
    if (header.size() != 1)
      return fail(kInvalidInput, fmt::format("Due to schema we expected a struct column but we received a column with "
                                             "{} pages and right now we only support struct columns with 1 page",
                                             header.size()));
    if (!header[0].description.has_struct_())
      return fail(kInvalidInput, fmt::format("Expected a struct encoding because we have a struct field in the schema "
                                             "but got the encoding {}",
                                             static_cast<int>(header[0].description.array_encoding_case())));
    std::vector<ArrayPtr> members;
    bool complete = true;
    for (size_t i = 0; i < field.children.size(); ++i) {
      members.push_back(TRY(read(field.children[i], type->fields[i]->type, rows, columns, bytes)));
      complete &= members.back() != nullptr;
    }
    return complete ? make_struct(type, count_rows(rows), std::move(members)) : nullptr;
  }

  Result<ArrayPtr> read_packed(const Field& field, const TypePtr& type, const Column& column,
                               std::span<const RowRange> rows, PageBytes& bytes) const {
    auto all = TRY(decode_values(TRY(find_pages(column.pages, rows)), packed_.stored_type(field), bytes));
    return all ? packed_.select(*all, field, type) : nullptr;
  }

  Result<ArrayPtr> read_lists(const Field& field, const TypePtr& type, std::span<const PageRows> pages,
                              const FieldColumns& columns, PageBytes& bytes) const {
    auto lists = TRY(decode_lists(pages, bytes));
    if (!lists) return nullptr;
    auto& offsets = lists->offsets;
    size_t count = offsets.size() - 1;
    bool narrow = type->id == TypeId::List;
    if (narrow && offsets.back() > INT32_MAX) return batch_too_large();
    auto items = TRY(read(field.children[0], type->item()->type, lists->items, columns, bytes));
    if (!items) return nullptr;
    Buffer stored = narrow ? Buffer::adopt(std::vector<int32_t>(offsets.begin(), offsets.end()))
                           : Buffer::adopt(std::move(offsets));
    return make_list(type, count, std::move(stored), std::move(items), std::move(lists->validity));
  }

  std::vector<Column> columns_;
  PackedMembers packed_;
};

}  // namespace

Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns) {
  std::vector<Column> stored(columns.size());
  for (uint32_t column = 0; column < columns.size(); ++column) {
    uint64_t rows = 0, items = 0;
    stored[column].has_blobs = columns[column].has_blobs;
    stored[column].pages.reserve(columns[column].pages.size());
    for (PageRecord& record : columns[column].pages) {
      StoredPage page{.column = column, .first_row = rows, .num_rows = record.num_rows, .first_item = items};
      page.buffers = std::move(record.buffers);
      page.description = TRY(decode<encodings::ArrayEncoding>(record.description));
      stored[column].sizes.push_back({page.num_rows, unpacked_size(page)});
      stored[column].unpacked_size += stored[column].sizes.back().unpacked;
      page.column_buffers = std::move(record.column_buffers);
      page.file_buffers = std::move(record.file_buffers);
      if (__builtin_add_overflow(rows, page.num_rows, &rows) ||
          __builtin_add_overflow(items, page.description.list().num_items(), &items) || items > INT64_MAX)
        return damaged("a column has more rows than can be counted");
      stored[column].pages.push_back(std::move(page));
    }
  }
  return std::make_unique<Reader>(std::move(stored), PackedMembers(schema, is_packed));
}

std::vector<const Field*> find_columns(const Schema& schema) {
  std::vector<const Field*> columns;
  auto add = [&](auto& self, const std::vector<Field>& fields) -> void {
    for (const Field& field : fields) {
      columns.push_back(&field);
      if (!is_packed(field)) self(self, field.children);
    }
  };
  add(add, schema.fields);
  return columns;
}

bool is_packed(const Field& field) {
  if (field.type_id() != TypeId::Struct) return false;
  // Members without ids: the positions and sizes of blobs, which are no fields of the table.
  if (!field.children.empty() && field.children[0].id < 0) return true;
  auto packed = field.metadata.find("packed");
  return packed != field.metadata.end() ? packed->second == "true" : field.metadata.contains("tamber-encoding:packed");
}

bool has_blobs(const Field& field) {
  TypeId type = field.type_id();
  return field.metadata.contains("tamber-encoding:blob") && type != TypeId::Struct && type != TypeId::List &&
         type != TypeId::LargeList && type != TypeId::Dictionary;
}

// Packed structs can't, nor structs around them, whose nulls are stored with their members.
bool can_hold_nulls(const Field& field) {
  return !is_packed(field) &&
         (field.type_id() != TypeId::Struct || std::ranges::all_of(field.children, can_hold_nulls));
}

constinit const FileFormat kFormat{
    .page_type = "/tamber.encodings.ArrayEncoding",
    .check_storable = check_storable,
    .columns = find_columns,
    .is_packed = is_packed,
    .has_blobs = has_blobs,
    .read = read_columns,
    .write = write_columns,
    .can_hold_nulls = can_hold_nulls,
    .separates_blobs = true,
};

}  // namespace tamber::v2_0
