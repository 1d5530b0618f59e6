/*
 * Computes the columns of a projection, as a plan operator or directly on one batch. The plan form
 * works out the schema once, and its node evaluates the expressions on every batch, in smaller
 * parts if the results grow too large. The direct form never splits: it shares plain columns with
 * the input and computes the others over all rows.
 */
#include "platform/engine/project.h"

#include "platform/base/machine.h"
#include "platform/engine/text_limit.h"
#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

class ProjectNode final : public MapNode {
 public:
  ProjectNode(PlanNodePtr input, std::vector<NamedExpression> columns, ArrowSchemaPtr schema)
      : MapNode(std::move(input)), columns_(std::move(columns)), schema_(std::move(schema)) {}

  std::string describe() const override {
    std::string text;
    for (const auto& [expression, name] : columns_) {
      // An expression shown as x and named x gives "x"; named y, it gives "x AS y".
      auto shown = expression->display();
      text += (text.empty() ? "" : ", ") + (shown == name ? name : shown + " AS " + name);
    }
    return "Projection: " + text;
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [columns = columns_, schema = schema_](RecordBatch batch) -> Result<BatchStep> {
      size_t rows = batch.num_rows;
      // The closure owns the batch, as parts of it may be read later from the rest. The call at
      // the end reads the first part right away, within the current task.
      return read_in_parts(rows, [=, batch = std::move(batch)](size_t begin, size_t count) -> Result<RecordBatch> {
        RecordBatch part = count == rows ? batch : batch.slice(begin, count), result{schema, count, {}};
        // Of all columns together. On small machines, that is as much as one may have.
        const size_t most = std::clamp(machine_memory() / 32, kMaxBatchText, 2 * kMaxBatchText);
        size_t made = 0;
        for (const auto& column : columns) {
          std::optional<TextLimit> limit;
          // A single row can't be split, so it gets no limit. The subtraction can't wrap: with
          // several rows, made beyond most has already returned below.
          if (count > 1) limit.emplace(std::min(kMaxBatchText, most - made));
          auto values = column.expression->evaluate(part);
          // Turned into the error on which read_in_parts() tries again with half the rows.
          if (!values && values.error().is(kTooMuchText)) return batch_too_large();
          result.columns.push_back(TRY(TRY(std::move(values)).expand(count)));
          // Plain columns don't count, so passing a wide input through causes no split.
          if (!column.expression->column_index()) made += least_size(*result.columns.back());
          if (count > 1 && made > most) return batch_too_large();
        }
        return result;
      })();
    };
  }

 private:
  std::vector<NamedExpression> columns_;
  ArrowSchemaPtr schema_;
};

}  // namespace

ArrowSchemaPtr projected_schema(const ArrowSchema& input, std::span<const NamedExpression> columns) {
  std::vector<ArrowFieldPtr> fields;
  for (const auto& [expression, name] : columns) {
    if (auto index = expression->column_index()) {
      // Reusing the field, or renaming it, keeps its metadata.
      const auto& from = input.fields[*index];
      fields.push_back(from->name == name ? from : from->renamed(name));
    } else {
      fields.push_back(field(name, expression->type(), expression->nullable()));
    }
  }
  return schema(std::move(fields), input.metadata);
}

Result<RecordBatch> project(const RecordBatch& batch, std::span<const NamedExpression> columns,
                            const ArrowSchemaPtr& schema) {
  RecordBatch result{schema, batch.num_rows, {}};
  for (const auto& column : columns) {
    if (auto index = column.expression->column_index()) {
      result.columns.push_back(batch.columns[*index]);
      continue;
    }
    result.columns.push_back(TRY(compute(*column.expression, batch)));
  }
  return result;
}

PlanNodePtr project(PlanNodePtr input, std::vector<NamedExpression> columns) {
  const auto& from = input->schema()->fields;
  // Count, order and names must all match: for an input of a and b, selecting b, a still needs a
  // node.
  bool same = columns.size() == from.size();
  for (size_t i = 0; same && i < columns.size(); ++i)
    same = columns[i].expression->column_index() == i && from[i]->name == columns[i].name;
  if (same) return input;
  // Has to read the input's schema before input is moved away below.
  auto result = projected_schema(*input->schema(), columns);
  return std::make_shared<const ProjectNode>(std::move(input), std::move(columns), std::move(result));
}

}  // namespace tamber::platform
