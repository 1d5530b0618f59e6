/*
 * Translates between the index settings of this database and those of the table format beneath it.
 * For a new index, index_request looks up the column and lets Builder check its type, fill in the
 * settings that were left open and produce an IndexRequest; nothing is built here. For existing
 * indices, list_indices and index_statistics open what the dataset records and turn the stored
 * type name back into an IndexType. Both directions depend on the names in kTypes.
 */
#include "tamberdb/index.h"

#include <fmt/ranges.h>

#include <cmath>

#include "platform/base/log.h"
#include "platform/base/unicode.h"
#include "tamber-linalg/vector_column.h"
#include "tamber/commit/retry.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

// The order matters where a type has two names: to_text returns the first, while parse_index_type
// accepts both. The second ones match the kinds "LabelList" and "Inverted" that Builder requests,
// once in upper case.
constexpr std::pair<IndexType, std::string_view> kTypes[] = {{IndexType::IvfFlat, "IVF_FLAT"},
                                                             {IndexType::IvfPq, "IVF_PQ"},
                                                             {IndexType::IvfSq, "IVF_SQ"},
                                                             {IndexType::IvfHnswFlat, "IVF_HNSW_FLAT"},
                                                             {IndexType::IvfHnswPq, "IVF_HNSW_PQ"},
                                                             {IndexType::IvfHnswSq, "IVF_HNSW_SQ"},
                                                             {IndexType::BTree, "BTREE"},
                                                             {IndexType::Bitmap, "BITMAP"},
                                                             {IndexType::LabelList, "LABEL_LIST"},
                                                             {IndexType::LabelList, "LABELLIST"},
                                                             {IndexType::Fts, "FTS"},
                                                             {IndexType::Fts, "INVERTED"},
                                                             {IndexType::NGram, "NGRAM"}};

Result<const Field*> find_field(const Schema& schema, const std::string& column) {
  if (const Field* field = schema.field(column)) return field;
  std::vector<std::string> names;
  for (const Field& field : schema.fields) names.push_back(field.name);
  return fail(kArrow, fmt::format("Schema error: Unable to get field named \"{}\". Valid fields: {}", column, names));
}

bool is_label(TypeId id) { return id == TypeId::Utf8 || is_integer(id); }
// Duration is the one temporal type left out.
bool has_btree(TypeId id) {
  return id == TypeId::Boolean || id == TypeId::Utf8 || id == TypeId::FixedSizeBinary || is_integer(id) ||
         is_floating(id) || (is_temporal(id) && id != TypeId::Duration);
}

// Builds the table format's request for each index type.
struct Builder {
  // Both references are borrowed from index_request, so a Builder must not outlive that call.
  // std::visit picks the operator() for the index type that was asked for.
  const Dataset& dataset;
  const CreateIndexRequest& request;
  TypePtr type;  // of the column

  // For dictionary columns, the type of the values: texts from JavaScript usually come with a dictionary.
  static TypeId values(const DataType& type) { return type.id == TypeId::Dictionary ? type.value->id : type.id; }
  static bool is_list(TypeId id) { return id == TypeId::List || id == TypeId::LargeList; }

  // `kind` is the name that goes into the request, `shown` the one in the error message. They
  // differ for full-text search: "Inverted" and "FTS".
  Result<IndexRequest> scalar(std::string_view kind, std::string_view shown, bool possible, IndexParams params = {}) {
    if (!possible)
      return fail(kSchema, fmt::format("A {} index cannot be created on the field `{}` which has data type {}", shown,
                                       request.column, type->display()));
    return IndexRequest{request.column, kind, std::move(params), request.name, request.replace};
  }

  // Besides giving the dimension, this is the check that a column holds vectors at all.
  Result<VectorType> vectors(std::string_view shown) {
    if (auto found = vector_type(type)) return *found;
    return fail(kInvalidInput,
                fmt::format("An IVF {} index cannot be created on the column `{}` which has data type {}", shown,
                            request.column, type->display()));
  }
  Result<uint32_t> root_of_rows() {
    // A million rows give 1000 partitions. The cap comes before the cast, because converting a
    // double that is too large for uint32_t is undefined. An empty table still gets one partition.
    auto root = std::min(std::sqrt(static_cast<double>(TRY(dataset.count_rows()))), 4294967295.0);
    return std::max(static_cast<uint32_t>(root), 1u);
  }
  // HNSW works best with large partitions: one per 1.28 billion numbers.
  Result<uint32_t> partitions_of_graphs(size_t dimension) {
    // Applies only when the number of partitions is left open, as a given number skips this
    // method.
    if (type->id != TypeId::FixedSizeList)
      return fail(kSchema, fmt::format("Column '{}' is not a FixedSizeList", request.column));
    // 10 million rows of 768 numbers are 7.68 billion numbers, which gives 6 partitions. Smaller
    // tables come out at 0 and are raised to 1.
    uint64_t partitions = TRY(dataset.count_rows()) * dimension / 1'280'000'000;
    return static_cast<uint32_t>(std::clamp<uint64_t>(partitions, 1, UINT32_MAX));
  }
  // Prefers 16 numbers per part, then 8: dimension 768 gives 48 parts and dimension 24 gives 3.
  // Others, such as 100, get a single part and a warning.
  static uint32_t sub_vectors(size_t dimension) {
    if (dimension % 16 == 0) return static_cast<uint32_t>(dimension / 16);
    if (dimension % 8 == 0) return static_cast<uint32_t>(dimension / 8);
    log_warning(log_target::kIndexDefaults,
                "The dimension of the vector is not divisible by 8 or 16, which may cause "
                "performance degradation in PQ");
    return 1;
  }
  IndexRequest vector(VectorParams params) {
    return {request.column, "Vector", std::move(params), request.name, request.replace};
  }

  Result<IndexRequest> operator()(const AutoIndex&) {
    // Vectors have to be tried first. For other columns the choice is a BTree, also for texts:
    // full-text search must be asked for by name.
    if (vector_type(type)) return (*this)(IvfPqIndex{});
    if (has_btree(values(*type))) return (*this)(BTreeIndex{});
    return fail(kInvalidInput, fmt::format("there are no indices supported for the field `{}` with the data type {}",
                                           request.column, type->display()));
  }
  Result<IndexRequest> operator()(const BTreeIndex&) { return scalar("BTree", "BTree", has_btree(values(*type))); }
  Result<IndexRequest> operator()(const BitmapIndex&) { return scalar("Bitmap", "Bitmap", is_label(values(*type))); }
  Result<IndexRequest> operator()(const LabelListIndex&) {
    // The type is tested before item() is called, so only lists are asked for their items.
    // LargeList is not accepted here, unlike for full-text search.
    bool possible =
        (type->id == TypeId::List || type->id == TypeId::FixedSizeList) && is_label(values(*type->item()->type));
    return scalar("LabelList", "LabelList", possible);
  }
  Result<IndexRequest> operator()(const NGramIndex&) { return scalar("NGram", "NGram", is_text(values(*type))); }
  Result<IndexRequest> operator()(const FtsIndex& params) {
    // Takes a column of texts or of lists of texts. For a list, the type of its items decides.
    bool possible = is_text(values(is_list(type->id) ? *type->item()->type : *type));
    return scalar("Inverted", "FTS", possible, params);
  }

  Result<IndexRequest> operator()(const IvfFlatIndex& index) {
    // Called for its error only, since flat codes don't need the dimension.
    TRY(vectors("Flat"));
    uint32_t partitions = index.num_partitions ? *index.num_partitions : TRY(root_of_rows());
    return vector({.distance = index.distance_type, .codes = VectorParams::Codes::Flat, .partitions = partitions});
  }
  Result<IndexRequest> operator()(const IvfPqIndex& index) {
    size_t dimension = TRY(vectors("PQ")).dimension;
    uint32_t partitions = index.num_partitions ? *index.num_partitions : TRY(root_of_rows());
    // `codes` keeps the default of VectorParams here, as in the HNSW variant with PQ. Only the
    // flat and the scalar variants set it.
    return vector({.distance = index.distance_type,
                   .partitions = partitions,
                   .sub_vectors = index.num_sub_vectors ? *index.num_sub_vectors : sub_vectors(dimension),
                   .codebook_iterations = index.max_iterations});
  }
  template <class Index>
  Result<VectorParams> graph(const Index& index, size_t dimension) {
    // The rows are counted only if the caller gave no number.
    uint32_t partitions = index.num_partitions ? *index.num_partitions : TRY(partitions_of_graphs(dimension));
    return VectorParams{.distance = index.distance_type,
                        .graph = GraphParams{.m = index.m, .ef_construction = index.ef_construction},
                        .partitions = partitions,
                        .iterations = index.max_iterations,
                        .sample_rate = index.sample_rate};
  }
  Result<IndexRequest> operator()(const IvfHnswSqIndex& index) {
    VectorParams params = TRY(graph(index, TRY(vectors("HNSW SQ")).dimension));
    params.codes = VectorParams::Codes::Scalar;
    return vector(std::move(params));
  }
  Result<IndexRequest> operator()(const IvfHnswPqIndex& index) {
    size_t dimension = TRY(vectors("HNSW PQ")).dimension;
    VectorParams params = TRY(graph(index, dimension));
    params.sub_vectors = index.num_sub_vectors ? *index.num_sub_vectors : sub_vectors(dimension);
    return vector(std::move(params));
  }
};

}  // namespace

// Each IndexType needs an entry in kTypes, because the result of the search is used without a
// check for the end.
std::string_view to_text(IndexType type) {
  return std::ranges::find(kTypes, type, &std::pair<IndexType, std::string_view>::first)->second;
}

Result<IndexType> parse_index_type(std::string_view text) {
  // Upper and lower case make no difference, but the error repeats the text as it was given.
  auto found = std::ranges::find(kTypes, to_upper(text), &std::pair<IndexType, std::string_view>::second);
  if (found == std::end(kTypes))
    return fail(kInvalidInput, fmt::format("the input value {} is not a valid IndexType", text));
  return found->first;
}

// An index that can't be described is logged and left out, so that one bad entry doesn't hide the
// others. The exception is a version whose files were cleaned up: unless `may_lack_files` is set,
// that error goes to the caller, who would otherwise get an incomplete list without noticing.
Result<std::vector<IndexSummary>> list_indices(const Dataset& dataset, bool may_lack_files) {
  std::vector<IndexSummary> summaries;
  auto summary_of = [&](const IndexMetadata& record) -> Result<IndexSummary> {
    TableIndex index = TRY(open_index(dataset, record.name));
    // The last part stands for the whole index when its type is read.
    IndexType type = TRY(parse_index_type(index.parts.back().index->info.type));
    IndexSummary summary{record.name, type, {}, record.uuid};
    for (int32_t id : record.fields) {
      const Field* field = dataset.schema()->field(id);
      if (!field) return fail(kSchema, fmt::format("its field {} does not exist in the schema", id));
      summary.columns.push_back(field->name);
    }
    return summary;
  };
  for (const IndexMetadata& record : *dataset.indices()) {
    // This entry is skipped, so it never appears among the indices of the table.
    if (record.name == kFragmentReuseIndex) continue;
    auto summary = summary_of(record);
    if (summary)
      summaries.push_back(*std::move(summary));
    else if (!may_lack_files && was_cleaned_up(dataset, summary.error()))
      return std::unexpected(std::move(summary).error());
    else
      log_warning(log_target::kTable, "Failed to get statistics for index {} ({}): {}", record.name,
                  platform::to_text(record.uuid), summary.error().display());
  }
  return summaries;
}

Result<std::optional<IndexStatistics>> index_statistics(const Dataset& dataset, const std::string& name) {
  auto found = tamber::index_statistics(dataset, name);
  // An unknown name is an empty result and not an error. Other failures are passed on by the TRY
  // below.
  if (!found && found.error().is(kIndexNotFound)) return std::nullopt;
  auto [info, parts, indexed, unindexed] = TRY(std::move(found));
  IndexStatistics statistics{.num_indexed_rows = indexed,
                             .num_unindexed_rows = unindexed,
                             .index_type = TRY(parse_index_type(info.type)),
                             .num_indices = static_cast<uint32_t>(parts)};
  if (auto vector = std::get_if<VectorParams>(&info.params)) statistics.distance_type = vector->distance;
  // The parts are opened only if the index reports a loss. The result is the sum over all parts,
  // in which a part without a loss counts as 0.
  if (info.loss) {
    statistics.loss = 0;
    for (const IndexPart& part : TRY(open_index(dataset, name)).parts)
      *statistics.loss += part.index->info.loss.value_or(0);
  }
  return statistics;
}

Result<IndexRequest> index_request(const Dataset& dataset, const CreateIndexRequest& request) {
  const Field* field = TRY(find_field(*dataset.schema(), request.column));
  return std::visit(Builder{dataset, request, field->type()}, request.index);
}

}  // namespace tamber::db
