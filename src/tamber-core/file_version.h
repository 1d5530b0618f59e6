// Versions of the data file format.
#pragma once

#include <cstdint>

#include "tamber-core/error.h"

namespace tamber {

// In order of age; Stable and Next are names for the version that is current and the one to come.
enum class FileVersion : uint8_t { Legacy, V2_0, Stable, V2_1, Next };

// The version that a name stands for.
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
// As manifests record them. Files of version 2.0 carry 0.3 in themselves.
VersionNumbers numbers_of(FileVersion version);
Result<FileVersion> file_version(VersionNumbers numbers);

// "0.1", "2.0", "stable", "2.1", "next".
std::string_view to_text(FileVersion version);
Result<FileVersion> parse_file_version(std::string_view text);

}  // namespace tamber
