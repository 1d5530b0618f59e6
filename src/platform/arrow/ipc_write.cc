/*
 * Record batches become Arrow IPC bytes in two stages: add_array() flattens columns depth first
 * into a Body, and Output strings messages together and copies them once at the end. A body is
 * complete before its metadata is written, since the metadata holds its ranges and size.
 * Dictionaries go out ahead of the batch whose keys refer to them. A file first gets one
 * dictionary per field for all batches and ends in a footer that lists the blocks; a stream sends
 * a dictionary again whenever it changes.
 */
#include <fmt/format.h>
#include <zstd.h>

#include "platform/arrow/appender.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/dictionaries.h"
#include "platform/arrow/ipc.h"
#include "platform/arrow/ipc_schema.h"
#include "platform/runtime/parallel.h"

namespace tamber::platform {
namespace {

constexpr size_t kAlignment = 64;
// Rounds up: 0 stays 0, 64 stays 64, 65 becomes 128.
size_t padded(size_t size) { return (size + kAlignment - 1) / kAlignment * kAlignment; }

// The body of a message: buffers and their metadata.
struct Body {
  bool zstd = false;
  // One node per array, parents before their children. Readers match nodes and ranges to the
  // schema by position alone, so none may be left out.
  std::vector<ipc::Node> nodes;
  std::vector<ipc::BufferRange> ranges;
  std::vector<Buffer> buffers;
  size_t size = 0;

  // A range has the buffer's own length, while `size` moves on by the padded one: buffers of 10
  // and 100 bytes get (0, 10) and (64, 100), and `size` is 192. Output::write() has to pad in the
  // same way for these offsets to hold.
  Result<> add(Buffer buffer) {
    if (zstd && !buffer.empty()) {
      // A compressed buffer is its unpacked length in 8 bytes followed by the zstd data. Empty
      // buffers skip this and stay empty.
      MutableBuffer packed(8 + ZSTD_compressBound(buffer.size()));
      auto length = static_cast<int64_t>(buffer.size());
      std::memcpy(packed.data(), &length, 8);
      // Level 0 stands for zstd's default level.
      size_t written = ZSTD_compress(packed.data() + 8, packed.size() - 8, buffer.data(), buffer.size(), 0);
      if (ZSTD_isError(written)) return fail(kIpc, fmt::format("compressing a buffer: {}", ZSTD_getErrorName(written)));
      packed.resize(8 + written);
      buffer = std::move(packed).freeze();
    }
    ranges.emplace_back(size, buffer.size());
    size += padded(buffer.size());
    buffers.push_back(std::move(buffer));
    return {};
  }
};

// Rebases the offsets of a slice to 0, so that only its own bytes or items need to be written.
template <class Offset>
std::pair<Buffer, size_t> offsets_from_zero(const Array& array) {
  // Returns the offsets and where the slice's bytes or items begin: {5, 8, 8, 12} becomes {0, 3,
  // 3, 7} with 5. Offsets that start at 0 already are shared, not copied.
  auto offsets = array.offsets<Offset>();
  size_t first = offsets[0];
  if (first == 0) return {array.values.slice(0, offsets.size_bytes()), 0};
  MutableBuffer moved(offsets.size_bytes());
  for (size_t i = 0; i < offsets.size(); ++i) moved.as<Offset>()[i] = offsets[i] - offsets[0];
  return {std::move(moved).freeze(), first};
}

Result<> add_array(Body& body, const Array& array) {
  size_t nulls = array.null_count();
  body.nodes.emplace_back(array.length, nulls);
  Layout layout = layout_of(*array.type);
  // A null column has a node but no buffers, not even a validity.
  if (layout == Layout::Null) return {};
  // Without nulls an empty buffer takes the place of the validity, so that the buffers after it
  // keep their positions.
  TRY(body.add(nulls ? array.validity.to_buffer() : Buffer()));
  switch (layout) {
    case Layout::Null: break;
    case Layout::Bits: return body.add(array.bits.to_buffer());
    case Layout::Fixed:
    case Layout::Dictionary: return body.add(array.values.slice(0, array.length * *byte_width(*array.type)));
    case Layout::Bytes32:
    case Layout::Bytes64:
    case Layout::List32:
    case Layout::List64: {
      bool narrow = layout == Layout::Bytes32 || layout == Layout::List32;
      auto [offsets, first] = narrow ? offsets_from_zero<int32_t>(array) : offsets_from_zero<int64_t>(array);
      // The offsets start at 0 now, so the last one is the number of bytes or items that the slice
      // covers.
      size_t count = narrow ? offsets.as<int32_t>().back() : offsets.as<int64_t>().back();
      TRY(body.add(offsets));
      if (layout == Layout::Bytes32 || layout == Layout::Bytes64) return body.add(array.bytes.slice(first, count));
      return add_array(body, *array.children[0]->slice(first, count));
    }
    case Layout::FixedList:
    case Layout::Struct:
      for (const auto& child : array.children) TRY(add_array(body, *child));
      break;
  }
  return {};
}

// Output as a list of buffers, which join() copies together once their total size is known.
class Output {
 public:
  // Skipping empty pieces keeps any two from beginning at the same place, which the search in
  // copy() builds on.
  void append(Buffer bytes) {
    if (bytes.empty()) return;
    pieces_.push_back({size_, std::move(bytes)});
    // `bytes` has been moved from, so the size comes from the stored piece.
    size_ += pieces_.back().bytes.size();
  }
  void append(std::string_view text) { append(Buffer::copy_of(text)); }
  template <class T>
  void append_value(T value) {
    append(std::string_view(reinterpret_cast<const char*>(&value), sizeof value));
  }
  // Zeros up to the next multiple of 64.
  void pad() { size_ = padded(size_); }

  // A message's frame, metadata and body, each padded.
  ipc::Block write(const flatbuffers::FlatBufferBuilder& metadata, const Body& body) {
    // Begins at a multiple of 64, since everything before it was padded. With 200 bytes of
    // metadata `length` is 256, and the frame says 248, as it leaves out its own 8 bytes.
    size_t begin = size_, length = padded(8 + metadata.GetSize());
    append_value(uint32_t(0xFFFFFFFF));
    append_value(static_cast<int32_t>(length - 8));
    append({reinterpret_cast<const char*>(metadata.GetBufferPointer()), metadata.GetSize()});
    pad();
    for (const Buffer& buffer : body.buffers) {
      append(buffer);
      pad();
    }
    return ipc::Block(static_cast<int64_t>(begin), static_cast<int32_t>(length), static_cast<int64_t>(body.size));
  }

  // Copies everything into one buffer, in parallel: results may be large, and first writes to new memory are slow. Lets
  // go of what it has copied, so that a large result is in memory only once.
  Result<Buffer> join() && {
    constexpr size_t kAtOnce = 64 << 20;
    MutableBuffer joined(size_);
    auto copied = pieces_.begin();
    for (size_t from = 0; from < size_; from += kAtOnce) {
      size_t to = std::min(from + kAtOnce, size_);
      TRY(parallel_for(to - from, 1 << 20, [&](size_t begin, size_t end) -> Result<> {
        copy(from + begin, from + end, joined.data());
        return {};
      }));
      // Releases the pieces that end within this round and stops at one that reaches into the
      // next. Only the bytes go: `at` must stay for the searches of later rounds.
      for (; copied != pieces_.end() && copied->at + copied->bytes.size() <= to; ++copied) copied->bytes = {};
    }
    return std::move(joined).freeze();
  }

 private:
  struct Piece {
    size_t at;
    Buffer bytes;
  };

  // The bytes from `begin` to `end`, with zeros between the pieces.
  void copy(size_t begin, size_t end, uint8_t* joined) const {
    // The last piece that begins at or before `begin`. There is one, since the first append is at
    // 0 and padding nothing adds nothing.
    auto piece = std::ranges::upper_bound(pieces_, begin, {}, &Piece::at) - 1;
    for (size_t at = begin; at < end; ++piece) {
      auto next = piece + 1;
      size_t stop = std::min(end, next == pieces_.end() ? size_ : next->at);
      // A range may start in the padding behind a piece; the inner min then keeps the subtraction
      // from wrapping. With 10 bytes at 0, the next piece at 64 and `begin` 20, `count` is 0 and
      // 44 zeros are written.
      size_t from = at - piece->at,
             count = std::min(stop - at, piece->bytes.size() - std::min(from, piece->bytes.size()));
      if (count) std::memcpy(joined + at, piece->bytes.data() + from, count);
      std::memset(joined + at + count, 0, stop - at - count);
      at = stop;
    }
  }

  std::vector<Piece> pieces_;
  size_t size_ = 0;
};

template <class T>
void finish_message(flatbuffers::FlatBufferBuilder& to, ipc::Header kind, flatbuffers::Offset<T> header, size_t body) {
  to.Finish(ipc::CreateMessage(to, ipc::MetadataVersion::V5, kind, header.Union(), static_cast<int64_t>(body)));
}

flatbuffers::Offset<ipc::RecordBatch> write_batch(flatbuffers::FlatBufferBuilder& to, size_t rows, const Body& body) {
  // FlatBuffers can't nest construction, so the vectors are finished before the table that refers
  // to them.
  auto nodes = to.CreateVectorOfStructs(body.nodes);
  auto ranges = to.CreateVectorOfStructs(body.ranges);
  auto compression = body.zstd ? ipc::CreateBodyCompression(to, ipc::Codec::Zstd) : 0;
  return ipc::CreateRecordBatch(to, static_cast<int64_t>(rows), nodes, ranges, compression);
}

ipc::Block write_schema(Output& out, const IpcSchema& schema) {
  flatbuffers::FlatBufferBuilder to;
  finish_message(to, ipc::Header::Schema, write_schema(to, schema), 0);
  return out.write(to, {});
}

Result<ipc::Block> write_batch(Output& out, const RecordBatch& batch, bool zstd) {
  Body body{.zstd = zstd};
  for (const auto& column : batch.columns) TRY(add_array(body, *column));
  flatbuffers::FlatBufferBuilder to;
  finish_message(to, ipc::Header::RecordBatch, write_batch(to, batch.num_rows, body), body.size);
  return out.write(to, body);
}

// The dictionaries of a column with their IDs, inner ones first, as readers require.
using Dictionaries = std::vector<std::pair<int64_t, ArrayPtr>>;
void collect_dictionaries(const IpcField& field, const Array& array, Dictionaries& dictionaries) {
  // For a dictionary column the field's children describe the dictionary's values, so the walk
  // goes on there and not in the keys.
  const Array& plain = array.dictionary ? *array.dictionary : array;
  for (size_t i = 0; i < field.children.size(); ++i)
    collect_dictionaries(field.children[i], *plain.children[i], dictionaries);
  if (array.dictionary) dictionaries.emplace_back(field.dictionary, array.dictionary);
}

bool has_dictionary(const IpcField& field) {
  return field.dictionary >= 0 || std::ranges::any_of(field.children, has_dictionary);
}

// Writes the dictionaries that are new or have changed.
class DictionaryWriter {
 public:
  explicit DictionaryWriter(bool zstd) : zstd_(zstd) {}

  Result<> write(Output& out, const IpcSchema& schema, const RecordBatch& batch, std::vector<ipc::Block>* blocks) {
    Dictionaries dictionaries;
    for (size_t i = 0; i < schema.fields.size(); ++i)
      collect_dictionaries(schema.fields[i], *batch.columns[i], dictionaries);
    for (const auto& [id, values] : dictionaries) {
      auto& written = written_[id];
      // Comparing pointers settles the common case of a shared dictionary; only then are the
      // contents compared. On the first visit `written` is null and the dictionary goes out.
      if (written == values || (written && written->length == values->length && equal(*written, *values))) continue;
      written = values;
      Body body{.zstd = zstd_};
      TRY(add_array(body, *values));
      flatbuffers::FlatBufferBuilder to;
      auto data = write_batch(to, values->length, body);
      finish_message(to, ipc::Header::DictionaryBatch, ipc::CreateDictionaryBatch(to, id, data), body.size);
      auto block = out.write(to, body);
      if (blocks) blocks->push_back(block);
    }
    return {};
  }

 private:
  bool zstd_;
  // The last dictionary written under each ID. Holding on to it also keeps its address from being
  // reused, which would make the pointer comparison misleading.
  std::map<int64_t, ArrayPtr> written_;
};

// Widens all dictionaries in the type, including those nested in values or fields, and leaves the
// original type as it was.
TypePtr with_wide_keys(const TypePtr& type) {
  auto wide = std::make_shared<DataType>(*type);
  if (type->id == TypeId::Dictionary) {
    wide->key = int32();
    wide->value = with_wide_keys(type->value);
  }
  for (auto& field : wide->fields) field = field->with_type(with_wide_keys(field->type));
  return wide;
}

// Dictionary unification. The file format allows one dictionary per field, so columns whose batches have different ones
// are concatenated and split again. Entries that no row uses are dropped.
Result<> unify_dictionaries(ArrowSchemaPtr& schema, std::vector<RecordBatch>& batches) {
  IpcSchema numbered = number_dictionaries(schema);
  std::vector<ArrowFieldPtr> fields = schema->fields;
  for (size_t i = 0; i < fields.size(); ++i) {
    if (!has_dictionary(numbered.fields[i])) continue;
    std::vector<ArrayPtr> parts;
    for (const auto& batch : batches) parts.push_back(batch.columns[i]);
    parts = TRY(compact_dictionaries(std::move(parts)));
    // Stored back even if nothing needs joining, so that unused entries stay out of the output in
    // that case too.
    for (size_t j = 0; j < parts.size(); ++j) batches[j].columns[i] = parts[j];
    Dictionaries first;
    collect_dictionaries(numbered.fields[i], *parts[0], first);
    // Compares IDs and pointers, not contents: the batches must share the very same arrays.
    // Otherwise the column is joined.
    bool same = std::ranges::all_of(parts, [&](const ArrayPtr& part) {
      Dictionaries own;
      collect_dictionaries(numbered.fields[i], *part, own);
      return own == first;
    });
    if (same) continue;
    auto joined = concat(parts);
    // The merged dictionary has too many entries for the key type: widen the keys instead of failing.
    if (!joined && joined.error().is(kKeyOverflow)) {
      // With int8 keys this happens beyond 128 entries, say when three batches bring 100 different
      // ones each. All parts are cast, since concat() needs them to have one type, and the field
      // changes with them.
      TypePtr wide = with_wide_keys(fields[i]->type);
      for (auto& part : parts) part = TRY(cast(part, wide));
      fields[i] = fields[i]->with_type(wide);
      joined = concat(parts);
    }
    auto column = TRY(std::move(joined));
    size_t at = 0;
    for (auto& batch : batches) {
      // Batches of 2, 3 and 1 rows get the slices at 0, 2 and 5. They share the joined dictionary,
      // so DictionaryWriter writes it once.
      batch.columns[i] = column->slice(at, batch.num_rows);
      at += batch.num_rows;
    }
  }
  schema = std::make_shared<const ArrowSchema>(ArrowSchema{std::move(fields), schema->metadata});
  return {};
}

}  // namespace

Result<Buffer> write_ipc_file(const ArrowSchemaPtr& schema, std::vector<RecordBatch> batches, IpcWriteOptions options) {
  for (const auto& batch : batches)
    if (batch.columns.size() != schema->fields.size()) return fail(kInvalidArgument, "a batch does not fit its schema");
  ArrowSchemaPtr written = schema;
  if (!batches.empty()) TRY(unify_dictionaries(written, batches));
  // Numbered only now, since joining may have widened key types in `written`.
  IpcSchema numbered = number_dictionaries(written);
  Output out;
  out.append("ARROW1");
  out.pad();
  write_schema(out, numbered);
  std::vector<ipc::Block> dictionary_blocks, batch_blocks;
  DictionaryWriter dictionaries(options.zstd);
  for (auto& batch : batches) {
    TRY(dictionaries.write(out, numbered, batch, &dictionary_blocks));
    batch_blocks.push_back(TRY(write_batch(out, batch, options.zstd)));
    batch = {};  // the output alone keeps its buffers now
  }
  // End-of-stream marker, for readers that treat the file as a stream.
  out.append_value(uint32_t(0xFFFFFFFF));
  // A length of 0 after the marker ends the stream. The footer follows directly, without padding.
  out.append_value(uint32_t(0));
  flatbuffers::FlatBufferBuilder to;
  auto stored_schema = write_schema(to, numbered);
  auto stored_dictionaries = to.CreateVectorOfStructs(dictionary_blocks);
  auto stored_batches = to.CreateVectorOfStructs(batch_blocks);
  to.Finish(ipc::CreateFooter(to, ipc::MetadataVersion::V5, stored_schema, stored_dictionaries, stored_batches));
  out.append({reinterpret_cast<const char*>(to.GetBufferPointer()), to.GetSize()});
  // Readers start from the end: the magic, then this length, which leads back to the footer's
  // beginning.
  out.append_value(static_cast<int32_t>(to.GetSize()));
  out.append("ARROW1");
  return std::move(out).join();
}

struct IpcStreamWriter::State {
  IpcSchema schema;
  DictionaryWriter dictionaries{false};
  bool begun = false;

  // Whichever of write() and finish() comes first sends the schema, so a stream without batches
  // still has one.
  void begin(Output& out) {
    if (!begun) write_schema(out, schema);
    begun = true;
  }
};

IpcStreamWriter::IpcStreamWriter(ArrowSchemaPtr schema)
    : state_(std::make_unique<State>(State{.schema = number_dictionaries(schema)})) {}
IpcStreamWriter::IpcStreamWriter(IpcStreamWriter&&) noexcept = default;
// Defined here, where State is complete, as the unique_ptr needs to delete it.
IpcStreamWriter::~IpcStreamWriter() = default;

Result<Buffer> IpcStreamWriter::write(const RecordBatch& batch) {
  Output out;
  state_->begin(out);
  TRY(state_->dictionaries.write(out, state_->schema, batch, nullptr));
  // The block is dropped, as are those of the dictionaries: a stream has no footer to list them.
  TRY(write_batch(out, batch, false));
  return std::move(out).join();
}

Result<Buffer> IpcStreamWriter::finish() {
  Output out;
  state_->begin(out);
  out.append_value(uint32_t(0xFFFFFFFF));
  out.append_value(uint32_t(0));
  return std::move(out).join();
}

}  // namespace tamber::platform
