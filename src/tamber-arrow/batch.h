// Whole columns of batches: added, dropped, replaced, chosen and joined. Columns are shared, never copied.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber {

// A schema or batch with one more column at the given position, by default the last. Fails when the name is taken.
Result<ArrowSchemaPtr> with_column(const ArrowSchema& schema, ArrowFieldPtr field, std::optional<size_t> at = {});
Result<RecordBatch> with_column(const RecordBatch& batch, ArrowFieldPtr field, ArrayPtr column,
                                std::optional<size_t> at = {});

// Drops every column of this name, if there is one.
RecordBatch without_column(const RecordBatch& batch, std::string_view name);

// The first column of this name replaced. Another type must be given: the field then loses its metadata.
Result<RecordBatch> replace_column(const RecordBatch& batch, std::string_view name, ArrayPtr column,
                                   TypePtr type = nullptr);

// The columns that a schema names, in its order; inside structs too. Keeps the batch's schema metadata. Without a match
// there is an error.
Result<RecordBatch> project(const RecordBatch& batch, const ArrowSchema& schema);

// A column of rows that lack it: nulls, but structs of nulls, since that is how files before version 2.1 store a null
// struct and read it again.
ArrayPtr make_missing(const TypePtr& type, size_t length);

// Two batches about the same rows side by side. Of columns with one name the left one is taken, but structs and lists
// of structs are joined member by member. A joined struct is null when it is null on every side that has it.
Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right);
// The same, with only the columns that the schema names and in its order.
Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right, const ArrowSchema& schema);

}  // namespace tamber
