// Full-text index (inverted index): BM25 ranking of texts by any or all words, phrase search and fuzzy search.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

Result<> build_inverted(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                        const TaskContext& context);
Result<IndexPtr> open_inverted(const IndexFolder& folder);
Result<IndexParams> inverted_params(const IndexFolder& folder);
Result<bool> rewrite_inverted(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                              const TaskContext& context);

}  // namespace tamber
