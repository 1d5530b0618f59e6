// What a write changes: the record that the commit checks against other writers' records, turns into the next version,
// and stores beside the versions for those who come later.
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

// Rows were deleted: some fragments have new deletion files, others are gone.
struct Delete {
  std::vector<Fragment> updated_fragments;
  std::vector<uint64_t> deleted_fragment_ids;
  std::string predicate;
  bool operator==(const Delete&) const = default;
};

// New contents and a new schema. Also how a table begins.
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

// The same rows in other fragments.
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

// Other columns for the same rows: every fragment as it shall be.
struct Merge {
  std::vector<Fragment> fragments;
  SchemaPtr schema;
  bool operator==(const Merge&) const = default;
};

// An old version becomes the newest one.
struct Restore {
  uint64_t version;
  bool operator==(const Restore&) const = default;
};

struct ReserveFragments {
  uint32_t num_fragments;
  bool operator==(const ReserveFragments&) const = default;
};

// Rows were replaced: the old ones deleted in updated and removed fragments, the new ones in new fragments; or columns
// of updated fragments were rewritten in place, which `fields_modified` names.
struct Update {
  std::vector<uint64_t> removed_fragment_ids;
  std::vector<Fragment> updated_fragments;
  std::vector<Fragment> new_fragments;
  std::vector<uint32_t> fields_modified = {};
  bool operator==(const Update&) const = default;
};

// Fewer columns, other names: nothing but the schema.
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

// One write: a plain value. The uuid tells it from every other, also when its publication must be recognised later.
struct Transaction {
  uint64_t read_version;  // the version that the writer saw
  Operation operation;
  std::optional<Operation> blobs = {};  // Append or Overwrite of the side table that holds blob columns
  std::optional<std::string> tag = {};
  std::string uuid = make_uuid_text();
};

// For the budget of caches: about right.
size_t memory_size(const Transaction& transaction);

// Stored form: one message, nothing around it.
Result<Buffer> encode_transaction(const Transaction& transaction);
Result<Transaction> decode_transaction(const Buffer& bytes);

// Each transaction has a file in the folder _transactions. Writing returns its name, which the version's manifest
// records.
Result<std::string> write_transaction(const ObjectStore& store, const StorePath& base, const Transaction& transaction);
Result<Transaction> read_transaction(const ObjectStore& store, const StorePath& base, std::string_view file_name);

}  // namespace tamber
