// The file that holds one version: its indexes, its manifest, and a footer that says where the manifest begins.
#pragma once

#include "tamber-io/object_store.h"
#include "tamber-table/index_metadata.h"
#include "tamber-table/manifest.h"

namespace tamber {

struct ManifestFile {
  Manifest manifest;
  std::vector<IndexMetadata> indices;
};

// `size`, when it is known, may save a request. Usually one read.
Result<ManifestFile> read_manifest(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size = {});

// What can be had without a look at the fragments, however many there are.
struct ManifestSummary {
  uint64_t version = 0;
  uint64_t timestamp = 0;        // nanoseconds since 1970; 0: none
  std::string transaction_file;  // empty: none
};
Result<ManifestSummary> read_manifest_summary(const ObjectStore& store, const StorePath& path,
                                              std::optional<uint64_t> size = {});

// The whole file. Sets the manifest's index_section.
Result<Buffer> encode_manifest(Manifest& manifest, const std::vector<IndexMetadata>& indices);

}  // namespace tamber
