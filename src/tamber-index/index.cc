#include "tamber-index/index.h"

#include <fmt/format.h>

#include "tamber-index/scalar/bitmap.h"
#include "tamber-index/scalar/btree.h"
#include "tamber-index/scalar/order.h"
#include "tamber-index/text/inverted.h"
#include "tamber-index/text/ngram.h"
#include "tamber-index/vector/ivf.h"

namespace tamber {

namespace {

// For index types without parameters.
Result<IndexParams> no_params(const IndexFolder&) { return IndexParams(); }

}  // namespace

std::span<const IndexKind> index_kinds() {
  static constexpr IndexKind kKinds[] = {
      {"BTree", 0, order_query, build_btree, open_btree, no_params, rewrite_btree},
      {"Bitmap", 0, order_query, build_bitmap, open_bitmap, no_params, rewrite_bitmap},
      {"LabelList", 0, label_query, build_label_list, open_label_list, no_params, rewrite_label_list},
      {"Inverted", 0, nullptr, build_inverted, open_inverted, inverted_params, rewrite_inverted},
      {"NGram", 0, ngram_query, build_ngram, open_ngram, no_params, rewrite_ngram},
      {"Vector", 1, nullptr, build_vector_index, open_vector_index, nullptr, rewrite_vector_index},
  };
  return kKinds;
}

Result<std::optional<RowIdTreeMap>> Index::find(const IndexQuery&, uint64_t, const TaskContext&) const {
  return fail(kNotSupported, fmt::format("an index of type {} does not find rows by a condition", info.type));
}

Result<BatchTasksPtr> Index::rank(const RankQuery&, RowSet, const TaskContext&) const {
  return fail(kNotSupported, fmt::format("an index of type {} does not rank rows", info.type));
}

Result<PlanNodePtr> Index::score(const RankQuery&, PlanNodePtr) const {
  return fail(kNotSupported, fmt::format("an index of type {} does not rank rows", info.type));
}

Result<RoaringBitmap> Index::fragments() const {
  RoaringBitmap fragments;
  for (auto every : {IndexQuery::Kind::Range, IndexQuery::Kind::IsNull}) {
    auto rows = TRY(find({.kind = every}, UINT64_MAX, {}));
    for (const auto& [fragment, offsets] : rows->fragments()) fragments.insert(fragment);
  }
  return fragments;
}

}  // namespace tamber
