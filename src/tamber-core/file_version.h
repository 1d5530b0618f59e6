// Versions of the data file format.
#pragma once

#include <cstdint>

#include "tamber-core/error.h"

namespace tamber {

// Oldest first. Stable and Next are aliases for the current and the coming version.
enum class FileVersion : uint8_t { Legacy, V2_0, Stable, V2_1, Next };

// Resolves the aliases.
constexpr FileVersion resolve(FileVersion version) {
  if (version == FileVersion::Stable) return FileVersion::V2_0;
  if (version == FileVersion::Next) return FileVersion::V2_1;
  return version;
}

struct VersionNumbers {
  uint32_t major;
  uint32_t minor;
  bool operator==(const VersionNumbers&) const = default;
};
// The numbers as manifests record them. (Files of version 2.0 themselves say 0.3.)
VersionNumbers numbers_of(FileVersion version);
Result<FileVersion> file_version(VersionNumbers numbers);

// "0.1", "2.0", "stable", "2.1", "next".
std::string_view to_text(FileVersion version);
Result<FileVersion> parse_file_version(std::string_view text);

}  // namespace tamber
