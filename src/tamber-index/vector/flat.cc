#include "tamber-index/vector/flat.h"

#include <fmt/format.h>

namespace tamber {
namespace {

class FlatScorer final : public Scorer {
 public:
  explicit FlatScorer(QueryVector query) : query_(std::move(query)) {}

  void range(const Codes& codes, size_t first, size_t count, float* distances) const override {
    query_.distances(codes.bytes.data() + first * query_.vector_bytes(), count, distances);
  }
  void some(const Codes& codes, std::span<const uint32_t> which, float* distances) const override {
    for_each_code(codes, query_.vector_bytes(), which,
                  [&](const uint8_t* vector, size_t i) { query_.distances(vector, 1, distances + i); });
  }

 private:
  QueryVector query_;
};

class FlatQuantizer final : public Quantizer {
 public:
  FlatQuantizer(DistanceType type, TypePtr item, QueryVector any, QueryVector any_fast)
      : Quantizer({.name = "FLAT",
                   .column = field("flat", fixed_size_list(item_field(item), static_cast<int32_t>(any.dimension()))),
                   .description = fmt::format(R"({{"dim":{}}})", any.dimension())}),
        type_(type),
        item_(std::move(item)),
        any_(std::move(any)),
        any_fast_(std::move(any_fast)) {}

  void encode(const VectorBlock& vectors, uint8_t* codes) const override {
    std::memcpy(codes, vectors.items.values.data(), vectors.count * any_.vector_bytes());
  }

  Result<ScorerPtr> scorer(const Array& vector) const override {
    if (*vector.type != *item_ || vector.length != any_.dimension())
      return fail(kInvalidArgument, fmt::format("a query of {} {} for vectors of {} {}", vector.length,
                                                vector.type->display(), any_.dimension(), item_->display()));
    return std::make_unique<FlatScorer>(TRY(QueryVector::make(type_, vector)));
  }

  void between(const Codes& codes, uint32_t one, std::span<const uint32_t> others, float* distances) const override {
    FlatScorer(any_fast_.for_vector(codes.bytes.data() + one * any_.vector_bytes())).some(codes, others, distances);
  }

 private:
  DistanceType type_;
  TypePtr item_;
  QueryVector any_, any_fast_;  // prototypes for queries: see QueryVector::for_vector()
};

}  // namespace

Result<QuantizerPtr> flat_quantizer(DistanceType type, const TypePtr& item, size_t dimension) {
  auto nothing = make_nulls(item, dimension);
  auto any = TRY(QueryVector::make(type, *nothing));
  // For vectors of length 1, the cosine distance is the dot-product distance.
  auto by = type == DistanceType::Cosine ? DistanceType::Dot : type;
  auto any_fast = TRY(QueryVector::make(by, *nothing, SummationOrder::Fast));
  return std::make_shared<FlatQuantizer>(type, item, std::move(any), std::move(any_fast));
}

}  // namespace tamber
