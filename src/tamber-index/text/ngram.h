// The n-gram index: which texts may contain a piece of text, by the runs of three letters and digits that both have.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

// Only for contains(), of a text that has such a run.
std::optional<IndexQuery> ngram_query(const Expression& condition, const DataType& column);
Result<> build_ngram(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                     const TaskContext& context);
Result<IndexPtr> open_ngram(const IndexFolder& folder);
Result<bool> rewrite_ngram(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                           const TaskContext& context);

}  // namespace tamber
