// Index metadata, as manifests record it.
#pragma once

#include "platform/base/random.h"
#include "tamber-core/roaring.h"
#include "tamber-core/schema.h"
#include "tamber-table/fragment.h"
#include "tamber-table/table.pb.h"

namespace tamber {

// A protobuf message that belongs to the index type; kept as opaque bytes.
struct IndexDetails {
  std::string type_url;
  std::string value;
  bool operator==(const IndexDetails&) const = default;
};

struct IndexMetadata {
  Uuid uuid = {};
  std::vector<int32_t> fields = {};
  std::string name = {};
  uint64_t dataset_version = 0;
  std::optional<RoaringBitmap> fragment_bitmap = {};  // the fragments it covers, where recorded
  std::optional<IndexDetails> details = {};
  int32_t index_version = 0;

  bool operator==(const IndexMetadata&) const = default;
};

// The name of the fragment-reuse index: see reuse.h. It covers no field.
inline constexpr std::string_view kFragmentReuseIndex = "__tamber_frag_reuse";

Result<IndexMetadata> from_message(const table::IndexMetadata& message);
table::IndexMetadata to_message(const IndexMetadata& index);
Result<Uuid> from_message(const table::Uuid& message);
table::Uuid to_message(const Uuid& uuid);

// Drops indexes that have lost one of their fields or all their fragments. Text searches need an index, so a text index
// stays without fragments, unless another one has some.
void retain_relevant_indices(std::vector<IndexMetadata>& indices, const Schema& schema,
                             const std::vector<Fragment>& fragments);

size_t memory_size(const IndexMetadata& index);
size_t memory_size(const std::vector<IndexMetadata>& indices);

}  // namespace tamber
