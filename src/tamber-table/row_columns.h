// The last step of every read of a fragment: rows learn where they lie, and deleted ones go.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/deletion_vector.h"
#include "tamber-core/row_id_sequence.h"
#include "tamber-io/row_selection.h"

namespace tamber {

struct RowColumns {
  uint32_t fragment_id = 0;
  bool with_row_id = false;       // column _rowid
  bool with_row_address = false;  // column _rowaddr, behind it
  // Null: rows have no ids but their addresses.
  RowIdSequencePtr ids = {};
  // Null: no row is deleted. Deleted rows are dropped, or stay without id and address.
  std::shared_ptr<const DeletionVector> deletions = {};
  bool keep_deleted = false;
};

// `rows` are the offsets, in the fragment, of the rows that the batch holds.
Result<RecordBatch> finish_rows(const RecordBatch& batch, const RowSelection& rows, const RowColumns& columns);

}  // namespace tamber
