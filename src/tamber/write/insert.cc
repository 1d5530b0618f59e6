#include "tamber/write/insert.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "platform/store/url.h"
#include "tamber-core/projection.h"
#include "tamber/commit/auto_cleanup.h"
#include "tamber/commit/commit.h"

namespace tamber {
namespace {

// "14days", "1day 1h 1m 1s": the largest units first.
std::string duration_text(std::chrono::seconds duration) {
  constexpr std::tuple<int64_t, const char*, const char*> units[] = {{31'557'600, "year", "years"},
                                                                     {2'630'016, "month", "months"},
                                                                     {86'400, "day", "days"},
                                                                     {3'600, "h", "h"},
                                                                     {60, "m", "m"},
                                                                     {1, "s", "s"}};
  std::string text;
  int64_t left = duration.count();
  for (auto [seconds, one, many] : units) {
    if (int64_t count = left / seconds; count > 0)
      text += fmt::format("{}{}{}", text.empty() ? "" : " ", count, count == 1 ? one : many);
    left %= seconds;
  }
  return text.empty() ? "0s" : text;
}

// What a new or overwritten table's side table holds; nothing without columns for it.
std::optional<Operation> new_blobs(const Schema& schema, std::vector<Fragment> fragments) {
  Schema blobs = schema.of_class(StorageClass::Blob);
  if (blobs.fields.empty()) return std::nullopt;
  return op::Overwrite{std::move(fragments), std::make_shared<const Schema>(std::move(blobs))};
}

Result<Dataset> create(const std::string& uri, BatchStream& rows, const InsertOptions& options) {
  Schema schema = TRY(Schema::from_arrow(*rows.schema()));
  TRY(validate_columns(schema));
  TRY(check_readable_by_others(schema));
  FileVersion version = resolve(options.version.value_or(FileVersion::V2_0));
  OpenOptions open = options.open;
  if (!open.session) open.session = std::make_shared<Session>();
  auto place = TRY(Dataset::Place::find(uri, open));
  // Held before the first data file is there: who drops what there is of the table takes it away from the commit too.
  auto folder = TRY(place->versions.begin());
  auto result = write_rows(*place, schema, rows, version, options.limits);
  // Then the folder of the new files went with it.
  if (!result && result.error().is(kNotFound))
    if (auto held = place->versions.hold(); !held && held.error().is(kNotFound))
      return fail(kDatasetNotFound, place->base.text(), "the table was dropped");
  NewRows written = TRY(std::move(result));
  NewFiles files(place);
  files.add(written);
  auto blobs = new_blobs(schema, std::move(written.blobs));
  op::Overwrite operation{.fragments = std::move(written.fragments),
                          .schema = std::make_shared<const Schema>(std::move(schema))};
  if (options.auto_cleanup) {
    if (options.auto_cleanup->older_than.count() < 0)
      return fail(kInvalidInput, "Source duration value is out of range for the target type");
    operation.config_upserts =
        Metadata{{std::string(kCleanupInterval), std::to_string(options.auto_cleanup->interval)},
                 {std::string(kCleanupOlderThan), duration_text(options.auto_cleanup->older_than)}};
  }
  CreateOptions commit_options{.open = open,
                               .folder = std::move(folder),
                               .v2_manifest_paths = options.v2_manifest_paths,
                               .stable_row_ids = options.stable_row_ids};
  commit_options.commit.storage_version = version;
  return files.after(
      commit(place, {.read_version = 0, .operation = std::move(operation), .blobs = std::move(blobs)}, commit_options));
}

}  // namespace

Result<Dataset> insert(const std::string& uri, BatchStream& rows, const InsertOptions& options) {
  auto existing = Dataset::open(uri, options.open);
  if (existing) return insert(*existing, rows, options);
  if (!existing.error().is(kDatasetNotFound) && !existing.error().is(kNotFound)) return existing;
  if (options.mode != WriteMode::Create)
    log_warning(log_target::kInsert, "No existing dataset at {}, it will be created", without_secrets(uri));
  return create(uri, rows, options);
}

Result<Dataset> insert(const Dataset& table, BatchStream& rows, const InsertOptions& options) {
  if (options.mode == WriteMode::Create) return fail(kDatasetAlreadyExists, table.base().text());
  Schema data = TRY(Schema::from_arrow(*rows.schema()));
  TRY(validate_columns(data));
  TRY(table.manifest()->check_writable());
  FileVersion version = TRY(table.manifest()->data_format.file_version());
  CommitOptions commit_options;
  NewFiles files(table.place());
  Transaction transaction{.read_version = table.version(), .operation = op::Append{}};
  if (options.mode == WriteMode::Append) {
    // Every page has a dictionary of its own, so rows may bring any.
    // The side table for blobs has the same rows, so each must bring all columns.
    bool has_blobs = !table.schema()->of_class(StorageClass::Blob).fields.empty();
    TRY(data.check_compatible(*table.schema(), {.allow_missing_if_nullable = !has_blobs,
                                                .ignore_field_order = !has_blobs,
                                                .nullability = SchemaCompareOptions::Nullability::Ignore}));
    Schema stored = TRY(table.schema()->project(data));
    NewRows written = TRY(write_rows(*table.place(), stored, rows, version, options.limits));
    files.add(written);
    transaction.operation = op::Append{std::move(written.fragments)};
    if (has_blobs) transaction.blobs = op::Append{std::move(written.blobs)};
  } else {
    TRY(check_readable_by_others(data));
    version = resolve(options.version.value_or(version));
    if (!data.of_class(StorageClass::Blob).fields.empty() && !table.manifest()->has_stable_row_ids())
      return fail(kInvalidInput, "The blob storage class requires move stable row ids");
    NewRows written = TRY(write_rows(*table.place(), data, rows, version, options.limits));
    files.add(written);
    transaction.blobs = new_blobs(data, std::move(written.blobs));
    transaction.operation = op::Overwrite{std::move(written.fragments), std::make_shared<const Schema>(data)};
  }
  commit_options.storage_version = version;
  return files.after(commit(table, std::move(transaction), commit_options));
}

}  // namespace tamber
