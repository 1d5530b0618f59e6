#include "tamber-index/vector/hnsw/graph.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <nlohmann/json.hpp>
#include <queue>

#include "platform/base/random.h"
#include "platform/runtime/parallel.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

using Json = nlohmann::ordered_json;

// What is no number is farthest.
bool nearer(const ScoredVector& x, const ScoredVector& y) {
  return x.distance < y.distance || (std::isnan(y.distance) && !std::isnan(x.distance));
}

// Vectors that a walk has seen. Used again and again, it forgets only what it was told.
class Visited {
 public:
  explicit Visited(size_t count) : bits_((count + 63) / 64) {}
  // Whether it is new.
  bool insert(uint32_t vector) {
    uint64_t bit = uint64_t(1) << vector % 64, &word = bits_[vector / 64];
    if (word & bit) return false;
    word |= bit;
    seen_.push_back(vector);
    return true;
  }
  void clear() {
    for (uint32_t vector : seen_) bits_[vector / 64] = 0;
    seen_.clear();
  }

 private:
  std::vector<uint64_t> bits_;
  std::vector<uint32_t> seen_;
};

// Goes to the neighbour that is nearest as long as there is a nearer one.
template <class Neighbours, class Distances>
ScoredVector descend(ScoredVector at, const Neighbours& neighbours, const Distances& distances) {
  std::vector<float> scores;
  while (true) {
    ScoredVector best = at;
    std::span<const uint32_t> next = neighbours(at.position);
    scores.resize(next.size());
    distances(next, scores.data());
    for (size_t i = 0; i < next.size(); ++i)
      if (scores[i] < best.distance) best = {next[i], scores[i]};
    if (best.position == at.position) return at;
    at = best;
  }
}

// Widens the circle around the nearest vectors until `width` allowed ones are nearer than all that were not looked at.
// The nearest first.
template <class Neighbours, class Distances>
std::vector<ScoredVector> explore(ScoredVector entry, size_t width, const Neighbours& neighbours,
                                  const Distances& distances, const std::function<bool(uint32_t)>& allowed,
                                  Visited& visited) {
  auto farther = [](const ScoredVector& x, const ScoredVector& y) { return nearer(y, x); };
  std::priority_queue<ScoredVector, std::vector<ScoredVector>, decltype(farther)> open(farther);
  std::vector<ScoredVector> found;  // a heap, the farthest in front
  auto offer = [&](const ScoredVector& vector) {
    if (allowed && !allowed(vector.position)) return;
    found.push_back(vector);
    std::ranges::push_heap(found, nearer);
    if (found.size() <= width) return;
    std::ranges::pop_heap(found, nearer);
    found.pop_back();
  };
  visited.insert(entry.position);
  open.push(entry);
  offer(entry);
  std::vector<uint32_t> fresh;
  std::vector<float> scores;
  while (!open.empty()) {
    ScoredVector next = open.top();
    if (found.size() == width && nearer(found.front(), next)) break;
    open.pop();
    fresh.clear();
    for (uint32_t neighbour : neighbours(next.position))
      if (visited.insert(neighbour)) fresh.push_back(neighbour);
    scores.resize(fresh.size());
    distances(fresh, scores.data());
    for (size_t i = 0; i < fresh.size(); ++i) {
      ScoredVector vector{fresh[i], scores[i]};
      if (found.size() == width && !nearer(vector, found.front())) continue;
      open.push(vector);
      offer(vector);
    }
  }
  visited.clear();
  std::ranges::sort_heap(found, nearer);
  return found;
}

// -- Building ---------------------------------------------------------------------------------------------------------

class GraphBuilder {
 public:
  GraphBuilder(const Quantizer& quantizer, const Codes& codes, const GraphParams& params)
      : quantizer_(quantizer), codes_(codes), params_(params), nodes_(codes.count), locks_(kLocks) {
    // Each level has one of m vectors of the level below. The first vector is on all of them: every walk begins there.
    for (Node& node : nodes_) {
      double drawn = static_cast<double>(random_below(UINT32_MAX) + 1) / 0x1p32;
      double level = params.m > 1 ? -std::log(drawn) / std::log(params.m) : params.max_level;
      node.levels.resize(1 + static_cast<size_t>(std::min<double>(level, params.max_level - 1)));
    }
    nodes_[0].levels.resize(params.max_level);
  }

  StoredGraph build() {
    // Begins alone, so that the first vectors find others to be linked with.
    size_t alone = std::min<size_t>(nodes_.size(), 100);
    Visited visited(nodes_.size());
    for (size_t i = 1; i < alone; ++i) insert(static_cast<uint32_t>(i), visited);
    (void)parallel_for(nodes_.size() - alone, 256, [&](size_t begin, size_t end) -> Result<> {
      Visited visited(nodes_.size());
      for (size_t i = begin; i < end; ++i) insert(static_cast<uint32_t>(alone + i), visited);
      return {};
    });
    return store();
  }

 private:
  static constexpr size_t kLocks = 4096;  // each for many vectors, and never two of them held at once
  using Links = std::vector<ScoredVector>;
  struct Node {
    std::vector<Links> levels;
  };

  std::mutex& lock_of(uint32_t vector) { return locks_[vector % kLocks]; }
  size_t limit(size_t level) const { return level == 0 ? 2 * params_.m : params_.m; }

  void insert(uint32_t vector, Visited& visited) {
    auto distances = [&](std::span<const uint32_t> others, float* to) {
      quantizer_.between(codes_, vector, others, to);
    };
    std::vector<uint32_t> copied;
    size_t level = params_.max_level;
    // Others change their links meanwhile.
    auto neighbours = [&](uint32_t of) -> std::span<const uint32_t> {
      std::lock_guard lock(lock_of(of));
      copied.clear();
      for (const ScoredVector& link : nodes_[of].levels[level]) copied.push_back(link.position);
      return copied;
    };
    ScoredVector entry{0, 0};
    distances({&entry.position, 1}, &entry.distance);
    std::vector<Links>& mine = nodes_[vector].levels;
    while (level-- > mine.size()) entry = descend(entry, neighbours, distances);
    for (++level; level-- > 0;) {
      Links found = explore(entry, params_.effort, neighbours, distances, nullptr, visited);
      entry = found[0];
      choose(found, limit(level));
      // Nobody knows this vector yet.
      mine[level] = std::move(found);
    }
    // From the first link back on, others change these too.
    const std::vector<Links> chosen = mine;
    for (level = 0; level < chosen.size(); ++level)
      for (const ScoredVector& link : chosen[level]) {
        std::lock_guard lock(lock_of(link.position));
        Links& theirs = nodes_[link.position].levels[level];
        if (theirs.size() >= limit(level) && !(link.distance < theirs.back().distance)) continue;
        theirs.push_back({vector, link.distance});
        choose(theirs, limit(level));
      }
  }

  // Of more links than there is room for, keeps those that lead in different directions: none that is nearer to one
  // kept before than to the vector itself.
  void choose(Links& links, size_t most) {
    if (links.size() <= most) return;
    std::ranges::sort(links, nearer);
    std::vector<uint32_t> kept;
    size_t count = 0;
    for (const ScoredVector& link : links) {
      if (count == most) break;
      constexpr size_t kAtOnce = 3;  // most are given up at the first
      float distances[kAtOnce];
      bool apart = true;
      for (size_t i = 0; apart && i < kept.size(); i += kAtOnce) {
        auto some = std::span(kept).subspan(i, std::min(kAtOnce, kept.size() - i));
        quantizer_.between(codes_, link.position, some, distances);
        for (size_t j = 0; j < some.size(); ++j) apart &= link.distance < distances[j];
      }
      if (!apart) continue;
      kept.push_back(link.position);
      links[count++] = link;
    }
    links.resize(count);
  }

  StoredGraph store() const {
    std::vector<uint32_t> ids, neighbours;
    std::vector<int32_t> offsets{0};
    std::vector<float> distances;
    std::vector<uint64_t> level_offsets{0};
    for (size_t level = 0; level < params_.max_level; ++level) {
      for (uint32_t vector = 0; vector < nodes_.size(); ++vector) {
        if (nodes_[vector].levels.size() <= level) continue;
        ids.push_back(vector);
        for (const ScoredVector& link : nodes_[vector].levels[level]) {
          neighbours.push_back(link.position);
          distances.push_back(link.distance);
        }
        offsets.push_back(static_cast<int32_t>(neighbours.size()));
      }
      level_offsets.push_back(ids.size());
    }
    Json description{{"entry_point", 0},
                     {"params",
                      {{"max_level", params_.max_level},
                       {"m", params_.m},
                       {"ef_construction", params_.effort},
                       {"prefetch_distance", 2}}},
                     {"level_offsets", level_offsets}};
    size_t count = ids.size();
    Buffer ends = Buffer::adopt(std::move(offsets));
    const auto& columns = graph_schema();
    return {{columns,
             count,
             {make_fixed(uint32(), std::move(ids)),
              make_list(columns->fields[1]->type, count, ends, make_fixed(uint32(), std::move(neighbours))),
              make_list(columns->fields[2]->type, count, ends, make_fixed(float32(), std::move(distances)))}},
            description.dump()};
  }

  const Quantizer& quantizer_;
  const Codes& codes_;
  GraphParams params_;
  std::vector<Node> nodes_;
  std::vector<std::mutex> locks_;
};

}  // namespace

const ArrowSchemaPtr& graph_schema() {
  static const auto* made =
      new ArrowSchemaPtr(schema({field("__vector_id", uint32()), field("__neighbors", list(item_field(uint32()))),
                                 field("_distance", list(item_field(float32())))}));
  return *made;
}

StoredGraph build_graph(const Quantizer& quantizer, const Codes& codes, const GraphParams& params) {
  return GraphBuilder(quantizer, codes, params).build();
}

// -- Searching --------------------------------------------------------------------------------------------------------

Result<Graph> Graph::open(StoredGraph stored, uint32_t count) {
  auto damaged = [](std::string_view what) {
    return fail(kIndexError, fmt::format("Failed to decode HNSW metadata: {}", what));
  };
  Json json = Json::parse(stored.description, nullptr, false);
  if (!json.is_object() || !json.value("level_offsets", Json()).is_array()) return damaged(stored.description);
  auto number = [](const Json& value) { return value.is_number_unsigned() ? value.get<uint64_t>() : UINT64_MAX; };

  Graph graph;
  graph.rows_ = std::move(stored.rows);
  const RecordBatch& rows = graph.rows_;
  const Array *ids = rows.find("__vector_id"), *links = rows.find("__neighbors");
  if (!ids || !links || ids->type->id != TypeId::UInt32 || links->type->id != TypeId::List ||
      links->type->item()->type->id != TypeId::UInt32)
    return damaged("its columns");
  auto vectors = ids->as<uint32_t>();
  auto offsets = links->offsets<int32_t>();
  graph.neighbours_ = links->children[0]->as<uint32_t>();
  graph.count_ = count;
  uint64_t begin = 0;
  for (size_t i = 0; const Json& offset : json["level_offsets"]) {
    uint64_t end = number(offset);
    if (end < begin || end > rows.num_rows || (i == 0 && end != 0)) return damaged("level_offsets");
    if (i++ > 0) {
      Level level{vectors.subspan(begin, end - begin), offsets.subspan(begin, end - begin + 1)};
      for (size_t row = 0; row < level.ids.size(); ++row)
        if (level.ids[row] >= count || (row > 0 && level.ids[row] <= level.ids[row - 1])) return damaged("ids");
      graph.levels_.push_back(level);
    }
    begin = end;
  }
  // As many ascending ids as there are vectors are all of them.
  if (graph.levels_.empty() || graph.levels_[0].ids.size() != count) return damaged("level 0");
  for (uint32_t neighbour : graph.neighbours_)
    if (neighbour >= count) return damaged("neighbours");
  uint64_t entry = number(json.value("entry_point", Json()));
  if (entry >= count) return damaged("entry_point");
  graph.entry_ = static_cast<uint32_t>(entry);
  graph.memory_ = sliced_size(rows);
  return graph;
}

std::span<const uint32_t> Graph::neighbours(size_t level, uint32_t vector) const {
  const Level& rows = levels_[level];
  size_t row = vector;
  if (level > 0) {
    auto found = std::ranges::lower_bound(rows.ids, vector);
    if (found == rows.ids.end() || *found != vector) return {};
    row = found - rows.ids.begin();
  }
  return neighbours_.subspan(rows.offsets[row], rows.offsets[row + 1] - rows.offsets[row]);
}

std::vector<ScoredVector> Graph::search(const Scorer& scorer, const Codes& codes, size_t width,
                                        const std::function<bool(uint32_t)>& allowed) const {
  if (width == 0 || count_ == 0) return {};
  auto distances = [&](std::span<const uint32_t> vectors, float* to) { scorer.some(codes, vectors, to); };
  size_t level = levels_.size();
  auto neighbours = [&](uint32_t of) { return this->neighbours(level, of); };
  ScoredVector entry{entry_, 0};
  distances({&entry.position, 1}, &entry.distance);
  while (--level > 0) entry = descend(entry, neighbours, distances);
  Visited visited(count_);
  return explore(entry, width, neighbours, distances, allowed, visited);
}

}  // namespace tamber
