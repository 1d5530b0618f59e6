/*
 * Runs a query plan and reports what it took: as a stream that logs its figures when it is
 * destroyed, or to the end, with the figures returned as text. Both ways put a counter set into
 * the task context before they execute the plan, and keep an owner of it, so that counters can be
 * read after the operators are gone. The order matters: the plan's stream has to be destroyed
 * before the figures are printed.
 */
#include "platform/engine/run.h"

#include <chrono>

#include "platform/base/log.h"

namespace tamber::platform {
namespace {

// What one run read and took.
struct Run {
  std::shared_ptr<Counters> counters;
  std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
  uint64_t rows = 0;

  // "rows=3, ms=1.5, bytes_read=4096"
  std::string display() const {
    auto took = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began);
    std::string text = fmt::format("rows={}, ms={:.1f}", rows, took.count());
    for (const auto& [name, value] : counters->values()) text += fmt::format(", {}={}", name, value);
    return text;
  }
};

class LoggedStream final : public BatchStream {
 public:
  LoggedStream(BatchStreamPtr stream, std::shared_ptr<Counters> counters, uint64_t number)
      : stream_(std::move(stream)), run_{std::move(counters)}, number_(number) {}
  ~LoggedStream() override {
    stream_ = nullptr;  // some operators update counters in their destructor
    log_debug(log_target::kQuery, "query {}: {}", number_, run_.display());
  }
  const ArrowSchemaPtr& schema() const override { return stream_->schema(); }

  Result<std::optional<RecordBatch>> next() override {
    auto batch = stream_->next();
    if (batch && *batch) run_.rows += (*batch)->num_rows;
    return batch;
  }

 private:
  BatchStreamPtr stream_;
  Run run_;
  const uint64_t number_;
};

}  // namespace

Result<BatchStreamPtr> run_plan(const PlanNode& plan, TaskContext context) {
  // Without debug logging the caller gets the plan's own stream, with no row count and no counters
  // added.
  if (!log_enabled(LogLevel::Debug, log_target::kQuery)) return plan.execute(context);
  static std::atomic<uint64_t> queries = 0;
  // Counts from 1. The steps and the final figures carry the same number, which tells queries that
  // run at once apart.
  uint64_t number = ++queries;
  std::string steps = describe_plan(plan);
  for (size_t at = 0, end; (end = steps.find('\n', at)) != steps.npos; at = end + 1)
    log_debug(log_target::kQuery, "query {}: {}", number, steps.substr(at, end - at));
  if (!context.counters) context.counters = std::make_shared<Counters>();
  return std::make_unique<LoggedStream>(TRY(plan.execute(context)), context.counters, number);
}

std::string analyze_plan(const PlanNode& plan, TaskContext context) {
  if (!context.counters) context.counters = std::make_shared<Counters>();
  Run run{context.counters};
  // The stream is local to this lambda, so it is destroyed before display() reads the counters.
  // Rows read before a failure still count.
  auto finish = [&]() -> Result<> {
    auto stream = TRY(plan.execute(context));
    while (auto batch = TRY(stream->next())) run.rows += batch->num_rows;
    return {};
  };
  auto finished = catching(finish);
  std::string text = describe_plan(plan) + run.display() + "\n";
  return finished ? text : text + "failed: " + finished.error().display() + "\n";
}

}  // namespace tamber::platform
