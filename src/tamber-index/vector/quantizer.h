// Quantizers: how an index keeps vectors, and how far they are from others. Scans of partitions and graphs (HNSW) are
// built on this, whatever the vectors became.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-linalg/centroids.h"

namespace tamber {

// The vectors of one partition in the form that their quantizer gave them, counted from 0 in the order of the file. A
// value, cheap to copy; only that quantizer can read them.
struct Codes {
  uint32_t count = 0;
  uint32_t partition = 0;
  Buffer bytes = {};
  Buffer terms = {};  // one float a vector, where the quantizer keeps a part of the distance that no query changes
};

// A vector that many others are compared with. Immutable: one scorer serves all partitions of an index and any number
// of threads. It is asked for many distances at once, so that the call costs nothing beside them.
class Scorer {
 public:
  virtual ~Scorer() = default;

  // The distances of `count` vectors from `first` on.
  virtual void range(const Codes& codes, size_t first, size_t count, float* distances) const = 0;
  // Those of vectors that lie anywhere. They are fetched from memory while the ones before them are compared.
  virtual void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const = 0;
};
using ScorerPtr = std::unique_ptr<const Scorer>;

// Vectors on their way into an index. All items are finite; those of an index by cosine have length 1.
struct VectorBlock {
  size_t count;
  const Array& items;          // of all vectors, end to end, as the column has them
  const float* singles;        // the same as to_singles() gives them
  const uint32_t* partitions;  // of each vector
};

// How files keep a quantizer and its codes.
struct StoredQuantizer {
  std::string_view name;         // "PQ"
  ArrowFieldPtr column;          // of the codes
  bool by_byte = false;          // the first byte of all vectors of a partition, then the second …
  std::string description = {};  // a JSON object
  ArrayPtr codebook = {};        // vectors that are too large for the description; may be null
};

// Immutable; any thread may use it.
class Quantizer {
 public:
  explicit Quantizer(StoredQuantizer stored) : stored(std::move(stored)) {}
  virtual ~Quantizer() = default;

  size_t code_bytes() const { return *byte_width(*stored.column->type); }

  // Writes the codes of all vectors, one after the other.
  virtual void encode(const VectorBlock& vectors, uint8_t* codes) const = 0;
  // Codes as encode() writes them, ready to be compared.
  virtual Codes open(uint32_t partition, uint32_t count, Buffer codes) const { return {count, partition, codes, {}}; }

  // `vector` holds the items of one vector, of the type of the column's items.
  virtual Result<ScorerPtr> scorer(const Array& vector) const = 0;
  // The distances between one vector of a partition and others of it, as a graph is built from them and keeps them.
  // What was quantized by cosine is compared by the squared difference, which is twice as much.
  virtual void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const = 0;

  const StoredQuantizer stored;
};
using QuantizerPtr = std::shared_ptr<const Quantizer>;

// Asks the processor for the vectors that are compared next. `kAhead` of them are on their way at a time. What lies far
// behind the beginning of one it fetches by itself.
inline constexpr size_t kAhead = 4;
inline void fetch(const uint8_t* bytes, size_t size) {
  for (size_t at = 0; at < std::min<size_t>(size, 192); at += 64) __builtin_prefetch(bytes + at);
}

// Calls compare(codes, i) for the codes of each of these vectors, fetching ahead.
template <class Compare>
void for_each_code(const Codes& codes, size_t code_bytes, std::span<const uint32_t> which, Compare&& compare) {
  auto code = [&](size_t i) { return codes.bytes.data() + size_t(which[i]) * code_bytes; };
  for (size_t i = 0; i < std::min(kAhead, which.size()); ++i) fetch(code(i), code_bytes);
  for (size_t i = 0; i < which.size(); ++i) {
    if (i + kAhead < which.size()) fetch(code(i + kAhead), code_bytes);
    compare(code(i), i);
  }
}

// What vectors are clustered and encoded by: their items as singles, or each bit of a byte as 0 or 1, which makes the
// squared difference of two vectors their Hamming distance.
Buffer to_singles(const Array& items);
// How many singles that makes of one item.
constexpr size_t singles_per_item(TypeId item) { return item == TypeId::UInt8 ? 8 : 1; }
// Back to items of a type. Bits are set where the single is above one half.
ArrayPtr from_singles(std::span<const float> singles, const TypePtr& item);

}  // namespace tamber
