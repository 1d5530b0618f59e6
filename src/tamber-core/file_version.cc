#include "tamber-core/file_version.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/base/ascii.h"

namespace tamber {

VersionNumbers numbers_of(FileVersion version) {
  switch (resolve(version)) {
    case FileVersion::Legacy: return {0, 2};
    case FileVersion::V2_1: return {2, 1};
    default: return {2, 0};
  }
}

Result<FileVersion> file_version(VersionNumbers numbers) {
  auto [major, minor] = numbers;
  if (major == 0 && minor <= 2) return FileVersion::Legacy;
  if ((major == 0 && minor == 3) || (major == 2 && minor == 0)) return FileVersion::V2_0;
  if (major == 2 && minor == 1) return FileVersion::V2_1;
  return fail(kInvalidInput, fmt::format("Unknown Tamber storage version: {}.{}", major, minor));
}

std::string_view to_text(FileVersion version) {
  switch (version) {
    case FileVersion::Legacy: return "0.1";
    case FileVersion::V2_0: return "2.0";
    case FileVersion::Stable: return "stable";
    case FileVersion::V2_1: return "2.1";
    default: return "next";
  }
}

Result<FileVersion> parse_file_version(std::string_view text) {
  std::string name = ascii_lower(text);
  if (name == "legacy" || name == "0.1") return FileVersion::Legacy;
  if (name == "2.0" || name == "0.3") return FileVersion::V2_0;
  if (name == "stable") return FileVersion::Stable;
  if (name == "2.1") return FileVersion::V2_1;
  if (name == "next") return FileVersion::Next;
  return fail(kInvalidInput, fmt::format("Unknown Tamber storage version: {}", text));
}

}  // namespace tamber
