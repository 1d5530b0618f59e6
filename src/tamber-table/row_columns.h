// Last step of every read of a fragment: drops deleted rows (tombstones) and adds the columns _rowid and _rowaddr.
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
  // Null: the table has no stable row ids, and _rowid is the address.
  RowIdSequencePtr ids = {};
  // Null: no row is deleted. Deleted rows are dropped, or with `keep_deleted` stay with null as id and address.
  std::shared_ptr<const DeletionVector> deletions = {};
  bool keep_deleted = false;
};

// `rows`: the offsets in the fragment of the batch's rows.
Result<RecordBatch> drop_deleted_rows(const RecordBatch& batch, const RowSelection& rows, const RowColumns& columns);

}  // namespace tamber
