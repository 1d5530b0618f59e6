// External manifest store: a table outside the object store that records which versions exist. It provides optimistic
// concurrency where the store has no conditional puts.
#pragma once

#include <optional>
#include <string>

#include "platform/store/path.h"

namespace tamber {

struct VersionEntry {
  uint64_t version = 0;
  StorePath path = {};  // of the manifest, which may still have its staging name
  std::optional<uint64_t> size = {};
  std::string etag = {};  // empty: not known
};

// Decides which of several concurrent writers creates a version. Tables are identified by the path of their folder, as
// text. Thread-safe. kStoreBusy: the response was lost, and the operation may have been done or not.
class ExternalManifestStore {
 public:
  virtual ~ExternalManifestStore() = default;

  virtual Result<std::optional<VersionEntry>> latest(const std::string& table) = 0;
  virtual Result<std::optional<VersionEntry>> find(const std::string& table, uint64_t version) = 0;
  // Atomic create-if-absent: false if the version has an entry already. Of several writers one succeeds. Beware: the
  // existing entry may be your own, if the response to a first attempt was lost.
  virtual Result<bool> insert(const std::string& table, const VersionEntry& entry) = 0;
  virtual Result<> replace(const std::string& table, const VersionEntry& entry) = 0;
  // Removes only this entry, not another one that the version has got since.
  virtual Result<> remove(const std::string& table, const VersionEntry& entry) = 0;
  virtual Result<> remove_all(const std::string& table) = 0;
};

}  // namespace tamber
