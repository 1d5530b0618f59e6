// Index types of the public API, their parameters and statistics.
#pragma once

#include "tamber-index/text/params.h"
#include "tamber-linalg/distance.h"
#include "tamber/write/index.h"

namespace tamber::db {

// The index types, each with its parameters.
struct AutoIndex {};          // IvfPqIndex for vectors, BTreeIndex for all others
struct BTreeIndex {};         // =, <, IN, IS NULL on numbers, texts, dates and booleans
struct BitmapIndex {};        // the same on whole numbers and texts, for few distinct values
struct LabelListIndex {};     // array_has_any() and array_has_all() on lists
struct NGramIndex {};         // contains() on texts
using FtsIndex = TextParams;  // full-text search, ranked by BM25

// Vector indexes (approximate nearest neighbours): an inverted file (IVF) of flat or quantized vectors, with or without
// graphs (HNSW). By default, the number of partitions depends on the number of rows, and that of sub-vectors on the
// dimension. HNSW indexes are built in memory as a whole, which takes about twice the size of the vectors.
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
  uint32_t m = 20;                 // links per vector
  uint32_t ef_construction = 150;  // number of candidates when a vector is linked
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
  std::optional<std::string> name = {};  // default: "<column>_idx"
  bool replace = true;                   // replace an index of the same name on this column; false: fail
};

// All types that an index may have. Some can be read here, but not built.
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
Result<IndexType> parse_index_type(std::string_view text);  // ignores case

// An index, or one part of it (delta index): vector indexes that grow have several parts with the same name.
struct IndexSummary {
  std::string name;
  IndexType type;
  std::vector<std::string> columns;
  Uuid uuid;
};

struct IndexStatistics {
  uint64_t num_indexed_rows = 0;
  uint64_t num_unindexed_rows = 0;  // added later: searches compare them one by one
  IndexType index_type;
  std::optional<DistanceType> distance_type = {};
  uint32_t num_indices = 1;         // parts
  std::optional<double> loss = {};  // of k-means
};

// Skips indexes that can't be opened or have an unknown type, with a warning. But if others have cleaned up this
// version, it fails, unless `may_lack_files`.
Result<std::vector<IndexSummary>> list_indices(const Dataset& dataset, bool may_lack_files = true);
// Returns nullopt if there is no such index.
Result<std::optional<IndexStatistics>> index_statistics(const Dataset& dataset, const std::string& name);

// Converts the request for the table format: checks the column's type, and fills in default parameters.
Result<IndexRequest> index_request(const Dataset& dataset, const CreateIndexRequest& request);

}  // namespace tamber::db
