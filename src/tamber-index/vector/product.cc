/*
 * Packs vectors into short codes of codeword numbers and computes distances from these codes by
 * adding up table entries. Training runs k-means once per part; the codebook then goes into a
 * quantizer, which encodes vectors, prepares the codes of a partition and makes a scorer for a
 * query. For L2 and cosine, a distance is put together from three pieces: one per query and
 * partition, one per stored vector, and one from the query's table. Codes therefore have to pass
 * through open() before a scorer sees them, as missing terms count as 0. Dot needs just the table
 * and a constant.
 */
#include "tamber-index/vector/product.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <mutex>

#include "platform/arrow/list.h"
#include "platform/runtime/parallel.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

constexpr size_t kByte = 256;            // table entries: one per value of a code byte
constexpr size_t kVectorsPerWord = 256;  // training vectors per codeword

Result<> check_params(size_t dimension, const ProductParams& params) {
  if (params.bits != 4 && params.bits != 8)
    return fail(kIndexError, fmt::format("ProductQuantization: num_bits {} not supported", params.bits));
  // The test for 0 comes first, as the remainder would divide by zero.
  if (params.parts == 0 || dimension % params.parts != 0)
    return fail(kInvalidInput,
                fmt::format("num_sub_vectors must divide vector dimension {}, but got {}", dimension, params.parts));
  // Two 4-bit numbers share a byte. With 3 parts, a code would have 12 / 8 = 1 byte, and the third
  // number would find no room.
  if (params.bits == 4 && params.parts % 2 != 0)
    return fail(kIndexError,
                fmt::format("PQ: num_sub_vectors must be divisible by 2 for num_bits=4, but got {}", params.parts));
  return {};
}

// Table lookup: sums the table entries that the bytes of a code select.
template <size_t kWidth>
float add_up(const float* table, const uint8_t* code, size_t width) {
  if constexpr (kWidth == 8) {
    uint64_t bytes;
    std::memcpy(&bytes, code, 8);
    // Each byte of the code has its own 256 entries: value 5 in byte 2 selects table[2 * 256 + 5]
    // = table[517]. On a little-endian machine, byte i of the code is at bit 8i of the word.
    auto entry = [&](size_t i) { return table[i * kByte + (bytes >> i * 8 & 0xff)]; };
    return ((entry(0) + entry(1)) + (entry(2) + entry(3))) + ((entry(4) + entry(5)) + (entry(6) + entry(7)));
  } else {
    float sum = 0;
    size_t i = 0;
    for (; i + 8 <= width; i += 8) sum += add_up<8>(table + i * kByte, code + i, 8);
    for (; i < width; ++i) sum += table[i * kByte + code[i]];
    return sum;
  }
}

// The constructor fills in all state, and later calls only read it, so threads can share a
// quantizer. Scorers keep a reference to it.
class ProductQuantizer final : public Quantizer {
 public:
  ProductQuantizer(DistanceType type, const TypePtr& item, size_t dimension, const ProductParams& params,
                   ArrayPtr words, std::shared_ptr<const Centroids> partitions)
      : Quantizer(
            {.name = "PQ",
             .column = field("__pq_code", fixed_size_list(item_field(uint8()), params.parts * params.bits / 8)),
             .by_byte = true,
             .description = fmt::format(R"({{"codebook_position":2,"nbits":{},"num_sub_vectors":{},"dimension":{},)"
                                        R"("codebook_tensor":[],"transposed":true}})",
                                        params.bits, params.parts, dimension),
             .codebook = words}),
        item_(item),
        dimension_(dimension),
        params_(params),
        by_dot_(type == DistanceType::Dot),
        scale_(type == DistanceType::Cosine ? 0.5f : 1),
        partitions_(std::move(partitions)) {
    // The codebook is one run of floats, ordered by part, codeword and item. With dimension 24, 8
    // parts and 8 bits, a codeword has 3 floats, and the words of part 1 start at float 256 * 3 =
    // 768.
    Buffer floats = to_float32(*words->children[0]);
    size_t width = dimension / params.parts, count = size_t(1) << params.bits;
    for (size_t part = 0; part < params.parts; ++part)
      words_.emplace_back(floats.as<float>().subspan(part * count * width, count * width), width);
    for (const Centroids& words : words_)
      for (size_t w = 0; w < count; ++w) squares_.push_back(length(words[w], width));
    if (by_dot_) return;
    // Use the median as the origin: small numbers keep distances exact. The mean would move towards outliers.
    for (size_t i = 0; i < dimension; ++i) {
      std::vector<float> items;
      // NaN would break the order that nth_element() relies on, so items that are not finite are
      // left out. If none remain, the origin is 0 in this dimension.
      for (size_t c = 0; c < partitions_->count(); ++c)
        if (float item = (*partitions_)[c][i]; std::isfinite(item)) items.push_back(item);
      // For an even number of items this is the upper of the two in the middle. In exact
      // arithmetic any origin gives the same distances.
      auto middle = items.begin() + static_cast<ptrdiff_t>(items.size() / 2);
      std::ranges::nth_element(items, middle);
      origin_.push_back(items.empty() ? 0 : *middle);
    }
  }

  void encode(const VectorBlock& vectors, uint8_t* codes) const override {
    constexpr size_t kBlock = 240;
    size_t bytes = code_bytes(), width = dimension_ / params_.parts;
    std::vector<float> rest(by_dot_ ? 0 : kBlock * dimension_);
    uint32_t words[kBlock];
    float distances[kBlock];
    // Numbers are put in with |=, which needs zeroed bytes.
    std::memset(codes, 0, vectors.count * bytes);
    for (size_t begin = 0; begin < vectors.count; begin += kBlock) {
      size_t count = std::min(kBlock, vectors.count - begin);
      const float* from = vectors.floats + begin * dimension_;
      if (!by_dot_) {
        subtract_centroids(from, count, vectors.partitions + begin, *partitions_, rest.data());
        from = rest.data();
      }
      for (size_t part = 0; part < params_.parts; ++part) {
        words_[part].nearest(from + part * width, count, dimension_, words, distances);
        // With 4 bits, part 3 starts at bit 12, which is the upper half of byte 1. word_of() reads
        // it from there.
        size_t bit = part * params_.bits;
        // A vector without a nearest codeword gets number 0, so that its code still names a
        // codeword.
        for (size_t i = 0; i < count; ++i)
          codes[(begin + i) * bytes + bit / 8] |=
              static_cast<uint8_t>(words[i] == Centroids::kNone ? 0 : words[i] << bit % 8);
      }
    }
  }

  // With the query q, the centroid c and the residual r, all relative to the origin:
  // |q − c − r|² = |q − c|² + (|r|² + 2cr) − 2qr.
  // The first term is the same for a whole partition. The second doesn't depend on the query, and is precomputed here.
  // The last is looked up in a table that serves all partitions.
  Codes open(uint32_t partition, uint32_t count, Buffer codes) const override {
    Codes opened{count, partition, std::move(codes), {}};
    if (by_dot_) return opened;
    std::vector<float> middle((*partitions_)[partition], (*partitions_)[partition] + dimension_);
    // The shift has to be the same as in ProductScorer: with the origin o, the two tables hold
    // 2r(c − o) and −2r(q − o), and o cancels out when they are added.
    for (size_t i = 0; i < dimension_; ++i) middle[i] -= origin_[i];
    auto table = make_table(middle.data(), 2, true);
    std::vector<float> terms(count);
    for (size_t i = 0; i < count; ++i)
      terms[i] = add_up<0>(table.data(), opened.bytes.data() + i * code_bytes(), code_bytes());
    opened.terms = Buffer::adopt(std::move(terms));
    return opened;
  }

  Result<ScorerPtr> scorer(const Array& vector) const override;

  // Both vectors are in the same partition, so the centroid cancels out of their difference and
  // comparing codewords is enough. The scale isn't applied, which leaves cosine at squared L2.
  void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const override {
    size_t width = dimension_ / params_.parts;
    const uint8_t* mine = codes.bytes.data() + size_t(one) * code_bytes();
    for_each_code(codes, code_bytes(), others, [&](const uint8_t* code, size_t i) {
      float sum = 0;
      for (size_t part = 0; part < params_.parts; ++part) {
        const float* word = words_[part][word_of(mine, part)];
        const float* other = words_[part][word_of(code, part)];
        for (size_t j = 0; j < width; ++j)
          sum += by_dot_ ? -word[j] * other[j] : (word[j] - other[j]) * (word[j] - other[j]);
      }
      distances[i] = by_dot_ ? 1 + sum : sum;
    });
  }

  // The lookup table: for each code byte and each of its values, the dot product of the codewords with the vector,
  // times `factor`, plus the squares of the codewords if wanted. With 4 bits, a byte names two codewords.
  std::vector<float> make_table(const float* vector, float factor, bool with_squares) const {
    size_t width = dimension_ / params_.parts, count = size_t(1) << params_.bits;
    std::vector<float> products(params_.parts * count), table(code_bytes() * kByte);
    for (size_t part = 0; part < params_.parts; ++part)
      words_[part].products(vector + part * width, &products[part * count]);
    for (size_t i = 0; i < products.size(); ++i)
      products[i] = scale_ * (factor * products[i] + (with_squares ? squares_[i] : 0));
    // A byte is then one codeword number, and the products already have the layout of the table.
    if (params_.bits == 8) return products;
    // Byte b covers parts 2b and 2b + 1 with 16 products each, hence 32 per byte. Value 0x53 of
    // byte 1 gives products[32 + 3] + products[48 + 5], so one lookup serves two parts.
    for (size_t byte = 0; byte < code_bytes(); ++byte)
      for (size_t value = 0; value < kByte; ++value)
        table[byte * kByte + value] = products[byte * 32 + value % 16] + products[byte * 32 + 16 + value / 16];
    return table;
  }

 private:
  friend class ProductScorer;

  static float length(const float* vector, size_t dimension) {
    float sum = 0;
    for (size_t i = 0; i < dimension; ++i) sum += vector[i] * vector[i];
    return sum;
  }
  // The reverse of encode(): with 4 bits, even parts are in the lower half of a byte and odd ones
  // in the upper.
  size_t word_of(const uint8_t* code, size_t part) const {
    return params_.bits == 8 ? code[part] : code[part / 2] >> part % 2 * 4 & 15;
  }

  TypePtr item_;
  size_t dimension_;
  ProductParams params_;
  bool by_dot_;
  float scale_;  // 0.5 for cosine: the squared L2 distance of vectors of length 1 is twice the cosine distance
  std::shared_ptr<const Centroids> partitions_;
  std::vector<Centroids> words_;  // codebook of each part
  std::vector<float> squares_;    // squared length of each codeword
  // One item per dimension; empty for dot, which then shifts nothing.
  std::vector<float> origin_;
};

// Makes the table once from the query and reuses it for any partition; what depends on the
// partition comes from base_of() and the terms. The quantizer is held by reference and must
// outlive the scorer.
class ProductScorer final : public Scorer {
 public:
  ProductScorer(const ProductQuantizer& quantizer, Buffer vector)
      : quantizer_(quantizer), vector_(std::move(vector)), width_(quantizer.code_bytes()) {
    // A shifted copy for the table. vector_ stays as it is, because base_of() measures from the
    // centroids, which aren't shifted.
    std::vector<float> seen(vector_.as<float>().begin(), vector_.as<float>().end());
    for (size_t i = 0; i < quantizer.origin_.size(); ++i) seen[i] -= quantizer.origin_[i];
    // The squares of the codewords are already in the terms from open(); adding them here would
    // count them twice.
    table_ = quantizer.make_table(seen.data(), quantizer.by_dot_ ? -1 : -2, false);
  }

  void range(const Codes& codes, size_t first, size_t count, float* distances) const override {
    float base = base_of(codes);
    const uint8_t* code = codes.bytes.data() + first * width_;
    if (width_ == 8)
      for (size_t i = 0; i < count; ++i) distances[i] = add_up<8>(table_.data(), code + i * 8, 8);
    else
      for (size_t i = 0; i < count; ++i) distances[i] = add_up<0>(table_.data(), code + i * width_, width_);
    const float* terms = codes.terms.empty() ? nullptr : codes.terms.as<float>().data() + first;
    // finish() has to pass the sum to std::max first: comparisons with NaN are false, and std::max
    // then returns its first argument.
    for (size_t i = 0; i < count; ++i) distances[i] = finish(distances[i] + base, terms ? terms[i] : 0);
  }

  void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const override {
    float base = base_of(codes);
    const float* terms = codes.terms.empty() ? nullptr : codes.terms.as<float>().data();
    // Distances follow the order of `which`, whereas terms are found by the vector's number.
    for_each_code(codes, width_, which, [&](const uint8_t* code, size_t i) {
      distances[i] = finish(add_up<0>(table_.data(), code, width_) + base, terms ? terms[which[i]] : 0);
    });
  }

 private:
  // What the vectors of a partition have in common. For dot, the table adds the negative dot
  // product to this 1.
  float base_of(const Codes& codes) const {
    if (quantizer_.by_dot_) return 1;
    return quantizer_.scale_ * quantizer_.partitions_->distance(vector_.as<float>().data(), codes.partition);
  }
  // Rounding may make a square negative. NaN stays NaN.
  float finish(float sum, float term) const { return quantizer_.by_dot_ ? sum : std::max(sum + term, 0.f); }

  const ProductQuantizer& quantizer_;
  Buffer vector_;
  size_t width_;
  std::vector<float> table_;
};

Result<ScorerPtr> ProductQuantizer::scorer(const Array& vector) const {
  if (*vector.type != *item_ || vector.length != dimension_)
    return fail(kInvalidArgument, fmt::format("a query of {} {} for vectors of {} {}", vector.length,
                                              vector.type->display(), dimension_, item_->display()));
  return std::make_unique<ProductScorer>(*this, to_float32(vector));
}

}  // namespace

void subtract_centroids(const float* vectors, size_t count, const uint32_t* partitions, const Centroids& centroids,
                        float* residuals) {
  size_t dimension = centroids.dimension();
  for (size_t row = 0; row < count; ++row) {
    const float* centroid = centroids[partitions[row]];
    for (size_t i = 0; i < dimension; ++i) *residuals++ = *vectors++ - centroid[i];
  }
}

Result<KMeans> train_codebook(std::span<const float> vectors, size_t dimension, const ProductParams& params,
                              size_t max_iterations) {
  TRY(check_params(dimension, params));
  size_t words = size_t(1) << params.bits, count = vectors.size() / dimension, width = dimension / params.parts;
  if (count < words)
    return fail(kIndexError,
                fmt::format("Not enough rows to train PQ. Requires {} rows but only {} available", words, count));
  // At most 65536 vectors for 8 bits and 4096 for 4. The first ones are taken, so the caller's
  // order decides which.
  count = std::min(count, words * kVectorsPerWord);
  KMeans codebook{std::vector<float>(words * dimension), 0};
  std::mutex mutex;  // protects loss and empty
  // Parts are trained independently. Each writes to its own range of the centroids, so just the
  // two totals need the lock.
  TRY(parallel_for(params.parts, 1, [&](size_t begin, size_t end) -> Result<> {
    std::vector<float> parts(count * width);
    for (size_t part = begin; part < end; ++part) {
      for (size_t row = 0; row < count; ++row)
        std::copy_n(&vectors[row * dimension + part * width], width, &parts[row * width]);
      auto model = TRY(train_kmeans(parts, width, {.clusters = words, .max_iterations = max_iterations}));
      std::ranges::copy(model.centroids, codebook.centroids.begin() + part * words * width);
      std::lock_guard lock(mutex);
      codebook.loss += model.loss;
      codebook.empty = std::max(codebook.empty, model.empty);
    }
    return {};
  }));
  return codebook;
}

Result<QuantizerPtr> product_quantizer(DistanceType type, const TypePtr& item, size_t dimension,
                                       const ProductParams& params, ArrayPtr codebook,
                                       std::shared_ptr<const Centroids> partitions) {
  TRY(check_params(dimension, params));
  if (type == DistanceType::Hamming || !is_floating(item->id))
    return fail(kIndexError, "unsupported data type: " + item->display());
  // Null is ruled out before anything is read. The total number of items has to fit, however long
  // the lists are: 8 bits and dimension 24 need 256 * 24 = 6144.
  if (!codebook || codebook->type->id != TypeId::FixedSizeList || *codebook->type->item()->type != *item ||
      codebook->children[0]->length != (size_t(1) << params.bits) * dimension)
    return fail(kIndexError, "the codebook does not fit its description");
  // Some writers store the same items as vectors of the parts' dimension.
  codebook = TRY(make_vectors(codebook->children[0], static_cast<int32_t>(dimension)));
  return std::make_shared<ProductQuantizer>(type, item, dimension, params, std::move(codebook), std::move(partitions));
}

}  // namespace tamber
