// Reading and writing manifests, which every commit and every opening of a table does.
#include <benchmark/benchmark.h>

#include "tamber-table/manifest_file.h"

namespace tamber {
namespace {

// Fragments get the ids 0 to `fragments` - 1 and one file each, under a fresh UUID name. The int32
// columns need no dictionaries, so the encoded size depends on the fragments.
Manifest manifest_of(size_t fragments) {
  Manifest manifest;
  std::vector<ArrowFieldPtr> fields;
  for (int i = 0; i < 10; ++i) fields.push_back(field("column " + std::to_string(i), int32()));
  manifest.schema = std::make_shared<const Schema>(*Schema::from_arrow(*schema(std::move(fields))));
  std::vector<Fragment> list;
  for (size_t id = 0; id < fragments; ++id)
    list.push_back({.id = id,
                    .files = {{.path = make_uuid_text() + ".tamber",
                               .fields = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9},
                               .column_indices = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9},
                               .version = {2, 0},
                               .size = 1 << 20}},
                    .physical_rows = 1'000'000});
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(list));
  return manifest;
}

void encode_manifest(benchmark::State& state) {
  Manifest manifest = manifest_of(state.range(0));
  // This function hides the library's of the same name, which is found through the namespace of
  // its argument.
  for (auto _ : state) benchmark::DoNotOptimize(encode_manifest(manifest, {}));
}
BENCHMARK(encode_manifest)->Arg(10)->Arg(10'000)->Unit(benchmark::kMicrosecond);

void read_manifest(benchmark::State& state) {
  auto store = ObjectStore::memory();
  auto path = *StorePath::parse("m");
  Manifest manifest = manifest_of(state.range(0));
  // Stored once, outside the loop, so that only reading is timed.
  store->put(path, *encode_manifest(manifest, {})).value();
  for (auto _ : state) benchmark::DoNotOptimize(read_manifest(*store, path));
}
// The paths of 10'000 fragments alone exceed the 65536 bytes of the first read, so that case
// includes a second read; 10 fragments fit into one.
BENCHMARK(read_manifest)->Arg(10)->Arg(10'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace tamber
