// Bitmap index and label-list index: an inverted index with a Roaring bitmap of rows for each value, or for each item
// of a list column.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

Result<> build_bitmap(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                      const TaskContext& context);
Result<IndexPtr> open_bitmap(const IndexFolder& folder);
Result<bool> rewrite_bitmap(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                            const TaskContext& context);

// Predicate pushdown for array_has, array_has_any and array_has_all.
std::optional<IndexQuery> label_query(const Expression& condition, const DataType& column);
Result<> build_label_list(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                          const TaskContext& context);
Result<IndexPtr> open_label_list(const IndexFolder& folder);
Result<bool> rewrite_label_list(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                                const TaskContext& context);

}  // namespace tamber
