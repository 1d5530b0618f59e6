#include "tamber-file/reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_set>

#include "platform/arrow/compute.h"
#include "platform/runtime/task.h"
#include "tamber-core/schema_messages.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"

namespace tamber {
namespace {

// Which file it is, open() adds.
std::unexpected<Error> damaged(std::string what) { return fail(kCorruptFile, "", std::move(what)); }

Error naming(const FileScheduler& file, const Error& error) {
  if (!error.is(kCorruptFile) || !error.subject().empty()) return error;
  return Error(kCorruptFile, file.path().text(), error.message(), error.where());
}

// -- Opening ---------------------------------------------------------------------------------------------------------

Result<Footer> read_footer(const Buffer& tail) {
  if (tail.size() < kFooterSize)
    return fail(kIo, fmt::format("does not have sufficient data, len: {}, bytes: [{}]", tail.size(),
                                 fmt::join(tail.bytes(), ", ")));
  Footer footer;
  std::memcpy(&footer, tail.data() + tail.size() - kFooterSize, kFooterSize);
  // Before the magic, which older files have in the same place.
  if (footer.major == 0 && footer.minor == 2)
    return fail(kVersionConflict, "Attempt to use the tamber v2 reader to read a legacy file");
  if (std::string_view(footer.magic, 4) != kMagic)
    return fail(kIo, fmt::format("file does not appear to be a Tamber file (invalid magic: [{}])",
                                 fmt::join(std::span(reinterpret_cast<const uint8_t*>(footer.magic), 4), ", ")));
  auto version = TRY(file_version({footer.major, footer.minor}));
  if (version == FileVersion::V2_1) return fail(kNotSupported, "reading data files of version 2.1");
  if (footer.major != 0 || footer.minor != 3)
    return fail(kIo, fmt::format("Unsupported version: {}.{}", footer.major, footer.minor));
  return footer;
}

// The end of a file, which one or two reads have brought in, addressed by places in the file.
struct Tail {
  uint64_t begin;
  Buffer bytes;

  Result<Buffer> get(ByteRange range) const {
    if (range.begin < begin || range.end > begin + bytes.size() || range.begin > range.end)
      return damaged("what describes the file does not lie at its end");
    return bytes.slice(range.begin - begin, range.size());
  }
};

// A position and a size, both from the file.
Result<ByteRange> range_of(uint64_t position, uint64_t size, uint64_t file_size) {
  if (position > file_size || size > file_size - position)
    return damaged(fmt::format("{} bytes at {} in a file of {}", size, position, file_size));
  return ByteRange{position, position + size};
}

Result<std::vector<ByteRange>> read_table(const Buffer& bytes, uint64_t file_size) {
  std::vector<ByteRange> table;
  for (size_t at = 0; at < bytes.size(); at += 16) {
    uint64_t entry[2];
    std::memcpy(entry, bytes.data() + at, 16);
    table.push_back(TRY(range_of(entry[0], entry[1], file_size)));
  }
  return table;
}

std::span<const uint8_t> bytes_of(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

template <class Message>
Result<Message> unwrap(const file::Encoding& encoding, std::string_view type) {
  if (!encoding.has_direct()) return damaged("a description is missing, or lies elsewhere");
  auto wrapped = TRY(decode<file::TypedMessage>(bytes_of(encoding.direct().encoding())));
  const std::string& url = wrapped.type_url();
  auto slash = url.rfind('/');
  if (slash == url.npos || url.substr(slash) != type)
    return damaged(fmt::format("expected type URL: \"{}\" (got: \"{}\")", type, url));
  return decode<Message>(bytes_of(wrapped.value()));
}

Result<std::vector<StoredPage>> read_pages(const file::ColumnMetadata& column, uint32_t index, uint64_t file_size) {
  TRY(unwrap<encodings::ColumnEncoding>(column.encoding(), kColumnEncodingType));
  std::vector<StoredPage> pages;
  pages.reserve(column.pages_size());
  uint64_t rows = 0, items = 0;
  for (const file::Page& stored : column.pages()) {
    StoredPage page{.column = index, .first_row = rows, .num_rows = stored.length(), .first_item = items};
    if (stored.buffer_offsets_size() != stored.buffer_sizes_size()) return damaged("a page's buffers are not all told");
    for (int i = 0; i < stored.buffer_offsets_size(); ++i)
      page.buffers.push_back(TRY(range_of(stored.buffer_offsets(i), stored.buffer_sizes(i), file_size)));
    page.description = TRY(unwrap<encodings::ArrayEncoding>(stored.encoding(), kPageEncodingType));
    if (__builtin_add_overflow(rows, page.num_rows, &rows) ||
        __builtin_add_overflow(items, page.description.list().num_items(), &items) || items > INT64_MAX)
      return damaged("a column has more rows than can be counted");
    pages.push_back(std::move(page));
  }
  return pages;
}

Result<FileMetadata> read_metadata(const FileScheduler& file) {
  uint64_t size = file.size();
  uint64_t first = std::min<uint64_t>(size, std::max<uint64_t>(file.reader()->block_size(), 16 << 10));
  Tail tail{size - first, TRY(file.read(ByteRange{size - first, size}))};
  Footer footer = TRY(read_footer(tail.bytes));
  if (footer.num_global_buffers == 0)
    return fail(kInternalError, "File did not contain any global buffers, schema expected");
  // The two tables lie side by side, and what they tell of before them. What the first read did not bring comes now.
  uint64_t columns_size = uint64_t(footer.num_columns) * 16, buffers_size = uint64_t(footer.num_global_buffers) * 16;
  if (footer.buffer_table_start < columns_size) return damaged("the footer points outside of the file");
  ByteRange buffer_table = TRY(range_of(footer.buffer_table_start, buffers_size, size - kFooterSize));
  ByteRange column_table{buffer_table.begin - columns_size, buffer_table.begin};
  if (buffer_table.begin < tail.begin) tail = {buffer_table.begin, TRY(file.read(ByteRange{buffer_table.begin, size}))};
  FileMetadata metadata;
  metadata.global_buffers = TRY(read_table(TRY(tail.get(buffer_table)), size));
  ByteRange described = metadata.global_buffers[0];
  if (described.begin > footer.columns_start || footer.columns_start > column_table.begin)
    return damaged("what describes the file is not in its order");
  if (described.begin < tail.begin) tail = {described.begin, TRY(file.read(ByteRange{described.begin, size}))};

  auto descriptor = TRY(decode<file::FileDescriptor>(TRY(tail.get(described)).bytes()));
  metadata.schema = TRY(from_message(descriptor.schema()));
  metadata.num_rows = descriptor.length();
  for (const ByteRange& range : TRY(read_table(TRY(tail.get(column_table)), size))) {
    auto column = TRY(decode<file::ColumnMetadata>(TRY(tail.get(range)).bytes()));
    metadata.columns.push_back(TRY(read_pages(column, static_cast<uint32_t>(metadata.columns.size()), size)));
  }
  metadata.memory = 2 * tail.bytes.size() + memory_size(metadata.schema);
  return metadata;
}

// -- Reading ---------------------------------------------------------------------------------------------------------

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

// Reads the rows of one batch, column by column. Gives null wherever bytes are missing, but goes on, so that one fetch
// brings what all columns lack.
class BatchDecoder {
 public:
  BatchDecoder(const FileMetadata& file, const FileProjection& projection, PageBytes& bytes)
      : file_(file), projection_(projection), bytes_(bytes) {}

  Result<ArrayPtr> read(const Field& field, const TypePtr& type, std::span<const RowRange> rows) {
    const auto& pages = file_.columns[projection_.columns.at(field.id)];
    if (type->id == TypeId::Struct) return read_struct(field, type, pages, rows);
    auto found = TRY(find_pages(pages, rows));
    if (type->id == TypeId::List || type->id == TypeId::LargeList) return read_lists(field, type, found);
    return decode_values(found, type, bytes_);
  }

 private:
  Result<ArrayPtr> read_struct(const Field& field, const TypePtr& type, const std::vector<StoredPage>& header,
                               std::span<const RowRange> rows) {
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
      members.push_back(TRY(read(field.children[i], type->fields[i]->type, rows)));
      complete &= members.back() != nullptr;
    }
    return complete ? make_struct(type, count_rows(rows), std::move(members)) : nullptr;
  }

  Result<ArrayPtr> read_lists(const Field& field, const TypePtr& type, std::span<const PageRows> pages) {
    auto lists = TRY(decode_lists(pages, bytes_));
    if (!lists) return nullptr;
    auto& offsets = lists->offsets;
    size_t count = offsets.size() - 1;
    bool narrow = type->id == TypeId::List;
    if (narrow && offsets.back() > INT32_MAX)
      return fail(kNotSupported,
                  fmt::format("loading a batch of {} lists would require creating an array with over i32::MAX items "
                              "and we don't yet support returning smaller than requested batches",
                              count));
    auto items = TRY(read(field.children[0], type->item()->type, lists->items));
    if (!items) return nullptr;
    Buffer stored = narrow ? Buffer::adopt(std::vector<int32_t>(offsets.begin(), offsets.end()))
                           : Buffer::adopt(std::move(offsets));
    return make_list(type, count, std::move(stored), std::move(items), std::move(lists->validity));
  }

  const FileMetadata& file_;
  const FileProjection& projection_;
  PageBytes& bytes_;
};

// Every field read has a column of its own, which the file has.
Result<> check_projection(const FileProjection& projection, size_t num_columns) {
  if (projection.schema->fields.empty())
    return fail(kInvalidInput, "Attempt to read zero columns from the file, at least one column must be specified");
  std::unordered_set<uint32_t> seen;
  for (const Field* field : projection.schema->all_fields()) {
    auto found = projection.columns.find(field->id);
    if (found == projection.columns.end())
      return fail(kInvalidInput,
                  fmt::format("the file has no column for the field \"{}\" with id {}", field->name, field->id));
    uint32_t column = found->second;
    if (!seen.insert(column).second)
      return fail(kInvalidInput, fmt::format("The projection specified the column index {} more than once", column));
    if (column >= num_columns)
      return fail(kInvalidInput,
                  fmt::format("The projection specified the column index {} but there are only {} columns in the file",
                              column, num_columns));
  }
  return {};
}

}  // namespace

FileProjection FileProjection::whole(Schema schema) {
  FileProjection projection;
  for (uint32_t column = 0; const Field* field : schema.all_fields()) projection.columns.emplace(field->id, column++);
  projection.arrow = schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(std::move(schema));
  return projection;
}

FileProjection FileProjection::of(Schema schema, std::span<const int32_t> field_ids,
                                  std::span<const int32_t> column_indices) {
  FileProjection projection;
  for (size_t i = 0; i < std::min(field_ids.size(), column_indices.size()); ++i)
    if (column_indices[i] >= 0) projection.columns[field_ids[i]] = static_cast<uint32_t>(column_indices[i]);
  projection.arrow = schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(std::move(schema));
  return projection;
}

struct FileRead::Plan {
  FileScheduler file;
  FileMetadataPtr metadata;
  FileProjection projection;
  uint64_t priority;
  std::vector<RowRange> ranges = {};   // ascending
  std::vector<uint32_t> offsets = {};  // instead, when rows come one by one or in no order
  uint64_t gap = 0;                    // so many rows between two wanted ones are read along
  std::unique_ptr<SharedParts> shared = std::make_unique<SharedParts>();

  // `at` is where the rows come in the read: earlier ones are fetched first.
  Result<RecordBatch> decode(std::span<const RowRange> rows, uint64_t at) const {
    PageBytes bytes(file, priority + at, *shared);
    while (true) {
      RecordBatch batch{projection.arrow, count_rows(rows), {}};
      BatchDecoder decoder(*metadata, projection, bytes);
      for (size_t i = 0; i < projection.schema->fields.size(); ++i) {
        auto column = decoder.read(projection.schema->fields[i], projection.arrow->fields[i]->type, rows);
        if (!column) return std::unexpected(naming(file, column.error()));
        batch.columns.push_back(*std::move(column));
      }
      if (bytes.complete()) return batch;
      TRY(bytes.fetch());
    }
  }

  // Each row is read once, whatever the order and however often it is wanted. Rows between neighbours are read too,
  // where that is cheaper than to leave them out.
  Result<RecordBatch> decode(std::span<const uint32_t> rows, uint64_t at) const {
    std::vector<uint32_t> sorted(rows.begin(), rows.end());
    bool ascending = std::ranges::is_sorted(sorted, std::less_equal<>());
    if (!ascending) std::ranges::sort(sorted);
    struct Run {
      RowRange rows;
      uint32_t place;  // of its first row in the batch
    };
    std::vector<Run> runs;
    for (uint32_t row : sorted) {
      if (runs.empty() || row > runs.back().rows.end + gap)
        runs.push_back(
            {{row, row}, runs.empty() ? 0 : runs.back().place + static_cast<uint32_t>(runs.back().rows.size())});
      runs.back().rows.end = row + 1;
    }
    std::vector<RowRange> ranges;
    for (const Run& run : runs) ranges.push_back(run.rows);
    auto batch = TRY(decode(ranges, at));
    if (ascending && batch.num_rows == rows.size()) return batch;
    std::vector<uint32_t> places;
    places.reserve(rows.size());
    for (auto run = runs.begin(); uint32_t row : rows) {
      if (row < run->rows.begin || row >= run->rows.end)
        run = std::ranges::upper_bound(runs, row, {}, [](const Run& each) { return each.rows.begin; }) - 1;
      places.push_back(run->place + row - static_cast<uint32_t>(run->rows.begin));
    }
    return take(batch, places);
  }
};

std::optional<FileBatch> FileRead::next() {
  if (at_ == num_rows_) return std::nullopt;
  auto rows = static_cast<uint32_t>(std::min<uint64_t>(batch_size_, num_rows_ - at_));
  uint64_t begin = at_;
  at_ += rows;
  if (!plan_->offsets.empty())
    return FileBatch{rows, [plan = plan_, begin, rows] {
                       return plan->decode(std::span(plan->offsets).subspan(begin, rows), begin);
                     }};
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
  return FileBatch{rows, [plan = plan_, begin, ranges = std::move(ranges)] {
                     return plan->decode(std::span<const RowRange>(ranges), begin);
                   }};
}

Result<FileReader> FileReader::open(const FileScheduler& file) {
  auto metadata = read_metadata(file);
  if (!metadata) return std::unexpected(naming(file, metadata.error()));
  return FileReader(file, std::make_shared<const FileMetadata>(*std::move(metadata)));
}

Result<FileRead> FileReader::read(const RowSelection& rows, uint32_t batch_size, const FileProjection& projection,
                                  uint64_t priority) const {
  uint64_t total = num_rows();
  auto outside = [&] {
    return fail(kInvalidInput, fmt::format("cannot read {} from file with {} rows", rows.debug_text(), total));
  };
  TRY(check_projection(projection, metadata_->columns.size()));
  auto plan = std::make_shared<FileRead::Plan>(FileRead::Plan{file_, metadata_, projection, priority});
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
      Buffer offsets = TRY(rows.to_offsets());
      plan->offsets.assign(offsets.as<uint32_t>().begin(), offsets.as<uint32_t>().end());
    }
  } else {
    // To leave out a few narrow values costs more than to decode them too. Wide ones are picked from the bytes.
    uint64_t width = 0;
    for (const auto& field : projection.arrow->fields) width += byte_width(*field->type).value_or(32);
    uint64_t mean = std::max<uint64_t>(width / projection.arrow->fields.size(), 1);
    plan->gap = mean < 128 ? 4096 / mean : 0;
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

void FileReader::add_storage_sizes(const std::map<int32_t, uint32_t>& columns,
                                   std::map<int32_t, uint64_t>& sizes) const {
  std::map<uint32_t, int32_t> field_of;
  for (auto [field, column] : columns) field_of[column] = field;
  int32_t field = 0;
  for (uint32_t column = 0; column < metadata_->columns.size(); ++column) {
    if (auto own = field_of.find(column); own != field_of.end()) field = own->second;
    auto size = sizes.find(field);
    if (size == sizes.end()) continue;
    for (const StoredPage& page : metadata_->columns[column])
      for (const ByteRange& buffer : page.buffers) size->second += buffer.size();
  }
}

}  // namespace tamber
