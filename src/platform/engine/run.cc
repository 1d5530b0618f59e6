#include "platform/engine/run.h"

#include <chrono>

#include "platform/base/log.h"

namespace tamber::platform {
namespace {

constexpr std::string_view kTarget = "tamber::query";

class LoggedStream final : public BatchStream {
 public:
  LoggedStream(BatchStreamPtr stream, std::shared_ptr<Counters> counters, uint64_t number)
      : stream_(std::move(stream)), counters_(std::move(counters)), number_(number) {}
  ~LoggedStream() override {
    stream_ = nullptr;  // some steps count when they end
    std::string counted;
    for (const auto& [name, value] : counters_->values()) counted += fmt::format(", {}={}", name, value);
    auto took = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began_);
    log_debug(kTarget, "query {}: rows={}, ms={:.1f}{}", number_, rows_, took.count(), counted);
  }
  const ArrowSchemaPtr& schema() const override { return stream_->schema(); }

  Result<std::optional<RecordBatch>> next() override {
    auto batch = stream_->next();
    if (batch && *batch) rows_ += (*batch)->num_rows;
    return batch;
  }

 private:
  BatchStreamPtr stream_;
  std::shared_ptr<Counters> counters_;
  const uint64_t number_;
  const std::chrono::steady_clock::time_point began_ = std::chrono::steady_clock::now();
  uint64_t rows_ = 0;
};

}  // namespace

Result<BatchStreamPtr> run_plan(const PlanNode& plan, TaskContext context) {
  if (!log_enabled(LogLevel::Debug, kTarget)) return plan.execute(context);
  static std::atomic<uint64_t> queries = 0;
  uint64_t number = ++queries;
  std::string steps = describe_plan(plan);
  for (size_t at = 0, end; (end = steps.find('\n', at)) != steps.npos; at = end + 1)
    log_debug(kTarget, "query {}: {}", number, steps.substr(at, end - at));
  if (!context.counters) context.counters = std::make_shared<Counters>();
  return std::make_unique<LoggedStream>(TRY(plan.execute(context)), context.counters, number);
}

}  // namespace tamber::platform
