// Manifest files: index metadata, the manifest, and a footer with the manifest's position.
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

// The encoded fragments of a manifest.
struct StoredFragments {
  Buffer manifest = {};
  std::vector<std::string_view> fragments = {};  // in it
};

// Reads a manifest, usually with one request; a known `size` may save another one. To read many versions in a row, pass
// the fragments of the previous one as `last`: fragments that it already has are left out of the result, and `last` is
// replaced by those of this version.
Result<ManifestFile> read_manifest(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size = {},
                                   StoredFragments* last = nullptr);

// Paths relative to the table's folder, such as "data/x.tamber"; for indexes, the path of their folder.
using FileNames = std::unordered_set<std::string>;
// Adds all files that a version refers to.
void add_files(const ManifestFile& version, FileNames& names);

// The fields that can be read without parsing fragments, however many there are.
struct ManifestSummary {
  uint64_t version = 0;
  uint64_t timestamp = 0;        // nanoseconds since 1970; 0: none
  std::string transaction_file;  // empty: none
};
Result<ManifestSummary> read_manifest_summary(const ObjectStore& store, const StorePath& path,
                                              std::optional<uint64_t> size = {});

// Encodes the whole file. Sets the manifest's index_section.
Result<Buffer> encode_manifest(Manifest& manifest, const std::vector<IndexMetadata>& indices);

}  // namespace tamber
