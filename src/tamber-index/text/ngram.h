// N-gram index: finds the texts that may contain a substring by the trigrams (three letters or digits in a row) that
// both have.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

// Predicate pushdown for contains() with a substring that has at least one trigram.
std::optional<IndexQuery> ngram_query(const Expression& condition, const DataType& column);
Result<> build_ngram(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                     const TaskContext& context);
Result<IndexPtr> open_ngram(const IndexFolder& folder);
Result<bool> rewrite_ngram(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                           const TaskContext& context);

}  // namespace tamber
