/*
 * Writes a 0.x file from front to back. write() gathers rows until a batch is full, and
 * write_batch() then adds its zone maps, writes its pages and records where the next batch begins.
 * finish() writes what still waits and then the parts that refer to each other: each is written
 * before the one that stores its position, up to the footer, which points to the metadata.
 */
#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "tamber-core/schema_messages.h"
#include "tamber-encoding/v0/format.h"
#include "tamber-file/v0/file.h"
#include "tamber-file/v0/file.pb.h"
#include "tamber-file/v0/statistics.h"
#include "tamber-io/dictionaries.h"
#include "tamber-io/messages.h"

namespace tamber::v0 {
namespace {

class FrameV0 final : public FileWriter::Frame {
 public:
  FrameV0(ObjectWriter object, Schema schema, FileWriterOptions options)
      : Frame(std::move(object), schema),
        pages_(schema),
        statistics_(schema, options.statistics_fields),
        batch_rows_(std::move(options.batch_rows)) {
    gathered_.resize(this->schema.fields.size());
    // There is one more offset than batches: the last one is the number of rows written so far.
    offsets_.Add(0);
  }

  Result<> write(std::span<const ArrayPtr> fields, size_t rows) override {
    // All columns are checked before any is gathered, so a rejected call leaves the waiting rows
    // as they were.
    for (size_t i = 0; i < fields.size(); ++i) TRY(PageWriter::check(schema.fields[i], *fields[i]));
    for (size_t at = 0; at < rows;) {
      // With batch sizes 100 and 50, a call with 230 rows writes batches of 100, 50 and 50 and
      // keeps 30 rows waiting. Without batch sizes, the rows of each call are one batch.
      size_t count = std::min<size_t>(rows - at, batch_rows_.empty() ? rows : wanted() - gathered_rows_);
      bool whole = gathered_rows_ + count == wanted() || batch_rows_.empty();
      for (size_t i = 0; i < fields.size(); ++i) {
        ArrayPtr part = fields[i]->slice(at, count);
        // Copy, so that waiting rows don't keep the caller's whole batch in memory.
        gathered_[i].push_back(whole ? std::move(part) : deep_copy(*part));
      }
      gathered_rows_ += count;
      at += count;
      if (whole) TRY(write_batch());
    }
    return {};
  }

  Result<uint32_t> add_global_buffer(const Buffer& bytes) override {
    TRY(object.append(bytes));
    return 0;
  }

  Result<WrittenFile> finish() override {
    // The last batch may be smaller than wanted.
    if (gathered_rows_ > 0) TRY(write_batch());
    file::v0::Metadata metadata;
    metadata.set_page_table_position(TRY(pages_.finish(object)));
    TRY(write_statistics(metadata));
    Schema with_dictionaries = TRY(pages_.schema());
    with_dictionaries.metadata = schema.metadata;
    MutableBuffer values;
    // The positions of the dictionaries are counted from the current end of the object, so
    // `values` must be the next thing appended. The manifest comes after this, since its fields
    // are made from the updated schema.
    TRY(store_dictionaries(with_dictionaries, values, object.position()));
    TRY(object.append(std::move(values).freeze()));
    file::v0::Manifest manifest;
    fields_to_messages(with_dictionaries, *manifest.mutable_fields());
    metadata_to_message(with_dictionaries.metadata, *manifest.mutable_metadata());
    manifest.set_version(1);
    manifest.mutable_writer_version()->set_library("tamber");
    manifest.mutable_writer_version()->set_version("0.30.0");
    manifest.mutable_data_format()->set_file_format("tamber");
    manifest.mutable_data_format()->set_version(std::string(to_text(FileVersion::Legacy)));
    // The metadata needs this position, so the manifest is written first.
    metadata.set_manifest_position(TRY(write_message(object, manifest)));
    *metadata.mutable_batch_offsets() = std::move(offsets_);
    VersionNumbers version = numbers_of(FileVersion::Legacy);
    TRY(write_footer(object, TRY(write_message(object, metadata)), static_cast<uint16_t>(version.major),
                     static_cast<uint16_t>(version.minor)));
    auto written = TRY(object.finish());
    WrittenFile file{.size = written.size, .schema = std::move(with_dictionaries)};
    // The column index is the size of the list before the insertion: 0, 1, 2 and so on.
    for (const Field* field : kFormat.columns(schema)) file.columns.emplace_back(field->id, file.columns.size());
    return file;
  }

 private:
  // The size of the current batch.
  uint32_t wanted() const {
    if (batch_rows_.empty()) return UINT32_MAX;
    // The number of batches written so far selects the size; after the end of the list its last
    // entry is repeated.
    return batch_rows_[std::min<size_t>(offsets_.size() - 1, batch_rows_.size() - 1)];
  }

  Result<> write_batch() {
    std::vector<ArrayPtr> columns;
    for (size_t i = 0; i < gathered_.size(); ++i) {
      // Leaves an empty list behind for the next batch.
      auto parts = std::exchange(gathered_[i], {});
      columns.push_back(parts.empty() ? make_nulls(schema.fields[i].type(), 0) : TRY(concat(parts)));
    }
    uint64_t rows = offsets_.at(offsets_.size() - 1) + std::exchange(gathered_rows_, 0);
    // Offsets are stored as int32_t. The check comes before the batch is added to the zone maps or
    // the pages.
    if (rows > INT32_MAX) return fail(kInvalidInput, "a file of version 0.x can't have more than 2147483647 rows");
    TRY(statistics_.add(schema.fields, columns));
    TRY(pages_.write(columns, object));
    // Added last, since wanted() takes the number of offsets as the number of finished batches.
    offsets_.Add(static_cast<int32_t>(rows));
    return {};
  }

  // Zone maps are stored like one batch of another file.
  Result<> write_statistics(file::v0::Metadata& metadata) {
    RecordBatch statistics = TRY(std::move(statistics_).finish());
    // Without columns the message stays unset, which tells the reader that there are no zone maps.
    if (statistics.columns.empty()) return {};
    // These fields get a schema and ids of their own; the id of the data field is kept as the
    // column's name.
    Schema columns = TRY(Schema::from_arrow(*statistics.schema));
    PageWriter pages(columns);
    TRY(pages.write(statistics.columns, object));
    auto& message = *metadata.mutable_statistics();
    message.set_page_table_position(TRY(pages.finish(object)));
    fields_to_messages(columns, *message.mutable_schema());
    auto ids = columns.field_ids();
    message.mutable_fields()->Assign(ids.begin(), ids.end());
    return {};
  }

  PageWriter pages_;
  Statistics statistics_;
  std::vector<uint32_t> batch_rows_;
  std::vector<std::vector<ArrayPtr>> gathered_;  // for each field, the arrays of the current batch
  // Rows waiting in `gathered_`; write_batch() sets it back to 0.
  uint64_t gathered_rows_ = 0;
  google::protobuf::RepeatedField<int32_t> offsets_;  // the first row of each batch
};

}  // namespace

std::unique_ptr<FileWriter::Frame> write_file(ObjectWriter object, Schema schema, FileWriterOptions options) {
  return std::make_unique<FrameV0>(std::move(object), std::move(schema), std::move(options));
}

}  // namespace tamber::v0
