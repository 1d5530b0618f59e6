// Factory functions of fragments, schemas and manifests for tests.
#pragma once

#include <fmt/format.h>

#include "tamber-table/index_metadata.h"
#include "tamber-table/manifest.h"

namespace tamber {

// Has 10 physical rows and one data file with the given field ids. A deletion_id of 0 means no
// deletion file; any other value adds one that counts one deleted row.
inline Fragment fragment(uint64_t id, std::vector<int32_t> fields = {0, 1}, uint64_t deletion_id = 0) {
  Fragment fragment{.id = id, .physical_rows = 10};
  fragment.files.push_back({.path = fmt::format("{}.tamber", id), .fields = std::move(fields), .version = {2, 0}});
  if (deletion_id) fragment.deletion_file = DeletionFile{.read_version = 1, .id = deletion_id, .num_deleted_rows = 1};
  return fragment;
}

// Each id gives an int32 column named after it, so id 3 is "c3".
inline SchemaPtr schema_of(std::vector<int32_t> ids) {
  Schema schema;
  for (int32_t id : ids) {
    Field field;
    field.name = fmt::format("c{}", id);
    field.id = id;
    field.set_type(int32());
    schema.fields.push_back(field);
  }
  return std::make_shared<const Schema>(std::move(schema));
}

// Makes a new uuid on each call, so two results never compare as the same index by uuid. `details`
// stays unset.
inline IndexMetadata index_on(int32_t field, std::optional<RoaringBitmap> fragments, std::string name = "i") {
  return {.uuid = make_uuid(), .fields = {field}, .name = std::move(name), .fragment_bitmap = std::move(fragments)};
}

// The schema has the fields 0 and 1, the same that fragment() puts into its file by default.
inline Manifest version_of(std::vector<Fragment> fragments) {
  Manifest manifest;
  manifest.schema = schema_of({0, 1});
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));
  return manifest;
}

}  // namespace tamber
