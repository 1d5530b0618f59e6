// A place with tables: each is a folder "<name>.tamber" in it.
#pragma once

#include "tamberdb/table.h"

namespace tamber::db {

struct ConnectOptions {
  // How long tables may go without looking for others' versions; see Table.
  std::optional<std::chrono::nanoseconds> read_consistency_interval = {};
  // Its storage options may also have "new_table_data_storage_version" and "new_table_enable_v2_manifest_paths". Local
  // paths need no others.
  StoreOptions store = {};
};

// When a table of this name exists already.
enum class CreateMode : uint8_t {
  FailIfExists,
  OpenIfExists,  // as it is: the rows are left. Its schema must be the same.
  Overwrite,     // by a new version
  Append,
};

struct CreateTableOptions {
  CreateMode mode = CreateMode::FailIfExists;
  // Further columns, computed here and whenever rows are added.
  std::vector<Embedding> embeddings = {};
};

struct TableNameQuery {
  std::optional<std::string> after = {};  // only names that sort behind this one
  std::optional<uint32_t> max_count = {};
};

// A connection to a database. Keeps nothing of its tables: every call looks at what is there. Any thread may use it.
class Database {
 public:
  // A local folder, which is made when it is missing, or a URL. Reads and writes no table.
  static Result<std::shared_ptr<Database>> connect(const std::string& uri, ConnectOptions options = {});

  Result<std::vector<std::string>> table_names(const TableNameQuery& query = {});  // in the order of their bytes
  Result<std::shared_ptr<Table>> open_table(const std::string& name);
  // A schema makes a table without rows.
  Result<std::shared_ptr<Table>> create_table(const std::string& name, Rows rows,
                                              const CreateTableOptions& options = {});
  Result<> drop_table(const std::string& name);
  Result<> drop_all_tables();

  // Of all tables that are opened here.
  EmbeddingFunctionRegistry& embedding_functions() { return *functions_; }

  // Where calls wait for each other, when there are many.
  WorkQueue& calls() { return location_.store->calls(); }

 private:
  Database() = default;
  std::shared_ptr<Table> table(const std::string& name, Dataset dataset) const;
  Result<std::string> table_uri(const std::string& name) const;
  std::string with_query(std::string uri) const;
  OpenOptions open_options() const;

  std::string uri_;                   // without its query
  std::optional<std::string> query_;  // what every table's URI ends with
  std::shared_ptr<EmbeddingFunctionRegistry> functions_ = std::make_shared<EmbeddingFunctionRegistry>();
  SessionPtr session_ = std::make_shared<Session>();
  StoreOptions store_options_;
  StoreLocation location_;
  std::optional<std::chrono::nanoseconds> check_interval_;
  std::optional<FileVersion> new_table_version_;
  bool new_table_v2_manifests_ = false;
};

}  // namespace tamber::db
