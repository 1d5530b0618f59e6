// The full-text index: ranks texts by the words they have (BM25), alone, all together or as a phrase, with typos too.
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
