// A place with tables: each is a folder "<name>.tamber" in it.
#pragma once

#include "tamberdb/table.h"

namespace tamber::db {

struct ConnectOptions {
  // How long tables may go without looking for others' versions; see Table.
  std::optional<std::chrono::nanoseconds> read_consistency_interval = {};
  // For the store, and "new_table_data_storage_version" and "new_table_enable_v2_manifest_paths" for new tables.
  std::map<std::string, std::string> storage_options = {};
};

// A connection to a database. Keeps nothing of its tables: every call looks at what is there. Any thread may use it.
class Database {
 public:
  // A local folder, which is made when it is missing, or a URL. Reads and writes no table.
  static Result<std::shared_ptr<Database>> connect(const std::string& uri, ConnectOptions options);

  Result<std::vector<std::string>> table_names();  // in the order of their bytes
  Result<std::shared_ptr<Table>> open_table(const std::string& name);
  // `embeddings` become further columns, computed here and whenever rows are added.
  Result<std::shared_ptr<Table>> create_table(const std::string& name, const ArrowSchemaPtr& schema,
                                              std::vector<RecordBatch> rows, WriteMode mode,
                                              const std::vector<Embedding>& embeddings = {});
  Result<> drop_table(const std::string& name);

  // Of all tables that are opened here.
  EmbeddingFunctionRegistry& embedding_functions() { return *functions_; }

  // Where calls wait for each other, when there are many.
  WorkQueue& calls() { return location_.store->calls(); }

 private:
  Database() = default;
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
