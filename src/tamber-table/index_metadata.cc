#include "tamber-table/index_metadata.h"

#include <algorithm>
#include <set>
#include <unordered_set>

namespace tamber {

Result<Uuid> from_message(const table::Uuid& message) {
  Uuid uuid;
  if (message.uuid().size() != uuid.size()) return fail(kIo, "Protobuf UUID is malformed");
  std::memcpy(uuid.data(), message.uuid().data(), uuid.size());
  return uuid;
}

table::Uuid to_message(const Uuid& uuid) {
  table::Uuid message;
  message.set_uuid(uuid.data(), uuid.size());
  return message;
}

Result<IndexMetadata> from_message(const table::IndexMetadata& message) {
  IndexMetadata index;
  if (const std::string& bytes = message.fragment_bitmap(); !bytes.empty())
    index.fragment_bitmap =
        TRY(RoaringBitmap::deserialize({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}));
  if (!message.has_uuid()) return fail(kIo, "uuid field does not exist in Index metadata");
  index.uuid = TRY(from_message(message.uuid()));
  index.fields = {message.fields().begin(), message.fields().end()};
  index.name = message.name();
  index.dataset_version = message.dataset_version();
  if (message.has_index_details())
    index.details = {message.index_details().type_url(), message.index_details().value()};
  index.index_version = message.index_version();
  return index;
}

table::IndexMetadata to_message(const IndexMetadata& index) {
  table::IndexMetadata message;
  *message.mutable_uuid() = to_message(index.uuid);
  message.mutable_fields()->Assign(index.fields.begin(), index.fields.end());
  message.set_name(index.name);
  message.set_dataset_version(index.dataset_version);
  if (index.fragment_bitmap) {
    MutableBuffer bytes;
    index.fragment_bitmap->serialize(bytes);
    message.set_fragment_bitmap(bytes.data(), bytes.size());
  }
  if (index.details) {
    message.mutable_index_details()->set_type_url(index.details->type_url);
    message.mutable_index_details()->set_value(index.details->value);
  }
  message.set_index_version(index.index_version);
  return message;
}

void retain_relevant_indices(std::vector<IndexMetadata>& indices, const Schema& schema,
                             const std::vector<Fragment>& fragments) {
  auto ids = schema.field_ids();
  std::unordered_set<int32_t> fields(ids.begin(), ids.end());
  RoaringBitmap present;
  for (const auto& fragment : fragments) present.insert(static_cast<uint32_t>(fragment.id));
  auto has_rows = [&](const IndexMetadata& index) {
    return !index.fragment_bitmap || index.fragment_bitmap->intersects(present);
  };
  auto is_for_texts = [](const IndexMetadata& index) {
    return index.details && index.details->type_url.ends_with(".InvertedIndexDetails");
  };
  std::set<std::vector<int32_t>> searchable;  // the fields of text indexes with rows
  for (const IndexMetadata& index : indices)
    if (is_for_texts(index) && has_rows(index)) searchable.insert(index.fields);
  std::erase_if(indices, [&](const IndexMetadata& index) {
    if (index.name == kFragmentReuseIndex) return false;
    return !std::ranges::all_of(index.fields, [&](int32_t id) { return fields.contains(id); }) ||
           (!has_rows(index) && (!is_for_texts(index) || searchable.contains(index.fields)));
  });
}

size_t memory_size(const IndexMetadata& index) {
  return sizeof index + 4 * index.fields.capacity() + index.name.capacity() +
         (index.fragment_bitmap ? memory_size(*index.fragment_bitmap) : 0) +
         (index.details ? index.details->type_url.capacity() + index.details->value.capacity() : 0);
}

size_t memory_size(const std::vector<IndexMetadata>& indices) {
  size_t size = sizeof indices;
  for (const auto& index : indices) size += memory_size(index);
  return size;
}

}  // namespace tamber
