#include "tamber-index/vector/ivf.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

#include "platform/arrow/compute.h"
#include "tamber-core/projection.h"
#include "tamber-index/vector/build.h"
#include "tamber-index/vector/record.h"
#include "tamber-linalg/normalize.h"

namespace tamber {
namespace {

// A partition in memory.
struct Partition {
  Buffer row_ids;
  Codes codes;
  std::optional<Graph> graph;
};
size_t memory_size(const Partition& partition) {
  return sizeof partition + partition.row_ids.size() + partition.codes.bytes.size() + partition.codes.terms.size() +
         (partition.graph ? partition.graph->memory() : 0);
}

// Fast membership test of a row set: remembers the last fragment, since neighbouring rows are mostly in the same one.
class RowTest {
 public:
  explicit RowTest(const RowIdTreeMap* rows) : rows_(rows) {}
  bool operator()(uint64_t row) {
    if (!rows_) return row != kNoRow;
    if (uint32_t fragment = fragment_of(row); !known_ || fragment != fragment_) {
      fragment_ = fragment;
      found_ = rows_->find(fragment);
      known_ = true;
    }
    return found_ && found_->contains(offset_of(row));
  }

 private:
  const RowIdTreeMap* rows_;
  const FragmentRows* found_ = nullptr;
  uint32_t fragment_ = 0;
  bool known_ = false;
};

// The top-k rows so far.
class NearestRows {
 public:
  // For `moves` see VectorQuery.
  NearestRows(uint64_t count, DistanceRange range, const RowIdTreeMap* allowed, const RowMoves* moves)
      : count_(count), range_(range), allowed_(allowed), moves_(moves) {}

  // Checks the prefilter only for rows that are near enough, which few are.
  void offer(std::span<const float> distances, const uint64_t* row_ids) {
    for (size_t i = 0; i < distances.size(); ++i) {
      float distance = distances[i];
      // Ties: a later row can't replace the k-th, so its prefilter needn't be checked.
      if (distance > limit_ || (distance == limit_ && !moves_ && row_ids[i] > rows_.front().id)) continue;
      if (!in_range(distance) || !allowed_(row_ids[i])) continue;
      Row row{distance, row_ids[i], moves_ ? moves_->now(row_ids[i]) : row_ids[i]};
      if (rows_.size() == count_) {
        if (!nearer(row, rows_.front())) continue;
        std::ranges::pop_heap(rows_, nearer);
        rows_.pop_back();
      }
      rows_.push_back(row);
      std::ranges::push_heap(rows_, nearer);
      if (rows_.size() == count_ && !std::isnan(rows_.front().distance)) limit_ = rows_.front().distance;
    }
  }

  // The rows, nearest first.
  RecordBatch finish(const ArrowSchemaPtr& schema) {
    std::ranges::sort_heap(rows_, nearer);
    std::vector<uint64_t> ids;
    std::vector<float> distances;
    for (const Row& row : rows_) {
      ids.push_back(row.id);
      distances.push_back(row.distance);
    }
    return {schema, rows_.size(), {make_fixed(uint64(), std::move(ids)), make_fixed(float32(), std::move(distances))}};
  }

 private:
  struct Row {
    float distance;
    uint64_t id;
    uint64_t address;  // the present one
  };
  // NaN is farthest. Equally near rows are ordered by address, so that a search for more rows begins with the same
  // ones.
  static bool nearer(const Row& x, const Row& y) {
    if (x.distance < y.distance || x.distance > y.distance) return x.distance < y.distance;
    bool x_unknown = std::isnan(x.distance), y_unknown = std::isnan(y.distance);
    return x_unknown == y_unknown ? x.address < y.address : y_unknown;
  }
  bool in_range(float distance) const {
    return (!range_.lower || distance >= *range_.lower) && (!range_.upper || distance < *range_.upper);
  }

  uint64_t count_;
  DistanceRange range_;
  RowTest allowed_;
  const RowMoves* moves_;
  float limit_ = NAN;      // distance of the k-th row: farther rows are skipped; NaN until there are k rows
  std::vector<Row> rows_;  // max-heap: the farthest on top
};

// The parameters that rebuild the index. IVF_HNSW_FLAT can only be read, so it is rebuilt without graphs.
VectorParams params_to_build(VectorParams params) {
  if (params.codes == VectorParams::Codes::Flat) params.graph.reset();
  return params;
}

class VectorIndex final : public Index {
 public:
  VectorIndex(VectorFiles files, const IndexFolder& folder)
      : Index({.type = type_name(files.model.params),
               .params = params_to_build(files.model.params),
               .memory = memory_of(files.model),
               .loss = files.loss}),
        files_(std::move(files)),
        store_(folder.store),
        path_(folder.path),
        cache_(folder.cache) {}

  Result<BatchTasksPtr> rank(const RankQuery& query, RowSet allowed, const TaskContext& context) const override;
  Result<RoaringBitmap> fragments() const override {
    RoaringBitmap fragments;
    for (size_t partition = 0; partition < files_.lengths.size(); ++partition) {
      StoredPartition stored = TRY(files_.read(partition));
      for (uint64_t row : stored.row_ids.as<uint64_t>())
        if (row != kNoRow) fragments.insert(fragment_of(row));
    }
    return fragments;
  }

  Result<std::string> statistics() const override;

  const VectorFiles& files() const { return files_; }
  const StoreTraits& store() const { return store_->traits(); }

  Result<std::shared_ptr<const Partition>> load(uint32_t partition) const {
    return cache_.get_or_load<Partition>(std::to_string(partition), [&]() -> Result<Partition> {
      auto stored = TRY(files_.read(partition));
      auto count = static_cast<uint32_t>(stored.size());
      Partition loaded{stored.row_ids, files_.model.quantizer->open(partition, count, stored.codes), {}};
      if (stored.graph) loaded.graph = TRY(Graph::open(*std::move(stored.graph), count));
      return loaded;
    });
  }
  // Null if the partition is not in the cache.
  std::shared_ptr<const Partition> find_loaded(uint32_t partition) const {
    return cache_.get<Partition>(std::to_string(partition));
  }

 private:
  static size_t memory_of(const VectorModel& model) {
    // Centroids are in memory three times: as stored, row by row, and in panels.
    size_t floats = model.partitions->count() * model.partitions->dimension() * sizeof(float);
    size_t words = model.quantizer->stored.codebook ? sliced_size(*model.quantizer->stored.codebook) : 0;
    return 3 * (floats + words);
  }

  VectorFiles files_;
  ObjectStorePtr store_;
  StorePath path_;
  Cache cache_;
};

Result<std::string> VectorIndex::statistics() const {
  const VectorModel& model = files_.model;
  const VectorParams& params = model.params;
  Json distance = to_text(params.distance), partitions = Json::array(), centroids = Json::array();
  for (uint32_t length : files_.lengths) partitions.push_back({{"size", length}});
  ArrayPtr items = TRY(cast(model.centroids->children[0], float32()));
  for (size_t i = 0; i < model.centroids->length; ++i)
    centroids.push_back(items->as<float>().subspan(i * model.dimension(), model.dimension()));

  // The sub-index of each partition: codes, and a graph if there is one.
  Json inside = files_.graph.empty() ? Json::object() : TRY(parse_json(files_.graph));
  inside.update(TRY(parse_json(model.quantizer->stored.description)));
  bool products = params.codes == VectorParams::Codes::Product;
  inside["index_type"] = params.graph ? "HNSW" : products ? "PQ" : "FLAT";
  // Normalized vectors are compared by L2.
  inside["metric_type"] = products && params.distance == DistanceType::Cosine ? Json("l2") : distance;
  for (const char* large : {"codebook", "codebook_position", "codebook_tensor"}) inside.erase(large);

  return Json{{"centroids", std::move(centroids)},
              {"index_type", info.type},
              {"loss", files_.loss ? Json(*files_.loss) : Json()},
              {"metric_type", distance},
              {"num_partitions", model.centroids->length},
              {"partitions", std::move(partitions)},
              {"sub_index", std::move(inside)},
              {"uri", path_.child("index.idx").text()},
              {"uuid", path_.name()}}
      .dump(-1, ' ', false, Json::error_handler_t::replace);
}

// A partition to search; `partition` is null if it must be read first.
struct Probe {
  uint32_t number;
  std::shared_ptr<const Partition> partition;
};

// The state of one search, shared by its parallel tasks.
struct Search {
  const VectorIndex* index;
  ScorerPtr scorer;
  VectorQuery query;
  RowSet allowed;
  std::shared_ptr<Counters> counters;
  ArrowSchemaPtr schema = platform::schema({row_id_field(), field("_distance", float32())});

  // Whether to use the graph, or to compare all vectors (brute force). If a prefilter allows few rows, a graph search
  // finds mostly others. And one row found by a graph costs as much as comparing many in sequence.
  bool has_many(std::span<const uint64_t> row_ids, uint64_t width) const {
    constexpr size_t kSample = 500, kFew = 10, kSideBySide = 32;
    RowTest is_allowed(allowed.get());
    size_t count = std::min(kSample, row_ids.size()), num_allowed = 0;
    for (size_t i = 0; i < count; ++i) num_allowed += is_allowed(row_ids[i * row_ids.size() / count]);
    return num_allowed * kFew >= count && num_allowed * row_ids.size() >= kSideBySide * width * count;
  }

  Result<RecordBatch> run(std::span<const Probe> probes) const {
    constexpr size_t kRows = 1024;
    float distances[kRows];
    NearestRows nearest(query.count, query.range, allowed.get(), query.moves.get());
    for (const Probe& probe : probes) {
      if (!probe.partition) count(counters, "parts_loaded", 1);
      auto partition = probe.partition ? probe.partition : TRY(index->load(probe.number));
      auto row_ids = partition->row_ids.as<uint64_t>();
      uint64_t width = std::max(query.ef_search.value_or(query.count + query.count / 2), query.count);
      width = std::min<uint64_t>(width, row_ids.size());
      // With a lower bound, a graph may find only rows that are too near.
      if (partition->graph && !query.range.lower && has_many(row_ids, width)) {
        RowTest is_allowed(allowed.get());
        auto results = partition->graph->search(*scorer, partition->codes, width,
                                                [&](uint32_t i) { return is_allowed(row_ids[i]); });
        // With fewer results, some rows may be unreachable in the graph: compare all.
        if (results.size() == width) {
          for (const ScoredVector& vector : results) nearest.offer({&vector.distance, 1}, &row_ids[vector.position]);
          continue;
        }
      }
      count(counters, "index_comparisons", row_ids.size());
      for (size_t at = 0; at < row_ids.size(); at += kRows) {
        size_t count = std::min(kRows, row_ids.size() - at);
        scorer->range(partition->codes, at, count, distances);
        nearest.offer({distances, count}, row_ids.data() + at);
      }
    }
    return nearest.finish(schema);
  }
};

class SearchTasks final : public BatchTasks {
 public:
  SearchTasks(std::shared_ptr<const Search> search, std::vector<uint32_t> partitions)
      : search_(std::move(search)), partitions_(std::move(partitions)) {}

  // Groups partitions into tasks that are worth a thread switch. Each partition that must be read first is a task of
  // its own, so that reads run in parallel.
  Result<std::optional<BatchWork>> next() override {
    constexpr size_t kBytes = 256 << 10;
    const VectorFiles& files = search_->index->files();
    size_t width = files.model.quantizer->code_bytes(), bytes = 0;
    std::vector<Probe> probes;
    while (at_ < partitions_.size() && bytes < kBytes) {
      uint32_t number = partitions_[at_];
      auto partition = search_->index->find_loaded(number);
      if (!partition && !probes.empty()) break;
      ++at_;
      bytes += partition ? files.lengths[number] * width : kBytes;
      probes.push_back({number, std::move(partition)});
    }
    if (probes.empty()) return std::nullopt;
    return BatchWork([search = search_, probes = std::move(probes)] { return search->run(probes); });
  }
  size_t at_once() const override {
    const StoreTraits& store = search_->index->store();
    return store.remote ? std::max(store.at_once, compute_width()) : compute_width();
  }

 private:
  std::shared_ptr<const Search> search_;
  std::vector<uint32_t> partitions_;
  size_t at_ = 0;
};

Result<BatchTasksPtr> VectorIndex::rank(const RankQuery& asked, RowSet allowed, const TaskContext& context) const {
  const auto* query = std::get_if<VectorQuery>(&asked);
  if (!query) return fail(kNotSupported, "a vector index does not rank texts");
  const VectorModel& model = files_.model;
  ArrayPtr vector = query->vector;
  if (*vector->type != *model.item()) vector = TRY(cast(vector, model.item()));
  if (vector->length != model.dimension())
    return fail(kInvalidInput, fmt::format("Centroids and vectors have different dimensions: {} != {}",
                                           model.dimension(), vector->length));
  if (model.params.distance == DistanceType::Cosine) vector = TRY(normalize_vector(*vector));

  const Centroids& centroids = *model.partitions;
  std::vector<float> distances(centroids.count());
  Buffer floats = to_float32(*vector);
  if (model.params.distance == DistanceType::Dot) {
    // For dot products, choose centroids by dot product, not by distance: those with a greater length may have the
    // greatest products.
    centroids.products(floats.as<float>().data(), distances.data());
    for (float& distance : distances) distance = -distance;
  } else {
    centroids.distances(floats.as<float>().data(), distances.data());
  }
  std::vector<uint32_t> partitions(centroids.count());
  std::iota(partitions.begin(), partitions.end(), 0);
  size_t end = std::min<uint64_t>(query->partitions.end, partitions.size());
  size_t begin = std::min<uint64_t>(query->partitions.begin, end);
  // Ties are broken by partition number, so that consecutive queries over ranges of partitions miss none.
  std::ranges::partial_sort(partitions, partitions.begin() + end, {}, [&](uint32_t i) {
    bool unknown = std::isnan(distances[i]);
    return std::tuple(unknown, unknown ? 0 : distances[i], i);
  });
  auto search = std::make_shared<Search>(this, TRY(model.quantizer->scorer(*vector)), *query, std::move(allowed),
                                         context.counters);
  search->query.count = std::min(query->count, files_.num_rows());
  if (search->query.count == 0) begin = end;
  if (query->partitions.begin == 0 && end > 0) {
    count(context.counters, "deltas_searched", 1);
    count(context.counters, "partitions_ranked", partitions.size());
  }
  count(context.counters, "partitions_searched", end - begin);
  return std::make_unique<SearchTasks>(std::move(search),
                                       std::vector(partitions.begin() + begin, partitions.begin() + end));
}

bool same_model(const VectorModel& x, const VectorModel& y) {
  auto words = [](const VectorModel& model) { return model.quantizer->stored.codebook; };
  return type_name(x.params) == type_name(y.params) && x.params.distance == y.params.distance &&
         equal(*x.centroids, *y.centroids) && x.quantizer->stored.description == y.quantizer->stored.description &&
         (!words(x) || equal(*words(x), *words(y)));
}

}  // namespace

Result<IndexPtr> open_vector_index(const IndexFolder& folder) {
  return std::make_shared<const VectorIndex>(TRY(VectorFiles::open(folder)), folder);
}

Result<RecordBatch> read_partition(const Index& index, uint32_t number, bool with_codes) {
  const auto* vectors = dynamic_cast<const VectorIndex*>(&index);
  if (!vectors) return fail(kNotSupported, fmt::format("an index of type {} has no partitions", index.info.type));
  const VectorFiles& files = vectors->files();
  if (number >= files.lengths.size())
    return fail(kIndexError, fmt::format("partition {} of {}", number, files.lengths.size()));
  StoredPartition stored = TRY(files.read(number));
  size_t count = stored.size();
  ArrayPtr row_ids = make_fixed(uint64(), count, stored.row_ids);
  if (!with_codes) return RecordBatch{schema({row_id_field()}), count, {std::move(row_ids)}};
  const ArrowFieldPtr& column = files.model.quantizer->stored.column;
  ArrayPtr items = make_fixed(column->type->item()->type, count * column->type->size, stored.codes);
  return RecordBatch{schema({row_id_field(), column}),
                     count,
                     {std::move(row_ids), make_fixed_list(column->type, count, std::move(items))}};
}

Result<bool> rewrite_vector_index(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                                  const TaskContext& context) {
  std::vector<const VectorFiles*> files;
  for (const IndexPart& part : parts) files.push_back(&static_cast<const VectorIndex&>(*part.index).files());
  const VectorModel& model = files[0]->model;
  // Codes of different models can't be mixed.
  for (const VectorFiles* other : files)
    if (other != files[0] && !same_model(model, other->model)) return false;
  std::optional<EncodedRows> encoded;
  if (added) encoded = TRY(EncodedRows::begin(model, added->rows, context));
  auto writer = TRY(VectorWriter::create(into, model));
  size_t width = model.quantizer->code_bytes();
  for (size_t partition = 0; partition < model.centroids->length; ++partition) {
    std::vector<uint64_t> row_ids;
    std::vector<uint8_t> codes;
    std::optional<StoredGraph> graph;
    for (size_t i = 0; i < parts.size(); ++i) {
      auto stored = TRY(files[i]->read(partition));
      auto ids = stored.row_ids.as<uint64_t>();
      for (size_t row = 0; row < ids.size(); ++row) {
        uint64_t now = parts[i].moves->now(ids[row]);
        if (now == kNoRow) continue;
        row_ids.push_back(now);
        codes.insert(codes.end(), stored.codes.data() + row * width, stored.codes.data() + (row + 1) * width);
      }
      // Nodes of a graph are row positions, so it stays valid only if no row was removed or added. Otherwise it is
      // rebuilt: deleted rows can't stay as nodes, since other programs would return them.
      if (parts.size() == 1 && !added && row_ids.size() == ids.size()) graph = std::move(stored.graph);
    }
    if (encoded) TRY(encoded->next(row_ids, codes));
    TRY(writer->add({Buffer::adopt(std::move(row_ids)), Buffer::adopt(std::move(codes)), std::move(graph)}));
  }
  TRY(writer->finish(files[0]->loss));
  return true;
}

}  // namespace tamber
