// Quantizers: how an index keeps vectors, and how far they are from others. Scans of partitions and graphs (HNSW) are
// built on this, whatever the vectors became.
#pragma once

#include "platform/arrow/array.h"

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

// Immutable; any thread may use it.
class Quantizer {
 public:
  virtual ~Quantizer() = default;

  // `vector` holds the items of one vector, of the type of the column's items.
  virtual Result<ScorerPtr> scorer(const Array& vector) const = 0;
  // The distances between one vector of a partition and others of it, as a graph is built from them.
  virtual void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const = 0;
};
using QuantizerPtr = std::shared_ptr<const Quantizer>;

}  // namespace tamber
