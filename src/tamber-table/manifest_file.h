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

// The files that versions refer to, by their path in the table's folder, such as "data/x.tamber". An index stands for
// all files in its folder.
using FileNames = std::unordered_set<std::string>;
void add_files(const Manifest& manifest, const std::vector<IndexMetadata>& indices, FileNames& names);
// Under which name a file of the table at `base` would be among them.
std::string referenced_name(const StorePath& base, const StorePath& file);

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
