#include "tamber-index/vector/build.h"

#include <fmt/format.h>

#include <chrono>

#include "platform/arrow/list.h"
#include "platform/base/log.h"
#include "platform/base/memory_limits.h"
#include "platform/engine/sort.h"
#include "tamber-core/projection.h"
#include "tamber-index/vector/flat.h"
#include "tamber-index/vector/ivf.h"
#include "tamber-index/vector/product.h"
#include "tamber-index/vector/scalar.h"
#include "tamber-linalg/kmeans.h"
#include "tamber-linalg/normalize.h"
#include "tamber-linalg/vector_column.h"

namespace tamber {
namespace {

using CodeKind = VectorParams::Codes;

constexpr size_t kSortMemory = size_t(1) << 30;
constexpr size_t kQuantizerSample = 65536;

// Logs the begin of a long step, and its duration at the end.
template <class Step>
auto log_step(LogTarget target, std::string_view begin, std::string_view end, Step&& step) {
  log(LogLevel::Info, target, "{}", begin);
  auto started = std::chrono::steady_clock::now();
  auto result = step();
  std::chrono::duration<float> seconds = std::chrono::steady_clock::now() - started;
  log(LogLevel::Info, target, "{} in {:02} seconds", end, seconds.count());
  return result;
}

// -- Vectors that can be indexed --------------------------------------------------------------------------------------

struct CleanVectors {
  ArrayPtr vectors;            // fixed-size lists without nulls, of the index's item type
  std::vector<uint32_t> rows;  // the row of the column that each vector is from
};

// NaN and infinity have all exponent bits set.
template <class Bits>
bool is_finite(const uint8_t* items, size_t count, Bits exponent) {
  bool finite = true;
  for (size_t i = 0; i < count; ++i) {
    Bits item;
    std::memcpy(&item, items + i * sizeof item, sizeof item);
    finite &= (item & exponent) != exponent;
  }
  return finite;
}

// Extracts the vectors of a column of vectors or lists of vectors, normalized for cosine. Drops nulls and vectors with
// NaN or infinity; for cosine that includes vectors of zeros.
Result<CleanVectors> clean(const ArrayPtr& column, DistanceType distance) {
  CleanVectors clean{column};
  std::vector<uint32_t> rows;
  if (column->type->id == TypeId::List) {
    auto offsets = column->offsets<int32_t>();
    for (uint32_t row = 0; row < column->length; ++row)
      for (int32_t i = offsets[row]; column->is_valid(row) && i < offsets[row + 1]; ++i) rows.push_back(row);
    clean.vectors = trimmed(*TRY(without_hidden_items(*column)))->children[0];
  }
  if (clean.vectors->type->item()->type->id == TypeId::Int8) clean.vectors = TRY(vectors_to_float(clean.vectors));
  if (distance == DistanceType::Cosine)
    clean.vectors = with_validity(*TRY(normalize_vectors(*clean.vectors)), clean.vectors->validity);

  const Array& items = *clean.vectors->children[0];
  size_t dimension = clean.vectors->type->size;
  auto usable = [&](size_t i) {
    if (clean.vectors->is_null(i)) return false;
    if (items.validity.present())
      for (size_t j = 0; j < dimension; ++j)
        if (items.is_null(i * dimension + j)) return false;
    const uint8_t* vector = items.values.data() + i * dimension * *byte_width(*items.type);
    switch (items.type->id) {
      case TypeId::Float16: return is_finite<uint16_t>(vector, dimension, 0x7c00);
      case TypeId::Float32: return is_finite<uint32_t>(vector, dimension, 0x7f800000);
      case TypeId::Float64: return is_finite<uint64_t>(vector, dimension, 0x7ff0000000000000);
      default: return true;
    }
  };
  std::vector<uint32_t> positions;
  for (uint32_t i = 0; i < clean.vectors->length; ++i)
    if (usable(i)) positions.push_back(i);
  if (positions.size() < clean.vectors->length) clean.vectors = TRY(take(*clean.vectors, positions));
  clean.vectors = TRY(make_vectors(
      make_fixed(clean.vectors->children[0]->type, positions.size() * dimension, clean.vectors->children[0]->values),
      static_cast<int32_t>(dimension)));
  clean.rows = std::move(positions);
  if (column->type->id == TypeId::List)
    for (uint32_t& row : clean.rows) row = rows[row];
  return clean;
}

// -- Encoding ---------------------------------------------------------------------------------------------------------

constexpr std::string_view kPartition = "__ivf_part_id", kLoss = "__loss";

// Looks up precomputed partitions. Drops rows that have none.
Result<std::vector<uint32_t>> look_up_partitions(const VectorModel& model, const Array& row_ids, CleanVectors& clean) {
  std::vector<uint32_t> partitions, assigned;
  auto ids = row_ids.as<uint64_t>();
  for (uint32_t i = 0; i < clean.rows.size(); ++i) {
    auto entry = model.params.precomputed_partitions->find(ids[clean.rows[i]]);
    if (entry == model.params.precomputed_partitions->end()) continue;
    if (entry->second >= model.params.partitions)
      return fail(kIndexError, fmt::format("row {} belongs to partition {} of {}", entry->first, entry->second,
                                           model.params.partitions));
    partitions.push_back(entry->second);
    assigned.push_back(i);
  }
  if (assigned.size() == clean.rows.size()) return partitions;
  log(LogLevel::Info, log_target::kVectorBuilder, "Filter out rows without valid partition IDs: null_count={}",
      clean.rows.size() - assigned.size());
  clean.vectors = TRY(take(*clean.vectors, assigned));
  for (uint32_t& i : assigned) i = clean.rows[i];
  clean.rows = std::move(assigned);
  return partitions;
}

// Finds the partition of each vector, and the distance to its centroid. If no centroid is finite, that is the first
// partition.
void choose_partitions(const Centroids& centroids, const Buffer& vectors, std::vector<uint32_t>& partitions,
                       std::vector<float>& distances) {
  centroids.nearest(vectors.as<float>().data(), partitions.size(), centroids.dimension(), partitions.data(),
                    distances.data());
  std::ranges::replace(partitions, Centroids::kNone, 0);
}

// Maps vectors and row ids to partitions, row ids and codes.
class EncodeNode final : public MapNode {
 public:
  EncodeNode(PlanNodePtr rows, VectorModel model)
      : MapNode(std::move(rows)),
        model_(std::move(model)),
        schema_(platform::schema(
            {field(std::string(kPartition), uint32(), false), row_id_field(),
             field(std::string(kLoss), float32(), false),
             field("code", fixed_size_binary(static_cast<int32_t>(model_.quantizer->code_bytes())), false)})) {}
  std::string describe() const override { return "VectorCodes"; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [model = model_, schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      CleanVectors vectors = TRY(clean(batch.columns[0], model.params.distance));
      std::vector<uint32_t> partitions;
      if (model.params.precomputed_partitions) partitions = TRY(look_up_partitions(model, *batch.columns[1], vectors));
      const Array& items = *vectors.vectors->children[0];
      Buffer floats = to_float32(items);
      size_t count = vectors.rows.size();
      std::vector<float> distances(count);
      if (!model.params.precomputed_partitions) {
        partitions.resize(count);
        choose_partitions(*model.partitions, floats, partitions, distances);
      }
      MutableBuffer codes(count * model.quantizer->code_bytes());
      model.quantizer->encode({count, items, floats.as<float>().data(), partitions.data()}, codes.data());
      ArrayPtr row_ids = TRY(take(*batch.columns[1], vectors.rows));
      return RecordBatch{
          schema,
          count,
          {make_fixed(uint32(), std::move(partitions)), std::move(row_ids), make_fixed(float32(), std::move(distances)),
           make_fixed(schema->fields[3]->type, count, std::move(codes).freeze())}};
    };
  }

 private:
  VectorModel model_;
  ArrowSchemaPtr schema_;
};

// Maps precomputed codes to the same columns.
class PrecomputedNode final : public MapNode {
 public:
  static Result<PlanNodePtr> make(const VectorModel& model, const ArrowSchemaPtr& result) {
    const ArrowSchema& given = *model.params.precomputed_codes->schema();
    const ArrowField& codes = *model.quantizer->stored.column;
    std::vector<size_t> columns;
    for (const auto& [name, type] :
         {std::pair<std::string_view, TypePtr>(kPartition, uint32()), {kRowId, uint64()}, {codes.name, codes.type}}) {
      auto at = given.index_of(name);
      if (!at || !is_like(*given.fields[*at]->type, *type))
        return fail(kIndexError, fmt::format("precomputed codes need a column {} of {}", name, type->display()));
      columns.push_back(*at);
    }
    return std::make_shared<const PrecomputedNode>(model, std::move(columns), result);
  }
  PrecomputedNode(const VectorModel& model, std::vector<size_t> columns, ArrowSchemaPtr schema)
      : MapNode(model.params.precomputed_codes),
        partitions_(model.params.partitions),
        columns_(std::move(columns)),
        schema_(std::move(schema)) {}
  std::string describe() const override { return "PrecomputedCodes"; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [partitions = partitions_, at = columns_, schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      const ArrayPtr &partition_ids = batch.columns[at[0]], &row_ids = batch.columns[at[1]],
                     &codes = batch.columns[at[2]];
      if (partition_ids->null_count() + row_ids->null_count() + codes->null_count() > 0)
        return fail(kIndexError, "precomputed codes cannot be null");
      for (uint32_t partition : partition_ids->as<uint32_t>())
        if (partition >= partitions)
          return fail(kIndexError,
                      fmt::format("a precomputed code belongs to partition {} of {}", partition, partitions));
      size_t count = batch.num_rows;
      return RecordBatch{schema,
                         count,
                         {partition_ids, row_ids, make_fixed(float32(), std::vector<float>(count)),
                          make_fixed(schema->fields[3]->type, count, codes->children[0]->values)}};
    };
  }

 private:
  // The items of lists may have any name.
  static bool is_like(const DataType& given, const DataType& wanted) {
    if (wanted.id != TypeId::FixedSizeList) return given == wanted;
    return given.id == wanted.id && given.size == wanted.size && *given.item()->type == *wanted.item()->type;
  }

  uint32_t partitions_;
  std::vector<size_t> columns_;  // of the input: partition, row id, code
  ArrowSchemaPtr schema_;
};

// -- Learning ---------------------------------------------------------------------------------------------------------

// Takes `count` evenly spaced vectors.
Buffer spread(const Buffer& vectors, size_t dimension, size_t count) {
  size_t bytes = dimension * sizeof(float), all = vectors.size() / bytes;
  if (count >= all) return vectors;
  MutableBuffer chosen(count * bytes);
  for (size_t i = 0; i < count; ++i)
    std::memcpy(chosen.data() + i * bytes, vectors.data() + i * all / count * bytes, bytes);
  return std::move(chosen).freeze();
}

Result<> check_params(const IndexedRows& rows, const VectorParams& params) {
  const TypePtr& column = rows.rows->schema()->fields[0]->type;
  auto vectors = TRY(vector_type(column));
  if (params.partitions == 0) return fail(kInvalidInput, "num_partitions must be greater than 0");
  if (params.sample_rate == 0 || params.iterations == 0 || params.codebook_iterations == 0)
    return fail(kInvalidInput, "an index cannot be trained without vectors or iterations");
  if (!vectors.in_lists && params.partitions > rows.num_rows)
    return fail(kIndexError,
                fmt::format("KMeans: can not train {} centroids with {} vectors, choose a smaller K (< {}) instead",
                            params.partitions, rows.num_rows, rows.num_rows));
  if (vectors.in_lists && params.distance != DistanceType::Cosine)
    return fail(kIndexError, "Build Vector Index: multivector type supports only cosine distance");
  bool bytes = vectors.item->id == TypeId::UInt8;
  if (bytes != (params.distance == DistanceType::Hamming) || (bytes && params.codes != CodeKind::Flat))
    return fail(kIndexError, fmt::format("Unsupported data type {} with distance type {}", vectors.item->display(),
                                         to_text(params.distance)));
  if (params.codes == CodeKind::Flat && vectors.item->id == TypeId::Int8)
    return fail(kIndexError, "Build Vector Index: invalid data type: Int8");
  if (params.older_files && params.codes == CodeKind::Flat)
    return fail(kIndexError, "Build Vector Index: older files have only quantized vectors");
  if (params.codes == CodeKind::Scalar && !params.graph)
    return fail(kIndexError, "Build Vector Index: scalar-quantized vectors need a graph");
  // This library could read such an index, but other programs can't.
  if (params.codes == CodeKind::Flat && params.graph)
    return fail(kIndexError, "Build Vector Index: invalid stages: a graph needs quantized vectors");
  if (params.graph && (params.graph->max_level == 0 || params.graph->m == 0 || params.graph->m > UINT16_MAX ||
                       params.graph->ef_construction == 0))
    return fail(kInvalidInput, "a graph needs levels, links and ef_construction");
  if (params.codes == CodeKind::Product) {
    if (params.sub_vectors == 0 || vectors.dimension % params.sub_vectors != 0)
      return fail(kInvalidInput, fmt::format("num_sub_vectors must divide vector dimension {}, but got {}",
                                             vectors.dimension, params.sub_vectors));
    if (params.bits != 4 && params.bits != 8)
      return fail(kIndexError, fmt::format("ProductQuantization: num_bits {} not supported", params.bits));
  }
  if (params.precomputed_partitions && !params.centroids)
    return fail(kIndexError, "precomputed_partitions_file requires centroids to be set");
  if (params.precomputed_codes) {
    if (!params.centroids || params.retrain)
      return fail(kIndexError, "precomputed_shuffle_buffers requires centroids to be set");
    if (params.precomputed_partitions)
      return fail(kIndexError, "precomputed_shuffle_buffers and precomputed_partitions_file are mutually exclusive");
    if (params.codes == CodeKind::Scalar || (params.codes == CodeKind::Product && !params.codebook))
      return fail(kIndexError, "precomputed_shuffle_buffers requires codebooks to be set");
  }
  // Int8 vectors are indexed as Float32.
  TypePtr item = vectors.item->id == TypeId::Int8 ? float32() : vectors.item;
  auto fits = [&](const ArrayPtr& given, size_t count) {
    return !given || (given->type->id == TypeId::FixedSizeList && *given->type->item()->type == *item &&
                      size_t(given->type->size) == vectors.dimension && given->length == count &&
                      given->null_count() + given->children[0]->null_count() == 0);
  };
  bool words_fit = params.codes != CodeKind::Product || fits(params.codebook, size_t(1) << params.bits);
  if (!fits(params.centroids, params.partitions) || !words_fit)
    return fail(kIndexError, fmt::format("Build Vector Index: the given centroids or words do not fit vectors of {} {}",
                                         vectors.dimension, item->display()));
  return {};
}

// Training runs k-means for the centroids and for each part of the codebook. This logs only one warning of empty
// clusters.
struct EmptyClusters {
  bool warned = false;
  void check(size_t empty, size_t clusters) { warned = warned || warn_of_empty_clusters(empty, clusters); }
};

Result<ArrayPtr> learn_centroids(const Buffer& vectors, const TypePtr& item, size_t dimension,
                                 const VectorParams& params, EmptyClusters& empty) {
  size_t width = dimension * floats_per_item(item->id);
  Buffer start = params.centroids ? to_float32(*params.centroids->children[0]) : Buffer();
  auto clusters = TRY(
      train_kmeans(spread(vectors, width, size_t(params.partitions) * params.sample_rate).as<float>(), width,
                   {.clusters = params.partitions, .max_iterations = params.iterations, .start = start.as<float>()}));
  empty.check(clusters.empty, params.partitions);
  return make_vectors(from_float32(clusters.centroids, item), static_cast<int32_t>(dimension));
}

Result<ArrayPtr> learn_codebook(const Buffer& vectors, const VectorModel& model, EmptyClusters& empty) {
  const VectorParams& params = model.params;
  size_t dimension = model.dimension();
  Buffer some = spread(vectors, dimension, (size_t(1) << params.bits) * 256);
  if (params.distance != DistanceType::Dot) {
    size_t count = some.size() / sizeof(float) / dimension;
    std::vector<uint32_t> partitions(count);
    std::vector<float> distances(count);
    choose_partitions(*model.partitions, some, partitions, distances);
    MutableBuffer rest(some.size());
    subtract_centroids(some.as<float>().data(), count, partitions.data(), *model.partitions, rest.as<float>());
    some = std::move(rest).freeze();
  }
  auto words =
      TRY(train_codebook(some.as<float>(), dimension, {params.sub_vectors, params.bits}, params.codebook_iterations));
  empty.check(words.empty, size_t(1) << params.bits);
  return make_vectors(from_float32(words.centroids, model.item()), static_cast<int32_t>(dimension));
}

Result<VectorModel> learn(const IndexedRows& rows, const VectorParams& params) {
  bool trained = params.centroids && !params.retrain;
  // A sample may have only half as many vectors as requested, and k-means needs at least one per centroid.
  size_t for_centroids = trained ? 0 : size_t(params.partitions) * std::max(params.sample_rate, 2u);
  bool quantized = params.codes != CodeKind::Flat && !params.codebook;
  size_t count = std::max(for_centroids, quantized ? kQuantizerSample : 0);
  // Small machines have room for fewer, but with less than 40 vectors each, centroids and codewords are poor.
  auto type = TRY(vector_type(rows.rows->schema()->fields[0]->type));
  size_t width = type.dimension * std::max(*byte_width(*type.item), floats_per_item(type.item->id) * sizeof(float));
  size_t least = 40 * std::max<size_t>(params.partitions, 256);
  count = std::min(count, std::max(kTrainingLimit.bytes() / width, least));
  if (type.in_lists && count > 0) {
    // Rows have several vectors each. Estimate how many by the median of some rows, since a few may have far more.
    ArrayPtr some = TRY(rows.sample(128));
    std::vector<size_t> vectors(some->length);
    for (uint32_t row : TRY(clean(some, params.distance)).rows) ++vectors[row];
    std::ranges::sort(vectors);
    size_t usual = vectors.empty() ? 1 : std::max<size_t>(vectors[vectors.size() / 2], 1);
    // Eight for each centroid: a sample may have half of the rows, and half of these fewer vectors.
    count = std::max<size_t>(128, std::max(count, size_t(8) * params.partitions) / usual + 1);
  }
  count = std::min<uint64_t>(count, rows.num_rows);
  auto sample = TRY(log_step(log_target::kIvf, fmt::format("Loading training data for IVF. Sample size: {}", count),
                             "Finished loading training data", [&] { return rows.sample(count); }));
  ArrayPtr vectors = TRY(clean(sample, params.distance)).vectors;
  sample = nullptr;
  const Array& items = *vectors->children[0];
  size_t dimension = vectors->type->size;
  if (!trained && vectors->length < params.partitions)
    return fail(kIndexError,
                fmt::format("KMeans: can not train {} centroids with {} vectors, choose a smaller K (< {}) instead",
                            params.partitions, vectors->length, vectors->length));
  Buffer floats = to_float32(items);
  ArrayPtr centroids = params.centroids;
  EmptyClusters empty;
  if (trained)
    log(LogLevel::Info, log_target::kIvf, "Pre-computed IVF centroids is provided, skip IVF training");
  else
    centroids = TRY(log_step(log_target::kIvf, "Start to train IVF model", "Trained IVF model",
                             [&] { return learn_centroids(floats, items.type, dimension, params, empty); }));
  auto model = TRY(VectorModel::make(params, std::move(centroids)));
  if (params.codes == CodeKind::Flat) {
    model.quantizer = TRY(flat_quantizer(params.distance, items.type, dimension));
  } else if (params.codes == CodeKind::Scalar) {
    model.quantizer = TRY(
        scalar_quantizer(params.distance, items.type, dimension, TRY(find_bounds(items, dimension, params.distance))));
  } else {
    ArrayPtr codebook = params.codebook;
    if (!codebook)
      codebook = TRY(log_step(log_target::kVectorBuilder, "Start to train quantizer", "Trained quantizer",
                              [&] { return learn_codebook(floats, model, empty); }));
    model.quantizer = TRY(product_quantizer(params.distance, items.type, dimension, {params.sub_vectors, params.bits},
                                            std::move(codebook), model.partitions));
  }
  return model;
}

}  // namespace

Result<EncodedRows> EncodedRows::begin(const VectorModel& model, const PlanNodePtr& rows, const TaskContext& context) {
  TaskContext own = context;
  if (!own.memory) own.memory = std::make_shared<MemoryPool>(kSortMemory);
  EncodedRows encoded;
  PlanNodePtr codes = std::make_shared<const EncodeNode>(rows, model);
  if (model.params.precomputed_codes) codes = TRY(PrecomputedNode::make(model, codes->schema()));
  encoded.stream_ = TRY(sort_plan(std::move(codes), {{.column = 0}})->execute(own));
  return encoded;
}

Result<> EncodedRows::next(std::vector<uint64_t>& row_ids, std::vector<uint8_t>& codes) {
  while (stream_) {
    if (at_ == batch_.num_rows) {
      auto batch = TRY(stream_->next());
      at_ = 0;
      batch_ = batch ? *std::move(batch) : RecordBatch{};
      if (!batch) stream_ = nullptr;
      continue;
    }
    auto partitions = batch_.column<uint32_t>(0);
    size_t end = std::upper_bound(partitions.begin() + at_, partitions.end(), partition_) - partitions.begin();
    auto ids = batch_.column<uint64_t>(1);
    row_ids.insert(row_ids.end(), ids.begin() + at_, ids.begin() + end);
    for (float distance : batch_.column<float>(2).subspan(at_, end - at_)) loss_ += distance;
    size_t width = batch_.columns[3]->type->size;
    const uint8_t* bytes = batch_.columns[3]->values.data();
    codes.insert(codes.end(), bytes + at_ * width, bytes + end * width);
    at_ = end;
    if (end < partitions.size()) break;
  }
  ++partition_;
  return {};
}

Result<> build_vector_index(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                            const TaskContext& context) {
  const auto* wanted = std::get_if<VectorParams>(&params);
  if (!wanted) return fail(kInvalidInput, "a vector index needs parameters");
  TRY(check_params(rows, *wanted));
  auto model = TRY(learn(rows, *wanted));
  if (wanted->precomputed_codes)
    log(LogLevel::Info, log_target::kVectorBuilder, "shuffle with precomputed shuffle buffers from {}",
        wanted->precomputed_codes->describe());
  else
    log(LogLevel::Info, log_target::kVectorBuilder, "shuffle column {} over dataset",
        rows.rows->schema()->fields[0]->name);
  if (rows.num_rows == 0) log(LogLevel::Info, log_target::kVectorBuilder, "no data to shuffle");
  auto encoded = TRY(EncodedRows::begin(model, rows.rows, context));
  auto writer = TRY(VectorWriter::create(into, model));
  for (size_t partition = 0; partition < model.centroids->length; ++partition) {
    log(LogLevel::Info, log_target::kVectorBuilder, "merging partition {}/{}", partition + 1, model.centroids->length);
    std::vector<uint64_t> row_ids;
    std::vector<uint8_t> codes;
    TRY(encoded.next(row_ids, codes));
    TRY(writer->add({Buffer::adopt(std::move(row_ids)), Buffer::adopt(std::move(codes))}));
  }
  return writer->finish(encoded.loss());
}

}  // namespace tamber
