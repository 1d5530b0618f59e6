/*
 * Wraps functions and streams that the program supplies, so that each later call to them runs
 * inside call_program(). The wrappers own what they wrap.
 */
#include "tamberdb/callbacks.h"

#include "tamberdb/error.h"

namespace tamber::db {
namespace {

class GuardedStream final : public BatchStream {
 public:
  explicit GuardedStream(BatchStreamPtr rows) : rows_(std::move(rows)) {}
  const ArrowSchemaPtr& schema() const override { return rows_->schema(); }
  Result<std::optional<RecordBatch>> next() override {
    return call_program([&] { return rows_->next(); });
  }

 private:
  BatchStreamPtr rows_;
};

}  // namespace

OnProgress guarded(OnProgress progress) {
  // An empty function stays empty. A wrapper around it would test as set, and then call nothing.
  if (!progress) return nullptr;
  return [progress = std::move(progress)](const WriteProgress& now) {
    return call_program([&] { return progress(now); });
  };
}

ColumnFunction guarded(ColumnFunction function) {
  function.values = [values = std::move(function.values)](const RecordBatch& rows) {
    return call_program([&] { return values(rows); });
  };
  return function;
}

Result<Rows> guarded(Rows rows) {
  // Rows in memory skip the wrapper, but not the check below.
  if (!rows.in_memory()) rows = Rows(std::make_unique<GuardedStream>(TRY(rows.read())));
  return Rows::checked(std::move(rows));
}

}  // namespace tamber::db
