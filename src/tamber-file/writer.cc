#include "tamber-file/writer.h"

#include <fmt/format.h>

#include <atomic>
#include <deque>

#include "platform/base/log.h"
#include "platform/base/settings.h"
#include "platform/runtime/task.h"
#include "tamber-core/schema_messages.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"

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
    log_warning("tamber_file::v2::writer",
                "You have requested an unstable format version.  Files written with this format version may not be "
                "readable in the future!  This is a development feature and should only be used for experimentation "
                "and never for production data.");
}

}  // namespace

struct FileWriter::State {
  ObjectWriter object;
  Schema schema;
  Metadata metadata;
  FileVersion version;
  const FileFormat& format;
  std::unique_ptr<ColumnWriter> columns;
  std::vector<file::ColumnMetadata> stored;
  std::vector<std::pair<int32_t, uint32_t>> column_of_field;
  std::vector<std::pair<uint64_t, uint64_t>> global_buffers;
  uint64_t num_rows = 0;
  std::optional<Error> failure;
  // Being encoded, in the order in which they are written.
  std::deque<std::pair<uint32_t, Task<std::vector<EncodedPage>>>> pages = {};

  // The columns' writer calls this.
  AddPages add_pages() {
    return [this](uint32_t column, EncodePages encode) {
      pages.emplace_back(column, Task<std::vector<EncodedPage>>(compute(), std::move(encode)));
      // Enough to keep all cores at work, and no more memory than that.
      return write_pages(2 * compute_width());
    };
  }

  Result<> write_pages(size_t leave) {
    while (pages.size() > leave) {
      auto [column, task] = std::move(pages.front());
      pages.pop_front();
      for (const EncodedPage& page : TRY(task.wait())) TRY(write_page(column, page));
    }
    return {};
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

  // Bytes that no page has.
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

  Result<> write(const RecordBatch& batch) {
    if (batch.num_rows > UINT32_MAX) return fail(kInvalidInput, "cannot write Tamber files with more than 2^32 rows");
    std::vector<ArrayPtr> fields;
    for (const Field& field : schema.fields) {
      auto index = batch.schema->index_of(field.name);
      if (!index)
        return fail(kInvalidInput,
                    fmt::format("Cannot write batch.  The batch was missing the column `{}`", field.name));
      fields.push_back(batch.columns[*index]);
    }
    if (batch.num_rows > 0) TRY(columns->write(fields, add_pages()));
    num_rows += batch.num_rows;
    return {};
  }

  Result<WrittenFile> finish() {
    TRY(columns->finish(add_pages()));
    TRY(write_pages(0));
    for (size_t i = 0; const Field* field : format.columns(schema)) {
      encodings::ColumnEncoding encoding;
      (format.has_blobs(*field) ? *encoding.mutable_blob()->mutable_inner() : encoding).mutable_values();
      stored[i++].mutable_encoding()->mutable_direct()->set_encoding(
          typed(kColumnEncodingType, encoding.SerializeAsString()));
    }
    file::FileDescriptor descriptor;
    schema.metadata = metadata;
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
    // 2.0 files have always called themselves 0.3.
    if (version == FileVersion::V2_0) numbers = {0, 3};
    footer.major = static_cast<uint16_t>(numbers.major);
    footer.minor = static_cast<uint16_t>(numbers.minor);
    kMagic.copy(footer.magic, 4);
    TRY(object.append({reinterpret_cast<const uint8_t*>(&footer), kFooterSize}));
    auto written = TRY(object.finish());
    return WrittenFile{num_rows, written.size, std::move(column_of_field)};
  }

  // The first failure is the last word: what the file holds after it is anybody's guess.
  template <class T>
  Result<T> keep(Result<T> result) {
    if (!result) failure = result.error();
    return result;
  }
};

FileWriter::FileWriter(std::unique_ptr<State> state) : state_(std::move(state)) {}
FileWriter::FileWriter(FileWriter&&) noexcept = default;
FileWriter::~FileWriter() = default;

Result<FileWriter> FileWriter::create(ObjectWriter object, Schema schema, FileWriterOptions options) {
  const FileFormat& format = *TRY(find_format(options.version));
  if (resolve(options.version) == FileVersion::V2_1) warn_of_new_version();
  if (!options.max_page_bytes) options.max_page_bytes = kPageBytes.value();
  TRY(schema.validate());
  TRY(format.check_storable(schema));
  Metadata metadata = std::exchange(schema.metadata, {});
  auto state = std::make_unique<State>(State{.object = std::move(object),
                                             .schema = std::move(schema),
                                             .metadata = std::move(metadata),
                                             .version = resolve(options.version),
                                             .format = format});
  for (const Field* field : format.columns(state->schema))
    state->column_of_field.emplace_back(field->id, state->column_of_field.size());
  state->stored.resize(state->column_of_field.size());
  state->columns =
      format.write(state->schema, {options.column_cache_bytes, options.max_page_bytes}, state->add_bytes());
  return FileWriter(std::move(state));
}

Result<> FileWriter::write(const RecordBatch& batch) {
  if (state_->failure) return std::unexpected(*state_->failure);
  return state_->keep(state_->write(batch));
}

Result<uint32_t> FileWriter::add_global_buffer(const Buffer& bytes) {
  if (state_->failure) return std::unexpected(*state_->failure);
  auto append = [&]() -> Result<uint32_t> {
    state_->global_buffers.emplace_back(TRY(state_->add_bytes()(bytes)), bytes.size());
    return static_cast<uint32_t>(state_->global_buffers.size());
  };
  return state_->keep(append());
}

void FileWriter::add_schema_metadata(std::string key, std::string value) {
  state_->metadata[std::move(key)] = std::move(value);
}

uint64_t FileWriter::num_rows() const { return state_->num_rows; }
uint64_t FileWriter::position() const { return state_->object.position(); }

Result<WrittenFile> FileWriter::finish() {
  if (state_->failure) return std::unexpected(*state_->failure);
  auto result = state_->keep(state_->finish());
  if (result) state_->failure = Error(kInternalError, "the file is finished already");
  return result;
}

}  // namespace tamber
