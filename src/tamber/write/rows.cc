#include "tamber/write/rows.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/batch.h"
#include "platform/arrow/check.h"
#include "platform/engine/spill.h"
#include "tamber-core/error.h"

namespace tamber {

// What a stream has brought so far.
class Rows::Kept {
 public:
  Kept(ArrowSchemaPtr schema, TaskContext context)
      : schema_(std::move(schema)), context_(std::move(context)), reserved_(context_.memory) {}

  Result<> add(const RecordBatch& batch) {
    if (!file_ && reserved_.grow(sliced_size(batch))) {
      batches_.push_back(batch);
      return {};
    }
    if (!file_) {
      file_.emplace(TRY(SpillFile::create(context_.spill_directory, schema_)));
      for (const RecordBatch& kept : batches_) TRY(file_->write(kept));
      batches_.clear();
      reserved_.resize(0);
    }
    return file_->write(batch);
  }
  void finish() { complete_ = true; }

  const std::vector<RecordBatch>* in_memory() const { return complete_ && !file_ ? &batches_ : nullptr; }
  Result<BatchStreamPtr> read() {
    if (!complete_) return fail(kInternal, "rows are read again that were not read to their end");
    if (file_) return file_->read();
    return stream_of(schema_, batches_);
  }

 private:
  ArrowSchemaPtr schema_;
  TaskContext context_;
  std::vector<RecordBatch> batches_;
  MemoryReservation reserved_;
  std::optional<SpillFile> file_;  // has all batches, once memory doesn't
  bool complete_ = false;
};

Result<BatchStreamPtr> Rows::read() {
  // Copies each batch on its way to the first reader.
  class Copying final : public BatchStream {
   public:
    Copying(BatchStreamPtr rows, std::shared_ptr<Kept> kept) : rows_(std::move(rows)), kept_(std::move(kept)) {}
    const ArrowSchemaPtr& schema() const override { return rows_->schema(); }
    Result<std::optional<RecordBatch>> next() override {
      auto batch = TRY(rows_->next());
      if (batch)
        TRY(kept_->add(*batch));
      else
        kept_->finish();
      return batch;
    }

   private:
    BatchStreamPtr rows_;
    std::shared_ptr<Kept> kept_;
  };

  if (!is_stream_) return stream_of(schema_, batches_);
  if (stream_ && kept_) return std::make_unique<Copying>(std::move(stream_), kept_);
  if (stream_) return std::move(stream_);
  if (kept_) return kept_->read();
  return fail(kInvalidInput, "the rows of a stream can be read only once");
}

// A batch that a program made, with the columns of `schema` in their order.
static Result<RecordBatch> checked_batch(RecordBatch batch, const ArrowSchema& schema) {
  TRY(check(batch, true));
  const auto& fields = batch.schema->fields;
  if (fields.size() != schema.fields.size())
    return fail(kArrowSchema, fmt::format("a batch has {} columns, not {}", fields.size(), schema.fields.size()));
  if (std::ranges::equal(fields, schema.fields, {}, &ArrowField::name, &ArrowField::name)) return batch;
  return project(batch, schema);
}

Result<Rows> Rows::checked(Rows rows) {
  class Checking final : public BatchStream {
   public:
    explicit Checking(BatchStreamPtr rows) : rows_(std::move(rows)) {}
    const ArrowSchemaPtr& schema() const override { return rows_->schema(); }
    Result<std::optional<RecordBatch>> next() override {
      auto batch = TRY(catching([&] { return rows_->next(); }));
      if (!batch) return std::nullopt;
      return checked_batch(*std::move(batch), *schema());
    }

   private:
    BatchStreamPtr rows_;
  };

  if (rows.trusted_) return rows;
  TRY(check(rows.schema_));
  for (RecordBatch& batch : rows.batches_) batch = TRY(checked_batch(std::move(batch), *rows.schema_));
  if (rows.is_stream_) return Rows(std::make_unique<Checking>(TRY(rows.read())));
  return rows;
}

void Rows::keep(TaskContext context) {
  if (is_stream_ && !kept_) kept_ = std::make_shared<Kept>(schema_, std::move(context));
}

const std::vector<RecordBatch>* Rows::in_memory() const {
  if (!is_stream_) return &batches_;
  return kept_ ? kept_->in_memory() : nullptr;
}

}  // namespace tamber
