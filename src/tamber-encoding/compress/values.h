// Compressors of 2.1 pages: the choice among them, what they make of a column's values, and how single chunks and
// values are read again.
//
// Values have no nulls of their own here: levels beside them tell which rows are null. A null row has a value all the
// same, whatever it is. Only the items of vectors keep their nulls.
#pragma once

#include "platform/arrow/builder.h"
#include "tamber-core/error.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-io/row_selection.h"

namespace tamber {

// As far as 32-bit offsets of an array reach.
inline constexpr size_t kMaxTextBytes = INT32_MAX;

// Values cut into chunks that can be read alone, for pages of the mini-block layout. There is always one.
struct ChunkedValues {
  encodings::ArrayEncoding description;
  std::vector<Buffer> buffers;   // each holds the bytes of all chunks, one behind the other
  std::vector<uint32_t> counts;  // values of each chunk: powers of two but for the last, which may have none
  std::vector<uint16_t> sizes;   // of chunk c in buffer b: at c * buffers.size() + b
};
// `metadata` is the field's, which may ask for no compression. A chunk has no more than `most` values, a power of two
// from 1,024 on. Values too wide for a chunk are refused.
Result<ChunkedValues> compress_chunks(const Array& values, const Metadata& metadata, size_t most = 4096);

// Each value alone, for pages of the full-zip layout.
struct SingleValues {
  encodings::ArrayEncoding description;
  size_t width = 0;  // bytes of each, or 0: then value i lies between offsets i and i + 1
  Buffer bytes;
  Buffer offsets;  // uint32_t
};
Result<SingleValues> compress_singly(const Array& values);

// All values as one buffer: levels and dictionaries.
struct BlockOfValues {
  encodings::ArrayEncoding description;
  Buffer bytes;
};
Result<BlockOfValues> compress_block(const Array& values);

// Values of one column on their way from chunks into an array. Readers append to its buffers; callers see rows.
struct ValueBuilder {
  explicit ValueBuilder(TypePtr type);

  size_t length() const;
  // Zeros or empty texts, to lie under nulls.
  void append_empty(size_t count);
  Result<> append_text(std::span<const uint8_t> text);
  // Fails when offsets cannot address so much text.
  Result<> check_size() const;
  ArrayPtr finish(Bitmap validity = {}) &&;

  TypePtr type;
  MutableBuffer values;                // of fixed width; of texts, where each begins and the last ends, as uint32_t
  BitmapBuilder bits;                  // booleans
  MutableBuffer bytes;                 // texts
  std::vector<ValueBuilder> children;  // a vector's items, a packed struct's fields
  ValidityBuilder nulls;               // of a vector's items
};

// Reads what a page's description says. Checks all that comes from the file. Immutable; any thread may use it.
class ValueReader {
 public:
  // Refuses descriptions that no page of this type can have.
  static Result<std::unique_ptr<const ValueReader>> open(const encodings::ArrayEncoding& description,
                                                         const TypePtr& type);
  virtual ~ValueReader() = default;

  // Some values of a chunk that has `count`. `parts` are its bytes in each of the page's buffers.
  virtual Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                              ValueBuilder& to) const;

  // Of full-zip pages: the bytes that each value takes, 0 for texts, which are read one by one. An empty text was null.
  virtual size_t width() const { return 0; }
  virtual Result<ArrayPtr> read_fixed(Buffer values, size_t count) const;
  virtual Result<> read_text(std::span<const uint8_t> text, ValueBuilder& to) const;

  virtual Result<ArrayPtr> read_block(const Buffer& block, size_t count) const;
};

}  // namespace tamber
