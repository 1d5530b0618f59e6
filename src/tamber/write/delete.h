// Deletes rows (SQL DELETE). Data files stay; deletion files with tombstones hide the rows.
#pragma once

#include "tamber-core/row_ids.h"
#include "tamber/write/fragments.h"

namespace tamber {

// Deletes the rows for which an SQL condition is true and returns the new version, which is made even if no row
// matches. Text after the condition is an error. `num_rows` gets the number of deleted rows.
Result<Dataset> delete_rows(const Dataset& dataset, std::string_view condition, uint64_t* num_rows = nullptr);

// Collects the rows to delete. Addresses must come as a scan gives them, fragment by fragment.
class RowsToDelete {
 public:
  void add(std::span<const uint64_t> addresses);

  // Writes the new deletion files, adds them to `files`, and returns the changed fragments for a transaction.
  struct Deleted {
    std::vector<Fragment> left;     // fragments that still have rows
    std::vector<uint64_t> emptied;  // ids of fragments without any row left
    RowIdTreeMap rows;
    uint64_t num_rows = 0;
  };
  Result<Deleted> remove_from(const Dataset& dataset, NewFiles& files) const;

 private:
  std::vector<std::pair<uint32_t, std::vector<uint32_t>>> fragments_;  // id, and offsets of rows
};

}  // namespace tamber
