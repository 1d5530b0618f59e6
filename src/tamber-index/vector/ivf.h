// IVF vector indexes (inverted file): vectors are partitioned by their nearest centroid, and stored flat,
// product-quantized or scalar-quantized, optionally with HNSW graphs.
#pragma once

#include "tamber-index/index.h"

namespace tamber {

// Trains on a sample, and writes an index of all rows. Memory use doesn't grow with the number of rows: codes are
// sorted by partition, on disk if there are many.
Result<> build_vector_index(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                            const TaskContext& context);
Result<IndexPtr> open_vector_index(const IndexFolder& folder);
// Reads the rows of one partition: _rowid, and the stored codes after it if wanted.
Result<RecordBatch> read_partition(const Index& index, uint32_t number, bool with_codes);
// Returns false if the parts have different centroids or quantizers.
Result<bool> rewrite_vector_index(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                                  const TaskContext& context);

}  // namespace tamber
