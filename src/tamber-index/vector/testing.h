// For tests: what older versions of this library left.
#pragma once

#include "tamber-index/vector/files.h"

namespace tamber {

// Puts graphs over the whole vectors of an IVF_FLAT index. Such indexes are read, but can't be built any more.
inline Result<> link_vectors(const IndexFolder& flat, const GraphParams& graph, const IndexFolder& into) {
  auto files = TRY(VectorFiles::open(flat));
  files.model.params.graph = graph;
  auto writer = TRY(VectorWriter::create(into, files.model));
  for (size_t i = 0; i < files.lengths.size(); ++i) TRY(writer->add(TRY(files.read(i))));
  return writer->finish(files.loss);
}

}  // namespace tamber
