// Deleting rows.
#pragma once

#include "tamber-core/row_ids.h"
#include "tamber/write/fragments.h"

namespace tamber {

// Deletes the rows for which an SQL condition is true and returns the version without them; also when there are none.
// Nothing but the condition may stand in the text. `num_rows`, if given, learns how many they were.
Result<Dataset> delete_rows(const Dataset& dataset, std::string_view condition, uint64_t* num_rows = nullptr);

// Rows to be deleted, as a scan finds them: fragment by fragment.
class RowsToDelete {
 public:
  void add(std::span<const uint64_t> addresses);

  // The fragments that had any, for a transaction. Writes their new deletion files, and adds them to `files`.
  struct Deleted {
    std::vector<Fragment> left;
    std::vector<uint64_t> emptied;  // ids of those without any row left
    RowIdTreeMap rows;
    uint64_t num_rows = 0;
  };
  Result<Deleted> remove_from(const Dataset& dataset, NewFiles& files) const;

 private:
  std::vector<std::pair<uint32_t, std::vector<uint32_t>>> fragments_;  // id, and offsets of rows
};

}  // namespace tamber
