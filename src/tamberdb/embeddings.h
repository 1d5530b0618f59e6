// Embedding functions, which compute a column from another one: usually vectors from texts.
#pragma once

#include <mutex>
#include <set>

#include "tamber-core/schema.h"
#include "tamber/write/rows.h"
#include "tamberdb/column_definitions.h"

namespace tamber::db {

// Implemented by the program. Must be thread-safe.
class EmbeddingFunction {
 public:
  virtual ~EmbeddingFunction() = default;
  virtual Result<TypePtr> output_data_type() const = 0;
  // Returns one value per row of the source column.
  virtual Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const = 0;
};
using EmbeddingFunctionPtr = std::shared_ptr<const EmbeddingFunction>;

// The embedding functions of a connection, by the names that tables store. Thread-safe.
class EmbeddingFunctionRegistry {
 public:
  std::set<std::string> function_names() const;
  // Replaces an earlier function of this name. Null removes it.
  void add(std::string name, EmbeddingFunctionPtr function);
  // Fails with kEmbeddingFunctionNotFound if it is missing; so do writes and searches that need it.
  [[nodiscard]] Result<EmbeddingFunctionPtr> get(const std::string& name) const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, EmbeddingFunctionPtr> functions_;
};

// The embeddings of a table, in an order in which they can be computed. Skips definitions whose column was dropped.
Result<std::vector<Embedding>> embeddings_of(const Schema& schema);

// Appends a computed column for each embedding. The new schema contains their definitions. `table`: the columns that
// the rows are for, whose types the computed ones take.
Result<Rows> with_embeddings(Rows rows, const std::vector<Embedding>& embeddings,
                             const EmbeddingFunctionRegistry& functions, const Schema* table = nullptr);

// The embeddings that get stale when a write changes these columns: their source is among them or gets stale
// itself, and they are not among them. Leaves out embeddings whose function is not registered or gives another type,
// with a warning; but not if both are vectors, so that a write fails if their lengths differ.
std::vector<Embedding> stale_embeddings(const Schema& schema, std::vector<std::string> changed_columns,
                                        const EmbeddingFunctionRegistry& functions);

// The same rows, with the columns of these embeddings computed anew.
Result<BatchStreamPtr> recompute_embeddings(BatchStreamPtr rows, const std::vector<Embedding>& embeddings,
                                            const EmbeddingFunctionRegistry& functions);

// Computes the query vector of a text. `source`: the type of the column that the function usually gets.
Result<std::vector<float>> embed_text(const std::string& text, const TypePtr& source,
                                      const EmbeddingFunction& function);

}  // namespace tamber::db
