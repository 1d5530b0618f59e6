#include "tamber-file/reader.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <unordered_set>

#include "platform/arrow/compute.h"
#include "platform/base/log.h"
#include "platform/runtime/task.h"
#include "tamber-core/schema_messages.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"
#include "tamber-file/v0/file.h"
#include "tamber-io/messages.h"

namespace tamber {
namespace {

// open() adds the path.
std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", std::move(what), where);
}

// -- Opening ---------------------------------------------------------------------------------------------------------

Result<Footer> read_footer(const Buffer& tail) {
  if (tail.size() < kFooterSize)
    return fail(kIo, fmt::format("does not have sufficient data, len: {}, bytes: [{}]", tail.size(),
                                 fmt::join(tail.bytes(), ", ")));
  Footer footer;
  std::memcpy(&footer, tail.data() + tail.size() - kFooterSize, kFooterSize);
  if (std::string_view(footer.magic, 4) != kMagic)
    return fail(kIo, fmt::format("file does not appear to be a Tamber file (invalid magic: [{}])",
                                 fmt::join(std::span(reinterpret_cast<const uint8_t*>(footer.magic), 4), ", ")));
  auto version = TRY(file_version({footer.major, footer.minor}));
  if (version != FileVersion::V2_1 && (footer.major != 0 || footer.minor != 3))
    return fail(kIo, fmt::format("Unsupported version: {}.{}", footer.major, footer.minor));
  return footer;
}

// The last bytes of a file, addressed by their position in the file.
struct Tail {
  uint64_t begin;
  Buffer bytes;

  Result<Buffer> get(ByteRange range) const {
    if (range.begin < begin || range.end > begin + bytes.size() || range.begin > range.end)
      return damaged("what describes the file does not lie at its end");
    return bytes.slice(range.begin - begin, range.size());
  }
};

// Checks a position and a size that come from the file.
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

// Returns the wrapped message. Fails if it has another type.
Result<std::string> unwrap(const file::Encoding& encoding, std::string_view type) {
  if (!encoding.has_direct()) return damaged("a description is missing, or lies elsewhere");
  auto wrapped = TRY(decode<file::TypedMessage>(encoding.direct().encoding()));
  const std::string& url = wrapped.type_url();
  auto slash = url.rfind('/');
  if (slash == url.npos || url.substr(slash) != type)
    return damaged(fmt::format("expected type URL: \"{}\" (got: \"{}\")", type, url));
  return std::move(*wrapped.mutable_value());
}

// `message`: a column or a page.
template <class Message>
Result<std::vector<ByteRange>> read_buffers(const Message& message, uint64_t file_size) {
  if (message.buffer_offsets_size() != message.buffer_sizes_size()) return damaged("not all of a buffer is told");
  std::vector<ByteRange> buffers;
  for (int i = 0; i < message.buffer_offsets_size(); ++i)
    buffers.push_back(TRY(range_of(message.buffer_offsets(i), message.buffer_sizes(i), file_size)));
  return buffers;
}

Result<ColumnRecord> read_column(const file::ColumnMetadata& column, std::string_view page_type,
                                 const BufferList& file_buffers, uint64_t file_size) {
  auto encoding = TRY(decode<encodings::ColumnEncoding>(TRY(unwrap(column.encoding(), kColumnEncodingType))));
  auto column_buffers = std::make_shared<const std::vector<ByteRange>>(TRY(read_buffers(column, file_size)));
  ColumnRecord record{.has_blobs = encoding.has_blob()};
  record.pages.reserve(column.pages_size());
  for (const file::Page& stored : column.pages()) {
    PageRecord page{.num_rows = stored.length(), .buffers = TRY(read_buffers(stored, file_size))};
    page.column_buffers = column_buffers;
    page.file_buffers = file_buffers;
    page.description = TRY(unwrap(stored.encoding(), page_type));
    record.pages.push_back(std::move(page));
  }
  return record;
}

// Version 0.x has its version number in the same place.
bool is_v0(const Buffer& tail) {
  if (!tail.text().ends_with(kMagic) || tail.size() < 8) return false;
  uint16_t version[2];
  std::memcpy(version, tail.data() + tail.size() - 8, sizeof version);
  return version[0] == 0 && version[1] <= 2;
}

Result<FileMetadata> read_metadata(const FileScheduler& file, std::span<const int32_t> fields) {
  uint64_t size = file.size();
  uint64_t first = std::min<uint64_t>(size, std::max<uint64_t>(file.reader()->block_size(), 16 << 10));
  Tail tail{size - first, TRY(file.read(ByteRange{size - first, size}))};
  if (is_v0(tail.bytes)) return v0::read_metadata(file, tail.bytes, fields);
  Footer footer = TRY(read_footer(tail.bytes));
  if (footer.num_global_buffers == 0)
    return fail(kInternal, "File did not contain any global buffers, schema expected");
  // The tables are next to each other, and the metadata is before them. Read what the first read didn't cover.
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
  metadata.version = TRY(file_version({footer.major, footer.minor}));
  metadata.format = TRY(find_format(metadata.version));
  if (metadata.version >= FileVersion::V2_1)
    for (const ByteRange& buffer : metadata.global_buffers)
      if (buffer.begin % kPageAlignment != 0) return damaged("a buffer does not lie where buffers begin");
  auto file_buffers = std::make_shared<const std::vector<ByteRange>>(metadata.global_buffers);
  std::vector<ColumnRecord> columns;
  for (const ByteRange& range : TRY(read_table(TRY(tail.get(column_table)), size))) {
    auto column = TRY(decode<file::ColumnMetadata>(TRY(tail.get(range)).bytes()));
    columns.push_back(TRY(read_column(column, metadata.format->page_type, file_buffers, size)));
    uint64_t& bytes = metadata.column_sizes.emplace_back(0);
    for (const PageRecord& page : columns.back().pages)
      for (const ByteRange& buffer : page.buffers) bytes += buffer.size();
  }
  metadata.columns = TRY(metadata.format->read(metadata.schema, std::move(columns)));
  metadata.memory = 2 * tail.bytes.size() + memory_size(metadata.schema) + metadata.columns->memory();
  return metadata;
}

// -- Reading ---------------------------------------------------------------------------------------------------------

constexpr uint64_t kLeastText = 32;  // compressed text is smaller in the file than in memory

// The size of each value, if all have the same. Dictionary columns may be decoded as their values first.
std::optional<size_t> fixed_width(const DataType& type) {
  return type.id == TypeId::Dictionary ? std::nullopt : byte_width(type);
}

// Checks that each field has a different column, and that the file has it.
Result<> check_projection(const FileProjection& projection, const FileMetadata& file) {
  if (projection.schema->fields.empty())
    return fail(kInvalidInput, "Attempt to read zero columns from the file, at least one column must be specified");
  std::unordered_set<uint32_t> seen;
  for (const Field* field : file.format->columns(*projection.schema)) {
    auto found = projection.columns.find(field->id);
    if (found == projection.columns.end())
      return fail(kInvalidInput,
                  fmt::format("the file has no column for the field \"{}\" with id {}", field->name, field->id));
    uint32_t column = found->second;
    if (!seen.insert(column).second)
      return fail(kInvalidInput, fmt::format("The projection specified the column index {} more than once", column));
    if (column >= file.column_sizes.size())
      return fail(kInvalidInput,
                  fmt::format("The projection specified the column index {} but there are only {} columns in the file",
                              column, file.column_sizes.size()));
  }
  return {};
}

}  // namespace

FileProjection FileProjection::whole(const FileMetadata& file) {
  FileProjection projection;
  for (const Field* field : file.format->columns(file.schema))
    projection.columns.emplace(field->id, projection.columns.size());
  projection.arrow = file.schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(file.schema);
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
  std::shared_ptr<SharedParts> shared;
  std::vector<RowRange> ranges = {};   // ascending
  std::vector<uint32_t> offsets = {};  // used instead of ranges for single rows, or if they are not ascending
  uint64_t gap = 0;                    // read up to this many unwanted rows rather than start a new range

  mutable std::atomic<bool> advised = false;

  // Logs once for each read that its batches are large.
  void advise(const RecordBatch& batch) const {
    constexpr uint64_t kLarge = 10 << 20;
    if (!log_enabled(LogLevel::Debug, log_target::kDecoder)) return;
    uint64_t size = sliced_size(batch);
    if (size > kLarge && !advised.exchange(true))
      log_debug(log_target::kDecoder,
                "Tamber read in a single batch that contained more than {}MiB of data.  You may want to consider "
                "reducing the batch size.",
                size >> 20);
  }

  // `at`: the position of the rows in the read, for their priority.
  Result<RecordBatch> decode(std::span<const RowRange> rows, uint64_t at) const {
    PageBytes bytes(file, priority + at, *shared);
    while (true) {
      RecordBatch batch{projection.arrow, count_rows(rows), {}};
      for (size_t i = 0; i < projection.schema->fields.size(); ++i) {
        auto column = metadata->columns->read(projection.schema->fields[i], projection.arrow->fields[i]->type, rows,
                                              projection.columns, bytes);
        if (!column) return std::unexpected(in_file(file.path(), column.error()));
        batch.columns.push_back(*std::move(column));
      }
      if (bytes.complete()) {
        advise(batch);
        return batch;
      }
      TRY(bytes.fetch());
    }
  }

  // Reads rows in any order, also with duplicates: decodes each one once, and then takes them in the right order.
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

std::optional<FileBatch> FileRead::next(uint32_t max_rows) {
  if (at_ == num_rows_) return std::nullopt;
  auto rows = static_cast<uint32_t>(std::min<uint64_t>(std::min(batch_size_, max_rows), num_rows_ - at_));
  uint64_t begin = at_;
  at_ += rows;
  if (!plan_->offsets.empty())
    return FileBatch{rows, [plan = plan_, begin, rows] {
                       return plan->decode(std::span(plan->offsets).subspan(begin, rows), begin);
                     }};
  std::vector<RowRange> ranges;
  for (uint64_t remaining_rows = rows; remaining_rows > 0;) {
    const RowRange& range = plan_->ranges[range_];
    uint64_t from = range.begin + in_range_, count = std::min(remaining_rows, range.end - from);
    if (count > 0) ranges.push_back({from, from + count});
    remaining_rows -= count;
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

Result<FileReader> FileReader::open(const FileScheduler& file, std::span<const int32_t> fields) {
  auto metadata = read_metadata(file, fields);
  if (!metadata) return std::unexpected(in_file(file.path(), metadata.error()));
  return FileReader(file, std::make_shared<const FileMetadata>(*std::move(metadata)));
}

uint64_t FileReader::column_bytes(const Field& field, uint32_t column) const {
  if (column >= metadata_->column_sizes.size()) return 0;
  uint64_t bytes = std::max(metadata_->column_sizes[column], metadata_->columns->unpacked_size(column));
  // Blobs are outside of the pages: estimate their size from that of the file.
  return metadata_->format->has_blobs(field) ? bytes + file_.size() : bytes;
}

uint64_t FileReader::row_bytes(const FileProjection& projection) const {
  auto stored = [&](auto& self, const Field& field) -> uint64_t {
    auto column = projection.columns.find(field.id);
    uint64_t bytes = column == projection.columns.end() ? 0 : column_bytes(field, column->second);
    for (const Field& child : field.children) bytes += self(self, child);
    return bytes;
  };
  uint64_t sum = 0;
  for (size_t i = 0; i < projection.schema->fields.size(); ++i) {
    auto width = fixed_width(*projection.arrow->fields[i]->type);
    sum += width
               ? *width
               : std::max(stored(stored, projection.schema->fields[i]) / std::max<uint64_t>(num_rows(), 1), kLeastText);
  }
  return sum;
}

RowSizes FileReader::row_sizes(const FileProjection& projection) const {
  RowSizes sizes;
  RowRange all{0, num_rows()};
  uint64_t even = 0;  // bytes of columns that have the same size in all rows
  auto add = [&](auto& self, const Field& field, bool of_items) -> void {
    if (auto found = projection.columns.find(field.id); found != projection.columns.end()) {
      uint32_t column = found->second;
      std::vector<PageSize> pages;
      if (!of_items && column < metadata_->column_sizes.size() && !metadata_->format->has_blobs(field))
        pages = metadata_->columns->page_sizes(column);
      if (pages.empty()) even += column_bytes(field, column) / std::max<uint64_t>(num_rows(), 1);
      for (uint64_t at = 0; const PageSize& page : pages) {
        uint64_t end = std::min(at + page.num_rows, all.end);
        sizes.add({at, end}, page.unpacked);
        at = end;
      }
    }
    // In version 2.0, the pages of list items count items, not rows.
    bool lists = field.type_id() == TypeId::List || field.type_id() == TypeId::LargeList;
    for (const Field& child : field.children)
      self(self, child, of_items || (lists && metadata_->version < FileVersion::V2_1));
  };
  for (size_t i = 0; i < projection.schema->fields.size(); ++i) {
    auto width = fixed_width(*projection.arrow->fields[i]->type);
    even += width.value_or(kLeastText);
    if (!width) add(add, projection.schema->fields[i], false);
  }
  sizes.add_each(all, even);
  return sizes;
}

Result<FileRead> FileReader::read(const RowSelection& rows, uint32_t batch_size, const FileProjection& projection,
                                  uint64_t priority) const {
  uint64_t total = num_rows();
  auto outside = [&] {
    return fail(kInvalidInput, fmt::format("cannot read {} from file with {} rows", rows.debug_text(), total));
  };
  TRY(check_projection(projection, *metadata_));
  auto plan = std::make_shared<FileRead::Plan>(file_, metadata_, projection, priority, shared_);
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
    // Decoders need ascending ranges; others are read as single rows.
    bool forwards = std::ranges::is_sorted(plan->ranges, [](const auto& a, const auto& b) { return a.begin < b.end; });
    if (!forwards) {
      Buffer offsets = TRY(rows.to_offsets());
      plan->offsets.assign(offsets.as<uint32_t>().begin(), offsets.as<uint32_t>().end());
    }
  } else {
    // Decoding a few narrow values is cheaper than skipping them. Wide ones are skipped.
    uint64_t mean = std::max<uint64_t>(row_bytes(projection) / projection.arrow->fields.size(), 1);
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

uint64_t FileReader::num_items(std::string_view column) const {
  const Field* lists = metadata_->schema.field(column);
  if (!lists || lists->type_id() != TypeId::List || metadata_->version != FileVersion::V2_0) return 0;
  uint64_t count = 0;
  uint32_t items = FileProjection::whole(*metadata_).columns.at(lists->children[0].id);
  for (const PageSize& page : metadata_->columns->page_sizes(items)) count += page.num_rows;
  return count;
}

Result<ArrayPtr> FileReader::read_items(std::string_view column, RowRange items) const {
  if (items.begin > items.end || items.size() > UINT32_MAX || items.end > num_items(column))
    return fail(kInvalidInput, fmt::format("cannot read items [{}, {}) of `{}`", items.begin, items.end, column));
  Schema schema;
  schema.fields = metadata_->schema.field(column)->children;
  FileProjection projection = FileProjection::whole(*metadata_);
  projection.arrow = schema.to_arrow();
  projection.schema = std::make_shared<const Schema>(std::move(schema));
  if (items.size() == 0) return make_empty(projection.arrow).columns[0];
  FileRead::Plan plan{file_, metadata_, std::move(projection), 0, shared_};
  return TRY(plan.decode(std::span<const RowRange>(&items, 1), 0)).columns[0];
}

Result<Buffer> FileReader::global_buffer(uint32_t index) const {
  if (index >= metadata_->global_buffers.size())
    return fail(kInvalidInput,
                fmt::format("request for global buffer at index {} but there were only {} global buffers in the file",
                            index, metadata_->global_buffers.size()));
  return file_.read(metadata_->global_buffers[index]);
}

Result<std::optional<FileReader>> FileReader::open_statistics() const {
  if (!metadata_->statistics) return std::nullopt;
  auto metadata = v0::read_statistics(file_, *metadata_);
  if (!metadata) return std::unexpected(in_file(file_.path(), metadata.error()));
  return FileReader(file_, std::make_shared<const FileMetadata>(*std::move(metadata)));
}

void FileReader::add_storage_sizes(const FieldColumns& columns, std::map<int32_t, uint64_t>& sizes) const {
  std::map<uint32_t, int32_t> field_of;
  for (auto [field, column] : columns) field_of[column] = field;
  int32_t field = 0;
  for (uint32_t column = 0; column < metadata_->column_sizes.size(); ++column) {
    if (auto own = field_of.find(column); own != field_of.end()) field = own->second;
    auto size = sizes.find(field);
    if (size != sizes.end()) size->second += metadata_->column_sizes[column];
  }
}

}  // namespace tamber
