#include "tamber-file/reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "platform/arrow/compute.h"
#include "platform/runtime/task.h"
#include "tamber-core/schema_messages.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"

namespace tamber {
namespace {

std::unexpected<Error> damaged(const FileScheduler& file, std::string what) {
  return fail(kCorruptFile, file.path().text(), std::move(what));
}

// -- Opening ---------------------------------------------------------------------------------------------------------

Result<Footer> read_footer(const Buffer& tail) {
  if (tail.size() < kFooterSize) return fail(kIo, fmt::format("does not have sufficient data, len: {}", tail.size()));
  Footer footer;
  std::memcpy(&footer, tail.data() + tail.size() - kFooterSize, kFooterSize);
  // Before the magic, which older files have in the same place.
  if (footer.major == 0 && footer.minor == 2)
    return fail(kVersionConflict, "Attempt to use the tamber v2 reader to read a legacy file");
  if (std::string_view(footer.magic, 4) != kMagic)
    return fail(kIo, fmt::format("file does not appear to be a Tamber file (invalid magic: [{}])",
                                 fmt::join(std::span(reinterpret_cast<const uint8_t*>(footer.magic), 4), ", ")));
  return footer;
}

// The end of a file, which one or two reads have brought in, addressed by places in the file.
struct Tail {
  uint64_t begin;
  Buffer bytes;

  std::optional<Buffer> get(uint64_t position, uint64_t size) const {
    if (position < begin || position - begin > bytes.size() || size > bytes.size() - (position - begin))
      return std::nullopt;
    return bytes.slice(position - begin, size);
  }
};

Result<std::vector<ByteRange>> read_table(const Buffer& bytes, size_t entries, uint64_t file_size) {
  std::vector<ByteRange> table;
  for (size_t i = 0; i < entries; ++i) {
    uint64_t entry[2];
    std::memcpy(entry, bytes.data() + i * 16, 16);
    if (entry[0] > file_size || entry[1] > file_size - entry[0])
      return fail(kIo, fmt::format("bytes {} + {} of a file of {}", entry[0], entry[1], file_size));
    table.push_back({entry[0], entry[0] + entry[1]});
  }
  return table;
}

template <class Message>
Result<Message> unwrap(const file::Encoding& encoding, std::string_view type) {
  if (!encoding.has_direct()) return fail(kNotSupported, "a description that lies elsewhere in the file");
  auto wrapped = TRY(decode<file::TypedMessage>(
      {reinterpret_cast<const uint8_t*>(encoding.direct().encoding().data()), encoding.direct().encoding().size()}));
  const std::string& url = wrapped.type_url();
  auto slash = url.rfind('/');
  if (slash == url.npos || url.substr(slash) != type)
    return fail(kIo, fmt::format("expected type URL: \"{}\" (got: \"{}\")", type, url));
  return decode<Message>({reinterpret_cast<const uint8_t*>(wrapped.value().data()), wrapped.value().size()});
}

Result<std::vector<StoredPage>> read_pages(const file::ColumnMetadata& column, uint64_t file_size) {
  TRY(unwrap<encodings::ColumnEncoding>(column.encoding(), kColumnEncodingType));
  std::vector<StoredPage> pages;
  pages.reserve(column.pages_size());
  for (const file::Page& stored : column.pages()) {
    StoredPage page{.num_rows = stored.length()};
    if (stored.buffer_offsets_size() != stored.buffer_sizes_size())
      return fail(kIo, "a page's buffers are not all told");
    for (int i = 0; i < stored.buffer_offsets_size(); ++i) {
      uint64_t begin = stored.buffer_offsets(i), size = stored.buffer_sizes(i);
      if (begin > file_size || size > file_size - begin) return fail(kIo, "a page lies outside of its file");
      page.buffers.push_back({begin, begin + size});
    }
    page.description = TRY(unwrap<encodings::ArrayEncoding>(stored.encoding(), kPageEncodingType));
    pages.push_back(std::move(page));
  }
  return pages;
}

Result<FileMetadata> read_metadata(const FileScheduler& file) {
  uint64_t size = file.size();
  uint64_t first = std::min<uint64_t>(size, std::max<uint64_t>(file.reader()->block_size(), 16 << 10));
  Tail tail{size - first, TRY(file.read(ByteRange{size - first, size}))};
  Footer footer = TRY(read_footer(tail.bytes));
  if (footer.major != 0 || footer.minor != 3) {
    if (footer.major == 2 && footer.minor == 1) return fail(kNotSupported, "data files of version 2.1");
    return fail(kIo, fmt::format("Unsupported version: {}.{}", footer.major, footer.minor));
  }
  uint64_t column_table = uint64_t(footer.num_columns) * 16, buffer_table = uint64_t(footer.num_global_buffers) * 16;
  if (footer.buffer_table_start > size - kFooterSize || footer.buffer_table_start < column_table ||
      size - kFooterSize - footer.buffer_table_start < buffer_table || footer.columns_start > size ||
      footer.num_global_buffers == 0)
    return fail(kIo, "the footer points outside of the file");
  // Everything from the description of the file on, in one read if the first one did not bring it.
  auto table = tail.get(footer.buffer_table_start, buffer_table);
  if (!table) table = TRY(file.read(ByteRange{footer.buffer_table_start, footer.buffer_table_start + buffer_table}));
  FileMetadata metadata;
  metadata.global_buffers = TRY(read_table(*table, footer.num_global_buffers, size));
  ByteRange described = metadata.global_buffers[0];
  uint64_t begin = std::min({described.begin, footer.columns_start, footer.buffer_table_start - column_table});
  if (begin < tail.begin) tail = {begin, TRY(file.read(ByteRange{begin, size}))};

  auto descriptor = TRY(decode<file::FileDescriptor>(tail.get(described.begin, described.size())->bytes()));
  metadata.schema = TRY(from_message(descriptor.schema()));
  metadata.num_rows = descriptor.length();
  auto columns =
      TRY(read_table(*tail.get(footer.buffer_table_start - column_table, column_table), footer.num_columns, size));
  for (const ByteRange& range : columns) {
    auto bytes = tail.get(range.begin, range.size());
    if (!bytes) return fail(kIo, "a column's description lies among the pages");
    auto column = TRY(decode<file::ColumnMetadata>(bytes->bytes()));
    metadata.columns.push_back(TRY(read_pages(column, size)));
  }
  metadata.memory = 2 * tail.bytes.size() + memory_size(metadata.schema);
  return metadata;
}

// -- Reading ---------------------------------------------------------------------------------------------------------

std::vector<RowRange> runs_of(std::span<const uint32_t> ascending) {
  std::vector<RowRange> runs;
  for (uint32_t row : ascending) {
    if (!runs.empty() && runs.back().end == row)
      ++runs.back().end;
    else
      runs.push_back({row, uint64_t(row) + 1});
  }
  return runs;
}

// Reads the rows of one batch, column by column. Gives null wherever bytes are missing, but goes on, so that one fetch
// brings what all columns lack.
class BatchDecoder {
 public:
  BatchDecoder(const FileMetadata& file, const FileProjection& projection, PageBytes& bytes)
      : file_(file), projection_(projection), bytes_(bytes) {}

  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows) {
    if (type->id == TypeId::Struct) {
      std::vector<ArrayPtr> members;
      bool complete = true;
      for (size_t i = 0; i < field.children.size(); ++i) {
        members.push_back(TRY(read(field.children[i], type->fields[i]->type, rows)));
        complete &= members.back() != nullptr;
      }
      return complete ? make_struct(type, count_rows(rows), std::move(members)) : nullptr;
    }
    auto found = projection_.columns.find(field.id);
    if (found == projection_.columns.end() || found->second >= file_.columns.size())
      return fail(kInvalidInput,
                  fmt::format("the file has no column for field \"{}\" with id {}", field.name, field.id));
    const auto& pages = file_.columns[found->second];
    if (type->id == TypeId::List || type->id == TypeId::LargeList) return read_lists(field, type, pages, rows);
    std::vector<ArrayPtr> parts;
    bool complete = true;
    TRY(for_each_page(pages, rows, [&](const StoredPage& page, std::span<const RowRange> in_page) -> Result<> {
      parts.push_back(TRY(decode_values(page, type, in_page, bytes_)));
      complete &= parts.back() != nullptr;
      return {};
    }));
    if (!complete) return nullptr;
    return parts.empty() ? make_nulls(type, 0) : TRY(concat(parts));
  }

 private:
  // Calls visit with each page that has some of the rows, and these counted from its first row.
  template <class Visit>
  Result<> for_each_page(const std::vector<StoredPage>& pages, std::span<const RowRange> rows, Visit&& visit) {
    uint64_t begin = 0;
    size_t at = 0;
    std::vector<RowRange> in_page;
    for (const StoredPage& page : pages) {
      if (at == rows.size()) break;
      uint64_t end = begin + page.num_rows;
      if (end < begin) return fail(kIo, "a column has more rows than can be counted");
      in_page.clear();
      for (; at < rows.size() && rows[at].begin < end; ++at) {
        uint64_t from = std::max(rows[at].begin, begin), to = std::min(rows[at].end, end);
        if (from < to) in_page.push_back({from - begin, to - begin});
        if (rows[at].end > end) break;  // goes on in the next page
      }
      if (!in_page.empty()) TRY(visit(page, in_page));
      begin = end;
    }
    if (!rows.empty() && rows.back().end > begin) return fail(kIo, "a column has fewer rows than its file");
    return {};
  }

  Result<ArrayPtr> read_lists(const Field& field, const TypePtr& type, const std::vector<StoredPage>& pages,
                              std::span<const RowRange> rows) {
    std::vector<int64_t> offsets = {0};
    BitmapBuilder validity;
    std::vector<RowRange> items;
    bool complete = true;
    // Each page counts its items anew.
    std::vector<uint64_t> first_item = {0};
    for (const StoredPage& page : pages) first_item.push_back(first_item.back() + page.description.list().num_items());
    TRY(for_each_page(pages, rows, [&](const StoredPage& page, std::span<const RowRange> in_page) -> Result<> {
      auto lists = TRY(decode_list_offsets(page, in_page, bytes_));
      complete &= lists.has_value();
      if (!complete) return {};
      int64_t before = offsets.back();
      for (size_t i = 1; i < lists->offsets.size(); ++i) offsets.push_back(before + lists->offsets[i]);
      lists->validity.present() ? validity.append(lists->validity) : validity.append(lists->offsets.size() - 1, true);
      uint64_t first = first_item[&page - pages.data()];
      for (const RowRange& range : lists->items) {
        RowRange moved{first + range.begin, first + range.end};
        if (!items.empty() && items.back().end == moved.begin)
          items.back().end = moved.end;
        else
          items.push_back(moved);
      }
      return {};
    }));
    if (!complete) return nullptr;
    auto values = TRY(read(field.children[0], type->item()->type, items));
    if (!values) return nullptr;
    size_t count = offsets.size() - 1;
    Bitmap valid = std::move(validity).finish();
    if (valid.all()) valid = {};
    if (type->id == TypeId::LargeList)
      return make_list(type, count, Buffer::adopt(std::move(offsets)), std::move(values), std::move(valid));
    if (offsets.back() > INT32_MAX)
      return fail(kArrowError,
                  "A single batch had more than i32::MAX values and so a large container type is required");
    return make_list(type, count, Buffer::adopt(std::vector<int32_t>(offsets.begin(), offsets.end())),
                     std::move(values), std::move(valid));
  }

  const FileMetadata& file_;
  const FileProjection& projection_;
  PageBytes& bytes_;
};

}  // namespace

FileProjection FileProjection::whole(Schema schema) {
  FileProjection projection;
  for (const Field* field : schema.all_fields()) projection.columns.emplace(field->id, projection.columns.size());
  projection.arrow = schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(std::move(schema));
  return projection;
}

FileProjection FileProjection::of(Schema schema, std::span<const int32_t> field_ids,
                                  std::span<const int32_t> column_indices) {
  FileProjection projection;
  for (size_t i = 0; i < std::min(field_ids.size(), column_indices.size()); ++i)
    if (column_indices[i] >= 0) projection.columns.emplace(field_ids[i], static_cast<uint32_t>(column_indices[i]));
  projection.arrow = schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(std::move(schema));
  return projection;
}

struct FileRead::Plan {
  FileScheduler file;
  FileMetadataPtr metadata;
  FileProjection projection;
  uint64_t priority;
  std::vector<RowRange> ranges;   // ascending or not, as asked for
  std::vector<uint32_t> offsets;  // instead, when rows come one by one in no order
  std::shared_ptr<UnpackedPages> unpacked = std::make_shared<UnpackedPages>();

  Result<RecordBatch> decode(std::span<const RowRange> rows) const {
    PageBytes bytes(file, priority, unpacked);
    while (true) {
      std::optional<RecordBatch> batch;
      TRY(on_compute([&]() -> Result<> {
        RecordBatch result{projection.arrow, count_rows(rows), {}};
        BatchDecoder decoder(*metadata, projection, bytes);
        for (size_t i = 0; i < projection.schema->fields.size(); ++i)
          result.columns.push_back(
              TRY(decoder.read(projection.schema->fields[i], projection.arrow->fields[i]->type, rows)));
        if (bytes.complete()) batch = std::move(result);
        return {};
      }));
      if (batch) return *std::move(batch);
      TRY(bytes.fetch());
    }
  }

  // Each row is read once, whatever the order and however often it is wanted.
  Result<RecordBatch> decode(std::span<const uint32_t> rows) const {
    std::vector<uint32_t> sorted(rows.begin(), rows.end());
    bool ascending = std::ranges::is_sorted(sorted, std::less_equal<>());
    if (!ascending) std::ranges::sort(sorted);
    sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
    auto batch = TRY(decode(runs_of(sorted)));
    if (ascending && sorted.size() == rows.size()) return batch;
    std::vector<uint32_t> places;
    for (uint32_t row : rows)
      places.push_back(static_cast<uint32_t>(std::ranges::lower_bound(sorted, row) - sorted.begin()));
    return on_compute([&] { return take(batch, places); });
  }
};

std::optional<FileBatch> FileRead::next() {
  if (at_ == num_rows_) return std::nullopt;
  auto rows = static_cast<uint32_t>(std::min<uint64_t>(batch_size_, num_rows_ - at_));
  uint64_t begin = at_;
  at_ += rows;
  if (!plan_->offsets.empty())
    return FileBatch{
        rows, [plan = plan_, begin, rows] { return plan->decode(std::span(plan->offsets).subspan(begin, rows)); }};
  std::vector<RowRange> ranges;
  for (uint64_t left = rows; left > 0;) {
    const RowRange& range = plan_->ranges[range_];
    uint64_t from = range.begin + in_range_, count = std::min(left, range.end - from);
    if (count > 0) ranges.push_back({from, from + count});
    left -= count;
    in_range_ += count;
    if (from + count == range.end) {
      ++range_;
      in_range_ = 0;
    }
  }
  return FileBatch{
      rows, [plan = plan_, ranges = std::move(ranges)] { return plan->decode(std::span<const RowRange>(ranges)); }};
}

Result<FileReader> FileReader::open(const FileScheduler& file) {
  auto metadata = read_metadata(file);
  if (!metadata) {
    // A damaged file is one whoever it is told by; only missing files and refused versions are something else.
    const Error& error = metadata.error();
    if (error.is(kIo) && error.kind().domain == ErrorDomain::Library) return damaged(file, error.message());
    return std::unexpected(error);
  }
  return FileReader(file, std::make_shared<const FileMetadata>(*std::move(metadata)));
}

Result<FileRead> FileReader::read(const RowSelection& rows, uint32_t batch_size, const FileProjection& projection,
                                  uint64_t priority) const {
  uint64_t total = num_rows();
  auto outside = [&] {
    return fail(kInvalidInput, fmt::format("cannot read {} from file with {} rows", rows.debug_text(), total));
  };
  if (projection.schema->fields.empty())
    return fail(kInvalidInput, "Attempt to read zero columns from the file, at least one column must be specified");
  auto plan = std::make_shared<FileRead::Plan>(FileRead::Plan{file_, metadata_, projection, priority, {}, {}});
  FileRead read;
  if (const auto* range = rows.get_if<RowSelection::Range>()) {
    uint64_t begin = range->begin.value_or(0), end = range->end.value_or(total);
    if (end > total || begin > end || (range->begin && !range->end && begin >= total)) return outside();
    if (begin < end) plan->ranges.push_back({begin, end});
  } else if (const auto* ranges = rows.get_if<RowSelection::Ranges>()) {
    for (const RowRange& each : **ranges) {
      if (each.end > total || each.begin > each.end) return outside();
      if (each.begin < each.end) plan->ranges.push_back(each);
    }
    // Pages are walked forwards, so ranges in another order are taken row by row.
    bool forwards = std::ranges::is_sorted(plan->ranges, [](const auto& a, const auto& b) { return a.begin < b.end; });
    if (!forwards) {
      for (const RowRange& each : plan->ranges)
        for (uint64_t row = each.begin; row < each.end; ++row) plan->offsets.push_back(static_cast<uint32_t>(row));
    }
  } else {
    auto offsets = rows.get_if<Buffer>()->as<uint32_t>();
    for (uint32_t row : offsets)
      if (row >= total) return outside();
    plan->offsets.assign(offsets.begin(), offsets.end());
  }
  read.num_rows_ = plan->offsets.empty() ? count_rows(plan->ranges) : plan->offsets.size();
  read.batch_size_ = std::max<uint32_t>(batch_size, 1);
  read.plan_ = std::move(plan);
  return read;
}

Result<RecordBatch> FileReader::read_all(const RowSelection& rows, const FileProjection& projection,
                                         uint64_t priority) const {
  auto read = TRY(this->read(rows, UINT32_MAX, projection, priority));
  if (read.num_rows() > UINT32_MAX) return fail(kInvalidInput, "more rows than one batch can hold");
  auto batch = read.next();
  return batch ? batch->read() : make_empty(projection.arrow);
}

Result<Buffer> FileReader::global_buffer(uint32_t index) const {
  if (index >= metadata_->global_buffers.size())
    return fail(kInvalidInput,
                fmt::format("request for global buffer at index {} but there were only {} global buffers in the file",
                            index, metadata_->global_buffers.size()));
  return file_.read(metadata_->global_buffers[index]);
}

}  // namespace tamber
