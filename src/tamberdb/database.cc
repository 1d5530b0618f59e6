#include "tamberdb/database.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "platform/store/url.h"
#include "tamber-table/paths.h"
#include "tamber-table/versions.h"
#include "tamber/commit/retry.h"
#include "tamberdb/callbacks.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

constexpr std::string_view kSuffix = ".tamber";

Result<> check_name(const std::string& name) {
  if (name.empty()) return fail(kInvalidTableName, name, "Table names cannot be empty strings");
  auto allowed = [](char c) { return is_ascii_letter(c) || is_digit(c) || c == '_' || c == '-' || c == '.'; };
  if (!std::ranges::all_of(name, allowed))
    return fail(kInvalidTableName, name,
                "Table names can only contain alphanumeric characters, underscores, hyphens, and periods");
  return {};
}

// Removes the query parameters that this layer handles itself from a URL.
Result<> read_query(Url& url) {
  std::string_view query = url.query;
  std::string other_parameters, engine;
  while (!query.empty()) {
    auto pair = query.substr(0, query.find('&'));
    query.remove_prefix(std::min(pair.size() + 1, query.size()));
    auto name = pair.substr(0, pair.find('='));
    if (name == "mirroredStore") return fail(kNotSupported, "mirrored store is not supported");
    if (name == "engine")
      engine = percent_decode(pair.substr(std::min(name.size() + 1, pair.size())));
    else if (!pair.empty())
      other_parameters += (other_parameters.empty() ? "" : "&") + std::string(pair);
  }
  url.query = std::move(other_parameters);
  if (engine.empty()) return {};
  static std::once_flag warned;
  std::call_once(warned, [] {
    log_warning(log_target::kDatabase,
                "Specifying engine is not a publicly supported feature in tamberdb yet. THE API WILL CHANGE");
  });
  url.scheme += "+" + engine;  // s3 with ddb: "s3+ddb"
  return {};
}

std::optional<std::string> take_option(std::map<std::string, std::string>& options, const std::string& key) {
  auto found = options.extract(key);
  return found ? std::optional(std::move(found.mapped())) : std::nullopt;
}

}  // namespace

Result<std::shared_ptr<Database>> Database::connect(const std::string& uri, ConnectOptions options) {
  return reported([&]() -> Result<std::shared_ptr<Database>> {
    if (uri.starts_with("db"))
      return fail(kRuntime, "cannot connect to a hosted database unless the 'remote' feature is enabled");
    auto database = std::shared_ptr<Database>(new Database);
    database->check_interval_ = options.read_consistency_interval;
    if (options.embedding_functions) database->functions_ = std::move(options.embedding_functions);
    if (auto version = take_option(options.store.storage_options, "new_table_data_storage_version"))
      database->new_table_version_ = TRY(parse_file_version(*version));
    if (auto enabled = take_option(options.store.storage_options, "new_table_enable_v2_manifest_paths")) {
      if (*enabled != "true" && *enabled != "false")
        return fail(kInvalidInput, fmt::format("enable_v2_manifest_paths must be a boolean, received {}", *enabled));
      database->new_table_v2_manifests_ = *enabled == "true";
    }

    auto url = Url::parse(uri);
    if (url && url->scheme.size() > 1) {
      // Table names are appended to this URL. They would become part of the fragment.
      if (!url->fragment.empty())
        return fail(kInvalidInput, "the location of a database has no fragment: " + without_secrets(uri));
      TRY(read_query(*url));
      database->query_ = std::exchange(url->query, {});
      database->uri_ = url->text();
      database->store_options_ = std::move(options.store);
    } else {
      // Make the path absolute: the working directory may change.
      auto place = TRY(database->session_->stores->resolve(uri.empty() ? "." : uri));
      database->uri_ = file_name(place.path);
    }
    database->location_ =
        TRY(database->session_->stores->resolve(database->with_query(database->uri_), database->store_options_));
    auto made = database->location_.store->client().make_directory(database->location_.path);
    if (!made) return fail(kCreateDir, without_secrets(uri), made.error().message());
    return database;
  });
}

Result<std::string> Database::table_uri(const std::string& name) const {
  TRY(check_name(name));
  std::string uri = uri_;
  if (!uri.ends_with('/')) uri += '/';
  uri += name;
  return with_query(uri + std::string(kSuffix));
}

std::string Database::with_query(std::string uri) const {
  return query_ && !query_->empty() ? std::move(uri) + "?" + *query_ : uri;
}

OpenOptions Database::open_options() const { return {.store = store_options_, .session = session_}; }

Result<std::vector<std::string>> Database::table_names(const TableNameQuery& query) {
  return reported([&]() -> Result<std::vector<std::string>> {
    // A failed create, or a write beside a drop, may leave a folder without any version, which is no table. Over a
    // network this check would cost too much.
    auto is_ghost = [&](const StorePath& folder) {
      bool found = location_.store->traits().remote;
      auto looked = found ? Result<>() : location_.store->list(versions_folder(folder), [&](const ObjectInfo& file) {
        found = parse_manifest_name(file.path.name()).has_value();
        return !found;
      });
      return looked && !found;
    };
    auto entries = TRY(location_.store->read_directory(location_.path));
    // Waking a thread takes as long as looking into some folders.
    constexpr size_t kPart = 100;
    auto parts = TRY(platform::load_all(
        (entries.size() + kPart - 1) / kPart, location_.store->traits().at_once,
        [&](size_t part) -> Result<std::vector<std::string>> {
          std::vector<std::string> names;
          for (size_t i = part * kPart; i < std::min((part + 1) * kPart, entries.size()); ++i)
            if (const std::string& entry = entries[i];
                entry.size() > kSuffix.size() && entry.ends_with(kSuffix) && !is_ghost(location_.path.child(entry)))
              names.push_back(entry.substr(0, entry.size() - kSuffix.size()));
          return names;
        }));
    std::vector<std::string> names;
    for (auto& part : parts) std::ranges::move(part, std::back_inserter(names));
    std::ranges::sort(names);
    if (query.after) names.erase(names.begin(), std::ranges::upper_bound(names, *query.after));
    if (query.max_count && names.size() > *query.max_count) names.resize(*query.max_count);
    return names;
  });
}

std::shared_ptr<Table> Database::table(const std::string& name, Dataset dataset) const {
  return std::make_shared<Table>(name, std::move(dataset), check_interval_, functions_);
}

Result<std::shared_ptr<Table>> Database::open_table(const std::string& name) {
  return reported([&]() -> Result<std::shared_ptr<Table>> {
    auto dataset = Dataset::open(TRY(table_uri(name)), open_options());
    if (!dataset && dataset.error().is(kDatasetNotFound)) return fail(kTableNotFound, name);
    return table(name, TRY(std::move(dataset)));
  });
}

Result<std::shared_ptr<Table>> Database::create_table(const std::string& name, Rows rows,
                                                      const CreateTableOptions& options) {
  return reported([&]() -> Result<std::shared_ptr<Table>> {
    std::string uri = TRY(table_uri(name));
    // Temporary files and removed folders have such names: the next connection would delete the table.
    if (name.starts_with(".tmp")) return fail(kInvalidTableName, name, "Table names cannot begin with \".tmp\"");
    WriteMode mode = options.mode == CreateMode::Overwrite ? WriteMode::Overwrite
                     : options.mode == CreateMode::Append  ? WriteMode::Append
                                                           : WriteMode::Create;
    rows = TRY(with_embeddings(TRY(guarded(std::move(rows))), options.embeddings, *functions_));
    ArrowSchemaPtr schema = rows.schema();
    Insert insert(std::move(rows), {.mode = mode,
                                    .limits = options.limits,
                                    .version = new_table_version_,
                                    .auto_cleanup = options.auto_cleanup,
                                    .v2_manifest_paths = new_table_v2_manifests_,
                                    .stable_row_ids = options.stable_row_ids,
                                    .open = open_options(),
                                    .progress = guarded(options.progress)});
    auto dataset = retry_write({}, WriteOrder::None, [&]() -> Result<Dataset> {
      auto new_version = insert.into(uri);
      // Retry if others create the table at the same moment, unless it must be new, or if they drop it.
      if (!new_version && ((new_version.error().is(kDatasetAlreadyExists) && mode != WriteMode::Create) ||
                           new_version.error().is(kDatasetNotFound)))
        return std::unexpected(new_version.error().as(kRetryableCommitConflict));
      return new_version;
    });
    if (dataset) return table(name, *std::move(dataset));
    if (!dataset.error().is(kDatasetAlreadyExists)) return std::unexpected(dataset.error());
    if (options.mode != CreateMode::OpenIfExists) return fail(kTableAlreadyExists, name);
    auto existing = TRY(open_table(name));
    // As the table has it: items of lists, for example, get the name "item".
    if (*TRY(existing->schema()) != *TRY(Schema::from_arrow(*schema)).to_arrow())
      return fail(kSchema, "Provided schema does not match existing table schema");
    return existing;
  });
}

Result<> Database::drop_table(const std::string& name) {
  return reported([&]() -> Result<> {
    // Doesn't validate the name, so that every folder can be dropped. child() escapes it, so it can't leave the
    // database.
    StorePath folder = location_.path.child(name + std::string(kSuffix));
    auto removed = Versions(location_.store, folder).drop();
    if (!removed && removed.error().is(tamber::kNotFound)) return fail(kTableNotFound, name);
    location_.cache.with_prefix(folder.name()).clear();
    return removed;
  });
}

Result<> Database::drop_all_tables() {
  for (const std::string& name : TRY(table_names())) TRY(drop_table(name));
  return {};
}

}  // namespace tamber::db
