#include "tamber-file/writer.h"

#include <fmt/format.h>

#include <deque>

#include "platform/base/environment.h"
#include "platform/runtime/task.h"
#include "tamber-core/schema_messages.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"

namespace tamber {
namespace {

std::string typed(std::string_view type, const google::protobuf::MessageLite& message) {
  file::TypedMessage wrapped;
  wrapped.set_type_url(std::string(type));
  wrapped.set_value(message.SerializeAsString());
  return wrapped.SerializeAsString();
}

std::unexpected<Error> unsupported(const Field& field, std::string_view what) {
  return fail(kNotSupported, fmt::format("column \"{}\": {}", field.name, what));
}

// Fixed-size lists hold plain values or further such lists.
bool can_hold_items(const DataType& item) {
  if (item.id == TypeId::FixedSizeList) return item.size > 0 && can_hold_items(*item.item()->type);
  Layout layout = layout_of(item);
  return layout == Layout::Fixed || layout == Layout::Bits;
}

// Whether what is written in this type can be read again.
Result<> check_field(const Field& field) {
  if (field.metadata.contains("tamber-encoding:blob") || field.storage_class == StorageClass::Blob)
    return unsupported(field, "blob columns cannot be stored yet");
  if (field.type_id() == TypeId::Struct) {
    auto packed = field.metadata.find("packed");
    if (packed != field.metadata.end() ? packed->second == "true" : field.metadata.contains("tamber-encoding:packed"))
      return unsupported(field, "packed structs cannot be stored yet");
  }
  TypePtr type = field.type();
  switch (type->id) {
    case TypeId::Struct:
    case TypeId::List:
    case TypeId::LargeList:
      for (const Field& child : field.children) TRY(check_field(child));
      return {};
    case TypeId::FixedSizeList:
      if (type->size <= 0 || !can_hold_items(*type->item()->type))
        return unsupported(field, fmt::format("{} cannot be stored", type->display()));
      return {};
    case TypeId::Dictionary:
      if (is_nested(type->value->id) || type->value->id == TypeId::Dictionary)
        return fail(kNotSupported,
                    fmt::format("cannot encode a dictionary column whose value type is a logical type ({})",
                                type->value->display()));
      // Manifests keep dictionaries of these alone.
      if (!is_numeric(type->value->id) && !is_text(type->value->id) && !is_bytes(type->value->id))
        return fail(kIo, fmt::format("Does not support {} as dictionary value type", type->value->display()));
      return {};
    case TypeId::IntervalYearMonth:
    case TypeId::IntervalDayTime:
    case TypeId::IntervalMonthDayNano: return unsupported(field, "intervals cannot be stored");
    default:
      if (type->id > TypeId::Dictionary) return unsupported(field, fmt::format("{} cannot be stored", type->display()));
      return {};
  }
}

// The rows of one column that wait for their page.
struct ColumnWriter {
  uint32_t index;
  enum { Values, Lists, Rows } kind;
  Metadata metadata;
  std::vector<ArrayPtr> held;
  uint64_t held_bytes = 0;
  uint64_t rows = 0;  // of a struct: its one page is written at the end
};

// What lists take without their items, which are a column of their own.
size_t offsets_size(const Array& lists) {
  return (lists.length + 1) * (lists.type->id == TypeId::List ? 4 : 8) + lists.length / 8;
}

}  // namespace

Result<> check_storable(const Schema& schema) {
  for (const Field& field : schema.fields) TRY(check_field(field));
  return {};
}

struct FileWriter::State {
  ObjectWriter object;
  Schema schema;
  Metadata metadata;
  FileWriterOptions options;
  std::vector<ColumnWriter> columns;
  std::vector<file::ColumnMetadata> stored;
  std::vector<std::pair<int32_t, uint32_t>> column_of_field;
  std::vector<std::pair<uint64_t, uint64_t>> global_buffers;
  uint64_t num_rows = 0;
  std::optional<Error> failure;
  std::deque<std::pair<uint32_t, Task<EncodedPage>>> pages;  // being encoded, in the order in which they are written

  void add_columns(const Field& field) {
    auto index = static_cast<uint32_t>(columns.size());
    column_of_field.emplace_back(field.id, index);
    TypeId type = field.type_id();
    columns.push_back({.index = index,
                       .kind = type == TypeId::Struct                              ? ColumnWriter::Rows
                               : type == TypeId::List || type == TypeId::LargeList ? ColumnWriter::Lists
                                                                                   : ColumnWriter::Values,
                       .metadata = field.metadata});
    for (const Field& child : field.children) add_columns(child);
  }

  // Hands an array and those below it to their columns. `column` is the field's, and then the next one to use.
  Result<> feed(const Field& field, const ArrayPtr& array, uint32_t& column) {
    if (!field.nullable && array->null_count() > 0)
      return fail(kInvalidInput, fmt::format("The field `{}` contained null values even though the field is marked "
                                             "non-null in the schema",
                                             field.name));
    ColumnWriter& own = columns[column++];
    switch (own.kind) {
      case ColumnWriter::Values: {
        if (!same_layout(*array->type, *field.type())) return other_type(field, *array);
        return gather(own, array, sliced_size(*array));
      }
      case ColumnWriter::Lists: {
        if (array->type->id != field.type_id()) return other_type(field, *array);
        TRY(gather(own, array, offsets_size(*array)));
        bool narrow = array->type->id == TypeId::List;
        size_t first = narrow ? array->offsets<int32_t>()[0] : array->offsets<int64_t>()[0];
        size_t last = narrow ? array->offsets<int32_t>().back() : array->offsets<int64_t>().back();
        return feed(field.children[0], array->children[0]->slice(first, last - first), column);
      }
      case ColumnWriter::Rows: break;
    }
    // The format has no place for a struct's own nulls, so they become nulls of its members.
    own.rows += array->length;
    if (array->type->id != TypeId::Struct || array->children.size() != field.children.size())
      return other_type(field, *array);
    for (const Field& child : field.children) {
      auto fields = std::span(array->type->fields);
      auto found = std::ranges::find(fields, child.name, [](const auto& each) { return each->name; });
      if (found == fields.end()) return other_type(field, *array);
      ArrayPtr member = array->children[found - fields.begin()];
      if (array->null_count() > 0 && member->type->id != TypeId::Null)
        member = with_validity(*member, both(member->validity, array->validity));
      TRY(feed(child, member, column));
    }
    return {};
  }

  static std::unexpected<Error> other_type(const Field& field, const Array& array) {
    return fail(kInvalidInput, fmt::format("column \"{}\" of type {} was given {}", field.name, field.type()->display(),
                                           array.type->display()));
  }

  Result<> gather(ColumnWriter& column, const ArrayPtr& array, uint64_t size) {
    column.held_bytes += size;
    if (column.held_bytes > options.column_cache_bytes) {
      column.held.push_back(array);
      return begin_pages(column);
    }
    // What waits must not keep the caller's whole batch alive. A list's items are not wanted here at all.
    ArrayPtr kept = array;
    if (column.kind == ColumnWriter::Lists) {
      auto bare = std::make_shared<Array>(*array);
      bare->children.clear();
      bare->values =
          Buffer::copy_of(array->values.bytes().first((array->length + 1) * (array->type->id == TypeId::List ? 4 : 8)));
      kept = std::move(bare);
    } else {
      kept = deep_copy(*array);
    }
    column.held.push_back(std::move(kept));
    return {};
  }

  Result<> begin_pages(ColumnWriter& column) {
    auto arrays = std::exchange(column.held, {});
    uint64_t size = std::exchange(column.held_bytes, 0);
    if (arrays.empty()) return {};
    size_t parts = 1;
    if (arrays.size() == 1)
      parts = std::min<uint64_t>(arrays[0]->length, (size + options.max_page_bytes - 1) / options.max_page_bytes);
    if (parts <= 1) return begin_page(column, std::move(arrays));
    size_t rows = arrays[0]->length, length = (rows + parts - 1) / parts;
    for (size_t at = 0; at < rows; at += length)
      TRY(begin_page(column, {arrays[0]->slice(at, std::min(length, rows - at))}));
    return {};
  }

  Result<> begin_page(ColumnWriter& column, std::vector<ArrayPtr> arrays) {
    bool lists = column.kind == ColumnWriter::Lists;
    pages.emplace_back(column.index, Task<EncodedPage>(compute(), [arrays = std::move(arrays), lists, &column] {
                         return lists ? encode_list_offsets(arrays) : encode_values(arrays, column.metadata);
                       }));
    // Enough to keep all cores at work, and no more memory than that.
    return write_pages(2 * compute_width());
  }

  Result<> write_pages(size_t leave) {
    while (pages.size() > leave) {
      auto [column, task] = std::move(pages.front());
      pages.pop_front();
      TRY(write_page(column, TRY(task.wait())));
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
    record.mutable_encoding()->mutable_direct()->set_encoding(typed(kPageEncodingType, page.description));
    return {};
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
    uint32_t column = 0;
    if (batch.num_rows > UINT32_MAX) return fail(kInvalidInput, "cannot write Tamber files with more than 2^32 rows");
    for (const Field& field : schema.fields) {
      auto index = batch.schema->index_of(field.name);
      if (!index)
        return fail(kInvalidInput,
                    fmt::format("Cannot write batch.  The batch was missing the column `{}`", field.name));
      if (batch.num_rows > 0) TRY(feed(field, batch.columns[*index], column));
    }
    num_rows += batch.num_rows;
    return {};
  }

  Result<WrittenFile> finish() {
    for (ColumnWriter& column : columns) TRY(begin_pages(column));
    TRY(write_pages(0));
    encodings::ColumnEncoding plain;
    plain.mutable_values();
    for (ColumnWriter& column : columns) {
      if (column.kind == ColumnWriter::Rows) TRY(write_page(column.index, encode_struct_header(column.rows)));
      stored[column.index].mutable_encoding()->mutable_direct()->set_encoding(typed(kColumnEncodingType, plain));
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
    footer.minor = 3;  // 2.0 files have always called themselves 0.3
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
  if (options.version == FileVersion::Legacy)
    return fail(kNotSupported, fmt::format("Unsupported version: {}", to_text(options.version)));
  if (resolve(options.version) != FileVersion::V2_0)
    return fail(kNotSupported, fmt::format("writing data files of version {}", to_text(options.version)));
  if (!options.max_page_bytes)
    options.max_page_bytes = environment_number("TAMBER_FILE_WRITER_MAX_PAGE_BYTES", 32 << 20, 1);
  TRY(schema.validate());
  TRY(check_storable(schema));
  Metadata metadata = std::exchange(schema.metadata, {});
  auto state = std::make_unique<State>(State{
      .object = std::move(object), .schema = std::move(schema), .metadata = std::move(metadata), .options = options});
  for (const Field& field : state->schema.fields) state->add_columns(field);
  state->stored.resize(state->columns.size());
  return FileWriter(std::move(state));
}

Result<> FileWriter::write(const RecordBatch& batch) {
  if (state_->failure) return std::unexpected(*state_->failure);
  return state_->keep(state_->write(batch));
}

Result<uint32_t> FileWriter::add_global_buffer(const Buffer& bytes) {
  if (state_->failure) return std::unexpected(*state_->failure);
  auto append = [&]() -> Result<uint32_t> {
    state_->global_buffers.emplace_back(state_->object.position(), bytes.size());
    TRY(state_->object.append(bytes));
    TRY(state_->pad());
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
