// Operations on whole columns of record batches: add, drop, replace, project and merge. Columns are shared, never
// copied.
#pragma once

#include "platform/arrow/compute.h"

namespace tamber::platform {

// Inserts a column at the given position, by default the last. Fails if the name exists.
Result<ArrowSchemaPtr> with_column(const ArrowSchema& schema, ArrowFieldPtr field, std::optional<size_t> at = {});
Result<RecordBatch> with_column(const RecordBatch& batch, ArrowFieldPtr field, ArrayPtr column,
                                std::optional<size_t> at = {});

// Drops every column of this name, if there is one.
RecordBatch without_column(const RecordBatch& batch, std::string_view name);

// Replaces the first column of this name. Pass `type` if the type changes: the field then loses its metadata.
Result<RecordBatch> replace_column(const RecordBatch& batch, std::string_view name, ArrayPtr column,
                                   TypePtr type = nullptr);

// Projects a batch to the columns that a schema names, in its order, also inside structs. Keeps the batch's schema
// metadata. Fails if a column is missing.
Result<RecordBatch> project(const RecordBatch& batch, const ArrowSchema& schema);

// A column of nulls. For structs, only the members are null: some file formats have no other way to store a null
// struct.
ArrayPtr make_missing(const TypePtr& type, size_t length);

// Merges two batches with the same rows side by side. If both have a column, the left one is taken, but structs and
// lists of structs are merged member by member. A merged struct is null if it is null on every side that has it.
Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right);
// The same, projected to the columns of `schema`, in its order.
Result<RecordBatch> merge(const RecordBatch& left, const RecordBatch& right, const ArrowSchema& schema);

}  // namespace tamber::platform
