#include "tamber/read/blobs.h"

#include "tamber-query/projection_plan.h"

namespace tamber {

Result<Dataset> describe_blobs(const Dataset& dataset) {
  // Later versions of the format store them like all else.
  if (TRY(dataset.manifest()->data_format.file_version()) != FileVersion::V2_0) return dataset;
  SchemaPtr described = replace_blob_columns(dataset.schema());
  return described == dataset.schema() ? dataset : dataset.seen_as(std::move(described));
}

}  // namespace tamber
