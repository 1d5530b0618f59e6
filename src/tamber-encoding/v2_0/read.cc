#include <fmt/format.h>

#include <algorithm>

#include "tamber-core/protobuf.h"
#include "tamber-encoding/v2_0/decode.h"
#include "tamber-encoding/v2_0/format.h"

namespace tamber::v2_0 {
namespace {

std::unexpected<Error> damaged(std::string what) { return fail(kCorruptFile, "", std::move(what)); }

// The pages that have some of the rows, which ascend.
Result<std::vector<PageRows>> find_pages(const std::vector<StoredPage>& pages, std::span<const RowRange> rows) {
  std::vector<PageRows> found;
  if (rows.empty()) return found;
  if (pages.empty() || rows.back().end > pages.back().first_row + pages.back().num_rows)
    return damaged("a column has fewer rows than its file");
  auto page = std::ranges::upper_bound(pages, rows[0].begin, {}, &StoredPage::first_row) - 1;
  for (RowRange range : rows) {
    while (range.begin < range.end) {
      while (page->first_row + page->num_rows <= range.begin) ++page;
      if (found.empty() || found.back().page != &*page) found.push_back({&*page, {}});
      uint64_t end = std::min(range.end, page->first_row + page->num_rows);
      found.back().rows.push_back({range.begin - page->first_row, end - page->first_row});
      range.begin = end;
    }
  }
  return found;
}

class Reader : public ColumnReader {
 public:
  explicit Reader(std::vector<std::vector<StoredPage>> columns) : columns_(std::move(columns)) {}

  // Goes on where bytes are missing, so that one fetch brings what all columns lack.
  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                        const FieldColumns& columns, PageBytes& bytes) const override {
    const auto& pages = columns_[columns.at(field.id)];
    if (type->id == TypeId::Struct) return read_struct(field, type, pages, rows, columns, bytes);
    auto found = TRY(find_pages(pages, rows));
    if (type->id == TypeId::List || type->id == TypeId::LargeList)
      return read_lists(field, type, found, columns, bytes);
    return decode_values(found, type, bytes);
  }

 private:
  Result<ArrayPtr> read_struct(const Field& field, const TypePtr& type, const std::vector<StoredPage>& header,
                               std::span<const RowRange> rows, const FieldColumns& columns, PageBytes& bytes) const {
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

  Result<ArrayPtr> read_lists(const Field& field, const TypePtr& type, std::span<const PageRows> pages,
                              const FieldColumns& columns, PageBytes& bytes) const {
    auto lists = TRY(decode_lists(pages, bytes));
    if (!lists) return nullptr;
    auto& offsets = lists->offsets;
    size_t count = offsets.size() - 1;
    bool narrow = type->id == TypeId::List;
    if (narrow && offsets.back() > INT32_MAX)
      return fail(kNotSupported,
                  fmt::format("loading a batch of {} lists would require creating an array with over i32::MAX items "
                              "and we don't yet support returning smaller than requested batches",
                              count));
    auto items = TRY(read(field.children[0], type->item()->type, lists->items, columns, bytes));
    if (!items) return nullptr;
    Buffer stored = narrow ? Buffer::adopt(std::vector<int32_t>(offsets.begin(), offsets.end()))
                           : Buffer::adopt(std::move(offsets));
    return make_list(type, count, std::move(stored), std::move(items), std::move(lists->validity));
  }

  std::vector<std::vector<StoredPage>> columns_;
};

}  // namespace

Result<std::unique_ptr<ColumnReader>> read_columns(const Schema&, std::vector<std::vector<PageRecord>> columns) {
  std::vector<std::vector<StoredPage>> stored(columns.size());
  for (uint32_t column = 0; column < columns.size(); ++column) {
    uint64_t rows = 0, items = 0;
    stored[column].reserve(columns[column].size());
    for (PageRecord& record : columns[column]) {
      StoredPage page{.column = column, .first_row = rows, .num_rows = record.num_rows, .first_item = items};
      page.buffers = std::move(record.buffers);
      page.description = TRY(decode<encodings::ArrayEncoding>(record.description));
      page.column_buffers = std::move(record.column_buffers);
      page.file_buffers = std::move(record.file_buffers);
      if (__builtin_add_overflow(rows, page.num_rows, &rows) ||
          __builtin_add_overflow(items, page.description.list().num_items(), &items) || items > INT64_MAX)
        return damaged("a column has more rows than can be counted");
      stored[column].push_back(std::move(page));
    }
  }
  return std::make_unique<Reader>(std::move(stored));
}

constinit const FileFormat kFormat{
    .page_type = "/tamber.encodings.ArrayEncoding",
    .check_storable = check_storable,
    .columns = [](const Schema& schema) { return schema.all_fields(); },
    .read = read_columns,
    .write = write_columns,
};

}  // namespace tamber::v2_0
