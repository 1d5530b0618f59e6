#include <fmt/format.h>
#include <lz4frame.h>
#include <zstd.h>

#include "platform/arrow/check.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/ipc.h"
#include "platform/arrow/ipc_schema.h"

namespace tamber::platform {
namespace {

constexpr int kMaxDepth = 64;
constexpr int64_t kMaxRows = INT32_MAX;  // of one batch

std::unexpected<Error> cut_off() { return fail(kArrowIo, "failed to fill whole buffer"); }
std::unexpected<Error> damaged(std::string what) { return fail(kIpc, std::move(what)); }

// Finds a dictionary by its ID; null if it is missing.
using FindDictionary = std::function<ArrayPtr(int64_t id)>;

// Limits the rows of a file. Nulls and empty structs take no bytes, so a few hundred bytes could stand for
// billions of rows; a column of booleans has eight in a byte.
class FileLimit {
 public:
  explicit FileLimit(uint64_t max_unpacked) : max_unpacked_(max_unpacked), unpacked_left_(max_unpacked) {}

  Result<> add(uint64_t rows, uint64_t bytes) {
    rows_ += rows;
    bytes_ += bytes;
    if (rows_ > kWithoutBytes + 8 * bytes_) return damaged(fmt::format("{} rows in {} bytes", rows_, bytes_));
    return {};
  }
  // Before a buffer is decompressed to so many bytes.
  Result<> unpack(uint64_t bytes) {
    if (bytes > unpacked_left_) return damaged(fmt::format("the file unpacks to more than {} bytes", max_unpacked_));
    unpacked_left_ -= bytes;
    return {};
  }

 private:
  static constexpr uint64_t kWithoutBytes = 1 << 20;
  uint64_t rows_ = 0, bytes_ = 0;
  uint64_t max_unpacked_, unpacked_left_;
};

// Decompresses the first `needed` bytes of a buffer, or all if it has fewer.
Result<Buffer> decompress(ipc::Codec codec, const Buffer& packed, uint64_t needed, FileLimit* limit) {
  if (packed.empty()) return packed;
  if (packed.size() < 8) return damaged("a compressed buffer is cut off");
  int64_t size = 0;
  std::memcpy(&size, packed.data(), 8);
  Buffer content = packed.slice(8);
  if (size == -1) return content;  // stored uncompressed
  if (size < 0) return damaged(fmt::format("a buffer of {} bytes", size));
  // Protection against decompression bombs: at most what the rows need, and at most 32,768 times the compressed size.
  // The JavaScript library writes the compressed size in place of the real one; ignore it then.
  uint64_t most = std::min<uint64_t>(needed, uint64_t(content.size() + 64) * 32'768);
  if (static_cast<uint64_t>(size) != content.size()) most = std::min<uint64_t>(most, size);
  if (most == 0) return Buffer();
  if (limit) TRY(limit->unpack(most));
  MutableBuffer out(most);
  size_t read = 0, written = 0;
  // `step` returns whether a frame is complete. Without progress, the input is truncated or has surplus bytes: stop.
  auto unpack = [&](auto step) -> Result<> {
    for (size_t before = SIZE_MAX; before != read + written;) {
      before = read + written;
      if (TRY(step()) && written == most) break;
    }
    return {};
  };
  if (codec == ipc::Codec::Zstd) {
    std::unique_ptr<ZSTD_DStream, decltype(&ZSTD_freeDStream)> stream(ZSTD_createDStream(), ZSTD_freeDStream);
    if (!stream) return fail(kOutOfMemory, "zstd");
    TRY(unpack([&]() -> Result<bool> {
      ZSTD_inBuffer in{content.data(), content.size(), read};
      ZSTD_outBuffer to{out.data(), most, written};
      size_t state = ZSTD_decompressStream(stream.get(), &to, &in);
      if (ZSTD_isError(state)) return damaged(fmt::format("a zstd buffer: {}", ZSTD_getErrorName(state)));
      read = in.pos;
      written = to.pos;
      return state == 0;
    }));
  } else {
    LZ4F_dctx* context = nullptr;
    if (LZ4F_isError(LZ4F_createDecompressionContext(&context, LZ4F_VERSION))) return fail(kOutOfMemory, "LZ4");
    std::unique_ptr<LZ4F_dctx, decltype(&LZ4F_freeDecompressionContext)> owner(context, LZ4F_freeDecompressionContext);
    TRY(unpack([&]() -> Result<bool> {
      size_t to = most - written, from = content.size() - read;
      size_t state = LZ4F_decompress(context, out.data() + written, &to, content.data() + read, &from, nullptr);
      if (LZ4F_isError(state)) return damaged(fmt::format("an LZ4 buffer: {}", LZ4F_getErrorName(state)));
      written += to;
      read += from;
      return state == 0;
    }));
  }
  out.resize(written);
  return std::move(out).freeze();
}

// Copies a vector of structs. The verifier has checked its bounds, but not its alignment.
template <class T>
std::vector<T> copied(const flatbuffers::Vector<const T*>* stored) {
  std::vector<T> entries(stored ? stored->size() : 0);
  if (!entries.empty()) std::memcpy(entries.data(), stored->Data(), entries.size() * sizeof(T));
  return entries;
}

// Rebuilds columns from the flat lists of nodes and buffers in a message.
class BodyReader {
 public:
  BodyReader(const ipc::RecordBatch& batch, Buffer body, const FindDictionary& dictionaries, FileLimit* limit)
      : nodes_(copied(batch.nodes())),
        ranges_(copied(batch.buffers())),
        compression_(batch.compression()),
        body_(std::move(body)),
        dictionaries_(dictionaries),
        limit_(limit) {}

  // With buffers that overlap, a small file could stand for many large columns.
  Result<> check_buffers() const {
    uint64_t remaining_bytes = body_.size();
    for (const ipc::BufferRange& range : ranges_) {
      if (range.length() < 0 || static_cast<uint64_t>(range.length()) > remaining_bytes)
        return damaged("the buffers of a message overlap, or lie outside of it");
      remaining_bytes -= range.length();
    }
    return {};
  }
  // Of the longest column or list of items, and of all buffers.
  uint64_t rows() const { return rows_; }
  uint64_t bytes() const { return bytes_; }

  Result<ArrayPtr> read(const IpcField& field) {
    const DataType& type = *field.field->type;
    auto array = std::make_shared<Array>();
    array->type = field.field->type;
    if (node_ >= nodes_.size()) return damaged("a batch has fewer columns than its schema");
    const ipc::Node& node = nodes_[node_++];
    if (node.length() < 0 || node.length() > kMaxRows) return damaged(fmt::format("{} rows", node.length()));
    uint64_t rows = array->length = node.length();
    rows_ = std::max(rows_, rows);
    Layout layout = layout_of(type);
    if (layout == Layout::Null) return array;

    Buffer validity = TRY(next((rows + 7) / 8));
    if (node.null_count() != 0 && rows > 0) {
      if (validity.size() < (rows + 7) / 8) return damaged("a validity bitmap is too short");
      array->validity = Bitmap(std::move(validity), 0, rows);
    }
    switch (layout) {
      case Layout::Null: break;
      case Layout::Bits: {
        Buffer bits = TRY(next((rows + 7) / 8));
        // Some writers omit the values if all are null. The validity bitmap has the same bits then: zeros.
        if (bits.empty() && rows > 0 && array->null_count() == rows) {
          array->bits = array->validity;
          break;
        }
        if (bits.size() < (rows + 7) / 8) return damaged("a column of booleans is too short");
        array->bits = Bitmap(rows ? std::move(bits) : Buffer::copy_of(std::string_view("\0", 1)), 0, rows);
        break;
      }
      case Layout::Fixed:
      case Layout::Dictionary: {
        size_t width = *byte_width(type);
        array->values = TRY(next(rows * width)).aligned_to(width % 16 == 0 ? 16 : 8);
        if (layout == Layout::Dictionary) {
          array->dictionary = dictionaries_(field.dictionary);
          // Some writers omit the dictionary of a column without values.
          if (!array->dictionary && array->null_count() == rows) array->dictionary = make_nulls(type.value, 0);
          if (!array->dictionary) return damaged(fmt::format("dictionary {} is missing", field.dictionary));
          if (*array->dictionary->type != *type.value) return damaged("a dictionary has another type than its column");
        }
        break;
      }
      case Layout::Bytes32:
      case Layout::Bytes64:
      case Layout::List32:
      case Layout::List64: {
        bool narrow = layout == Layout::Bytes32 || layout == Layout::List32;
        size_t width = narrow ? 4 : 8;
        array->values = TRY(next((rows + 1) * width)).aligned_to(8);
        if (rows == 0 && array->values.size() < width) array->values = Buffer::adopt(std::vector<int64_t>{0});
        if (array->values.size() < (rows + 1) * width) return damaged("offsets are too short");
        if (layout == Layout::List32 || layout == Layout::List64) {
          array->children.push_back(TRY(read(field.children[0])));
          break;
        }
        int64_t end = narrow ? array->offsets<int32_t>()[rows] : array->offsets<int64_t>()[rows];
        array->bytes = TRY(next(end < 0 ? 0 : end));
        break;
      }
      case Layout::FixedList:
      case Layout::Struct:
        for (const auto& child : field.children) array->children.push_back(TRY(read(child)));
        break;
    }
    return array;
  }

 private:
  // The next buffer; only its first `needed` bytes are used.
  Result<Buffer> next(uint64_t needed) {
    if (range_ >= ranges_.size()) return damaged("a batch has too few buffers");
    const ipc::BufferRange& range = ranges_[range_++];
    if (range.offset() < 0 || range.length() < 0 || static_cast<uint64_t>(range.offset()) > body_.size() ||
        static_cast<uint64_t>(range.length()) > body_.size() - range.offset())
      return damaged("a buffer lies outside of its message");
    Buffer stored = body_.slice(range.offset(), range.length());
    if (compression_) stored = TRY(decompress(compression_->codec(), stored, needed, limit_));
    bytes_ += stored.size();
    return stored;
  }

  std::vector<ipc::Node> nodes_;
  std::vector<ipc::BufferRange> ranges_;
  const ipc::BodyCompression* compression_;
  Buffer body_;
  const FindDictionary& dictionaries_;
  FileLimit* limit_;
  size_t node_ = 0, range_ = 0;
  uint64_t rows_ = 0, bytes_ = 0;
};

// Reads and checks the columns of one message. Without a limit, any number of rows may take no bytes.
Result<std::vector<ArrayPtr>> read_body(const std::vector<IpcField>& fields, const ipc::RecordBatch& stored,
                                        const Buffer& body, const FindDictionary& dictionaries, IpcReadOptions options,
                                        FileLimit* limit) {
  BodyReader reader(stored, body, dictionaries, limit);
  TRY(reader.check_buffers());
  std::vector<ArrayPtr> columns;
  for (const IpcField& field : fields) {
    columns.push_back(TRY(reader.read(field)));
    // Dictionaries were checked when they were read.
    TRY(check_parts(*columns.back(), options.check_text, false));
  }
  if (limit) TRY(limit->add(reader.rows(), reader.bytes()));
  return columns;
}

Result<RecordBatch> read_batch(const IpcSchema& schema, const ipc::RecordBatch& stored, const Buffer& body,
                               const FindDictionary& dictionaries, IpcReadOptions options, FileLimit* limit = nullptr) {
  if (stored.length() < 0 || stored.length() > kMaxRows) return damaged(fmt::format("{} rows", stored.length()));
  auto columns = TRY(read_body(schema.fields, stored, body, dictionaries, options, limit));
  return RecordBatch::make(schema.schema, std::move(columns), stored.length());
}

// The fields with dictionaries by ID, each after those that its values use.
void list_dictionaries(const std::vector<IpcField>& fields, std::vector<const IpcField*>& dictionary_fields) {
  for (const IpcField& field : fields) {
    list_dictionaries(field.children, dictionary_fields);
    if (field.field->type->id == TypeId::Dictionary) dictionary_fields.push_back(&field);
  }
}

size_t count_fields(const std::vector<IpcField>& fields) {
  size_t count = fields.size();
  for (const IpcField& field : fields) count += count_fields(field.children);
  return count;
}

// Each batch looks at the fields below its dictionaries again, but has no bytes for them.
Result<> check_width(const std::vector<IpcField>& fields, size_t blocks, size_t file_size) {
  constexpr size_t kAlways = 4 << 20;
  std::vector<const IpcField*> encoded;
  list_dictionaries(fields, encoded);
  size_t below = 0;
  for (const IpcField* field : encoded) below += count_fields(field->children);
  if (below > 0 && blocks > (kAlways + file_size) / below)
    return damaged(fmt::format("{} messages with {} fields in dictionaries", blocks, below));
  return {};
}

// `encoded` is a field that uses the dictionary.
Result<ArrayPtr> read_dictionary(const IpcField& encoded, const ipc::DictionaryBatch& stored, const Buffer& body,
                                 const FindDictionary& dictionaries, IpcReadOptions options,
                                 FileLimit* limit = nullptr) {
  if (!stored.data()) return damaged(fmt::format("dictionary {} has no values", stored.id()));
  IpcField values{field("values", encoded.field->type->value), -1, encoded.children};
  return TRY(read_body({values}, *stored.data(), body, dictionaries, options, limit))[0];
}

// Runs the flatbuffers verifier. Tables may share members, so that a few bytes could stand for millions of fields.
// Therefore the number of tables is limited to what fits without sharing: each takes at least 8 bytes.
template <class Table>
bool verified(std::span<const uint8_t> bytes) {
  flatbuffers::Verifier verifier(bytes.data(), bytes.size(), kMaxDepth, static_cast<uint32_t>(bytes.size() / 8));
  return verifier.VerifyBuffer<Table>(nullptr);
}

Result<const ipc::Message*> verified_message(std::span<const uint8_t> bytes) {
  if (!verified<ipc::Message>(bytes)) return damaged("Unable to get root as message");
  return flatbuffers::GetRoot<ipc::Message>(bytes.data());
}

struct MessageAndBody {
  Buffer metadata;  // owns what `message` points into
  const ipc::Message* message;
  Buffer body;
};

// Of a block that passed check_blocks().
Result<MessageAndBody> read_block(const Buffer& file, const ipc::Block& block) {
  Buffer metadata = file.slice(block.offset(), block.metadata_length());
  uint32_t frame = 0;
  std::memcpy(&frame, metadata.data(), 4);
  metadata = metadata.slice(frame == 0xFFFFFFFF ? 8 : 4).aligned_to(8);  // older writers omit the continuation marker
  const auto* message = TRY(verified_message(metadata.bytes()));
  return MessageAndBody{metadata, message, file.slice(block.offset() + block.metadata_length(), block.body_length())};
}

// Rejects blocks outside of the file, and overlapping ones, with which a small file could expand to any number of rows.
Result<> check_blocks(const Buffer& file, const std::vector<ipc::Block>& dictionaries,
                      const std::vector<ipc::Block>& batches) {
  std::vector<ipc::Block> blocks = dictionaries;
  blocks.insert(blocks.end(), batches.begin(), batches.end());
  for (const ipc::Block& block : blocks)
    if (block.offset() < 0 || block.metadata_length() < 8 || block.body_length() < 0 ||
        static_cast<uint64_t>(block.offset()) > file.size() ||
        static_cast<uint64_t>(block.metadata_length()) > file.size() - block.offset() ||
        static_cast<uint64_t>(block.body_length()) > file.size() - block.offset() - block.metadata_length())
      return cut_off();
  std::ranges::sort(blocks, {}, &ipc::Block::offset);
  for (size_t i = 1; i < blocks.size(); ++i) {
    const ipc::Block& before = blocks[i - 1];
    if (blocks[i].offset() - before.offset() - before.metadata_length() < before.body_length())
      return damaged("two blocks overlap");
  }
  return {};
}

// The dictionaries of a file. Conforming files have one for each ID, perhaps in several pieces (deltas) anywhere in the
// file. Some writers replace dictionaries between batches nevertheless; then a batch uses the last one that begins
// before it.
class FileDictionaries {
 public:
  Result<> read(const Buffer& file, const std::vector<ipc::Block>& blocks, const IpcSchema& schema,
                IpcReadOptions options, FileLimit& limit) {
    std::map<int64_t, std::vector<std::pair<int64_t, MessageAndBody>>> stored;  // by ID, with offsets
    for (const ipc::Block& block : blocks) {
      auto content = TRY(read_block(file, block));
      const auto* dictionary = content.message->header_as_DictionaryBatch();
      if (!dictionary) return damaged("a dictionary block holds something else");
      stored[dictionary->id()].emplace_back(block.offset(), std::move(content));
    }
    std::vector<const IpcField*> fields;
    list_dictionaries(schema.fields, fields);
    for (const IpcField* field : fields) {
      auto messages = stored.extract(field->dictionary);  // none if an earlier field shares the dictionary
      if (!messages) continue;
      // Pieces are joined at once: to extend a large dictionary piece by piece would copy it each time.
      std::vector<ArrayPtr> pieces;
      int64_t begin = 0;
      auto join = [&]() -> Result<> {
        if (!pieces.empty()) by_id_[field->dictionary][begin] = TRY(concat(std::exchange(pieces, {})));
        return {};
      };
      for (const auto& [offset, found] : messages.mapped()) {
        const auto& dictionary = *found.message->header_as_DictionaryBatch();
        auto find_inner = [&](int64_t id) { return find(id, offset); };
        ArrayPtr values = TRY(read_dictionary(*field, dictionary, found.body, find_inner, options, &limit));
        if (!dictionary.is_delta()) TRY(join());
        if (pieces.empty()) begin = offset;
        pieces.push_back(std::move(values));
      }
      TRY(join());
    }
    if (!stored.empty()) return damaged(fmt::format("no column uses dictionary {}", stored.begin()->first));
    return {};
  }

  // For a message at this offset; null if there is none.
  ArrayPtr find(int64_t id, int64_t offset) const {
    auto found = by_id_.find(id);
    if (found == by_id_.end()) return nullptr;
    auto after = found->second.lower_bound(offset);
    return after == found->second.begin() ? after->second : std::prev(after)->second;
  }

 private:
  std::map<int64_t, std::map<int64_t, ArrayPtr>> by_id_;  // then by the offset at which they begin
};

class StreamReader final : public BatchStream {
 public:
  StreamReader(ReadBytes read, IpcReadOptions options) : read_(std::move(read)), options_(options) {}

  Result<> begin() {
    auto first = TRY(next_message());
    if (!first || !first->message->header_as_Schema()) return damaged("Expected schema as first message");
    schema_ = TRY(read_schema(*first->message->header_as_Schema(), first->metadata.size()));
    std::vector<const IpcField*> fields;
    list_dictionaries(schema_.fields, fields);
    for (const IpcField* field : fields) encoded_.emplace(field->dictionary, field);
    return {};
  }

  const ArrowSchemaPtr& schema() const override { return schema_.schema; }

  Result<std::optional<RecordBatch>> next() override {
    if (ended_) return std::nullopt;
    auto batch = next_batch();
    ended_ = !batch || !*batch;
    return batch;
  }

 private:
  Result<std::optional<RecordBatch>> next_batch() {
    FindDictionary find = [this](int64_t id) {
      auto found = dictionaries_.find(id);
      return found == dictionaries_.end() ? nullptr : found->second;
    };
    while (auto next = TRY(next_message())) {
      if (const auto* batch = next->message->header_as_RecordBatch())
        return TRY(read_batch(schema_, *batch, next->body, find, options_));
      const auto* dictionary = next->message->header_as_DictionaryBatch();
      if (!dictionary) return damaged("an unexpected kind of message");
      auto encoded = encoded_.find(dictionary->id());
      if (encoded == encoded_.end()) return damaged(fmt::format("no column uses dictionary {}", dictionary->id()));
      auto values = TRY(read_dictionary(*encoded->second, *dictionary, next->body, find, options_));
      auto& current_values = dictionaries_[dictionary->id()];
      current_values = current_values && dictionary->is_delta()
                           ? TRY(concat(std::vector<ArrayPtr>{current_values, values}))
                           : values;
    }
    return std::nullopt;
  }

  // nullopt at the end of the stream, with or without an end marker.
  Result<std::optional<MessageAndBody>> next_message() {
    Buffer frame = TRY(read_(4));
    if (frame.empty()) return std::nullopt;
    uint32_t length = 0;
    if (frame.size() < 4) return cut_off();
    std::memcpy(&length, frame.data(), 4);
    if (length == 0xFFFFFFFF) {
      frame = TRY(read_(4));
      if (frame.size() < 4) return cut_off();
      std::memcpy(&length, frame.data(), 4);
    }
    if (length == 0) return std::nullopt;
    if (length > INT32_MAX) return damaged(fmt::format("a message header of {} bytes", length));
    Buffer metadata = TRY(read_(length)).aligned_to(8);
    if (metadata.size() < length) return cut_off();
    const auto* message = TRY(verified_message(metadata.bytes()));
    if (message->body_length() < 0) return damaged("a message body of negative size");
    Buffer body = TRY(read_(message->body_length()));
    if (body.size() < static_cast<uint64_t>(message->body_length())) return cut_off();
    return MessageAndBody{std::move(metadata), message, std::move(body)};
  }

  ReadBytes read_;
  IpcReadOptions options_;
  IpcSchema schema_;
  std::map<int64_t, const IpcField*> encoded_;  // a field that uses the dictionary, by ID
  std::map<int64_t, ArrayPtr> dictionaries_;
  bool ended_ = false;
};

}  // namespace

Result<IpcFile> read_ipc_file(const Buffer& file, IpcReadOptions options) {
  constexpr size_t kTrailer = 10;
  constexpr auto kBadSeek = "invalid seek to a negative or overflowing position";
  if (file.size() < kTrailer) return fail(kArrowIo, kBadSeek);
  if (file.slice(file.size() - 6).text() != "ARROW1")
    return fail(kArrowParse, "Arrow file does not contain correct footer");
  int32_t length = 0;
  std::memcpy(&length, file.data() + file.size() - kTrailer, 4);
  if (length < 0) return fail(kArrowParse, fmt::format("Invalid footer length: {}", length));
  if (static_cast<size_t>(length) > file.size() - kTrailer) return fail(kArrowIo, kBadSeek);
  Buffer stored = file.slice(file.size() - kTrailer - length, length).aligned_to(8);
  if (!verified<ipc::Footer>(stored.bytes()))
    return fail(kArrowParse, "Unable to get root as footer: the bytes are no such table");
  const auto& footer = *flatbuffers::GetRoot<ipc::Footer>(stored.data());
  if (!footer.batches()) return fail(kArrowParse, "Unable to get record batches from IPC Footer");
  if (!footer.schema()) return fail(kArrowParse, "Unable to get schema from IPC Footer");
  IpcSchema schema = TRY(read_schema(*footer.schema(), stored.size()));

  auto dictionary_blocks = copied(footer.dictionaries()), batch_blocks = copied(footer.batches());
  TRY(check_width(schema.fields, dictionary_blocks.size() + batch_blocks.size(), file.size()));
  // `apache-arrow` leaves bytes out where two columns have the same array. Then the last block reaches beyond its end.
  // Its files begin with a block instead of the schema, and have an end mark if blocks begin with a continuation
  // marker. In others, values may look like one.
  Buffer blocks = file.slice(0, file.size() - kTrailer - length);
  constexpr std::string_view kEndMark("\xFF\xFF\xFF\xFF\0\0\0\0", 8);
  auto is_first = [](const ipc::Block& block) { return block.offset() == 8; };
  if ((std::ranges::any_of(dictionary_blocks, is_first) || std::ranges::any_of(batch_blocks, is_first)) &&
      blocks.text().ends_with(kEndMark) && blocks.text().substr(8).starts_with(kEndMark.substr(0, 4)))
    blocks = blocks.slice(0, blocks.size() - kEndMark.size());
  TRY(check_blocks(blocks, dictionary_blocks, batch_blocks));
  FileLimit limit(options.max_unpacked);
  FileDictionaries dictionaries;
  TRY(dictionaries.read(file, dictionary_blocks, schema, options, limit));
  IpcFile result{schema.schema, {}};
  for (const ipc::Block& block : batch_blocks) {
    auto content = TRY(read_block(file, block));
    const auto* batch = content.message->header_as_RecordBatch();
    if (!batch) return damaged("a batch block holds something else");
    result.batches.push_back(TRY(read_batch(
        schema, *batch, content.body, [&](int64_t id) { return dictionaries.find(id, block.offset()); }, options,
        &limit)));
  }
  return result;
}

Result<BatchStreamPtr> read_ipc_stream(ReadBytes read, IpcReadOptions options) {
  auto stream = std::make_unique<StreamReader>(std::move(read), options);
  TRY(stream->begin());
  return stream;
}

}  // namespace tamber::platform
