// B-tree index: sorted values in pages. Only the minimum and maximum of each page (its zone map) stay in memory.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

Result<> build_btree(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                     const TaskContext& context);
Result<IndexPtr> open_btree(const IndexFolder& folder);
Result<bool> rewrite_btree(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                           const TaskContext& context);

}  // namespace tamber
