/*
 * Builds the metadata of a 0.x file from its end backwards. The footer leads to the metadata
 * message, which gives the positions of the manifest, the page table and the zone maps. The
 * manifest, if there is one, supplies the schema and the field ids, and these determine how much
 * of the page table is read. Zone maps go through the same table code, as a file with a single
 * batch.
 */
#include <fmt/format.h>

#include <algorithm>

#include "tamber-core/schema_messages.h"
#include "tamber-encoding/v0/format.h"
#include "tamber-file/v0/file.h"
#include "tamber-file/v0/file.pb.h"
#include "tamber-io/dictionaries.h"
#include "tamber-io/messages.h"

namespace tamber::v0 {
namespace {

std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", std::move(what), where);
}

// Reads parts of a file; its last bytes are in memory already.
class End {
 public:
  End(const FileScheduler& file, const Buffer& tail) : file_(file), tail_(tail), begin_(file.size() - tail.size()) {}

  template <class Message>
  Result<Message> message(uint64_t position) const {
    // A message that begins before the tail is read from the file, even if it ends inside of the
    // tail. A position beyond the file takes the same way, since slicing the tail there would be
    // out of bounds.
    if (position < begin_ || position > file_.size()) return read_message<Message>(*file_.reader(), position);
    return read_message<Message>(tail_.slice(position - begin_).bytes());
  }

  // Returns less than `size` bytes at the end of the file.
  Result<Buffer> read(uint64_t position, uint64_t size) const {
    // Must come before the subtraction below, which would wrap around for a position after the
    // end.
    if (position > file_.size()) return damaged("the table of its pages lies outside of the file");
    size = std::min(size, file_.size() - position);
    // Copy, so that the table doesn't keep the whole tail in memory.
    if (position >= begin_) return Buffer::copy_of(tail_.slice(position - begin_, size).bytes());
    return file_.read({position, position + size});
  }

 private:
  const FileScheduler& file_;
  const Buffer& tail_;
  uint64_t begin_;
};

// `fields` must be sorted: the size is computed from the first and the last id. Ids in the gaps
// count too, so fields 2 and 5 with 3 batches need 4 * 3 = 12 entries.
Result<PageTable> read_table(const End& end, uint64_t position, std::vector<int32_t> fields,
                             std::vector<uint64_t> batch_offsets) {
  PageTable table{std::move(batch_offsets), std::move(fields), {}};
  if (table.fields.empty()) return table;
  auto ids = static_cast<uint64_t>(int64_t(table.fields.back()) - table.fields.front() + 1);
  uint64_t size;
  // On overflow the size becomes the maximum, which End::read() then cuts to the rest of the file.
  if (__builtin_mul_overflow(ids, table.num_batches() * sizeof(PageTable::Page), &size)) size = UINT64_MAX;
  // The table may be shorter if the last fields have no pages.
  table.pages = TRY(end.read(position, size));
  return table;
}

Result<std::vector<uint64_t>> read_offsets(const file::v0::Metadata& stored) {
  std::vector<uint64_t> offsets(stored.batch_offsets().begin(), stored.batch_offsets().end());
  if (offsets.empty()) offsets.push_back(0);
  // The first offset is 0 and none is smaller than the one before, so the differences between
  // neighbours can't be negative. A negative stored offset turns into a huge unsigned number and
  // fails here as well. Equal offsets, that is empty batches, are accepted.
  if (offsets[0] != 0 || !std::ranges::is_sorted(offsets) || offsets.back() > INT32_MAX)
    return damaged("its batches are out of order");
  return offsets;
}

// Call this last: the estimate uses the schema and the statistics of `metadata`, and the table is
// moved away at the end, after its sizes are taken.
void set_pages(FileMetadata& metadata, PageTable table, const FileScheduler& file) {
  metadata.column_sizes.resize(table.fields.size());
  metadata.memory = table.pages.size() + 12 * table.batch_offsets.size() + memory_size(metadata.schema) +
                    (metadata.statistics ? 2 * metadata.statistics->ByteSizeLong() : 0);
  metadata.columns = read_pages(std::move(table), file.size());
}

}  // namespace

Result<FileMetadata> read_metadata(const FileScheduler& file, const Buffer& tail, std::span<const int32_t> fields) {
  End end(file, tail);
  auto stored = TRY(end.message<file::v0::Metadata>(TRY(read_metadata_offset(tail.bytes()))));
  FileMetadata metadata{.version = FileVersion::Legacy, .format = &kFormat};
  std::vector<int32_t> ids(fields.begin(), fields.end());
  // Position 0 means that there is no manifest. Then the schema stays empty and the caller's ids
  // decide which columns exist, so they must be present and not negative.
  if (stored.manifest_position() != 0) {
    auto manifest = TRY(end.message<file::v0::Manifest>(stored.manifest_position()));
    metadata.schema = TRY(fields_from_messages(manifest.fields()));
    metadata.schema.metadata = metadata_from_message(manifest.metadata());
    // Use the ids of the file: the table may have changed its field ids, or moved some columns to other files.
    ids = metadata.schema.field_ids();
    if (fields.empty()) TRY(load_dictionaries(metadata.schema, *file.reader()));
  } else if (ids.empty() || std::ranges::min(ids) < 0) {
    return fail(kInternal, fmt::format("Attempt to open file at {} as self-describing but it did not contain a "
                                       "manifest",
                                       file.path().text()));
  }
  if (stored.has_statistics())
    metadata.statistics = std::make_shared<const file::v0::Statistics>(std::move(*stored.mutable_statistics()));
  // read_table() takes the smallest id from the front and the largest from the back.
  std::ranges::sort(ids);
  PageTable table = TRY(read_table(end, stored.page_table_position(), std::move(ids), TRY(read_offsets(stored))));
  metadata.num_rows = table.batch_offsets.back();
  // Offsets 0, 100, 250 become batches of 100 and 150 rows.
  for (size_t i = 1; i < table.batch_offsets.size(); ++i)
    metadata.batch_rows.push_back(static_cast<uint32_t>(table.batch_offsets[i] - table.batch_offsets[i - 1]));
  set_pages(metadata, std::move(table), file);
  return metadata;
}

// `metadata` must have statistics. The result has one row for each batch of the data file.
Result<FileMetadata> read_statistics(const FileScheduler& file, const FileMetadata& metadata) {
  FileMetadata statistics{.schema = TRY(fields_from_messages(metadata.statistics->schema())),
                          .num_rows = metadata.batch_rows.size(),
                          .version = FileVersion::Legacy,
                          .format = &kFormat};
  std::vector<int32_t> ids = statistics.schema.field_ids();
  std::ranges::sort(ids);
  // With an empty tail, End begins at the end of the file, so the table is read from the file
  // itself.
  Buffer no_tail;
  PageTable table = TRY(read_table(End(file, no_tail), metadata.statistics->page_table_position(), std::move(ids),
                                   {0, statistics.num_rows}));
  // The length of a page tells whether there is one row for each data batch. The number of fields
  // is checked first, because the lookup needs a second one.
  if (table.fields.size() < 2 || table.find(1, 0).length != statistics.num_rows)
    return damaged("its statistics are of other batches");
  set_pages(statistics, std::move(table), file);
  return statistics;
}

}  // namespace tamber::v0
