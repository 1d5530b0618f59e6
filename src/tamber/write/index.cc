#include "tamber/write/index.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/read/take.h"

namespace tamber {
namespace {

// Sorting takes about four times the rows that it holds, so this keeps a build within 1 GiB.
constexpr size_t kBuildMemory = size_t(256) << 20;

// One row of each of `count` equal stretches of the table. Deleted rows and nulls are missing.
Result<ArrayPtr> sample_column(const Dataset& dataset, const std::string& column, uint64_t count) {
  Schema projection = TRY(dataset.schema()->project({column}));
  std::vector<std::pair<uint64_t, uint64_t>> fragments;  // the number of rows before each, and its id
  uint64_t total = 0;
  for (const FileFragment& fragment : dataset.fragments()) {
    fragments.push_back({total, fragment.id()});
    total += TRY(fragment.physical_rows());
  }
  count = std::min(count, total);
  std::vector<uint64_t> addresses;
  for (uint64_t i = 0, at = 0; i < count; ++i) {
    auto begin = static_cast<uint64_t>(static_cast<double>(total) / count * i);
    uint64_t end = i + 1 == count ? total : static_cast<uint64_t>(static_cast<double>(total) / count * (i + 1));
    uint64_t row = begin + random_below(end - begin);
    while (at + 1 < fragments.size() && fragments[at + 1].first <= row) ++at;
    addresses.push_back(row_address(fragments[at].second, row - fragments[at].first));
  }
  RecordBatch rows = TRY(take_rows(dataset, addresses, projection));
  ArrayPtr values = rows.columns[0];
  for (std::string_view rest = column; values->type->id == TypeId::Struct;) {
    rest = rest.substr(rest.find('.') + 1);
    values = values->children[0];
  }
  return filter(*values, is_not_null({values}).array->bits);
}

}  // namespace

Result<Dataset> create_index(const Dataset& dataset, const IndexRequest& request) {
  const Field* field = dataset.schema()->field(request.column);
  if (!field) return fail(kIndexError, fmt::format("CreateIndex: column '{}' does not exist", request.column));
  std::string name = request.name.value_or(request.column + "_idx");
  if (name == kFragmentReuseIndex) return fail(kIndexError, fmt::format("The index name '{}' is reserved", name));
  for (const IndexMetadata& other : *dataset.indices()) {
    if (other.name != name) continue;
    if (other.fields != std::vector{field->id})
      return fail(kIndexError, fmt::format("Index name '{}' already exists with different fields, please specify a "
                                           "different name",
                                           name));
    if (!request.replace)
      return fail(kIndexError, fmt::format("Index name '{}' already exists, please specify a different name or use "
                                           "replace=True",
                                           name));
  }
  auto kinds = index_kinds();
  auto kind = std::ranges::find(kinds, request.kind, &IndexKind::name);
  if (kind == kinds.end() || !kind->build)
    return fail(kIndexError, fmt::format("Index type {} is not supported", request.kind));

  Scanner scanner{dataset, std::vector{request.column}};
  scanner.with_row_id = true;
  IndexedRows rows{.num_rows = TRY(dataset.count_rows()), .rows = TRY(scanner.plan()), .sample = [&](uint64_t count) {
                     return sample_column(dataset, request.column, count);
                   }};
  IndexMetadata record{.uuid = make_uuid(),
                       .fields = {field->id},
                       .name = std::move(name),
                       .dataset_version = dataset.version(),
                       .fragment_bitmap = RoaringBitmap(),
                       .details = IndexDetails{fmt::format("/tamber.table.{}IndexDetails", kind->name), ""},
                       .index_version = kind->version};
  for (const Fragment& fragment : *dataset.manifest()->fragments)
    record.fragment_bitmap->insert(static_cast<uint32_t>(fragment.id));
  IndexFolder folder = index_folder(dataset, record.uuid);
  auto built = kind->build(rows, request.params, folder, {.memory = std::make_shared<MemoryPool>(kBuildMemory)});
  if (!built) {
    (void)dataset.store()->remove_directory(folder.path);  // else it stays until the next clean-up
    return std::unexpected(std::move(built).error());
  }
  return commit(dataset, {dataset.version(), op::CreateIndex{{std::move(record)}}});
}

Result<Dataset> drop_index(const Dataset& dataset, std::string_view name) {
  std::vector<IndexMetadata> removed;
  for (const IndexMetadata& index : *dataset.indices())
    if (index.name == name) removed.push_back(index);
  if (removed.empty()) return fail(kIndexNotFound, fmt::format("name={}", name));
  return commit(dataset, {dataset.version(), op::CreateIndex{{}, std::move(removed)}});
}

}  // namespace tamber
