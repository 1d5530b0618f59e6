// The indexes of a table's version, open.
#pragma once

#include "tamber-index/index.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// An open index with all its parts. No row is in two of them.
struct TableIndex {
  const IndexKind* kind = nullptr;
  std::vector<IndexPart> parts = {};
  RoaringBitmap fragments = {};  // that they cover together

  // Index::find() over all parts, by today's addresses.
  Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t most, const TaskContext& context) const;
  RowIdTreeMap rows() const;  // all that it has
};

// All records of a name are one index, the later ones for rows that were added later; those that are not known here
// have no rows. kIndexNotFound when there is none.
Result<TableIndex> open_index(const Dataset& dataset, std::string_view name,
                              const std::shared_ptr<Counters>& counters = nullptr);

// Loads ahead of searches what they would load. kIndexNotFound when there is no such index.
Result<> prewarm_index(const Dataset& dataset, std::string_view name);

// Null for what is no index of rows, and for layouts newer than this library.
const IndexKind* kind_of(const Dataset& dataset, const IndexMetadata& record);
// A newer program made the index. It is left alone, as if it were not there.
bool has_newer_layout(const Dataset& dataset, const IndexMetadata& record);

// Logs what is wrong with an index, and nothing when that was said before: it is asked by every search.
void warn_once(const Dataset& dataset, const std::string& text);

// What one record describes, of a kind that is known. Of its rows those count that are in these fragments.
Result<IndexPart> open_part(const Dataset& dataset, const IndexMetadata& record, const RoaringBitmap& fragments,
                            const std::shared_ptr<Counters>& counters = nullptr);
// All fragments of a version.
RoaringBitmap fragment_ids(const Dataset& dataset);

// Where the files of an index lie.
IndexFolder index_folder(const Dataset& dataset, const Uuid& uuid);

struct IndexStatistics {
  IndexInfo info;  // of the last part
  size_t num_parts = 0;
  uint64_t indexed_rows = 0, unindexed_rows = 0;  // without deleted ones
};
Result<IndexStatistics> index_statistics(const Dataset& dataset, std::string_view name);
// All that is known of an index and each of its parts, as a JSON object.
Result<std::string> describe_index(const Dataset& dataset, std::string_view name);

}  // namespace tamber
