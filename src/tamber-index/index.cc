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
  using enum IndexKind::Ranks;
  static constexpr IndexKind kKinds[] = {
      {.name = "BTree",
       .ranks = Nothing,
       .files = {"page_lookup.tamber"},
       .query = order_query,
       .build = build_btree,
       .open = open_btree,
       .params = no_params,
       .rewrite = rewrite_btree},
      {.name = "LabelList",
       .ranks = Nothing,
       .files = {"bitmap_page_lookup.tamber"},
       .only_lists = true,
       .query = label_query,
       .build = build_label_list,
       .open = open_label_list,
       .params = no_params,
       .rewrite = rewrite_label_list},
      {.name = "Bitmap",
       .ranks = Nothing,
       .files = {"bitmap_page_lookup.tamber"},
       .query = order_query,
       .build = build_bitmap,
       .open = open_bitmap,
       .params = no_params,
       .rewrite = rewrite_bitmap},
      {.name = "Inverted",
       .ranks = Texts,
       .files = {"metadata.tamber", "invert.tamber"},
       .build = build_inverted,
       .open = open_inverted,
       .params = inverted_params,
       .rewrite = rewrite_inverted},
      {.name = "NGram",
       .ranks = Nothing,
       .files = {"ngram_postings.tamber"},
       .query = ngram_query,
       .build = build_ngram,
       .open = open_ngram,
       .params = no_params,
       .rewrite = rewrite_ngram},
      {.name = "Vector",
       .version = 1,
       .ranks = Vectors,
       .files = {"index.idx"},
       .build = build_vector_index,
       .open = open_vector_index,
       .rewrite = rewrite_vector_index},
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
