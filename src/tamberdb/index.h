// Indexes as users choose and see them.
#pragma once

#include "tamber-index/text/params.h"
#include "tamber-linalg/distance.h"
#include "tamber/write/index.h"

namespace tamber::db {

// What kind of index to build. Each kind is a record of its parameters.
struct AutoIndex {};          // IvfPqIndex on a column of vectors, BTreeIndex on all others
struct BTreeIndex {};         // =, <, IN, IS NULL on numbers, texts, dates and booleans
struct BitmapIndex {};        // the same, for few distinct values
struct LabelListIndex {};     // array_has_any() and array_has_all() on lists
struct NGramIndex {};         // contains() on texts
using FtsIndex = TextParams;  // full-text search, ranked by BM25

// Vector indexes (approximate nearest neighbours): an inverted file (IVF) over codes, with or without a graph (HNSW).
// Partitions that are not given follow from the number of rows, sub-vectors from the dimension.
struct IvfFlatIndex {
  DistanceType distance_type = DistanceType::L2;
  std::optional<uint32_t> num_partitions = {};
};
struct IvfPqIndex {  // product quantization
  DistanceType distance_type = DistanceType::L2;
  std::optional<uint32_t> num_partitions = {};
  std::optional<uint32_t> num_sub_vectors = {};
  uint32_t max_iterations = 50;  // of k-means
};
struct IvfHnswSqIndex {  // scalar quantization
  DistanceType distance_type = DistanceType::L2;
  std::optional<uint32_t> num_partitions = {};
  uint32_t sample_rate = 256;  // vectors that each centroid is trained on
  uint32_t max_iterations = 50;
  uint32_t m = 20;                 // neighbours of a node
  uint32_t ef_construction = 150;  // candidates while the graph is built
};
struct IvfHnswPqIndex {
  DistanceType distance_type = DistanceType::L2;
  std::optional<uint32_t> num_partitions = {};
  std::optional<uint32_t> num_sub_vectors = {};
  uint32_t sample_rate = 256;
  uint32_t max_iterations = 50;
  uint32_t m = 20;
  uint32_t ef_construction = 150;
};
using IndexDefinition = std::variant<AutoIndex, BTreeIndex, BitmapIndex, LabelListIndex, NGramIndex, FtsIndex,
                                     IvfFlatIndex, IvfPqIndex, IvfHnswSqIndex, IvfHnswPqIndex>;

struct CreateIndexRequest {
  std::string column;  // a dotted path
  IndexDefinition index = {};
  std::optional<std::string> name = {};  // "<column>_idx" when not given
  bool replace = true;                   // an index of this name on this column
};

// Other programs make some that can't be made here.
enum class IndexType : uint8_t {
  IvfFlat,
  IvfPq,
  IvfSq,
  IvfHnswFlat,
  IvfHnswPq,
  IvfHnswSq,
  BTree,
  Bitmap,
  LabelList,
  Fts,
  NGram
};
std::string_view to_text(IndexType type);                   // "IVF_PQ", "BTREE", "FTS"
Result<IndexType> parse_index_type(std::string_view text);  // in upper or lower case

// An index, or a part of one that has grown since: parts have one name, and a uuid each.
struct IndexSummary {
  std::string name;
  IndexType type;
  std::vector<std::string> columns;
  Uuid uuid;
};

struct IndexStatistics {
  uint64_t num_indexed_rows = 0;
  uint64_t num_unindexed_rows = 0;  // added since: searches compare them one by one
  IndexType index_type;
  std::optional<DistanceType> distance_type = {};
  uint32_t num_indices = 1;         // parts
  std::optional<double> loss = {};  // of clustering
};

// Indexes that can't be opened, or are of no kind that is known here, are left out with a warning.
Result<std::vector<IndexSummary>> list_indices(const Dataset& dataset);
// Nothing when there is no index of that name.
Result<std::optional<IndexStatistics>> index_statistics(const Dataset& dataset, const std::string& name);

// What the table format is asked for: checks the column's type, and derives from the table what the request leaves
// open.
Result<IndexRequest> index_request(const Dataset& dataset, const CreateIndexRequest& request);

}  // namespace tamber::db
