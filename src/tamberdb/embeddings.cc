#include "tamberdb/embeddings.h"

#include <fmt/format.h>

#include "platform/arrow/batch.h"
#include "platform/base/log.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

Result<ArrayPtr> compute(const EmbeddingFunction& function, const ArrayPtr& source) {
  auto embeddings = call_program([&] { return function.compute_embeddings(source); });
  if (!embeddings) return fail(kCompute, "Error computing embedding: " + embeddings.error().display());
  if (!*embeddings) return fail(kCompute, "Error computing embedding: there is none");
  TRY(check(**embeddings, true));
  return embeddings;
}

// Whether a column can hold what the function computes. It may have been dropped, and made anew for something else.
bool fits(const EmbeddingFunction& function, const Field& column) {
  auto type = call_program([&] { return function.output_data_type(); });
  if (!type || !*type) return true;  // the write fails, and says why
  // Vectors can be cast to text, too, but aren't meant to.
  return is_text(column.type_id()) == is_text((*type)->id) && can_cast(**type, *column.type());
}

// Whether both are vectors. If the column can't hold those of the function, they are of another model under its name.
bool are_vectors(const EmbeddingFunction& function, const Field& column) {
  auto type = call_program([&] { return function.output_data_type(); });
  return type && *type && (*type)->id == TypeId::FixedSizeList && column.type_id() == TypeId::FixedSizeList;
}

// Whether two types are the same but for the precision of their numbers, which is often altered to save space.
bool alike(const DataType& one, const DataType& other) {
  if (is_floating(one.id) && is_floating(other.id)) return true;
  if (!is_list(one.id)) return one == other;
  return one.id == other.id && one.size == other.size && alike(*one.item()->type, *other.item()->type);
}

class WithEmbeddings final : public BatchStream {
 public:
  struct Column {
    size_t source;
    EmbeddingFunctionPtr function;
    std::optional<size_t> position = {};  // of the column to replace; a new one at the end when not given
  };

  WithEmbeddings(BatchStreamPtr rows, ArrowSchemaPtr schema, std::vector<Column> columns)
      : rows_(std::move(rows)), schema_(std::move(schema)), columns_(std::move(columns)) {}

  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    auto batch = TRY(rows_->next());
    if (!batch) return std::nullopt;
    for (const Column& column : columns_) {
      auto values = TRY(compute(*column.function, batch->columns[column.source]));
      // The column may have got another type since.
      const TypePtr& type = schema_->fields[column.position.value_or(batch->columns.size())]->type;
      if (*values->type != *type) values = TRY(cast(values, type));
      if (column.position)
        batch->columns[*column.position] = std::move(values);
      else
        batch->columns.push_back(std::move(values));
    }
    return TRY(RecordBatch::make(schema_, std::move(batch->columns), batch->num_rows));
  }

 private:
  BatchStreamPtr rows_;
  ArrowSchemaPtr schema_;
  std::vector<Column> columns_;
};

}  // namespace

std::set<std::string> EmbeddingFunctionRegistry::function_names() const {
  std::lock_guard lock(mutex_);
  std::set<std::string> names;
  for (const auto& [name, function] : functions_) names.insert(name);
  return names;
}

void EmbeddingFunctionRegistry::add(std::string name, EmbeddingFunctionPtr function) {
  std::lock_guard lock(mutex_);
  // Destroys the replaced function after the lock is released: its destructor may call anything.
  if (function)
    std::swap(functions_[std::move(name)], function);
  else if (auto removed = functions_.extract(name))
    function = std::move(removed.mapped());
}

Result<EmbeddingFunctionPtr> EmbeddingFunctionRegistry::get(const std::string& name) const {
  std::lock_guard lock(mutex_);
  if (auto found = functions_.find(name); found != functions_.end()) return found->second;
  return fail(kEmbeddingFunctionNotFound, name,
              fmt::format("Table was defined with an embedding column `{}` but no embedding function was found with "
                          "that name within the registry.",
                          name));
}

Result<std::vector<Embedding>> embeddings_of(const Schema& schema) {
  std::vector<Embedding> embeddings;
  for (auto& definition : TRY(column_definitions(*schema.to_arrow())))
    if (definition && schema.field(definition->column())) embeddings.push_back(*std::move(definition));
  // Sources first: a rename can make a column the source of one that stands before it.
  std::vector<Embedding> ordered;
  while (!embeddings.empty()) {
    auto next = std::ranges::find_if(embeddings, [&](const Embedding& one) {
      return std::ranges::none_of(embeddings, [&](const Embedding& left) { return left.column() == one.source; });
    });
    if (next == embeddings.end()) next = embeddings.begin();  // a cycle
    ordered.push_back(std::move(*next));
    embeddings.erase(next);
  }
  return ordered;
}

Result<Rows> with_embeddings(Rows rows, const std::vector<Embedding>& embeddings,
                             const EmbeddingFunctionRegistry& functions, const Schema* table) {
  if (embeddings.empty()) return rows;
  ArrowSchemaPtr schema = rows.schema();
  ColumnDefinitions definitions(schema->fields.size());
  std::vector<WithEmbeddings::Column> columns;
  for (const Embedding& embedding : embeddings) {
    auto function = TRY(functions.get(embedding.function));
    auto source = schema->index_of(embedding.source);
    if (!source)
      return fail(kInvalidInput,
                  fmt::format("rows need `{}`, from which `{}` is computed", embedding.source, embedding.column()));
    auto type = TRY(call_program([&] { return function->output_data_type(); }));
    if (!type) return fail(kInvalidInput, fmt::format("the embedding function {} has no type", embedding.function));
    const Field* column = table ? table->field(embedding.column()) : nullptr;
    // The column was dropped and made anew for other values, which the rows bring.
    if (column && !alike(*column->type(), *type) && schema->index_of(embedding.column())) continue;
    if (column && fits(*function, *column)) type = column->type();
    schema = TRY(with_column(*schema, field(embedding.column(), type, schema->fields[*source]->nullable)));
    columns.push_back({*source, std::move(function)});
    definitions.push_back(embedding);
  }
  schema = TRY(with_column_definitions(*schema, definitions));
  return Rows(std::make_unique<WithEmbeddings>(TRY(rows.read()), std::move(schema), std::move(columns)));
}

std::vector<Embedding> stale_embeddings(const Schema& schema, std::vector<std::string> changed_columns,
                                        const EmbeddingFunctionRegistry& functions) {
  const std::vector<std::string> given = changed_columns;
  auto is_changed = [&](const std::string& name) { return std::ranges::count(changed_columns, name) > 0; };
  std::vector<Embedding> stale;
  auto embeddings = embeddings_of(schema);
  if (!embeddings) return stale;  // unreadable definitions keep out new rows, but not changes
  for (Embedding& embedding : *embeddings) {
    if (!is_changed(embedding.source) || std::ranges::count(given, embedding.column()) > 0) continue;
    if (embedding.source == embedding.column()) continue;  // an ordinary column that has got its dropped source's name
    auto function = functions.get(embedding.function);
    const Field& column = *schema.field(embedding.column());
    // A changed text must not keep the vector of another model. So the write fails, since the new one doesn't fit.
    if (function && (fits(**function, column) || are_vectors(**function, column))) {
      changed_columns.push_back(embedding.column());  // later ones may be computed from it
      stale.push_back(std::move(embedding));
    } else {
      log_warning(log_target::kTable, "Column {} is not computed anew, since no function {} for its type is registered",
                  embedding.column(), embedding.function);
    }
  }
  return stale;
}

Result<BatchStreamPtr> recompute_embeddings(BatchStreamPtr rows, const std::vector<Embedding>& embeddings,
                                            const EmbeddingFunctionRegistry& functions) {
  if (embeddings.empty()) return rows;
  ArrowSchemaPtr schema = rows->schema();
  std::vector<WithEmbeddings::Column> columns;
  for (const Embedding& embedding : embeddings)
    columns.push_back({*schema->index_of(embedding.source), TRY(functions.get(embedding.function)),
                       *schema->index_of(embedding.column())});
  return std::make_unique<WithEmbeddings>(std::move(rows), std::move(schema), std::move(columns));
}

Result<std::vector<float>> embed_text(const std::string& text, const TypePtr& source,
                                      const EmbeddingFunction& function) {
  auto embedding = TRY(compute(function, TRY(cast(make_text({text}), source))));
  if (embedding->type->id != TypeId::FixedSizeList || embedding->length != 1 || embedding->is_null(0))
    return fail(kInvalidInput, "the embedding of the text is no vector");
  auto items = TRY(cast(embedding->children[0], float32()));
  auto numbers = items->as<float>();
  return std::vector<float>(numbers.begin(), numbers.end());
}

}  // namespace tamber::db
