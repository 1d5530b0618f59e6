#include "tamber-table/versions.h"

#include <fmt/format.h>

#include <charconv>

namespace tamber {
namespace {

constexpr std::string_view kSuffix = ".manifest";

StorePath folder(const StorePath& base) { return base.child("_versions"); }

ManifestLocation location_of(const ObjectInfo& info, ManifestName name) {
  return {name.version, info.path, info.size, name.scheme, info.etag};
}

// Size and e-tag of a manifest of which only the name is known.
Result<ManifestLocation> look_up(const ObjectStore& store, const StorePath& base, ManifestName name) {
  StorePath path = manifest_path(base, name.version, name.scheme);
  return location_of(TRY(store.client().head(path)), name);
}

}  // namespace

StorePath manifest_path(const StorePath& base, uint64_t version, NamingScheme scheme) {
  if (is_detached(version)) return folder(base).child(fmt::format("d{}{}", version, kSuffix));
  if (scheme == NamingScheme::V1) return folder(base).child(fmt::format("{}{}", version, kSuffix));
  return folder(base).child(fmt::format("{:020}{}", ~version, kSuffix));
}

std::optional<ManifestName> parse_manifest_name(std::string_view name) {
  if (!name.ends_with(kSuffix)) return std::nullopt;
  std::string_view digits = name.substr(0, name.size() - kSuffix.size());
  uint64_t number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
  // A copy called "007.manifest" is no version: nobody would find it again by its number.
  if (digits.size() != 20 && digits.size() > 1 && digits[0] == '0') return std::nullopt;
  // No version of the row has 20 digits of its own.
  ManifestName parsed =
      digits.size() == 20 ? ManifestName{~number, NamingScheme::V2} : ManifestName{number, NamingScheme::V1};
  if (is_detached(parsed.version)) return std::nullopt;
  return parsed;
}

Result<ManifestLocation> find_latest_version(const ObjectStore& store, const StorePath& base) {
  std::optional<ManifestLocation> latest;
  if (store.lists_in_order()) {
    TRY(store.list(folder(base), [&](const ObjectInfo& info) {
      auto name = parse_manifest_name(info.path.name());
      if (name && (!latest || name->version > latest->version)) latest = location_of(info, *name);
      return !latest || latest->scheme == NamingScheme::V1;  // the first V2 name is the newest
    }));
  } else {
    // Names cost little, what stands behind them a system call each. A version may also leave between the two.
    for (int tries = 3; !latest && tries; --tries) {
      std::optional<ManifestName> newest;
      for (auto& text : TRY(store.read_directory(folder(base))))
        if (auto name = parse_manifest_name(text); name && (!newest || name->version > newest->version)) newest = name;
      if (!newest) break;
      auto found = look_up(store, base, *newest);
      if (found)
        latest = *std::move(found);
      else if (!is_not_found(found.error()))
        return std::unexpected(std::move(found).error());
    }
  }
  if (!latest) return fail(kNotFound, folder(base).text());
  return *std::move(latest);
}

Result<ManifestLocation> find_version(const ObjectStore& store, const StorePath& base, uint64_t version) {
  for (NamingScheme scheme : {NamingScheme::V2, NamingScheme::V1}) {
    auto found = look_up(store, base, {version, scheme});
    if (found || !is_not_found(found.error())) return found;
  }
  return fail(kNotFound, fmt::format("version {} in {}", version, folder(base).text()));
}

Result<std::vector<ManifestLocation>> list_versions(const ObjectStore& store, const StorePath& base, uint64_t first) {
  std::vector<ManifestLocation> versions;
  if (store.lists_in_order()) {
    TRY(store.list(folder(base), [&](const ObjectInfo& info) {
      auto name = parse_manifest_name(info.path.name());
      if (name && name->version >= first) versions.push_back(location_of(info, *name));
      return !name || name->scheme == NamingScheme::V1 || name->version >= first;
    }));
  } else {
    for (auto& text : TRY(store.read_directory(folder(base)))) {
      auto name = parse_manifest_name(text);
      if (!name || name->version < first) continue;
      auto found = look_up(store, base, *name);
      if (found)
        versions.push_back(*std::move(found));
      else if (!is_not_found(found.error()))  // else it was cleaned up this moment
        return std::unexpected(std::move(found).error());
    }
  }
  std::ranges::sort(versions, {}, &ManifestLocation::version);
  return versions;
}

Result<std::optional<ManifestLocation>> publish_version(const ObjectStore& store, const StorePath& base,
                                                        Manifest& manifest, const std::vector<IndexMetadata>& indices,
                                                        NamingScheme scheme) {
  Buffer bytes = TRY(encode_manifest(manifest, indices));
  StorePath path = manifest_path(base, manifest.version, scheme);
  auto etag = store.client().put(path, bytes, IfExists::Fail);
  if (etag) return ManifestLocation{manifest.version, path, bytes.size(), scheme, *std::move(etag)};
  if (etag.error().is(kObjectExists) || etag.error().is(kPreconditionFailed)) return std::nullopt;
  return std::unexpected(std::move(etag).error());
}

}  // namespace tamber
