// A database: a local folder or a bucket with tables, each in a subfolder "<name>.tamber".
#pragma once

#include "tamberdb/table.h"

namespace tamber::db {

struct ConnectOptions {
  // How often tables check for versions of other writers: at every call (0), or after this time. Without it they never
  // do; see Table.
  std::optional<std::chrono::nanoseconds> read_consistency_interval = {};
  // Credentials and settings of cloud stores. The storage options may also have "new_table_data_storage_version" and
  // "new_table_enable_v2_manifest_paths", for tables that are created here.
  StoreOptions store = {};
  // To share embedding functions with other connections. Default: a new registry.
  std::shared_ptr<EmbeddingFunctionRegistry> embedding_functions = {};
};

// What to do if a table of this name exists.
enum class CreateMode : uint8_t {
  FailIfExists,
  OpenIfExists,  // opens it and ignores the new rows; its schema must be the same
  Overwrite,     // replaces its rows and schema, as a new version
  Append,        // adds the rows
};

struct CreateTableOptions {
  CreateMode mode = CreateMode::FailIfExists;
  // Additional columns, computed from others now and whenever rows are added.
  std::vector<Embedding> embeddings = {};
  OnProgress progress = {};
  // Writes to a new table remove its old versions now and then, except tagged ones. nullopt: only clean_up() does.
  std::optional<AutoCleanup> auto_cleanup = AutoCleanup();
  // Of a new table: rows keep their _rowid when a compaction moves them, so they aren't in its order.
  bool stable_row_ids = false;
  FragmentLimits limits = {};  // how large the files with these rows may become
};

struct TableNameQuery {
  std::optional<std::string> after = {};  // for pages: only names that sort after this one
  std::optional<uint32_t> max_count = {};
};

// A connection to a database. It keeps no list of tables: each call reads the folder. Thread-safe.
class Database {
 public:
  // A local folder, created if it is missing, or a URL. Opens no table.
  [[nodiscard]] static Result<std::shared_ptr<Database>> connect(const std::string& uri, ConnectOptions options = {});

  [[nodiscard]] Result<std::vector<std::string>> table_names(const TableNameQuery& query = {});  // sorted by bytes
  [[nodiscard]] Result<std::shared_ptr<Table>> open_table(const std::string& name);
  // A stream of rows is written as it comes, so it may be larger than memory. Pass a schema to create an empty table.
  [[nodiscard]] Result<std::shared_ptr<Table>> create_table(const std::string& name, Rows rows,
                                                            const CreateTableOptions& options = {});
  [[nodiscard]] Result<> drop_table(const std::string& name);
  [[nodiscard]] Result<> drop_all_tables();

  // Shared by all tables that this connection opens.
  EmbeddingFunctionRegistry& embedding_functions() { return *functions_; }

  // Queue that limits how many API calls run at once.
  WorkQueue& calls() { return location_.store->calls(); }

 private:
  Database() = default;
  std::shared_ptr<Table> table(const std::string& name, Dataset dataset) const;
  Result<std::string> table_uri(const std::string& name) const;
  std::string with_query(std::string uri) const;
  OpenOptions open_options() const;

  std::string uri_;                   // without its query
  std::optional<std::string> query_;  // appended to every table's URI
  std::shared_ptr<EmbeddingFunctionRegistry> functions_ = std::make_shared<EmbeddingFunctionRegistry>();
  SessionPtr session_ = std::make_shared<Session>();
  StoreOptions store_options_;
  StoreLocation location_;
  std::optional<std::chrono::nanoseconds> check_interval_;
  std::optional<FileVersion> new_table_version_;
  bool new_table_v2_manifests_ = false;
};

}  // namespace tamber::db
