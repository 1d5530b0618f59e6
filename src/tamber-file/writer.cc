#include "tamber-file/writer.h"

#include <fmt/format.h>

#include <atomic>
#include <deque>

#include "platform/arrow/dictionaries.h"
#include "platform/base/log.h"
#include "platform/base/machine.h"
#include "platform/base/settings.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/schema_messages.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/frame.h"
#include "tamber-file/layout.h"
#include "tamber-file/v0/file.h"

namespace tamber {
namespace {

std::string typed(std::string_view type, std::string message) {
  file::TypedMessage wrapped;
  wrapped.set_type_url(std::string(type));
  wrapped.set_value(std::move(message));
  return wrapped.SerializeAsString();
}

void warn_of_new_version() {
  static std::atomic_flag warned;
  if (!warned.test_and_set())
    log_warning(log_target::kFileWriter,
                "You have requested an unstable format version.  Files written with this format version may not be "
                "readable in the future!  This is a development feature and should only be used for experimentation "
                "and never for production data.");
}

// Encodes pages on all cores and writes them in order.
struct FrameV2 final : FileWriter::Frame {
  FrameV2(ObjectWriter object, Schema schema, const FileFormat& format, const FileWriterOptions& options)
      : Frame(std::move(object), std::move(schema)),
        format(format),
        version(resolve(options.version)),
        buffered(options.memory ? options.memory : writer_memory()) {
    for (const Field* field : format.columns(this->schema))
      column_of_field.emplace_back(field->id, column_of_field.size());
    stored.resize(column_of_field.size());
    columns = format.write(this->schema, {options.column_cache_bytes, options.max_page_bytes}, add_bytes());
  }

  const FileFormat& format;
  FileVersion version;
  MemoryReservation buffered;  // rows that wait in `columns`
  std::unique_ptr<ColumnWriter> columns;
  std::vector<file::ColumnMetadata> stored;
  std::vector<std::pair<int32_t, uint32_t>> column_of_field;
  std::vector<std::pair<uint64_t, uint64_t>> global_buffers;
  // Pages that are being encoded, in the order in which they will be written.
  struct ColumnPages {
    uint32_t column;
    std::vector<EncodedPage> pages;
  };
  std::deque<Task<ColumnPages>> pages = {};

  // Called by ColumnWriter. `here`: encodes on this thread, since waking another one takes longer than a small page.
  AddPages add_pages(bool here = false) {
    return [this, here](uint32_t column, EncodePages encode) {
      auto work = [column, encode = std::move(encode)]() mutable -> Result<ColumnPages> {
        return ColumnPages{column, TRY(encode())};
      };
      if (here)
        pages.push_back(Task<ColumnPages>::ready(catching(work)));
      else
        pages.emplace_back(compute(), std::move(work));
      // Two pages for each core keep them busy. Many cores may share little memory: a container often has a memory
      // limit, but no limit of cores.
      return write_pages(std::clamp<size_t>(platform::machine_memory() / (size_t(128) << 20), 1, 2 * compute_width()));
    };
  }

  Result<> write_pages(size_t leave) {
    return settle(pages, leave, [this](const ColumnPages& encoded) -> Result<> {
      for (const EncodedPage& page : encoded.pages) TRY(write_page(encoded.column, page));
      return {};
    });
  }

  Result<> write_page(uint32_t column, const EncodedPage& page) {
    file::Page& record = *stored[column].add_pages();
    for (const auto& pieces : page.buffers) {
      uint64_t begin = object.position();
      for (const Buffer& piece : pieces) TRY(object.append(piece));
      record.add_buffer_offsets(begin);
      record.add_buffer_sizes(object.position() - begin);
      TRY(pad());
    }
    record.set_length(page.num_rows);
    record.set_priority(page.first_row);
    record.mutable_encoding()->mutable_direct()->set_encoding(typed(format.page_type, page.description));
    return {};
  }

  // For bytes outside of pages.
  AddBytes add_bytes() {
    return [this](const Buffer& bytes) -> Result<uint64_t> {
      uint64_t position = object.position();
      TRY(object.append(bytes));
      TRY(pad());
      return position;
    };
  }

  Result<> pad() {
    static const auto* padding = new std::string(kPageAlignment, static_cast<char>(kPadByte));
    return object.append(std::string_view(*padding).substr(0, padding_behind(object.position())));
  }

  Result<> append_message(const google::protobuf::MessageLite& message,
                          std::vector<std::pair<uint64_t, uint64_t>>& table) {
    std::string bytes = message.SerializeAsString();
    table.emplace_back(object.position(), bytes.size());
    return object.append(bytes);
  }

  Result<> append_table(const std::vector<std::pair<uint64_t, uint64_t>>& table) {
    for (auto [position, size] : table) {
      TRY(object.append_value(position));
      TRY(object.append_value(size));
    }
    return {};
  }

  // Dictionaries are reduced to the values in use: deleted values must not stay in the table.
  Result<> write(std::span<const ArrayPtr> fields, size_t) override {
    std::vector<ArrayPtr> compact;
    for (const ArrayPtr& field : fields) compact.push_back(TRY(compact_dictionaries({field}))[0]);
    TRY(columns->write(compact, add_pages()));
    return keep_to_budget();
  }

  Result<> write_items(size_t field, const ArrayPtr& items) override {
    TRY(columns->write_items(field, items, add_pages()));
    return keep_to_budget();
  }

  Result<> keep_to_budget() {
    while (!buffered.resize(columns->buffered_bytes())) TRY(columns->flush_largest(add_pages()));
    return {};
  }

  Result<uint32_t> add_global_buffer(const Buffer& bytes) override {
    global_buffers.emplace_back(TRY(add_bytes()(bytes)), bytes.size());
    return static_cast<uint32_t>(global_buffers.size());
  }

  Result<WrittenFile> finish() override {
    constexpr uint64_t kLittle = 64 << 10;
    TRY(columns->finish(add_pages(columns->buffered_bytes() < kLittle)));
    TRY(write_pages(0));
    for (size_t i = 0; const Field* field : format.columns(schema)) {
      encodings::ColumnEncoding encoding;
      (format.has_blobs(*field) ? *encoding.mutable_blob()->mutable_inner() : encoding).mutable_values();
      stored[i++].mutable_encoding()->mutable_direct()->set_encoding(
          typed(kColumnEncodingType, encoding.SerializeAsString()));
    }
    file::FileDescriptor descriptor;
    *descriptor.mutable_schema() = to_message(schema);
    descriptor.set_length(num_rows);
    std::vector<std::pair<uint64_t, uint64_t>> buffers, column_table;
    TRY(append_message(descriptor, buffers));
    buffers.insert(buffers.end(), global_buffers.begin(), global_buffers.end());

    Footer footer{.columns_start = object.position()};
    for (const auto& column : stored) TRY(append_message(column, column_table));
    footer.column_table_start = object.position();
    TRY(append_table(column_table));
    footer.buffer_table_start = object.position();
    TRY(append_table(buffers));
    footer.num_global_buffers = static_cast<uint32_t>(buffers.size());
    footer.num_columns = static_cast<uint32_t>(column_table.size());
    VersionNumbers numbers = numbers_of(version);
    // Files of version 2.0 record 0.3.
    if (version == FileVersion::V2_0) numbers = {0, 3};
    footer.major = static_cast<uint16_t>(numbers.major);
    footer.minor = static_cast<uint16_t>(numbers.minor);
    kMagic.copy(footer.magic, 4);
    TRY(object.append({reinterpret_cast<const uint8_t*>(&footer), kFooterSize}));
    auto written = TRY(object.finish());
    return WrittenFile{.size = written.size, .columns = std::move(column_of_field)};
  }
};

// Keeps the first error, since the content of the file is undefined after it.
template <class T>
Result<T> keep(FileWriter::Frame& frame, Result<T> result) {
  if (!result) frame.failure = result.error();
  return result;
}

Result<> write_batch(FileWriter::Frame& frame, const RecordBatch& batch) {
  if (batch.num_rows > UINT32_MAX) return fail(kInvalidInput, "cannot write Tamber files with more than 2^32 rows");
  std::vector<ArrayPtr> fields;
  const auto& given = batch.schema->fields;
  for (const Field& field : frame.schema.fields) {
    // Fast path: the batch usually has the same order.
    std::optional<size_t> index = fields.size();
    if (*index >= given.size() || given[*index]->name != field.name) index = batch.schema->index_of(field.name);
    if (!index)
      return fail(kInvalidInput, fmt::format("Cannot write batch.  The batch was missing the column `{}`", field.name));
    fields.push_back(batch.columns[*index]);
  }
  if (batch.num_rows > 0) TRY(frame.write(fields, batch.num_rows));
  frame.num_rows += batch.num_rows;
  return {};
}

}  // namespace

FileWriter::FileWriter(std::unique_ptr<Frame> frame) : frame_(std::move(frame)) {}
FileWriter::FileWriter(FileWriter&&) noexcept = default;
FileWriter::~FileWriter() = default;

Result<FileWriter> FileWriter::create(ObjectWriter object, Schema schema, FileWriterOptions options) {
  const FileFormat& format = *TRY(find_format(options.version));
  if (resolve(options.version) == FileVersion::V2_1) warn_of_new_version();
  if (!options.max_page_bytes) options.max_page_bytes = kPageBytes.value();
  TRY(schema.validate());
  TRY(format.check_storable(schema));
  if (options.version == FileVersion::Legacy)
    return FileWriter(v0::write_file(std::move(object), std::move(schema), std::move(options)));
  return FileWriter(std::make_unique<FrameV2>(std::move(object), std::move(schema), format, options));
}

Result<> FileWriter::write(const RecordBatch& batch) {
  if (frame_->failure) return std::unexpected(*frame_->failure);
  return keep(*frame_, write_batch(*frame_, batch));
}

Result<> FileWriter::write_items(std::string_view column, const ArrayPtr& items) {
  if (frame_->failure) return std::unexpected(*frame_->failure);
  const auto& fields = frame_->schema.fields;
  auto field = std::ranges::find(fields, column, &Field::name);
  if (field == fields.end() || field->type_id() != TypeId::List)
    return fail(kInvalidInput, fmt::format("the file has no list column `{}`", column));
  return keep(*frame_, frame_->write_items(field - fields.begin(), items));
}

Result<uint32_t> FileWriter::add_global_buffer(const Buffer& bytes) {
  if (frame_->failure) return std::unexpected(*frame_->failure);
  return keep(*frame_, frame_->add_global_buffer(bytes));
}

void FileWriter::add_schema_metadata(std::string key, std::string value) {
  frame_->schema.metadata[std::move(key)] = std::move(value);
}

uint64_t FileWriter::num_rows() const { return frame_->num_rows; }
uint64_t FileWriter::position() const { return frame_->object.position(); }

Result<WrittenFile> FileWriter::finish() {
  if (frame_->failure) return std::unexpected(*frame_->failure);
  auto result = keep(*frame_, frame_->finish());
  if (!result) return result;
  result->num_rows = num_rows();
  frame_->failure = Error(kInternal, "the file is finished already");
  return result;
}

}  // namespace tamber
