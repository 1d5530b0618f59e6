#include <fmt/format.h>

#include <algorithm>

#include "tamber-encoding/arrays.h"
#include "tamber-encoding/damaged.h"
#include "tamber-encoding/v0/format.h"
#include "tamber-io/plain_values.h"

namespace tamber::v0 {
namespace {

// Rows of one batch, or items of its lists.
struct BatchRows {
  size_t batch;
  RowRange rows;
};

uint64_t count_of(std::span<const BatchRows> parts) {
  uint64_t count = 0;
  for (const BatchRows& part : parts) count += part.rows.size();
  return count;
}

class Reader : public ColumnReader {
 public:
  Reader(PageTable table, uint64_t file_size) : table_(std::move(table)), file_size_(file_size) {}

  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows,
                        const FieldColumns& columns, PageBytes& bytes) const override {
    return read(field, type, prune_by_statistics(rows), columns, bytes);
  }

  // The size of text is not recorded: assume that all columns have equal parts of the file.
  uint64_t unpacked_size(uint32_t) const override { return file_size_ / std::max<size_t>(table_.fields.size(), 1); }

 private:
  std::vector<BatchRows> prune_by_statistics(std::span<const RowRange> rows) const {
    std::vector<BatchRows> parts;
    if (rows.empty()) return parts;
    const auto& offsets = table_.batch_offsets;
    size_t batch = std::ranges::upper_bound(offsets, rows[0].begin) - offsets.begin() - 1;
    for (RowRange range : rows)
      while (range.begin < range.end) {
        while (offsets[batch + 1] <= range.begin) ++batch;
        uint64_t end = std::min(range.end, offsets[batch + 1]);
        parts.push_back({batch, {range.begin - offsets[batch], end - offsets[batch]}});
        range.begin = end;
      }
    return parts;
  }

  // Continues if bytes are missing, so that one fetch() reads them for all columns.
  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const BatchRows> parts,
                        const FieldColumns& columns, PageBytes& bytes) const {
    uint64_t count = count_of(parts);
    if (count == 0) return make_nulls(type, 0);
    switch (layout_of(*type)) {
      case Layout::Null: return make_nulls(type, count);
      case Layout::Struct: {
        std::vector<ArrayPtr> members;
        bool complete = true;
        for (size_t i = 0; i < field.children.size(); ++i) {
          members.push_back(TRY(read(field.children[i], type->fields[i]->type, parts, columns, bytes)));
          complete &= members.back() != nullptr;
        }
        return complete ? make_struct(type, count, std::move(members)) : nullptr;
      }
      case Layout::List32: return read_lists<int32_t>(field, type, parts, columns, bytes);
      case Layout::List64: return read_lists<int64_t>(field, type, parts, columns, bytes);
      case Layout::Bytes32:
      case Layout::Bytes64: return read_texts(field, type, parts, columns, bytes);
      case Layout::Dictionary: {
        if (!field.dictionary || !field.dictionary->values) return damaged("its dictionary is missing");
        auto keys = bytes.get_joined(TRY(find_pages(field, parts, *byte_width(*type) * 8, 0, columns)));
        if (!keys) return nullptr;
        // Null entries are empty texts if the field is not nullable.
        ArrayPtr entries = field.dictionary->values;
        if (!field.nullable && entries->null_count() > 0) entries = with_validity(*entries, {});
        return dictionary_column(*array_over(type->key, count, *std::move(keys)), entries, type);
      }
      default: return read_plain(field, type, parts, columns, bytes);
    }
  }

  // The byte ranges of values of `bits` bits. `behind`: extra values after the rows of each part.
  Result<std::vector<ByteRange>> find_pages(const Field& field, std::span<const BatchRows> parts, uint64_t bits,
                                            uint64_t behind, const FieldColumns& columns) const {
    std::vector<ByteRange> ranges;
    ranges.reserve(parts.size());
    for (const auto& [batch, rows] : parts) {
      PageTable::Page page = table_.find(columns.at(field.id), batch);
      uint64_t end = rows.end + behind;
      // The length of a text page is its number of texts, not of offsets.
      if (page.length + (is_text(field.type_id()) || is_bytes(field.type_id())) < end)
        return damaged(fmt::format("No page info found for field: {}, field_id={} batch={} with {} values", field.name,
                                   field.id, batch, end));
      if (page.position > file_size_ || end > (file_size_ - page.position) * 8 / std::max<uint64_t>(bits, 1))
        return damaged(fmt::format("field {} of batch {} ends outside of the file", field.name, batch));
      ranges.push_back({page.position + rows.begin * bits / 8, page.position + (end * bits + 7) / 8});
    }
    return ranges;
  }

  Result<ArrayPtr> read_plain(const Field& field, const TypePtr& type, std::span<const BatchRows> parts,
                              const FieldColumns& columns, PageBytes& bytes) const {
    uint64_t count = count_of(parts);
    if (auto width = byte_width(*type)) {
      if (*width == 0) return array_over(type, count, Buffer());
      auto values = bytes.join_later(TRY(find_pages(field, parts, *width * 8, 0, columns)));
      return values ? array_over(type, count, *std::move(values)) : nullptr;
    }
    // Booleans, or lists of them.
    uint64_t items = 1;
    for (const DataType* at = type.get(); at->id == TypeId::FixedSizeList; at = at->item()->type.get())
      items *= static_cast<uint64_t>(at->size);
    auto pieces = bytes.get(TRY(find_pages(field, parts, items, 0, columns)));
    if (!pieces) return nullptr;
    BitmapBuilder bits(count * items);
    for (size_t i = 0; i < parts.size(); ++i)
      bits.append(Bitmap((*pieces)[i], parts[i].rows.begin * items % 8, parts[i].rows.size() * items));
    return lists_of(type, count, make_boolean(std::move(bits).finish()));
  }

  static ArrayPtr lists_of(const TypePtr& type, uint64_t count, ArrayPtr items) {
    if (type->id != TypeId::FixedSizeList) return items;
    return make_fixed_list(type, count, lists_of(type->item()->type, count * type->size, std::move(items)));
  }

  Result<ArrayPtr> read_texts(const Field& field, const TypePtr& type, std::span<const BatchRows> parts,
                              const FieldColumns& columns, PageBytes& bytes) const {
    auto numbers = bytes.get_joined(TRY(find_pages(field, parts, 64, 1, columns)));
    if (!numbers) return nullptr;
    *numbers = numbers->aligned_to(sizeof(uint64_t));
    std::vector<size_t> runs;
    for (const BatchRows& part : parts) runs.push_back(part.rows.size());
    auto places = TRY(find_texts(*type, numbers->as<uint64_t>(), runs, field.nullable, file_size_));
    auto texts = places.bytes.empty() ? Buffer() : bytes.join_later(std::move(places.bytes));
    if (!texts) return nullptr;
    return make_bytes(type, count_of(parts), std::move(places.offsets), *std::move(texts), std::move(places.validity));
  }

  template <class Offset>
  Result<ArrayPtr> read_lists(const Field& field, const TypePtr& type, std::span<const BatchRows> parts,
                              const FieldColumns& columns, PageBytes& bytes) const {
    auto stored = bytes.get_joined(TRY(find_pages(field, parts, sizeof(Offset) * 8, 1, columns)));
    if (!stored) return nullptr;
    *stored = stored->aligned_to(sizeof(Offset));
    auto ends = stored->as<Offset>();
    std::vector<Offset> offsets = {0};
    std::vector<BatchRows> items;
    for (const BatchRows& part : parts) {
      auto own = ends.first(part.rows.size() + 1);
      ends = ends.subspan(own.size());
      if (own[0] < 0 || !std::ranges::is_sorted(own)) return damaged("lists are out of order");
      Offset before = offsets.back();
      if (own.back() - own[0] > std::numeric_limits<Offset>::max() - before) return batch_too_large();
      for (Offset end : own.subspan(1)) offsets.push_back(before + (end - own[0]));
      RowRange range{static_cast<uint64_t>(own[0]), static_cast<uint64_t>(own.back())};
      if (range.size() > 0) items.push_back({part.batch, range});
    }
    auto values = TRY(read(field.children[0], type->item()->type, items, columns, bytes));
    if (!values) return nullptr;
    size_t count = offsets.size() - 1;
    return make_list(type, count, Buffer::adopt(std::move(offsets)), std::move(values));
  }

  PageTable table_;
  uint64_t file_size_;
};

Result<> check_storable(const Schema& schema) {
  for (const Field* field : schema.all_fields())
    if (field->metadata.contains("tamber-encoding:blob"))
      return fail(kNotSupported,
                  fmt::format("column \"{}\": files of version 0.x have no place for values beside their "
                              "pages",
                              field->name));
  return check_types(schema);
}

}  // namespace

PageTable::Page PageTable::find(uint32_t column, size_t batch) const {
  auto field = static_cast<uint64_t>(int64_t(fields[column]) - fields[0]);
  uint64_t at = (field * num_batches() + batch) * sizeof(Page);
  Page page;
  if (at + sizeof page <= pages.size()) std::memcpy(&page, pages.data() + at, sizeof page);
  return page;
}

std::unique_ptr<ColumnReader> read_pages(PageTable table, uint64_t file_size) {
  return std::make_unique<Reader>(std::move(table), file_size);
}

constinit const FileFormat kFormat{
    .page_type = {},
    .check_storable = check_storable,
    .columns =
        [](const Schema& schema) {
          auto fields = schema.all_fields();
          std::ranges::sort(fields, {}, &Field::id);
          return fields;
        },
    .is_packed = [](const Field&) { return false; },
    .has_blobs = [](const Field&) { return false; },
    .read = nullptr,
    .write = nullptr,
    .can_hold_nulls = [](const Field& field) { return keeps_nulls(*field.type()); },
    .can_omit_columns = false,
    .records_columns = false,
    .has_batches = true,
    .shares_dictionaries = true,
};

}  // namespace tamber::v0
