#include "tamber-table/manifest.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <map>
#include <unordered_set>

#include "platform/base/ascii.h"
#include "tamber-core/schema_messages.h"

namespace tamber {
namespace {

constexpr uint64_t kNanos = 1'000'000'000;

template <class Text>
std::optional<std::string> unless_empty(const Text& text) {
  return text.empty() ? std::nullopt : std::optional<std::string>(text);
}
std::optional<uint64_t> unless_zero(uint64_t number) { return number ? std::optional(number) : std::nullopt; }

// Clamps to the range of uint64_t, which is 1970 to 2554.
uint64_t nanoseconds(const google::protobuf::Timestamp& time) {
  if (time.seconds() < 0 || time.nanos() < 0) return 0;
  auto seconds = static_cast<uint64_t>(time.seconds());
  constexpr uint64_t kMax = std::numeric_limits<uint64_t>::max();
  return seconds > kMax / kNanos - 1 ? kMax : seconds * kNanos + static_cast<uint64_t>(time.nanos());
}

Result<DataStorageFormat> infer_format(const std::vector<Fragment>& fragments, const FeatureFlags& flags) {
  auto found = TRY(infer_file_version(fragments));
  auto otherwise = flags.writer & FeatureFlags::kV2Files ? FileVersion::V2_0 : FileVersion::Legacy;
  return DataStorageFormat::of(found.value_or(otherwise));
}

}  // namespace

Result<bool> WriterVersion::older_than(uint32_t major, uint32_t minor, uint32_t patch) const {
  std::array<uint32_t, 3> numbers = {};
  std::string_view rest = version;
  for (uint32_t& number : numbers) {
    size_t dot = rest.find('.');
    auto parsed = parse_integer<uint32_t>(rest.substr(0, dot));
    if (!parsed) return fail(kInvalidInput, fmt::format("Invalid writer version: {}", version));
    number = *parsed;
    if (dot == std::string_view::npos) break;
    rest.remove_prefix(dot + 1);
  }
  return numbers < std::array{major, minor, patch};
}

std::optional<uint64_t> Manifest::largest_fragment_id() const {
  std::optional<uint64_t> largest = unless_zero(max_fragment_id);
  if (!largest)
    for (const auto& fragment : *fragments) largest = std::max(largest.value_or(0), fragment.id);
  return largest;
}

int32_t Manifest::max_field_id() const {
  int32_t max = schema->max_field_id();
  for (const auto& fragment : *fragments)
    for (const auto& file : fragment.files)
      for (int32_t id : file.fields) max = std::max(max, id);
  return max;
}

Result<> Manifest::update_flags(bool stable_row_ids) {
  flags = {};
  auto both = [&](uint64_t flag) {
    flags.reader |= flag;
    flags.writer |= flag;
  };
  auto has_row_ids = [](const Fragment& fragment) { return fragment.row_id_meta.has_value(); };
  if (std::ranges::any_of(*fragments, [](const Fragment& fragment) { return fragment.deletion_file.has_value(); }))
    both(FeatureFlags::kDeletionFiles);
  if (stable_row_ids || std::ranges::any_of(*fragments, has_row_ids)) {
    if (!std::ranges::all_of(*fragments, has_row_ids)) return fail(kInvalidInput, "All fragments must have row ids");
    both(FeatureFlags::kStableRowIds);
  }
  if (!config.empty()) flags.writer |= FeatureFlags::kConfig;
  return {};
}

Result<> Manifest::check_readable() const {
  if (!(flags.reader & FeatureFlags::kUnknown)) return {};
  return fail(kNotSupported, fmt::format("This dataset cannot be read by this version of Tamber. Please upgrade Tamber "
                                         "to read this dataset.\n Flags: {}",
                                         flags.reader));
}

Result<> Manifest::check_writable() const {
  if (!(flags.writer & FeatureFlags::kUnknown)) return {};
  return fail(kNotSupported, fmt::format("This dataset cannot be written by this version of Tamber. Please upgrade "
                                         "Tamber to write to this dataset.\n Flags: {}",
                                         flags.writer));
}

// -- Messages ------------------------------------------------------------------------------------------------------

DataFile from_message(const table::DataFile& message) {
  return {message.path(),
          {message.fields().begin(), message.fields().end()},
          {message.column_indices().begin(), message.column_indices().end()},
          {message.file_major_version(), message.file_minor_version()},
          message.file_size_bytes()};
}

static void to_message(const DataFile& file, table::DataFile& message) {
  message.set_path(file.path);
  message.mutable_fields()->Assign(file.fields.begin(), file.fields.end());
  message.mutable_column_indices()->Assign(file.column_indices.begin(), file.column_indices.end());
  message.set_file_major_version(file.version.major);
  message.set_file_minor_version(file.version.minor);
  message.set_file_size_bytes(file.size.get().value_or(0));
}

table::DataFile to_message(const DataFile& file) {
  table::DataFile message;
  to_message(file, message);
  return message;
}

Result<Fragment> from_message(const table::DataFragment& message) {
  // Row addresses and fragment bitmaps have 32 bits for it.
  if (message.id() > UINT32_MAX)
    return fail(kInvalidInput, fmt::format("The fragment id {} is too large", message.id()));
  Fragment fragment{.id = message.id(), .physical_rows = unless_zero(message.physical_rows())};
  fragment.files.reserve(message.files_size());
  for (const auto& file : message.files()) fragment.files.push_back(from_message(file));
  if (message.has_deletion_file()) {
    const auto& file = message.deletion_file();
    if (file.file_type() != 0 && file.file_type() != 1) return fail(kNotSupported, "Unknown deletion file type");
    fragment.deletion_file = {file.read_version(), file.id(), static_cast<DeletionFile::Type>(file.file_type()),
                              unless_zero(file.num_deleted_rows())};
  }
  if (message.has_inline_row_ids()) fragment.row_id_meta = message.inline_row_ids();
  if (message.has_external_row_ids()) {
    const auto& file = message.external_row_ids();
    fragment.row_id_meta = ExternalFile{file.path(), file.offset(), file.size()};
  }
  return fragment;
}

void to_message(const Fragment& fragment, table::DataFragment& message) {
  message.set_id(fragment.id);
  for (const auto& file : fragment.files) to_message(file, *message.add_files());
  if (const auto& file = fragment.deletion_file) {
    auto& stored = *message.mutable_deletion_file();
    stored.set_file_type(static_cast<int32_t>(file->type));
    stored.set_read_version(file->read_version);
    stored.set_id(file->id);
    stored.set_num_deleted_rows(file->num_deleted_rows.value_or(0));
  }
  message.set_physical_rows(fragment.physical_rows.value_or(0));
  if (fragment.row_id_meta) {
    if (auto bytes = std::get_if<std::string>(&*fragment.row_id_meta)) {
      message.set_inline_row_ids(*bytes);
    } else {
      const auto& file = std::get<ExternalFile>(*fragment.row_id_meta);
      message.mutable_external_row_ids()->set_path(file.path);
      message.mutable_external_row_ids()->set_offset(file.offset);
      message.mutable_external_row_ids()->set_size(file.size);
    }
  }
}

table::DataFragment to_message(const Fragment& fragment) {
  table::DataFragment message;
  to_message(fragment, message);
  return message;
}

Result<Manifest> from_message(const table::Manifest& message) {
  std::vector<Fragment> fragments;
  fragments.reserve(message.fragments_size());
  for (const auto& fragment : message.fragments()) fragments.push_back(TRY(from_message(fragment)));

  Manifest manifest;
  manifest.flags = {message.reader_feature_flags(), message.writer_feature_flags()};
  if (manifest.has_stable_row_ids())
    for (const auto& fragment : fragments)
      if (!fragment.row_id_meta) return fail(kInternal, "All fragments must have row ids");

  if (message.has_data_format())
    manifest.data_format = {message.data_format().file_format(), message.data_format().version()};
  else
    manifest.data_format = TRY(infer_format(fragments, manifest.flags));
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));

  Schema schema = TRY(fields_from_messages(message.fields()));
  schema.metadata = metadata_from_message(message.metadata());
  manifest.schema = std::make_shared<const Schema>(std::move(schema));

  manifest.version = message.version();
  manifest.writer_version.reset();
  if (message.has_writer_version())
    manifest.writer_version = {message.writer_version().library(), message.writer_version().version()};
  manifest.version_aux_data = message.version_aux_data();
  if (message.has_index_section()) manifest.index_section = message.index_section();
  manifest.timestamp = nanoseconds(message.timestamp());
  manifest.tag = unless_empty(message.tag());
  manifest.max_fragment_id = message.max_fragment_id();
  manifest.transaction_file = unless_empty(message.transaction_file());
  manifest.next_row_id = message.next_row_id();
  for (const auto& [key, value] : message.config()) manifest.config.emplace(key, value);
  manifest.blob_dataset_version = unless_zero(message.blob_dataset_version());
  return manifest;
}

table::Manifest to_message(const Manifest& manifest) {
  table::Manifest message;
  fields_to_messages(*manifest.schema, *message.mutable_fields());
  metadata_to_message(manifest.schema->metadata, *message.mutable_metadata());
  message.mutable_fragments()->Reserve(static_cast<int>(manifest.fragments->size()));
  for (const auto& fragment : *manifest.fragments) to_message(fragment, *message.add_fragments());
  message.set_version(manifest.version);
  message.set_version_aux_data(manifest.version_aux_data);
  if (manifest.index_section) message.set_index_section(*manifest.index_section);
  if (manifest.timestamp) {
    message.mutable_timestamp()->set_seconds(static_cast<int64_t>(manifest.timestamp / kNanos));
    message.mutable_timestamp()->set_nanos(static_cast<int32_t>(manifest.timestamp % kNanos));
  }
  message.set_tag(manifest.tag.value_or(""));
  message.set_reader_feature_flags(manifest.flags.reader);
  message.set_writer_feature_flags(manifest.flags.writer);
  message.set_max_fragment_id(manifest.max_fragment_id);
  message.set_transaction_file(manifest.transaction_file.value_or(""));
  if (manifest.writer_version) {
    message.mutable_writer_version()->set_library(manifest.writer_version->library);
    message.mutable_writer_version()->set_version(manifest.writer_version->version);
  }
  message.set_next_row_id(manifest.next_row_id);
  message.mutable_data_format()->set_file_format(manifest.data_format.file_format);
  message.mutable_data_format()->set_version(manifest.data_format.version);
  for (const auto& [key, value] : manifest.config) (*message.mutable_config())[key] = value;
  message.set_blob_dataset_version(manifest.blob_dataset_version.value_or(0));
  return message;
}

// -- Upkeep --------------------------------------------------------------------------------------------------------

void repair_field_ids(Manifest& manifest) {
  if (std::ranges::all_of(*manifest.fragments, [](const Fragment& fragment) { return fragment.files.size() < 2; }))
    return;
  std::map<int32_t, int32_t> new_ids;  // sorted, so that new ids keep the order of the old ones
  std::unordered_set<int32_t> seen;
  for (const auto& fragment : *manifest.fragments) {
    seen.clear();
    for (const auto& file : fragment.files)
      for (int32_t id : file.fields)
        // Duplicates of an id that no column has are harmless.
        if (id >= 0 && !seen.insert(id).second && manifest.schema->field(id)) new_ids.emplace(id, -1);
  }
  if (new_ids.empty()) return;

  int32_t next = manifest.max_field_id();
  Schema schema = *manifest.schema;
  for (auto& [old_id, new_id] : new_ids) {
    new_id = ++next;
    Field& field = *schema.field(old_id);
    field.id = new_id;
    for (auto& child : field.children) child.parent_id = new_id;
  }
  auto live_ids = schema.field_ids();
  std::unordered_set<int32_t> live(live_ids.begin(), live_ids.end());

  std::vector<Fragment> fragments = *manifest.fragments;
  for (auto& fragment : fragments) {
    seen.clear();
    for (auto file = fragment.files.rbegin(); file != fragment.files.rend(); ++file)
      for (int32_t& id : file->fields)
        if (auto mapped = new_ids.find(id); mapped != new_ids.end() && seen.insert(id).second) id = mapped->second;
    std::erase_if(fragment.files, [&](const DataFile& file) {
      return std::ranges::none_of(file.fields, [&](int32_t id) { return live.contains(id); });
    });
  }
  manifest.schema = std::make_shared<const Schema>(std::move(schema));
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));
}

size_t memory_size(const Manifest& manifest) {
  size_t size = sizeof manifest + memory_size(*manifest.schema);
  for (const auto& fragment : *manifest.fragments) size += memory_size(fragment);
  for (const auto& [key, value] : manifest.config) size += 64 + key.capacity() + value.capacity();
  return size;
}

}  // namespace tamber
