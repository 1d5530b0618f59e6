// Quantizers: how an index encodes vectors, and how it computes distances to them. Scans of partitions and HNSW graphs
// work with any quantizer.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-linalg/centroids.h"

namespace tamber {

// The encoded vectors of one partition, numbered from 0 in file order. Only their quantizer can read them. A value,
// cheap to copy.
struct Codes {
  uint32_t count = 0;
  uint32_t partition = 0;
  Buffer bytes = {};
  Buffer terms = {};  // may be empty: one float per vector, the part of its distances that no query changes
};

// A query vector, prepared for comparison with many codes. Immutable: one scorer serves all partitions of an index, on
// any number of threads. Each call computes many distances, so that the virtual call costs nothing.
class Scorer {
 public:
  virtual ~Scorer() = default;

  // The distances of `count` vectors, starting with number `first`.
  virtual void range(const Codes& codes, size_t first, size_t count, float* distances) const = 0;
  // The distances of single vectors. Prefetches vectors while earlier ones are compared.
  virtual void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const = 0;
};
using ScorerPtr = std::unique_ptr<const Scorer>;

// Vectors to encode. All items are finite; in cosine indexes they have length 1.
struct VectorBlock {
  size_t count;
  const Array& items;          // the items of all vectors, end to end, with the column's item type
  const float* floats;         // the same, converted by to_float32()
  const uint32_t* partitions;  // the partition of each vector
};

// How files store a quantizer and its codes.
struct StoredQuantizer {
  std::string_view name;         // "PQ"
  ArrowFieldPtr column;          // the column with the codes
  bool by_byte = false;          // transposed: first byte 0 of all vectors of a partition, then byte 1 …
  std::string description = {};  // a JSON object
  ArrayPtr codebook = {};        // vectors too large for the description; may be null
};

// Immutable; any thread may use it.
class Quantizer {
 public:
  explicit Quantizer(StoredQuantizer stored) : stored(std::move(stored)) {}
  virtual ~Quantizer() = default;

  size_t code_bytes() const { return *byte_width(*stored.column->type); }

  // Encodes vectors and writes their codes, one after the other.
  virtual void encode(const VectorBlock& vectors, uint8_t* codes) const = 0;
  // Prepares codes from encode() for comparison.
  virtual Codes open(uint32_t partition, uint32_t count, Buffer codes) const { return {count, partition, codes, {}}; }

  // `vector`: the items of one vector, with the column's item type.
  virtual Result<ScorerPtr> scorer(const Array& vector) const = 0;
  // The distances between one vector of a partition and others of it, for building graphs, which store them. Quantized
  // vectors of cosine indexes are compared by squared L2 distance, which is twice the cosine distance.
  virtual void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const = 0;

  const StoredQuantizer stored;
};
using QuantizerPtr = std::shared_ptr<const Quantizer>;

// Prefetches the vectors that are compared next, `kAhead` at a time. Only the first 192 bytes: the hardware prefetcher
// loads the rest.
inline constexpr size_t kAhead = 4;
inline void fetch(const uint8_t* bytes, size_t size) {
  for (size_t at = 0; at < std::min<size_t>(size, 192); at += 64) __builtin_prefetch(bytes + at);
}

// Calls compare(code, i) for the code of each of these vectors, with prefetching.
template <class Compare>
void for_each_code(const Codes& codes, size_t code_bytes, std::span<const uint32_t> which, Compare&& compare) {
  auto code = [&](size_t i) { return codes.bytes.data() + size_t(which[i]) * code_bytes; };
  for (size_t i = 0; i < std::min(kAhead, which.size()); ++i) fetch(code(i), code_bytes);
  for (size_t i = 0; i < which.size(); ++i) {
    if (i + kAhead < which.size()) fetch(code(i + kAhead), code_bytes);
    compare(code(i), i);
  }
}

// Converts items to the floats that vectors are clustered and encoded with. Doubles beyond the range of float become
// its greatest or least value. Each bit of a UInt8 becomes 0 or 1, so that the squared L2 distance is the Hamming
// distance.
Buffer to_float32(const Array& items);
// The number of floats per item.
constexpr size_t floats_per_item(TypeId item) { return item == TypeId::UInt8 ? 8 : 1; }
// The inverse: converts floats to items of a type. Bits are set where the float is above 0.5.
ArrayPtr from_float32(std::span<const float> floats, const TypePtr& item);

}  // namespace tamber
