#include "tamber/write/insert.h"

#include <fmt/format.h>

#include <unordered_set>

#include "platform/base/log.h"
#include "platform/store/url.h"
#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-table/paths.h"
#include "tamber/commit/auto_cleanup.h"
#include "tamber/commit/commit.h"

namespace tamber {
namespace {

// Formats a duration for parse_duration(): "14days", "1day 1h 1m 1s".
std::string duration_text(std::chrono::seconds duration) {
  constexpr std::tuple<int64_t, const char*, const char*> units[] = {{31'557'600, "year", "years"},
                                                                     {2'630'016, "month", "months"},
                                                                     {86'400, "day", "days"},
                                                                     {3'600, "h", "h"},
                                                                     {60, "m", "m"},
                                                                     {1, "s", "s"}};
  std::string text;
  int64_t remaining_seconds = duration.count();
  for (auto [seconds, one, many] : units) {
    if (int64_t count = remaining_seconds / seconds; count > 0)
      text += fmt::format("{}{}{}", text.empty() ? "" : " ", count, count == 1 ? one : many);
    remaining_seconds %= seconds;
  }
  return text.empty() ? "0s" : text;
}

// Wraps a stream that the caller keeps.
class Borrowed final : public BatchStream {
 public:
  explicit Borrowed(BatchStream& rows) : rows_(rows) {}
  const ArrowSchemaPtr& schema() const override { return rows_.schema(); }
  Result<std::optional<RecordBatch>> next() override { return rows_.next(); }

 private:
  BatchStream& rows_;
};

// Null structs are stored as nulls of their members.
bool holds_nulls(const Field& field, const FileFormat& format) {
  if (field.type_id() != TypeId::Struct || format.is_packed(field)) return format.can_hold_nulls(field);
  return std::ranges::all_of(field.children, [&](const Field& member) { return holds_nulls(member, format); });
}

// Rows may lack members of structs if files can hold their nulls. Otherwise they could never be updated or compacted.
Result<> check_members(const Schema& given, const Schema& table, const FileFormat& format) {
  auto ids = given.field_ids();
  std::unordered_set<int32_t> known(ids.begin(), ids.end());
  for (const Field* field : table.all_fields()) {
    if (known.contains(field->id) || !known.contains(field->parent_id)) continue;
    if (format.is_packed(*table.field(field->parent_id)) || !holds_nulls(*field, format))
      return fail(kSchemaMismatch,
                  fmt::format("`{}` lacks its member `{}`, which cannot be null in files of this table",
                              table.field(field->parent_id)->name, field->name));
  }
  return {};
}

// The operation on the blob table when a table is created or overwritten; nullopt without blob columns.
std::optional<Operation> new_blobs(const Schema& schema, std::vector<Fragment> fragments) {
  Schema blobs = schema.of_class(StorageClass::Blob);
  if (blobs.fields.empty()) return std::nullopt;
  return op::Overwrite{std::move(fragments), std::make_shared<const Schema>(std::move(blobs))};
}

}  // namespace

Result<bool> Insert::can_reuse(const Dataset::Place& table, const Schema& schema, FileVersion version) const {
  if (!files_ || version != version_) return false;
  // Others may have added values to shared dictionaries, whose keys would collide with those in the files.
  SchemaCompareOptions same{.compare_dictionary = TRY(find_format(version))->shares_dictionaries,
                            .compare_field_ids = true};
  if (!schema_.check_compatible(schema, same)) return false;
  auto exist = [&](const StorePath& base, const std::vector<Fragment>& fragments) -> Result<bool> {
    for (const Fragment& fragment : fragments)
      if (!TRY(table.store->exists(data_file_path(base, fragment.files[0].path)))) return false;
    return true;
  };
  return TRY(exist(table.base, written_.fragments)) &&
         (written_.blobs.empty() || TRY(exist(blobs_folder(table.base), written_.blobs)));
}

// Returns the new fragments of the last attempt if they can still be used, or else writes the rows.
Result<NewRows> Insert::write(const std::shared_ptr<const Dataset::Place>& table, const Schema& schema,
                              FileVersion version) {
  if (TRY(can_reuse(*table, schema, version))) return written_;
  auto rows = rows_.read();
  if (!rows && files_) {
    auto latest = table->versions.latest();
    return fail(kCommitConflict, latest ? std::to_string(latest->version) : "",
                "The columns of the table or their dictionaries were changed while the rows of a stream were written, "
                "which can't be read again");
  }
  files_.reset();
  written_ = TRY(write_rows(*table, schema, *TRY(std::move(rows)), version, options_.limits, options_.progress));
  files_.emplace(table);
  files_->add(written_);
  schema_ = schema;
  version_ = version;
  return written_;
}

uint64_t Insert::num_rows() const {
  uint64_t rows = 0;
  for (const Fragment& fragment : written_.fragments) rows += fragment.physical_rows.value_or(0);
  return rows;
}

Result<Dataset> Insert::create(const std::string& uri) {
  const InsertOptions& options = options_;
  Schema schema = TRY(Schema::from_arrow(*rows_.schema()));
  TRY(validate_columns(schema));
  TRY(check_readable_by_others(schema));
  FileVersion version = resolve(options.version.value_or(FileVersion::V2_0));
  OpenOptions open = options.open;
  if (!open.session) open.session = std::make_shared<Session>();
  auto place = TRY(Dataset::Place::find(uri, open));
  // Open the folder before the first data file is written, so that the commit notices if it is dropped meanwhile.
  auto folder = TRY(place->versions.create_folder());
  auto result = write(place, schema, version);
  // A missing folder means that the table was dropped, with the new files.
  if (!result && result.error().is(kNotFound))
    if (auto held = place->versions.lock_shared(); !held && held.error().is(kNotFound))
      return fail(kDatasetNotFound, place->base.text(), "the table was dropped");
  NewRows written = TRY(std::move(result));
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
  return files_->keep_if_committed(
      commit(place, {.read_version = 0, .operation = std::move(operation), .blobs = std::move(blobs)}, commit_options));
}

Result<Dataset> Insert::into(const std::string& uri) {
  auto existing = Dataset::open(uri, options_.open);
  if (existing) return into(*existing);
  if (!existing.error().is(kDatasetNotFound) && !existing.error().is(kNotFound)) return existing;
  if (options_.mode != WriteMode::Create)
    log_warning(log_target::kInsert, "No existing dataset at {}, it will be created", without_secrets(uri));
  return create(uri);
}

Result<Dataset> Insert::into(const Dataset& table) {
  if (options_.mode == WriteMode::Create) return fail(kDatasetAlreadyExists, table.base().text());
  Schema data = TRY(Schema::from_arrow(*rows_.schema()));
  TRY(validate_columns(data));
  TRY(table.manifest()->check_writable());
  FileVersion version = TRY(table.manifest()->data_format.file_version());
  Transaction transaction{.read_version = table.version(), .operation = op::Append{}};
  CommitOptions commit_options;
  // An empty list from JSON makes a table without columns. Its first rows bring them.
  const bool first = table.schema()->fields.empty();
  if (options_.mode == WriteMode::Append && !first) {
    // Dictionaries need not match: each page has its own. With blobs no column may be missing, since the side table
    // must have the same rows.
    bool has_blobs = !table.schema()->of_class(StorageClass::Blob).fields.empty();
    TRY(data.check_compatible(*table.schema(), {.allow_missing_if_nullable = !has_blobs,
                                                .ignore_field_order = true,
                                                .nullability = SchemaCompareOptions::Nullability::Ignore}));
    Schema given = TRY(table.schema()->project(data));
    TRY(check_members(given, *table.schema(), *TRY(table.file_format())));
    NewRows written = TRY(write(table.place(), given, version));
    transaction.operation = op::Append{std::move(written.fragments)};
    if (has_blobs) transaction.blobs = op::Append{std::move(written.blobs)};
  } else {
    TRY(check_readable_by_others(data));
    version = resolve(options_.version.value_or(version));
    if (!data.of_class(StorageClass::Blob).fields.empty() && !table.manifest()->has_stable_row_ids())
      return fail(kInvalidInput, "The blob storage class requires move stable row ids");
    NewRows written = TRY(write(table.place(), data, version));
    transaction.blobs = new_blobs(data, std::move(written.blobs));
    transaction.operation = op::Overwrite{std::move(written.fragments), std::make_shared<const Schema>(data)};
    // The rows of others must not be replaced.
    if (options_.mode == WriteMode::Append)
      commit_options.check = [](const Dataset& newest) -> Result<> {
        return fail(kRetryableCommitConflict, std::to_string(newest.version()), "Others added the first rows");
      };
  }
  commit_options.storage_version = version;
  return files_->keep_if_committed(commit(table, std::move(transaction), commit_options));
}

Result<Dataset> insert(const std::string& uri, BatchStream& rows, const InsertOptions& options) {
  return Insert(std::make_unique<Borrowed>(rows), options).into(uri);
}

Result<Dataset> insert(const Dataset& table, BatchStream& rows, const InsertOptions& options) {
  return Insert(std::make_unique<Borrowed>(rows), options).into(table);
}

}  // namespace tamber
