// Small tables for the tests of commits.
#pragma once

#include <fmt/ranges.h>

#include <filesystem>
#include <fstream>

#include "tamber-table/paths.h"
#include "tamber-table/testing.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"

namespace tamber {

// Their data files are empty: for commits, the metadata is enough.

inline Fragment new_rows(std::string name) {
  Fragment rows = fragment(0);
  rows.files[0].path = std::move(name);
  rows.files[0].column_indices = {0, 1};
  rows.files[0].size = 100;
  return rows;
}

// Also creates the data file, because commits check that it exists.
inline Fragment new_rows(const Dataset& table, std::string name) {
  if (!table.store()->traits().on_disk()) {
    (void)table.store()->client().put(data_file_path(table.base(), name), {}, IfExists::Fail);
    return new_rows(std::move(name));
  }
  std::error_code dropped;
  std::filesystem::create_directory(file_name(data_folder(table.base())), dropped);
  std::ofstream(file_name(data_file_path(table.base(), name)), std::ios::app);
  return new_rows(std::move(name));
}

inline Result<Dataset> create(const std::string& uri, std::vector<Fragment> rows = {}, CreateOptions options = {}) {
  return commit(uri, {0, op::Overwrite{std::move(rows), schema_of({0, 1})}}, options);
}
inline Result<Dataset> append(const Dataset& table, std::string name) {
  return commit(table, {table.version(), op::Append{{new_rows(table, std::move(name))}}});
}

// Deletes rows of the fragment with this data file, or updates them: `replacement` is the data file of the new rows.
inline Result<Dataset> change(const Dataset& table, std::string_view file, const std::vector<uint32_t>& offsets,
                              std::optional<std::string> replacement = {}, bool rows_known = true,
                              std::string predicate = "x") {
  auto fragments = table.fragments();
  auto found = std::ranges::find(fragments, file, [](auto& fragment) { return fragment.record().files[0].path; });
  if (found == fragments.end()) return fail(kInvalidInput, "no such rows");
  CommitOptions options;
  if (rows_known) {
    options.affected_rows.emplace();
    for (uint32_t offset : offsets) options.affected_rows->insert(row_address(found->id(), offset));
  }
  auto record = TRY(found->delete_rows(offsets));
  std::vector<Fragment> updated;
  std::vector<uint64_t> gone;
  if (record)
    updated.push_back(*record);
  else
    gone.push_back(found->id());
  if (replacement)
    return commit(table, {table.version(), op::Update{gone, updated, {new_rows(table, *replacement)}}}, options);
  return commit(table, {table.version(), op::Delete{updated, gone, std::move(predicate)}}, options);
}

// "a b-[1, 2]": the data files of a version and the rows deleted in them.
inline std::string contents(const Dataset& table) {
  std::vector<std::string> parts;
  for (auto& fragment : table.fragments()) {
    parts.push_back(fragment.record().files[0].path);
    if (auto deletions = fragment.deletions().value())
      parts.back() += fmt::format("-{}", deletions->rows().to_vector());
  }
  std::ranges::sort(parts);
  return fmt::format("{}", fmt::join(parts, " "));
}

// The contents() of a table after each of five different writes.
inline constexpr std::string_view kSteps[] = {"", "a", "a b", "a-[1, 2] b", "a-[1, 2, 3] b c", "a-[1, 2, 3] c"};

// Commits the write that leads to kSteps[number].
inline Result<Dataset> make_step(const Dataset& table, size_t number) {
  switch (number) {
    case 1: return append(table, "a");
    case 2: return append(table, "b");
    case 3: return change(table, "a", {1, 2});
    case 4: return change(table, "a", {3}, "c");
    default: return change(table, "b", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9});
  }
}

}  // namespace tamber
