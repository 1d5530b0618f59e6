#include "tamber-linalg/nearest.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

#include "platform/engine/sort.h"
#include "tamber-core/projection.h"

namespace tamber {
namespace {

bool nearer(float left, float right) { return left < right || (std::isnan(right) && !std::isnan(left)); }

// The top-k threshold: the distance beyond which a row can't be among the `count` nearest seen so far. Thread-safe.
class Bound {
 public:
  explicit Bound(uint64_t count) : count_(count) {}

  // NaN while fewer than `count` rows were seen.
  float get() const { return farthest_.load(std::memory_order_relaxed); }

  void add(std::span<const float> distances) {
    std::lock_guard lock(mutex_);
    nearest_.insert(nearest_.end(), distances.begin(), distances.end());
    // Collect twice as many before each selection: this makes the amortized cost small for any count.
    if (nearest_.size() / 2 < count_) return;
    auto last = nearest_.begin() + static_cast<ptrdiff_t>(count_) - 1;
    std::ranges::nth_element(nearest_, last, nearer);
    farthest_.store(*last, std::memory_order_relaxed);
    nearest_.resize(count_);
  }

 private:
  const uint64_t count_;
  std::atomic<float> farthest_ = NAN;
  std::mutex mutex_;
  std::vector<float> nearest_;
};

// Keeps the rows of each batch that may be among the nearest, and adds their distances.
class DistanceNode final : public MapNode {
 public:
  DistanceNode(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count, DistanceRange range)
      : MapNode(std::move(input)), vectors_(vectors), query_(std::move(query)), count_(count), range_(range) {
    std::vector<ArrowFieldPtr> fields;
    for (size_t i = 0; i < input_->schema()->fields.size(); ++i) {
      const auto& field = input_->schema()->fields[i];
      if (i == vectors_ || field->name == kDistance) continue;
      others_.push_back(i);
      fields.push_back(field);
    }
    fields.push_back(distance_field());
    schema_ = platform::schema(std::move(fields));
  }

  std::string describe() const override {
    return "KNNVectorDistance: metric=" + std::string(to_text(query_.distance_type()));
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [vectors = vectors_, query = query_, count = count_, range = range_, others = others_,
            none = make_empty(schema_),
            bound = std::make_shared<Bound>(count_)](RecordBatch batch) -> Result<RecordBatch> {
      std::vector<float> distances(batch.num_rows);
      Bitmap valid = query.distances(*batch.columns[vectors], distances.data());
      float farthest = bound->get();
      std::vector<uint32_t> rows;
      for (uint32_t row = 0; row < batch.num_rows; ++row) {
        float distance = distances[row];
        if (nearer(farthest, distance) || (valid.present() && !valid[row])) continue;
        if ((range.lower && !(distance >= *range.lower)) || (range.upper && !(distance < *range.upper))) continue;
        rows.push_back(row);
      }
      if (rows.size() > count) {
        auto before = [&](uint32_t left, uint32_t right) {
          return nearer(distances[left], distances[right]) ||
                 (!nearer(distances[right], distances[left]) && left < right);
        };
        std::ranges::nth_element(rows, rows.begin() + static_cast<ptrdiff_t>(count), before);
        rows.resize(count);
        std::ranges::sort(rows);
      }
      if (rows.empty()) return none;
      std::vector<float> nearest_distances;
      for (uint32_t row : rows) nearest_distances.push_back(distances[row]);
      bound->add(nearest_distances);
      RecordBatch result = TRY(take(batch.project(others), rows));
      result.columns.push_back(make_fixed(float32(), std::move(nearest_distances)));
      result.schema = none.schema;
      return result;
    };
  }

 private:
  size_t vectors_;
  ColumnQuery query_;
  uint64_t count_;
  DistanceRange range_;
  std::vector<size_t> others_;
  ArrowSchemaPtr schema_;
};

}  // namespace

const ArrowFieldPtr& distance_field() {
  static const auto* made = new ArrowFieldPtr(field(std::string(kDistance), float32()));
  return *made;
}

PlanNodePtr add_distances(PlanNodePtr input, size_t vectors, ColumnQuery query, uint64_t count, DistanceRange range) {
  return std::make_shared<const DistanceNode>(std::move(input), vectors, std::move(query), count, range);
}

PlanNodePtr top_k_by_distance(PlanNodePtr input, uint64_t count) {
  std::vector<SortKey> keys = {{.column = input->schema()->fields.size() - 1, .nulls_first = false}};
  if (auto address = input->schema()->index_of(kRowAddress)) keys.push_back({.column = *address});
  return sort_plan(std::move(input), std::move(keys), count);
}

}  // namespace tamber
