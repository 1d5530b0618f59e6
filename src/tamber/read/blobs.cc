/*
 * Swaps in the schema with described blobs, or returns the dataset as it is if its format or
 * columns don't call for that.
 */
#include "tamber/read/blobs.h"

#include "tamber-encoding/format.h"
#include "tamber-query/projection_plan.h"

namespace tamber {

Result<Dataset> describe_blobs(const Dataset& dataset) {
  if (!TRY(dataset.file_format())->separates_blobs) return dataset;
  SchemaPtr described = replace_blob_columns(dataset.schema());
  return described == dataset.schema() ? dataset : dataset.with_schema(std::move(described));
}

}  // namespace tamber
