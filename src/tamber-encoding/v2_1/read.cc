#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/batch.h"
#include "platform/arrow/compute.h"
#include "platform/base/unicode.h"
#include "tamber-core/protobuf.h"
#include "tamber-encoding/packed_rows.h"
#include "tamber-encoding/v2_1/decode.h"
#include "tamber-encoding/v2_1/format.h"

namespace tamber::v2_1 {
namespace {

std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", std::move(what), where);
}

// An array, with the levels from which its outer layers will be built.
struct Nested {
  ArrayPtr array;
  LevelReader levels;
};

// Whether the file has any of its values: all members of a struct may be in other files, or in none.
bool has_values(const Field& field) {
  return field.children.empty() ? field.type_id() != TypeId::Struct : std::ranges::any_of(field.children, has_values);
}

std::vector<const Field*> find_columns(const Schema& schema) {
  std::vector<const Field*> columns, todo;
  auto push = [&](const std::vector<Field>& fields) {
    for (size_t i = fields.size(); i-- > 0;) todo.push_back(&fields[i]);
  };
  push(schema.fields);
  while (!todo.empty()) {
    const Field* field = todo.back();
    todo.pop_back();
    has_column(*field) ? columns.push_back(field) : push(field->children);
  }
  return columns;
}

struct Column {
  std::vector<StoredPage> pages;
  std::vector<PageSize> sizes;
  uint64_t unpacked_size = 0;
};

class Reader : public ColumnReader {
 public:
  Reader(std::vector<Column> columns, PackedMembers packed)
      : columns_(std::move(columns)), packed_(std::move(packed)) {}

  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                        const FieldColumns& columns, PageBytes& bytes) const override {
    // Other files also have the nulls of such a struct.
    if (!has_values(field)) return make_missing(type, count_rows(rows));
    auto nested = TRY(read_nested(field, type, rows, columns, bytes, {}));
    if (!nested) return nullptr;
    if (nested->array->length != count_rows(rows)) return damaged("a column has other rows than its pages say");
    return std::move(nested->array);
  }

  size_t memory() const override {
    size_t sum = 0;
    for (const Column& column : columns_)
      for (const StoredPage& page : column.pages) sum += page.index_memory();
    return sum;
  }

  uint64_t unpacked_size(uint32_t column) const override { return columns_[column].unpacked_size; }
  std::vector<PageSize> page_sizes(uint32_t column) const override { return columns_[column].sizes; }

 private:
  // `around`: for each outer layer, whether it is a list; the nearest first. Continues if bytes are missing, so that
  // one fetch() reads them for all columns.
  Result<std::optional<Nested>> read_nested(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                                            const FieldColumns& columns, PageBytes& bytes,
                                            std::vector<bool> around) const {
    if (has_column(field)) {
      const Column& column = columns_[columns.at(field.id)];
      if (type->id == TypeId::Struct) return read_packed(column, field, type, rows, bytes, std::move(around));
      return read_values(column.pages, type, rows, bytes, std::move(around));
    }
    bool lists = type->id != TypeId::Struct;
    around.insert(around.begin(), lists);
    std::optional<Nested> first;
    std::vector<ArrayPtr> members;
    bool complete = true;
    for (size_t i = 0; i < field.children.size(); ++i) {
      members.push_back(nullptr);
      if (!has_values(field.children[i])) continue;
      auto member = TRY(read_nested(field.children[i], type->fields[i]->type, rows, columns, bytes, around));
      complete &= member.has_value();
      if (!complete) continue;
      members[i] = member->array;
      if (!first) first = std::move(member);
    }
    if (!complete) return std::nullopt;
    if (!first) return damaged("a struct without members");
    for (size_t i = 0; i < members.size(); ++i)
      if (!members[i]) members[i] = make_missing(type->fields[i]->type, first->array->length);
    first->array = TRY(lists ? make_lists(type, std::move(members[0]), first->levels)
                             : make_members(type, std::move(members), first->levels));
    return first;
  }

  Result<std::optional<Nested>> read_packed(const Column& column, const Field& field, const TypePtr& type,
                                            std::span<const RowRange> rows, PageBytes& bytes,
                                            std::vector<bool> around) const {
    auto all = TRY(read_values(column.pages, packed_.stored_type(field), rows, bytes, std::move(around)));
    if (all) all->array = TRY(packed_.select(*all->array, field, type));
    return all;
  }

  static Result<ArrayPtr> make_members(const TypePtr& type, std::vector<ArrayPtr> members, LevelReader& levels) {
    size_t length = members[0]->length;
    for (const ArrayPtr& member : members)
      if (member->length != length) return damaged("members of a struct have different rows");
    Bitmap validity = TRY(levels.take_items(length));
    return make_struct(type, length, std::move(members), std::move(validity));
  }

  static Result<ArrayPtr> make_lists(const TypePtr& type, ArrayPtr items, LevelReader& levels) {
    auto lists = TRY(levels.take_lists());
    size_t count = lists.offsets.size() - 1;
    if (lists.offsets.back() != static_cast<int64_t>(items->length))
      return damaged("lists of other items than their column has");
    bool narrow = type->id == TypeId::List;
    if (narrow && items->length > INT32_MAX) return batch_too_large();
    Buffer offsets = narrow ? Buffer::adopt(std::vector<int32_t>(lists.offsets.begin(), lists.offsets.end()))
                            : Buffer::adopt(std::move(lists.offsets));
    return make_list(type, count, std::move(offsets), std::move(items), std::move(lists.validity));
  }

  // Dictionary columns are stored as plain values.
  static Result<std::optional<Nested>> read_values(const std::vector<StoredPage>& pages, const TypePtr& type,
                                                   std::span<const RowRange> rows, PageBytes& bytes,
                                                   std::vector<bool> around) {
    TypePtr stored = type->id == TypeId::Dictionary ? type->value : type;
    around.insert(around.begin(), false);
    LevelReader levels(std::move(around));
    std::vector<ArrayPtr> parts;
    bool complete = true;
    if (!rows.empty() && (pages.empty() || rows.back().end > pages.back().first_row + pages.back().num_rows))
      return damaged("a column has fewer rows than its file");
    std::vector<RowRange> in_page;
    auto page =
        rows.empty() ? pages.end() : std::ranges::upper_bound(pages, rows[0].begin, {}, &StoredPage::first_row) - 1;
    auto finish_page = [&]() -> Result<> {
      if (!in_page.empty()) complete &= TRY(read_page(*page, in_page, stored, bytes, parts, levels));
      in_page.clear();
      return {};
    };
    for (RowRange range : rows) {
      while (range.begin < range.end) {
        while (page->first_row + page->num_rows <= range.begin) {
          TRY(finish_page());
          ++page;
        }
        uint64_t end = std::min(range.end, page->first_row + page->num_rows);
        in_page.push_back({range.begin - page->first_row, end - page->first_row});
        range.begin = end;
      }
    }
    TRY(finish_page());
    if (!complete) return std::nullopt;
    ArrayPtr values = parts.empty() ? make_nulls(stored, 0) : TRY(concat(parts));
    Bitmap validity = TRY(levels.take_items(values->length));
    if (validity.present() && stored->id != TypeId::Null) values = with_validity(*values, std::move(validity));
    if (stored != type) values = TRY(cast(values, type));
    return Nested{std::move(values), std::move(levels)};
  }

  std::vector<Column> columns_;
  PackedMembers packed_;
};

}  // namespace

bool has_column(const Field& field) {
  switch (field.type_id()) {
    case TypeId::List:
    case TypeId::LargeList: return false;
    case TypeId::Struct: return is_packed(field);
    default: return true;
  }
}

bool is_packed(const Field& field) {
  auto packed = field.metadata.find("packed");
  return field.type_id() == TypeId::Struct && packed != field.metadata.end() && to_lower(packed->second) == "true";
}

Result<std::unique_ptr<ColumnReader>> read_columns(const Schema& schema, std::vector<ColumnRecord> columns) {
  std::vector<Column> stored(columns.size());
  std::vector<const Field*> fields = find_columns(schema);
  for (size_t column = 0; column < columns.size(); ++column) {
    uint64_t rows = 0;
    bool is_dictionary = column < fields.size() && fields[column]->type_id() == TypeId::Dictionary;
    stored[column].pages.reserve(columns[column].pages.size());
    for (PageRecord& record : columns[column].pages) {
      StoredPage page{.first_row = rows, .num_rows = record.num_rows};
      page.buffers = std::move(record.buffers);
      page.layout = TRY(decode<encodings::PageLayout>(record.description));
      if (__builtin_add_overflow(rows, page.num_rows, &rows) || rows == UINT64_MAX)
        return damaged("a column has more rows than can be counted");
      for (const ByteRange& buffer : page.buffers)
        if (buffer.begin % 64 != 0) return damaged("a page does not lie where pages begin");
      stored[column].sizes.push_back({page.num_rows, page.unpacked_size(is_dictionary)});
      stored[column].unpacked_size += stored[column].sizes.back().unpacked;
      if (page.num_rows > 0) stored[column].pages.push_back(std::move(page));
    }
  }
  return std::make_unique<Reader>(std::move(stored), PackedMembers(schema, is_packed));
}

constinit const FileFormat kFormat{
    .page_type = "/tamber.encodings.PageLayout",
    .check_storable = check_storable,
    .columns = find_columns,
    .is_packed = is_packed,
    .has_blobs = [](const Field&) { return false; },
    .read = read_columns,
    .write = write_columns,
    .has_null_structs = true,
};

}  // namespace tamber::v2_1
