#include "tamber-index/vector/hnsw/graph.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <deque>
#include <mutex>
#include <queue>
#include <ranges>

#include "platform/base/random.h"
#include "platform/runtime/parallel.h"
#include "tamber-index/vector/record.h"

namespace tamber {
namespace {

using Links = std::vector<ScoredVector>;

// Orders by distance; NaN is farthest. A function object, so that heap operations can inline it.
constexpr struct {
  bool operator()(const ScoredVector& x, const ScoredVector& y) const {
    return x.distance < y.distance || (std::isnan(y.distance) && !std::isnan(x.distance));
  }
} nearer;

// The vectors visited by a search. clear() only resets the bits that were set, so it is cheap to reuse.
class Visited {
 public:
  explicit Visited(size_t count) : bits_((count + 63) / 64) {}
  // Returns false if it was visited before.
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

// Greedy search: moves to the nearest neighbour as long as that is nearer. `View` is one level of a graph, seen from
// the query vector, with neighbours(of) and distances(of, to).
template <class View>
ScoredVector descend(ScoredVector at, View& view) {
  std::vector<float> scores;
  while (true) {
    ScoredVector best = at;
    std::span<const uint32_t> next = view.neighbours(at.position);
    scores.resize(next.size());
    view.distances(next, scores.data());
    for (size_t i = 0; i < next.size(); ++i)
      if (scores[i] < best.distance) best = {next[i], scores[i]};
    if (best.position == at.position) return at;
    at = best;
  }
}

// Best-first search with `width` candidates (ef). Stops when all `width` allowed results are nearer than every
// unexplored candidate. Returns the results, nearest first.
template <class View>
Links explore(ScoredVector entry, size_t width, View& view, const std::function<bool(uint32_t)>& allowed,
              Visited& visited) {
  auto farther = [](const ScoredVector& x, const ScoredVector& y) { return nearer(y, x); };
  std::priority_queue<ScoredVector, std::vector<ScoredVector>, decltype(farther)> open(farther);
  Links results;  // max-heap: the farthest on top
  auto offer = [&](const ScoredVector& vector) {
    if (allowed && !allowed(vector.position)) return;
    results.push_back(vector);
    std::ranges::push_heap(results, nearer);
    if (results.size() <= width) return;
    std::ranges::pop_heap(results, nearer);
    results.pop_back();
  };
  visited.insert(entry.position);
  open.push(entry);
  offer(entry);
  std::vector<uint32_t> fresh;
  std::vector<float> scores;
  while (!open.empty()) {
    ScoredVector next = open.top();
    if (results.size() == width && nearer(results.front(), next)) break;
    open.pop();
    fresh.clear();
    for (uint32_t neighbour : view.neighbours(next.position))
      if (visited.insert(neighbour)) fresh.push_back(neighbour);
    scores.resize(fresh.size());
    view.distances(fresh, scores.data());
    for (size_t i = 0; i < fresh.size(); ++i) {
      ScoredVector vector{fresh[i], scores[i]};
      if (results.size() == width && !nearer(vector, results.front())) continue;
      view.expect(vector.position);
      open.push(vector);
      offer(vector);
    }
    if (!open.empty()) view.fetch_neighbours(open.top().position);
  }
  visited.clear();
  std::ranges::sort_heap(results, nearer);
  return results;
}

// -- Building ---------------------------------------------------------------------------------------------------------

// The links of all vectors on one level, with fixed space for each. Only one thread at a time may change the links of a
// vector. Others may read them meanwhile, without a lock, and see a mix of old and new links. That is harmless: unused
// entries are 0, and vector 0 is on all levels.
class LinkTable {
 public:
  LinkTable(size_t count, size_t most)
      : count_(count), most_(most), places_(count * (most + 1)), distances_(count * most) {}

  size_t count() const { return count_; }
  size_t most() const { return most_; }

  void read(size_t row, std::vector<uint32_t>& links) const {
    const auto* places = &places_[row * (most_ + 1)];
    links.resize(places[0].load(std::memory_order_relaxed));
    for (size_t i = 0; i < links.size(); ++i) links[i] = places[i + 1].load(std::memory_order_relaxed);
  }

  void fetch(size_t row) const {
    tamber::fetch(reinterpret_cast<const uint8_t*>(&places_[row * (most_ + 1)]), (most_ + 1) * sizeof(uint32_t));
  }

  // Only for the thread that may change these links.
  Links read(size_t row) const {
    const auto* places = &places_[row * (most_ + 1)];
    Links links(places[0].load(std::memory_order_relaxed));
    for (size_t i = 0; i < links.size(); ++i)
      links[i] = {places[i + 1].load(std::memory_order_relaxed), distances_[row * most_ + i]};
    return links;
  }
  void write(size_t row, const Links& links) {
    auto* places = &places_[row * (most_ + 1)];
    for (size_t i = 0; i < links.size(); ++i) {
      places[i + 1].store(links[i].position, std::memory_order_relaxed);
      distances_[row * most_ + i] = links[i].distance;
    }
    places[0].store(static_cast<uint32_t>(links.size()), std::memory_order_relaxed);
  }

 private:
  size_t count_, most_;
  std::vector<std::atomic<uint32_t>> places_;  // for each vector: the number of links, then the links
  std::vector<float> distances_;
};

// Builds a graph in two phases. First half of the vectors are inserted in random order, those of the upper levels
// first: they give the graph its long links. Then the others are sorted by the region of the graph that they belong to,
// and inserted in that order: neighbours in this order are near each other, so most of what an insertion reads is in
// the cache. Inside this class, vectors are numbered in insertion order.
class GraphBuilder {
 public:
  GraphBuilder(const Quantizer& quantizer, const Codes& codes, const GraphParams& params)
      : quantizer_(quantizer), stored_(codes), params_(params), locks_(kLocks) {
    // Each level has 2/m of the vectors of the level below. The usual 1/m would do for navigation, but then distant
    // clusters often have no vector on level 1, and few links lead to them. Vector 0 is on all levels: it is the entry
    // point.
    std::vector<std::vector<uint32_t>> highest(params.max_level);
    order_.push_back(0);
    for (uint32_t vector = 1; vector < codes.count; ++vector) {
      double drawn = static_cast<double>(random_below(UINT32_MAX) + 1) / 0x1p32;
      double level = params.m > 2 ? -std::log(drawn) / std::log(params.m / 2.0) : params.max_level;
      highest[static_cast<size_t>(std::min<double>(level, params.max_level - 1))].push_back(vector);
    }
    for (size_t level = params.max_level; level-- > 0;) {
      std::ranges::shuffle(highest[level], thread_random());
      order_.insert(order_.end(), highest[level].begin(), highest[level].end());
      levels_.emplace_front(order_.size(), std::min<size_t>(level == 0 ? 2 * params.m : params.m, codes.count));
    }
  }

  Result<StoredGraph> build() {
    TRY(copy_codes());
    // Single-threaded at first, so that the first vectors find others to link to.
    size_t count = order_.size(), alone = std::min<size_t>(count, 100);
    size_t anywhere = std::max(alone, count / 2);
    if (levels_.size() > 1) anywhere = std::max(anywhere, levels_[1].count());
    insert(1, alone);
    TRY(insert_side_by_side(alone, anywhere));
    TRY(sort_by_place(anywhere));
    TRY(insert_side_by_side(anywhere, count));
    return store();
  }

 private:
  static constexpr size_t kLocks = 4096;  // each lock covers many vectors; no thread holds two at once

  // The graph as seen from a vector that is being inserted.
  struct View {
    View(const GraphBuilder& builder, uint32_t vector)
        : builder(builder), vector(vector), level(builder.levels_.size()) {
      distances({&at.position, 1}, &at.distance);
    }
    std::span<const uint32_t> neighbours(uint32_t of) {
      builder.levels_[level].read(of, links);
      return links;
    }
    void expect(uint32_t vector) const { builder.levels_[level].fetch(vector); }
    void fetch_neighbours(uint32_t) const {}
    void distances(std::span<const uint32_t> of, float* to) const {
      builder.quantizer_.between(builder.codes_, vector, of, to);
    }
    // Greedy search down to level `end`, inclusive.
    void go_down(size_t end) {
      while (level > end) {
        --level;
        at = descend(at, *this);
      }
    }

    const GraphBuilder& builder;
    uint32_t vector;
    size_t level;
    ScoredVector at{0, 0};
    std::vector<uint32_t> links;
  };

  // Copies the codes into insertion order.
  Result<> copy_codes() {
    codes_ = {};
    size_t width = quantizer_.code_bytes();
    MutableBuffer bytes(order_.size() * width);
    TRY(parallel_for(order_.size(), 10'000, [&](size_t begin, size_t end) -> Result<> {
      for (size_t i = begin; i < end; ++i)
        std::memcpy(bytes.data() + i * width, stored_.bytes.data() + order_[i] * width, width);
      return {};
    }));
    codes_ = quantizer_.open(stored_.partition, stored_.count, std::move(bytes).freeze());
    return {};
  }

  Result<> sort_by_place(size_t begin) {
    struct Place {
      uint32_t region, street, vector;
      auto operator<=>(const Place&) const = default;
    };
    std::vector<Place> places(order_.size() - begin);
    TRY(parallel_for(places.size(), 256, [&](size_t first, size_t last) -> Result<> {
      for (size_t i = first; i < last; ++i) {
        View view(*this, static_cast<uint32_t>(begin + i));
        view.go_down(2);
        uint32_t region = view.at.position;
        view.go_down(1);
        places[i] = {region, view.at.position, order_[begin + i]};
      }
      return {};
    }));
    std::ranges::sort(places);
    std::ranges::transform(places, order_.begin() + begin, &Place::vector);
    return copy_codes();
  }

  Result<> insert_side_by_side(size_t begin, size_t end) {
    return parallel_for(end - begin, 256, [&](size_t first, size_t last) -> Result<> {
      insert(begin + first, begin + last);
      return {};
    });
  }
  void insert(size_t begin, size_t end) {
    Visited visited(order_.size());
    for (size_t vector = begin; vector < end; ++vector) insert(static_cast<uint32_t>(vector), visited);
  }

  void insert(uint32_t vector, Visited& visited) {
    View view(*this, vector);
    std::vector<Links> chosen(std::ranges::count_if(levels_, [&](auto& level) { return vector < level.count(); }));
    view.go_down(chosen.size());
    while (view.level-- > 0) {
      Links links = explore(view.at, params_.ef_construction, view, nullptr, visited);
      view.at = links[0];
      choose(links, params_.m);
      std::lock_guard lock(locks_[vector % kLocks]);
      levels_[view.level].write(vector, links);
      chosen[view.level] = std::move(links);
    }
    // Add the links in the other direction. From here on, other threads can find this vector and change its links, too.
    for (size_t level = 0; level < chosen.size(); ++level)
      for (const ScoredVector& link : chosen[level]) {
        LinkTable& table = levels_[level];
        std::lock_guard lock(locks_[link.position % kLocks]);
        Links theirs = table.read(link.position);
        theirs.push_back({vector, link.distance});
        choose(theirs, table.most());
        table.write(link.position, theirs);
      }
  }

  // The HNSW neighbour selection heuristic: if there are too many links, keeps those in different directions, which are
  // nearer to the vector than to every link kept before. If vectors differ much in length, few links pass this test,
  // and many vectors become unreachable. So the nearest other links fill up to half of the space, without duplicates of
  // vectors that are linked already.
  void choose(Links& links, size_t most) const {
    if (links.size() <= most) return;
    std::ranges::sort(links, nearer);
    std::vector<uint32_t> linked_vectors;
    Links others;
    size_t count = 0;
    for (const ScoredVector& link : links) {
      if (count == most) break;
      constexpr size_t kAtOnce = 3;  // most candidates fail the first comparison
      float distances[kAtOnce];
      bool apart = true;
      for (size_t i = 0; apart && i < linked_vectors.size(); i += kAtOnce) {
        auto some = std::span(linked_vectors).subspan(i, std::min(kAtOnce, linked_vectors.size() - i));
        quantizer_.between(codes_, link.position, some, distances);
        for (size_t j = 0; j < some.size(); ++j) apart &= link.distance < distances[j];
      }
      if (!apart) {
        others.push_back(link);
        continue;
      }
      linked_vectors.push_back(link.position);
      links[count++] = link;
    }
    auto same = [&](uint32_t x, uint32_t y) {
      size_t width = quantizer_.code_bytes();
      return std::memcmp(codes_.bytes.data() + x * width, codes_.bytes.data() + y * width, width) == 0;
    };
    for (size_t i = 0; i < others.size() && count < most / 2; ++i) {
      uint32_t vector = others[i].position;
      if (std::ranges::any_of(linked_vectors, [&](uint32_t other) { return same(vector, other); })) continue;
      linked_vectors.push_back(vector);
      links[count++] = others[i];
    }
    links.resize(count);
  }

  StoredGraph store() const {
    std::vector<uint32_t> ids, neighbours, place(order_.size());
    std::vector<int32_t> offsets{0};
    std::vector<float> distances;
    std::vector<uint64_t> level_offsets{0};
    for (uint32_t vector = 0; vector < order_.size(); ++vector) place[order_[vector]] = vector;
    for (const LinkTable& level : levels_) {
      for (uint32_t id = 0; id < place.size(); ++id) {
        if (place[id] >= level.count()) continue;
        ids.push_back(id);
        // The nearest first: other programs look at few links where their search begins.
        Links links = level.read(place[id]);
        std::ranges::sort(links, nearer);
        for (const ScoredVector& link : links) {
          neighbours.push_back(order_[link.position]);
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
                       {"ef_construction", params_.ef_construction},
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
  const Codes& stored_;
  GraphParams params_;
  std::vector<uint32_t> order_;   // the stored number of each vector; each level is a prefix
  Codes codes_;                   // in this order
  std::deque<LinkTable> levels_;  // from level 0 on
  std::vector<std::mutex> locks_;
};

}  // namespace

const ArrowSchemaPtr& graph_schema() {
  static const auto* made =
      new ArrowSchemaPtr(schema({field("__vector_id", uint32()), field("__neighbors", list(item_field(uint32()))),
                                 field("_distance", list(item_field(float32())))}));
  return *made;
}

Result<StoredGraph> build_graph(const Quantizer& quantizer, const Codes& codes, const GraphParams& params) {
  return GraphBuilder(quantizer, codes, params).build();
}

// -- Searching --------------------------------------------------------------------------------------------------------

Result<GraphDescription> parse_graph_description(std::string_view text) {
  auto parse = [&]() -> Result<GraphDescription> {
    Json json = as_record(TRY(parse_json(text)), {"entry_point", "params", "level_offsets"});
    GraphDescription graph{TRY(get<uint32_t>(json, "entry_point"))};
    Json params = as_record(json.value("params", Json()), {"max_level", "m", "ef_construction", "prefetch_distance"});
    graph.params = {std::max<uint16_t>(TRY(get<uint16_t>(params, "max_level")), 1),
                    std::max(TRY(get<uint32_t>(params, "m")), 1u),
                    std::max(TRY(get<uint32_t>(params, "ef_construction")), 1u)};
    for (const Json& offset : json.value("level_offsets", Json())) {
      if (!offset.is_number_unsigned()) return fail(kIndexError, "level_offsets");
      graph.level_offsets.push_back(offset.get<uint64_t>());
    }
    return graph;
  };
  auto graph = parse();
  if (!graph)
    return fail(kIndexError,
                fmt::format("Failed to decode HNSW metadata: {}, json: {}", graph.error().message(), text));
  return graph;
}

Result<Graph> Graph::open(StoredGraph stored, uint32_t count) {
  auto damaged = [](std::string_view what) { return fail(kIndexError, fmt::format("a graph has wrong {}", what)); };
  auto description = TRY(parse_graph_description(stored.description));

  // Distances are needed only while a graph is built.
  std::vector<size_t> needed;
  for (size_t i = 0; i < stored.rows.columns.size(); ++i)
    if (stored.rows.schema->fields[i]->name != "_distance") needed.push_back(i);
  Graph graph;
  graph.rows_ = stored.rows.project(needed);
  const RecordBatch& rows = graph.rows_;
  const Array *ids = rows.find("__vector_id"), *links = rows.find("__neighbors");
  if (!ids || !links || ids->type->id != TypeId::UInt32 || links->type->id != TypeId::List ||
      links->type->item()->type->id != TypeId::UInt32)
    return damaged("columns");
  auto vectors = ids->as<uint32_t>();
  auto offsets = links->offsets<int32_t>();
  graph.neighbours_ = links->children[0]->as<uint32_t>();
  graph.count_ = count;
  uint64_t begin = 0;
  for (size_t i = 0; uint64_t end : description.level_offsets) {
    if (end < begin || end > rows.num_rows || (i == 0 && end != 0)) return damaged("level_offsets");
    if (i++ > 0) {
      Level level{vectors.subspan(begin, end - begin), offsets.subspan(begin, end - begin + 1)};
      for (size_t row = 0; row < level.ids.size(); ++row)
        if (level.ids[row] >= count || (row > 0 && level.ids[row] <= level.ids[row - 1])) return damaged("ids");
      graph.levels_.push_back(level);
    }
    begin = end;
  }
  // `count` ascending ids below `count` are all vectors.
  if (graph.levels_.empty() || graph.levels_[0].ids.size() != count) return damaged("level 0");
  for (uint32_t neighbour : graph.neighbours_)
    if (neighbour >= count) return damaged("neighbours");
  if (description.entry >= count) return damaged("entry_point");
  graph.entry_ = description.entry;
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
  struct View {
    const Graph& graph;
    const Scorer& scorer;
    const Codes& codes;
    size_t level = graph.levels_.size();
    std::span<const uint32_t> neighbours(uint32_t of) const { return graph.neighbours(level, of); }
    void expect(uint32_t vector) const { __builtin_prefetch(&graph.levels_[0].offsets[vector]); }
    void fetch_neighbours(uint32_t of) const {
      auto links = graph.neighbours(0, of);
      fetch(reinterpret_cast<const uint8_t*>(links.data()), links.size_bytes());
    }
    void distances(std::span<const uint32_t> of, float* to) const { scorer.some(codes, of, to); }
  } view{*this, scorer, codes};
  ScoredVector at{entry_, 0};
  view.distances({&at.position, 1}, &at.distance);
  while (--view.level > 0) at = descend(at, view);
  Visited visited(count_);
  return explore(at, width, view, allowed, visited);
}

}  // namespace tamber
