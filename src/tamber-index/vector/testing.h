// Test helpers: indexes as older versions of this library wrote them.
#pragma once

#include "tamber-index/vector/files.h"

namespace tamber {

// Adds HNSW graphs to an IVF_FLAT index. Such indexes can be read, but not built any more.
inline Result<> link_vectors(const IndexFolder& flat, const GraphParams& graph, const IndexFolder& into) {
  auto files = TRY(VectorFiles::open(flat));
  files.model.params.graph = graph;
  auto writer = TRY(VectorWriter::create(into, files.model));
  for (size_t i = 0; i < files.lengths.size(); ++i) TRY(writer->add(TRY(files.read(i))));
  return writer->finish(files.loss);
}

}  // namespace tamber
