// Transactions, for optimistic concurrency control. Each write records what it changes; the commit checks this against
// the transactions of concurrent writers, builds the next version from it, and stores it for the checks of later
// writers.
#pragma once

#include <map>
#include <set>
#include <utility>
#include <variant>

#include "tamber-io/object_store.h"
#include "tamber-table/index_metadata.h"
#include "tamber-table/manifest.h"

namespace tamber {

// One kind of change each. New fragments carry the id 0 and are numbered when the version is built. Equal ones share
// their schema.
namespace op {

struct Append {
  std::vector<Fragment> fragments;
  bool operator==(const Append&) const = default;
};

// Deletes rows: some fragments get new deletion files, others are removed.
struct Delete {
  std::vector<Fragment> updated_fragments;
  std::vector<uint64_t> deleted_fragment_ids;
  std::string predicate;
  bool operator==(const Delete&) const = default;
};

// Replaces the contents and the schema. Also creates a table.
struct Overwrite {
  std::vector<Fragment> fragments;
  SchemaPtr schema;
  std::optional<Metadata> config_upserts = {};
  bool operator==(const Overwrite&) const = default;
};

struct CreateIndex {
  std::vector<IndexMetadata> new_indices;
  std::vector<IndexMetadata> removed_indices = {};
  bool operator==(const CreateIndex&) const = default;
};

// Compaction: moves rows into other fragments.
struct Rewrite {
  struct Group {
    std::vector<Fragment> old_fragments, new_fragments;
    bool operator==(const Group&) const = default;
  };
  struct Index {
    Uuid old_id, new_id;
    bool operator==(const Index&) const = default;
  };
  std::vector<Group> groups;
  std::vector<Index> rewritten_indices = {};
  std::optional<IndexMetadata> frag_reuse_index = {};
  bool operator==(const Rewrite&) const = default;
};

struct DataReplacement {
  struct Replacement {
    uint64_t fragment_id;
    DataFile new_file;
    bool operator==(const Replacement&) const = default;
  };
  std::vector<Replacement> replacements;
  bool operator==(const DataReplacement&) const = default;
};

// Adds or replaces columns. `fragments` is the complete new list.
struct Merge {
  std::vector<Fragment> fragments;
  SchemaPtr schema;
  bool operator==(const Merge&) const = default;
};

// Makes an old version the newest one.
struct Restore {
  uint64_t version;
  bool operator==(const Restore&) const = default;
};

struct ReserveFragments {
  uint32_t num_fragments;
  bool operator==(const ReserveFragments&) const = default;
};

// Replaces rows: the old ones are deleted in updated and removed fragments, the new ones are in new fragments. Or
// rewrites the columns `fields_modified` of updated fragments in place.
struct Update {
  std::vector<uint64_t> removed_fragment_ids;
  std::vector<Fragment> updated_fragments;
  std::vector<Fragment> new_fragments;
  std::vector<uint32_t> fields_modified = {};
  bool operator==(const Update&) const = default;
};

// Drops or renames columns: changes only the schema.
struct Project {
  SchemaPtr schema;
  bool operator==(const Project&) const = default;
};

struct UpdateConfig {
  std::optional<Metadata> upserts = {};
  std::optional<std::vector<std::string>> deletes = {};
  std::optional<Metadata> schema_metadata = {};
  std::optional<std::map<uint32_t, Metadata>> field_metadata = {};
  bool operator==(const UpdateConfig&) const = default;
};

}  // namespace op

using Operation = std::variant<op::Append, op::Delete, op::Overwrite, op::CreateIndex, op::Rewrite, op::DataReplacement,
                               op::Merge, op::Restore, op::ReserveFragments, op::Update, op::Project, op::UpdateConfig>;

// "Append", "Delete", …
std::string_view name_of(const Operation& operation);

// One write: a plain value. The uuid identifies it, also to find out later whether it was committed.
struct Transaction {
  uint64_t read_version;  // the version that the writer saw
  Operation operation;
  std::optional<Operation> blobs = {};  // Append or Overwrite of the side table that holds blob columns
  std::optional<std::string> tag = {};
  std::string uuid = make_uuid_text();
};

// Bytes in memory, roughly, for cache budgets.
size_t memory_size(const Transaction& transaction);

// The stored form is one protobuf message without header or footer.
Result<Buffer> encode_transaction(const Transaction& transaction);
Result<Transaction> decode_transaction(const Buffer& bytes);

// Each transaction has a file in the folder _transactions. Writing returns its name, which the version's manifest
// records.
Result<std::string> write_transaction(const ObjectStore& store, const StorePath& base, const Transaction& transaction);
Result<Transaction> read_transaction(const ObjectStore& store, const StorePath& base, std::string_view file_name);

}  // namespace tamber
