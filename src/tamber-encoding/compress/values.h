// Value compression of format 2.1: chooses a scheme for a column, and decompresses single chunks and values.
//
// Nulls are stored in the levels (v2_1/levels.h), not here: a null row has an arbitrary value. Only the items of
// fixed-size lists have their nulls here.
#pragma once

#include "platform/arrow/builder.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-io/row_selection.h"

namespace tamber {

// The most text that an array with 32-bit offsets can hold.
inline constexpr size_t kMaxTextBytes = INT32_MAX;

// For mini-block pages: values in chunks that can be decompressed one by one. There is at least one chunk.
struct ChunkedValues {
  encodings::ArrayEncoding description;
  std::vector<Buffer> buffers;   // each has the bytes of all chunks, concatenated
  std::vector<uint32_t> counts;  // values in each chunk: a power of two, but for the last chunk, which may be empty
  std::vector<uint16_t> sizes;   // the bytes of chunk c in buffer b: sizes[c * buffers.size() + b]
};
// `metadata`: that of the field, which may switch compression off. `most`: the maximum number of values in a chunk, a
// power of two and at least 1,024. Fails if a value is too wide for a chunk.
Result<ChunkedValues> compress_chunks(const Array& values, const Metadata& metadata, size_t most = 4096);

// For full-zip pages: each value is compressed alone.
struct SingleValues {
  encodings::ArrayEncoding description;
  size_t width = 0;  // the bytes of each value; 0: they vary, and value i is between offsets i and i + 1
  Buffer bytes;
  Buffer offsets;  // uint32_t
};
Result<SingleValues> compress_singly(const Array& values);

// All values in one buffer, for dictionaries.
struct BlockOfValues {
  encodings::ArrayEncoding description;
  Buffer bytes;
};
Result<BlockOfValues> compress_block(const Array& values);

// Collects decompressed values from several chunks into one array.
struct ValueBuilder {
  explicit ValueBuilder(TypePtr type);

  size_t length() const;
  // Appends zeros or empty texts, as the values of null rows.
  void append_empty(size_t count);
  Result<> append_text(std::span<const uint8_t> text);
  // Fails if there is more text than 32-bit offsets can address.
  Result<> check_size() const;
  ArrayPtr finish(Bitmap validity = {}) &&;

  TypePtr type;
  MutableBuffer values;                // fixed-width values; for text, the offsets as uint32_t
  BitmapBuilder bits;                  // booleans
  MutableBuffer bytes;                 // texts
  std::vector<ValueBuilder> children;  // the items of fixed-size lists, the members of packed structs
  ValidityBuilder nulls;               // of the items of fixed-size lists
};

// Decompresses the values of a page. Checks all that comes from the file. Immutable; any thread may use it.
class ValueReader {
 public:
  // Fails if `description` is not valid for a column of this type.
  static Result<std::unique_ptr<const ValueReader>> open(const encodings::ArrayEncoding& description,
                                                         const TypePtr& type);
  virtual ~ValueReader() = default;

  // Mini-block pages: appends the `wanted` values of a chunk with `count` values. `parts`: its bytes in each buffer.
  virtual Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                              ValueBuilder& to) const;

  // Full-zip pages: the bytes of each value, for read_fixed(); 0 for text, which is read one by one with read_text().
  virtual size_t width() const { return 0; }
  virtual Result<ArrayPtr> read_fixed(Buffer values, size_t count) const;
  // Null rows have an empty `text`.
  virtual Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const;

  // Dictionaries: all values of a BlockOfValues.
  virtual Result<ArrayPtr> read_block(const Buffer& block, size_t count) const;
};

}  // namespace tamber
