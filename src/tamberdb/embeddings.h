// Embedding functions: they make a column, mostly of vectors, out of another one.
#pragma once

#include <mutex>
#include <set>

#include "platform/arrow/array.h"
#include "tamber-core/schema.h"
#include "tamberdb/column_definitions.h"

namespace tamber::db {

// Comes from the program. Any thread may call it, several at the same time.
class EmbeddingFunction {
 public:
  virtual ~EmbeddingFunction() = default;
  virtual Result<TypePtr> output_data_type() const = 0;
  // One for each row of the source column, in their order.
  virtual Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const = 0;
};
using EmbeddingFunctionPtr = std::shared_ptr<const EmbeddingFunction>;

// The functions of a connection. Tables name those they need. Any thread may call anything.
class EmbeddingFunctionRegistry {
 public:
  std::set<std::string> function_names() const;
  // Takes the place of an earlier function of this name.
  void add(std::string name, EmbeddingFunctionPtr function);
  // Fails with kEmbeddingFunctionNotFound, as reading or writing a table that needs the function does.
  Result<EmbeddingFunctionPtr> get(const std::string& name) const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, EmbeddingFunctionPtr> functions_;
};

// The embeddings that a table has. Who drops a column leaves its definition behind.
Result<std::vector<Embedding>> embeddings_of(const Schema& schema);

// The rows with a column for each of these at the end. Their schema says which columns those are.
Result<BatchStreamPtr> with_embeddings(BatchStreamPtr rows, const std::vector<Embedding>& embeddings,
                                       const EmbeddingFunctionRegistry& functions);

// The vector that a function makes of one text. `source` is the type of the column that it gets otherwise.
Result<std::vector<float>> embed_text(const std::string& text, const TypePtr& source,
                                      const EmbeddingFunction& function);

}  // namespace tamber::db
