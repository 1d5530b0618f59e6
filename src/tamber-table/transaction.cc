/*
 * Converts transactions to and from their protobuf message and keeps them as files in the object
 * store. On the way out, encode_transaction lets Writer fill the message member that belongs to
 * the operation, and write_transaction stores the bytes. On the way back, read_transaction loads
 * them and read_operation picks the conversion by the member that is set. Writer and
 * read_operation mirror each other, so a field added to an operation has to be handled in both.
 */
#include "tamber-table/transaction.h"

#include <fmt/format.h>

#include "tamber-core/schema_messages.h"
#include "tamber-table/paths.h"
#include "tamber-table/transaction.pb.h"

namespace tamber {
namespace {

using Message = table::Transaction;
template <class T>
using Repeated = google::protobuf::RepeatedPtrField<T>;

// The type of the record selects the to_message overload. Records are added behind those already
// in `into`.
template <class Record, class Part>
void put_all(const std::vector<Record>& records, Repeated<Part>& into) {
  into.Reserve(static_cast<int>(records.size()));
  for (auto& record : records) *into.Add() = to_message(record);
}

// Callers name Record, which can't be deduced from the arguments. The first part that fails to
// convert ends the loop, and its error is returned.
template <class Record, class Part>
Result<std::vector<Record>> get_all(const Repeated<Part>& parts) {
  std::vector<Record> records;
  records.reserve(parts.size());
  for (auto& part : parts) records.push_back(TRY(from_message(part)));
  return records;
}
Result<std::vector<Fragment>> fragments(const Repeated<table::DataFragment>& parts) { return get_all<Fragment>(parts); }

using TextMap = google::protobuf::Map<std::string, std::string>;

void put(const std::optional<Metadata>& values, TextMap& into) {
  if (values)
    for (auto& [key, value] : *values) into[key] = value;
}
// nullopt and an empty map are stored alike.
std::optional<Metadata> get(const TextMap& values) {
  // So an empty map that was written comes back as nullopt.
  if (values.empty()) return std::nullopt;
  return Metadata(values.begin(), values.end());
}

Result<SchemaPtr> schema(const FieldMessages& fields) {
  return std::make_shared<const Schema>(TRY(fields_from_messages(fields)));
}

// Separate from Writer because encode_transaction also uses it for the blob side table, which has
// a message member of its own. The same goes for the Overwrite version below.
void put(const op::Append& append, Message::Append& into) { put_all(append.fragments, *into.mutable_fragments()); }

void put(const op::Overwrite& overwrite, Message::Overwrite& into) {
  put_all(overwrite.fragments, *into.mutable_fragments());
  // The schema is dereferenced unchecked here, as in Merge and Project, so it must not be null.
  fields_to_messages(*overwrite.schema, *into.mutable_schema());
  put(overwrite.config_upserts, *into.mutable_config_upsert_values());
}

// Visitor with one overload for each alternative of Operation and no catch-all, so a new
// alternative does not compile until it is handled here. Each overload calls the mutable accessor
// of its member, which selects the operation even if nothing is put into it: an Append without
// fragments is still read back as an Append.
struct Writer {
  Message& message;

  void operator()(const op::Append& append) { put(append, *message.mutable_append()); }
  void operator()(const op::Delete& deletion) {
    // The accessor ends in an underscore because `delete` is a C++ keyword.
    auto& into = *message.mutable_delete_();
    put_all(deletion.updated_fragments, *into.mutable_updated_fragments());
    into.mutable_deleted_fragment_ids()->Add(deletion.deleted_fragment_ids.begin(),
                                             deletion.deleted_fragment_ids.end());
    into.set_predicate(deletion.predicate);
  }
  void operator()(const op::Overwrite& overwrite) { put(overwrite, *message.mutable_overwrite()); }
  void operator()(const op::CreateIndex& creation) {
    auto& into = *message.mutable_create_index();
    put_all(creation.new_indices, *into.mutable_new_indices());
    put_all(creation.removed_indices, *into.mutable_removed_indices());
  }
  void operator()(const op::Rewrite& rewrite) {
    auto& into = *message.mutable_rewrite();
    for (auto& group : rewrite.groups) {
      auto& part = *into.add_groups();
      put_all(group.old_fragments, *part.mutable_old_fragments());
      put_all(group.new_fragments, *part.mutable_new_fragments());
    }
    for (auto& index : rewrite.rewritten_indices) {
      auto& part = *into.add_rewritten_indices();
      *part.mutable_old_id() = to_message(index.old_id);
      *part.mutable_new_id() = to_message(index.new_id);
    }
  }
  void operator()(const op::DataReplacement& replacement) {
    auto& into = *message.mutable_data_replacement();
    for (auto& one : replacement.replacements) {
      auto& part = *into.add_replacements();
      part.set_fragment_id(one.fragment_id);
      *part.mutable_new_file() = to_message(one.new_file);
    }
  }
  void operator()(const op::Merge& merge) {
    auto& into = *message.mutable_merge();
    put_all(merge.fragments, *into.mutable_fragments());
    fields_to_messages(*merge.schema, *into.mutable_schema());
  }
  void operator()(const op::Restore& restore) { message.mutable_restore()->set_version(restore.version); }
  void operator()(const op::ReserveFragments& reserve) {
    message.mutable_reserve_fragments()->set_num_fragments(reserve.num_fragments);
  }
  void operator()(const op::Update& update) {
    auto& into = *message.mutable_update();
    into.mutable_removed_fragment_ids()->Add(update.removed_fragment_ids.begin(), update.removed_fragment_ids.end());
    put_all(update.updated_fragments, *into.mutable_updated_fragments());
    put_all(update.new_fragments, *into.mutable_new_fragments());
    into.mutable_fields_modified()->Add(update.fields_modified.begin(), update.fields_modified.end());
  }
  void operator()(const op::Project& project) {
    fields_to_messages(*project.schema, *message.mutable_project()->mutable_schema());
  }
  void operator()(const op::UpdateConfig& update) {
    auto& into = *message.mutable_update_config();
    put(update.upserts, *into.mutable_upsert_values());
    // An empty list leaves no trace in the message, so it is read back as nullopt.
    if (update.deletes)
      for (auto& key : *update.deletes) into.add_delete_keys(key);
    put(update.schema_metadata, *into.mutable_schema_metadata());
    // Indexing the map creates the entry even if the metadata is empty. Field 5 with an empty map
    // is therefore read back as just that, and not lost.
    if (update.field_metadata)
      for (auto& [id, metadata] : *update.field_metadata)
        put(metadata, *(*into.mutable_field_metadata())[id].mutable_metadata());
  }
};

Result<Operation> read(const Message::Append& append) { return op::Append{TRY(fragments(append.fragments()))}; }

Result<Operation> read(const Message::Overwrite& overwrite) {
  op::Overwrite result;
  result.fragments = TRY(fragments(overwrite.fragments()));
  result.schema = TRY(schema(overwrite.schema()));
  result.config_upserts = get(overwrite.config_upsert_values());
  return result;
}

// Converts the fragment lists of a message with old and new fragments.
template <class Part>
Result<op::Rewrite::Group> group_of(const Part& message) {
  // A template because two message types have these lists: the groups of a rewrite and the rewrite
  // itself.
  op::Rewrite::Group group;
  group.old_fragments = TRY(fragments(message.old_fragments()));
  group.new_fragments = TRY(fragments(message.new_fragments()));
  return group;
}

Result<Operation> read(const Message::Rewrite& rewrite) {
  op::Rewrite result;
  for (auto& group : rewrite.groups()) result.groups.push_back(TRY(group_of(group)));
  // Without groups, the rewrite's own fragment lists form the one group. The result thus has at
  // least one group, whose lists may be empty.
  if (result.groups.empty()) result.groups.push_back(TRY(group_of(rewrite)));
  for (auto& index : rewrite.rewritten_indices()) {
    // The accessor of an unset submessage returns a default instance, so absence has to be tested
    // before the id is converted.
    if (!index.has_old_id()) return fail(kIo, "required field (old_id) missing from message");
    if (!index.has_new_id()) return fail(kIo, "required field (new_id) missing from message");
    result.rewritten_indices.push_back({TRY(from_message(index.old_id())), TRY(from_message(index.new_id()))});
  }
  return result;
}

Result<Operation> read(const Message::UpdateConfig& update) {
  op::UpdateConfig result{.upserts = get(update.upsert_values()), .schema_metadata = get(update.schema_metadata())};
  if (!update.delete_keys().empty()) result.deletes.emplace(update.delete_keys().begin(), update.delete_keys().end());
  if (!update.field_metadata().empty()) {
    result.field_metadata.emplace();
    // Doesn't go through get(), which would turn a field's empty metadata into nullopt.
    for (auto& [id, one] : update.field_metadata())
      (*result.field_metadata)[id] = Metadata(one.metadata().begin(), one.metadata().end());
  }
  return result;
}

Result<Operation> read_operation(const Message& message) {
  // No default label, so that compilers can warn about an operation that has no case. A message
  // whose operation is unknown to this schema counts as not set, since protobuf keeps it among the
  // unknown fields, and it ends in the error below the switch.
  switch (message.operation_case()) {
    case Message::kAppend: return read(message.append());
    case Message::kDelete: {
      auto& deletion = message.delete_();
      return op::Delete{TRY(fragments(deletion.updated_fragments())),
                        {deletion.deleted_fragment_ids().begin(), deletion.deleted_fragment_ids().end()},
                        deletion.predicate()};
    }
    case Message::kOverwrite: return read(message.overwrite());
    case Message::kCreateIndex: {
      op::CreateIndex creation;
      creation.new_indices = TRY(get_all<IndexMetadata>(message.create_index().new_indices()));
      creation.removed_indices = TRY(get_all<IndexMetadata>(message.create_index().removed_indices()));
      return creation;
    }
    case Message::kRewrite: return read(message.rewrite());
    case Message::kMerge: {
      op::Merge merge;
      merge.fragments = TRY(fragments(message.merge().fragments()));
      merge.schema = TRY(schema(message.merge().schema()));
      return merge;
    }
    case Message::kRestore: return op::Restore{message.restore().version()};
    case Message::kReserveFragments: return op::ReserveFragments{message.reserve_fragments().num_fragments()};
    case Message::kUpdate: {
      auto& update = message.update();
      op::Update result{
          .removed_fragment_ids = {update.removed_fragment_ids().begin(), update.removed_fragment_ids().end()}};
      result.updated_fragments = TRY(fragments(update.updated_fragments()));
      result.new_fragments = TRY(fragments(update.new_fragments()));
      result.fields_modified = {update.fields_modified().begin(), update.fields_modified().end()};
      return result;
    }
    case Message::kProject: return op::Project{TRY(schema(message.project().schema()))};
    case Message::kUpdateConfig: return read(message.update_config());
    case Message::kDataReplacement: {
      op::DataReplacement result;
      for (auto& one : message.data_replacement().replacements()) {
        // A replacement without a file would otherwise be read as one with an empty default file.
        if (!one.has_new_file()) return fail(kInvalidInput, "DataReplacementGroup must have a new_file");
        result.replacements.push_back({one.fragment_id(), from_message(one.new_file())});
      }
      return result;
    }
    case Message::OPERATION_NOT_SET: break;
  }
  return fail(kInternal, "Transaction message did not contain an operation");
}

}  // namespace

// The index of the variant selects the name, so the names must stand in the order of the
// alternatives in Operation: op::Delete is the second, has index 1 and gives "Delete".
std::string_view name_of(const Operation& operation) {
  constexpr std::string_view names[] = {"Append",           "Delete",          "Overwrite", "CreateIndex",
                                        "Rewrite",          "DataReplacement", "Merge",     "Restore",
                                        "ReserveFragments", "Update",          "Project",   "UpdateConfig"};
  // Catches a missing name, but not two that are swapped.
  static_assert(std::size(names) == std::variant_size_v<Operation>);
  return names[operation.index()];
}

size_t memory_size(const Transaction& transaction) {
  // A flat amount for whatever is not added below, such as the strings, index records and `blobs`.
  size_t size = 1024;
  auto add = [&](const std::vector<Fragment>& fragments) {
    for (const auto& fragment : fragments) size += memory_size(fragment);
  };
  std::visit(
      [&](const auto& change) {
        // Each test asks at compile time whether the operation has a member of that name, so an
        // Overwrite adds its schema and its fragments, and a Restore adds nothing. A new operation
        // is counted without a change here if it uses these names.
        if constexpr (requires { change.schema; }) size += memory_size(*change.schema);
        if constexpr (requires { change.fragments; }) add(change.fragments);
        if constexpr (requires { change.updated_fragments; }) add(change.updated_fragments);
        if constexpr (requires { change.new_fragments; }) add(change.new_fragments);
        if constexpr (requires { change.groups; })
          for (const auto& group : change.groups) add(group.old_fragments), add(group.new_fragments);
      },
      transaction.operation);
  return size;
}

Result<Buffer> encode_transaction(const Transaction& transaction) {
  Message message;
  message.set_read_version(transaction.read_version);
  message.set_uuid(transaction.uuid);
  // An empty tag is read back as none, because decode_transaction tests for emptiness.
  if (transaction.tag) message.set_tag(*transaction.tag);
  std::visit(Writer{message}, transaction.operation);
  // The blob operation has its own members beside the main one, so a message can hold both. Only
  // Append and Overwrite have such a member; any other kind is an error.
  if (transaction.blobs) {
    if (auto* append = std::get_if<op::Append>(&*transaction.blobs))
      put(*append, *message.mutable_blob_append());
    else if (auto* overwrite = std::get_if<op::Overwrite>(&*transaction.blobs))
      put(*overwrite, *message.mutable_blob_overwrite());
    else
      return fail(kInternal, fmt::format("Invalid blob operation: {}", name_of(*transaction.blobs)));
  }
  MutableBuffer bytes;
  TRY(encode(message, bytes));
  return std::move(bytes).freeze();
}

Result<Transaction> decode_transaction(const Buffer& bytes) {
  Message message = TRY(decode<Message>(bytes.bytes()));
  // Both steps can fail: bytes that don't parse, and a message whose operation is missing or
  // doesn't convert.
  Transaction transaction{message.read_version(), TRY(read_operation(message))};
  if (message.has_blob_append()) transaction.blobs = TRY(read(message.blob_append()));
  if (message.has_blob_overwrite()) transaction.blobs = TRY(read(message.blob_overwrite()));
  if (!message.tag().empty()) transaction.tag = message.tag();
  // Replaces the fresh uuid that the initializer of Transaction has just made. Otherwise each
  // decoding would give the transaction another identity.
  transaction.uuid = message.uuid();
  return transaction;
}

Result<std::string> write_transaction(const ObjectStore& store, const StorePath& base, const Transaction& transaction) {
  // Writers that start from the same version differ in the uuid, so their files don't collide.
  // Version 7 with uuid U gives "7-U.txn".
  std::string name = fmt::format("{}-{}.txn", transaction.read_version, transaction.uuid);
  StorePath path = transaction_path(base, name);
  // An encoding error returns from within this line, before anything is stored. If the put itself
  // fails, the file may exist all the same, so its removal is tried; the outcome of that is
  // ignored, and the caller gets the error of the put.
  if (auto put = store.put(path, TRY(encode_transaction(transaction))); !put) {
    (void)store.remove(path);  // only the answer may have been lost
    return std::unexpected(std::move(put).error());
  }
  return name;
}

// Takes the bare name that write_transaction returned; the folder is added here.
Result<Transaction> read_transaction(const ObjectStore& store, const StorePath& base, std::string_view file_name) {
  return decode_transaction(TRY(store.read(transaction_path(base, file_name))));
}

}  // namespace tamber
