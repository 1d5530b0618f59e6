// What a table's schema says of how its columns come about.
#pragma once

#include "platform/arrow/type.h"
#include "platform/base/error.h"

namespace tamber::db {

// A column that a function computes from another one whenever rows are added.
struct Embedding {
  std::string source;
  std::optional<std::string> destination;  // otherwise "<source>_embedding"
  std::string function;

  std::string column() const { return destination.value_or(source + "_embedding"); }
};
using ColumnDefinitions = std::vector<std::optional<Embedding>>;

// One for each column; nothing for those that are stored as they are given. Schemas that don't say have only such.
Result<ColumnDefinitions> column_definitions(const ArrowSchema& schema);
// The same schema saying so.
Result<ArrowSchemaPtr> with_column_definitions(const ArrowSchema& schema, const ColumnDefinitions& definitions);

// The definitions after top-level columns were renamed, whichever side of an embedding they are.
ColumnDefinitions renamed(ColumnDefinitions definitions, const std::map<std::string, std::string>& new_names);

}  // namespace tamber::db
