// The file that holds one version: its indexes, its manifest, and a footer that says where the manifest begins.
#pragma once

#include <unordered_set>

#include "tamber-io/object_store.h"
#include "tamber-table/index_metadata.h"
#include "tamber-table/manifest.h"

namespace tamber {

struct ManifestFile {
  Manifest manifest;
  std::vector<IndexMetadata> indices;
};

// The fragments of a version as its file has them.
struct StoredFragments {
  Buffer manifest = {};
  std::vector<std::string_view> fragments = {};  // in it
};

// `size`, when it is known, may save a request. Usually one read. Who reads many versions in a row, which share most
// fragments, gives those of the `last` one: they are left out here, and make room for those of this version.
Result<ManifestFile> read_manifest(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size = {},
                                   StoredFragments* last = nullptr);

// Files below the table's folder, "data/x.tamber"; of an index its folder.
using FileNames = std::unordered_set<std::string>;
// All that a version names.
void add_files(const ManifestFile& version, FileNames& names);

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
