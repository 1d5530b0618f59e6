#include "tamber-table/manifest_file.h"

#include <fmt/format.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include "tamber-core/protobuf.h"
#include "tamber-io/dictionaries.h"
#include "tamber-io/messages.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"

namespace tamber {
namespace {

constexpr std::string_view kMagic = "TMBR";
constexpr uint64_t kFooterSize = 16;
constexpr uint64_t kFirstRead = 65536;

Result<std::vector<IndexMetadata>> indices_of(const table::IndexSection& section) {
  std::vector<IndexMetadata> indices;
  for (auto& index : section.indices()) indices.push_back(TRY(from_message(index)));
  return indices;
}

// A table may have very many fragments. Parsing them one by one into a reused message takes a fraction of the time of
// one message with all.
using google::protobuf::internal::WireFormatLite;
constexpr uint32_t kFragmentTag =
    WireFormatLite::MakeTag(table::Manifest::kFragmentsFieldNumber, WireFormatLite::WIRETYPE_LENGTH_DELIMITED);

// The wire types of Manifest's fields, from number 0 on: 0 is a varint, 2 has a length. protobuf skips a known field
// with another type: one damaged bit would lose a fragment, and the next cleanup its file.
constexpr uint32_t kWireTypes[] = {2, 2, 2, 0, 0, 2, 0, 2, 2, 0, 0, 0, 2, 2, 0, 2, 2, 0};

// Whether a fragment is in the previous version's list, at `at` or shortly after. Fragments keep their order, but some
// may have been removed or changed in between.
bool comes_next(std::string_view fragment, const std::vector<std::string_view>& list, size_t& at) {
  constexpr size_t kMaxBetween = 8;
  for (size_t i = at; i < std::min(at + kMaxBetween, list.size()); ++i) {
    if (list[i] != fragment) continue;
    at = i + 1;
    return true;
  }
  return false;
}

Result<Manifest> decode_manifest(const Buffer& bytes, StoredFragments* last) {
  google::protobuf::io::CodedInputStream stream(bytes.data(), static_cast<int>(bytes.size()));
  MutableBuffer others;
  std::vector<Fragment> fragments;
  StoredFragments stored{.manifest = bytes};
  size_t at = 0;  // position in the fragments of the previous version
  table::DataFragment part;
  for (;;) {
    int start = stream.CurrentPosition();
    uint32_t tag = stream.ReadTag();
    if (tag == 0) break;
    if (tag >> 3 < std::size(kWireTypes) && (tag & 7) != kWireTypes[tag >> 3])
      return fail(kIo, "failed to decode Protobuf message: tamber.table.Manifest");
    uint32_t length;
    const void* data;
    int available;
    if (tag != kFragmentTag) {
      if (!WireFormatLite::SkipField(&stream, tag)) break;
      others.append(bytes.data() + start, stream.CurrentPosition() - start);
    } else if (stream.ReadVarint32(&length) && stream.GetDirectBufferPointer(&data, &available) &&
               length <= static_cast<uint32_t>(available)) {
      std::string_view fragment(static_cast<const char*>(data), length);
      if (last) stored.fragments.push_back(fragment);
      if (!last || !comes_next(fragment, last->fragments, at)) {
        TRY(decode({static_cast<const uint8_t*>(data), length}, part));
        fragments.push_back(TRY(from_message(part)));
      }
      stream.Skip(static_cast<int>(length));
    } else {
      break;
    }
  }
  auto message = TRY(decode<table::Manifest>({others.data(), others.size()}));
  // Fall back to parsing the whole message: for damaged manifests it gives the right error, and for those of old
  // writers it derives missing fields from the fragments.
  bool whole = stream.CurrentPosition() == static_cast<int>(bytes.size()) && stream.ConsumedEntireMessage();
  if (message.reader_feature_flags() & FeatureFlags::kStableRowIds)
    whole &= std::ranges::all_of(fragments, [](const Fragment& fragment) { return fragment.row_id_meta.has_value(); });
  if (!whole || !message.has_data_format()) return from_message(TRY(decode<table::Manifest>(bytes.bytes())));
  Manifest manifest = TRY(from_message(message));
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(std::move(fragments));
  if (last) *last = std::move(stored);
  return manifest;
}

Result<> append_manifest(MutableBuffer& bytes, const Manifest& manifest) {
  size_t start = bytes.size();
  Manifest others = manifest;
  others.fragments = std::make_shared<const std::vector<Fragment>>();
  table::Manifest rest = to_message(others), fields;
  fields.mutable_fields()->Swap(rest.mutable_fields());  // fields are written in the order of their numbers
  TRY(append_message(fields, bytes));
  table::DataFragment part;
  for (auto& fragment : *manifest.fragments) {
    part.Clear();
    to_message(fragment, part);
    uint8_t head[10];
    uint8_t* end = google::protobuf::io::CodedOutputStream::WriteTagToArray(kFragmentTag, head);
    end =
        google::protobuf::io::CodedOutputStream::WriteVarint32ToArray(static_cast<uint32_t>(part.ByteSizeLong()), end);
    bytes.append(head, end - head);
    TRY(encode(part, bytes));
  }
  TRY(encode(rest, bytes));
  size_t length = bytes.size() - start - sizeof(uint32_t);
  if (length > std::numeric_limits<int32_t>::max()) return fail(kIo, "a manifest of more than 2 GiB");
  uint32_t stored = static_cast<uint32_t>(length);
  std::memcpy(bytes.data() + start, &stored, sizeof stored);
  return {};
}

// The end of a manifest file, starting somewhere before the manifest.
struct Tail {
  ReaderPtr file;
  Buffer bytes;
  uint64_t begin;     // file position of `bytes`
  uint64_t position;  // file position of the manifest's length prefix

  Buffer message() const {
    uint64_t start = position - begin + sizeof(uint32_t);
    return bytes.slice(start, bytes.size() - kFooterSize - start);
  }
};

Result<Tail> read_tail(ReaderPtr reader) {
  uint64_t end = reader->size();
  uint64_t begin = end > kFirstRead ? end - kFirstRead : 0;
  Buffer bytes = TRY(reader->read({begin, end}));
  if (bytes.size() < kFooterSize) return fail(kIo, "Invalid format: file size is smaller than 16 bytes");
  if (!bytes.text().ends_with(kMagic)) return fail(kIo, "Invalid format: magic number does not match");

  uint64_t position = number_at<uint64_t>(bytes.bytes(), bytes.size() - kFooterSize);
  if (position > end - kFooterSize || end - kFooterSize - position < sizeof(uint32_t))
    return fail(kIo, "Invalid format: the manifest lies outside the file");
  if (position < begin) {
    // The first read was too short: read what is missing in front. Read some more, since index metadata is right before
    // the manifest.
    uint64_t first = position > kFirstRead ? position - kFirstRead : 0;
    MutableBuffer whole(end - first);
    TRY(reader->read_into(first, {whole.data(), begin - first}));
    std::memcpy(whole.data() + (begin - first), bytes.data(), bytes.size());
    bytes = std::move(whole).freeze();
    begin = first;
  }
  uint64_t length = end - kFooterSize - position - sizeof(uint32_t);
  uint32_t recorded = number_at<uint32_t>(bytes.bytes(), position - begin);
  if (recorded != length)
    return fail(kIo,
                fmt::format("Invalid format: manifest length does not match. Expected {}, got {}", recorded, length));
  return Tail{std::move(reader), std::move(bytes), begin, position};
}

Result<Tail> read_tail(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size) {
  while (true) {
    auto tail = [&]() -> Result<Tail> { return read_tail(TRY(store.open(path, size))); }();
    if (tail || tail.error().is(kNotFound)) return tail;
    // The size may have been that of an earlier table in the same place, even if it was looked up just now.
    uint64_t now = TRY(store.size(path));
    if (std::exchange(size, now) == now) return tail;
  }
}

Result<ManifestFile> read(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size,
                          StoredFragments* last) {
  Tail tail = TRY(read_tail(store, path, size));
  ManifestFile file{TRY(decode_manifest(tail.message(), last)), {}};
  if (has_dictionaries(*file.manifest.schema)) {
    Schema schema = *file.manifest.schema;
    TRY(load_dictionaries(schema, *tail.file));
    file.manifest.schema = std::make_shared<const Schema>(std::move(schema));
  }
  auto section = file.manifest.index_section;
  if (section && *section >= tail.begin && *section < tail.position)
    file.indices = TRY(indices_of(TRY(
        read_message<table::IndexSection>(tail.bytes.slice(*section - tail.begin, tail.position - *section).bytes()))));
  else if (section)
    file.indices = TRY(indices_of(TRY(read_message<table::IndexSection>(*tail.file, *section))));
  return file;
}

}  // namespace

Result<ManifestFile> read_manifest(const ObjectStore& store, const StorePath& path, std::optional<uint64_t> size,
                                   StoredFragments* last) {
  auto file = read(store, path, size, last);
  if (!file) return std::unexpected(in_file(path, file.error()));
  return file;
}

void add_files(const Manifest& manifest, const std::vector<IndexMetadata>& indices, FileNames& names) {
  for (const Fragment& fragment : *manifest.fragments) {
    for (const DataFile& file : fragment.files) names.insert(data_file_path({}, file.path).text());
    if (fragment.deletion_file) names.insert(deletion_file_path({}, fragment.id, *fragment.deletion_file).text());
  }
  if (manifest.transaction_file) names.insert(transaction_path({}, *manifest.transaction_file).text());
  for (const IndexMetadata& index : indices) names.insert(index_path({}, index.uuid).text());
}

std::string referenced_name(const StorePath& base, const StorePath& file) {
  StorePath path = file, indices = indices_folder(base);
  while (path.is_below(indices) && path.parent() != indices) path = path.parent();
  return std::string(path.relative_to(base));
}

Result<ManifestSummary> read_manifest_summary(const ObjectStore& store, const StorePath& path,
                                              std::optional<uint64_t> size) {
  Tail tail = TRY(read_tail(store, path, size));
  Buffer bytes = tail.message();
  // Protobuf would copy the fragments as unknown fields.
  google::protobuf::io::CodedInputStream stream(bytes.data(), static_cast<int>(bytes.size()));
  MutableBuffer others;
  for (int start = 0; uint32_t tag = stream.ReadTag(); start = stream.CurrentPosition()) {
    if (!WireFormatLite::SkipField(&stream, tag)) break;
    if (tag != kFragmentTag) others.append(bytes.data() + start, stream.CurrentPosition() - start);
  }
  bool whole = stream.CurrentPosition() == static_cast<int>(bytes.size()) && stream.ConsumedEntireMessage();
  auto message = TRY(
      decode<table::ManifestSummary>(whole ? std::span<const uint8_t>(others.data(), others.size()) : bytes.bytes()));
  return ManifestSummary{message.version(),
                         static_cast<uint64_t>(message.timestamp().seconds()) * 1'000'000'000 +
                             static_cast<uint64_t>(message.timestamp().nanos()),
                         message.transaction_file()};
}

Result<Buffer> encode_manifest(Manifest& manifest, const std::vector<IndexMetadata>& indices) {
  MutableBuffer bytes;
  if (has_dictionaries(*manifest.schema)) {
    Schema schema = *manifest.schema;
    TRY(store_dictionaries(schema, bytes));
    manifest.schema = std::make_shared<const Schema>(std::move(schema));
  }
  manifest.index_section.reset();
  if (!indices.empty()) {
    table::IndexSection section;
    for (auto& index : indices) *section.add_indices() = to_message(index);
    manifest.index_section = bytes.size();
    TRY(append_message(section, bytes));
  }
  uint64_t position = bytes.size();
  TRY(append_manifest(bytes, manifest));
  bytes.append_value(position);
  bytes.append_value(uint16_t(0));
  bytes.append_value(uint16_t(1));
  bytes.append(kMagic);
  return std::move(bytes).freeze();
}

}  // namespace tamber
