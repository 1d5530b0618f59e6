// Opens the indexes of a version, and maps their results to its rows.
#pragma once

#include "tamber-index/index.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// An open index. It has several parts if rows were indexed later; each row is in one part at most.
struct TableIndex {
  const IndexKind* kind = nullptr;
  std::vector<IndexPart> parts = {};
  RoaringBitmap fragments = {};  // covered by any part

  // Index::find() over all parts. The result has the row addresses of this version.
  Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t max_rows,
                                           const TaskContext& context) const;
};

// Opens all parts of the index with this name. Parts of unknown kinds are left out, as if they covered no rows.
// kIndexNotFound if there is no such index.
Result<TableIndex> open_index(const Dataset& dataset, std::string_view name,
                              const std::shared_ptr<Counters>& counters = nullptr);

// Loads the index into the cache, so that the first search is fast. kIndexNotFound if there is no such index.
Result<> prewarm_index(const Dataset& dataset, std::string_view name);

// The kind of an index. Null for records that are not indexes of rows, and for layouts newer than this library.
const IndexKind* kind_of(const Dataset& dataset, const IndexMetadata& record);
// Whether an index has a layout newer than this library. Such indexes are ignored.
bool has_newer_layout(const Dataset& dataset, const IndexMetadata& record);

// Logs a warning about an index, but each text only once: every search would repeat it.
void warn_once(const Dataset& dataset, const std::string& text);

// Opens one part, whose kind must be known. Only its rows in these fragments are used.
Result<IndexPart> open_part(const Dataset& dataset, const IndexMetadata& record, const RoaringBitmap& fragments,
                            const std::shared_ptr<Counters>& counters = nullptr);
// The ids of all fragments of a version.
RoaringBitmap fragment_ids(const Dataset& dataset);

// The location of an index's files.
IndexFolder index_folder(const Dataset& dataset, const Uuid& uuid);

struct IndexStatistics {
  IndexInfo info;  // of the last part
  size_t num_parts = 0;
  uint64_t indexed_rows = 0, unindexed_rows = 0;  // without deleted ones
};
Result<IndexStatistics> index_statistics(const Dataset& dataset, std::string_view name);
// Statistics of an index and each of its parts, as a JSON object.
Result<std::string> describe_index(const Dataset& dataset, std::string_view name);

}  // namespace tamber
