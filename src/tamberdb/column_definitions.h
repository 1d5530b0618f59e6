// Column definitions, stored in the schema's metadata: which columns are embeddings, and how they are computed.
#pragma once

#include "platform/arrow/type.h"
#include "platform/base/error.h"

namespace tamber::db {

// A column that an embedding function computes from another one whenever rows are added.
struct Embedding {
  std::string source;
  std::optional<std::string> destination = {};  // default: "<source>_embedding"
  std::string function;                         // its name in the EmbeddingFunctionRegistry

  std::string column() const { return destination.value_or(source + "_embedding"); }
};
using ColumnDefinitions = std::vector<std::optional<Embedding>>;

// One entry per column that the table was created with: nullopt for ordinary columns. Entries of dropped ones stay.
Result<ColumnDefinitions> column_definitions(const ArrowSchema& schema);
// Returns the schema with these definitions in its metadata.
Result<ArrowSchemaPtr> with_column_definitions(const ArrowSchema& schema, const ColumnDefinitions& definitions);

// Updates the definitions after top-level columns were renamed, whether they are sources or embeddings.
ColumnDefinitions renamed(ColumnDefinitions definitions, const std::map<std::string, std::string>& new_names);

}  // namespace tamber::db
