// Who decides between writers where a store can't: a table outside it that says which versions of which tables exist.
#pragma once

#include <optional>
#include <string>

#include "platform/store/path.h"

namespace tamber {

struct VersionEntry {
  uint64_t version = 0;
  StorePath path = {};  // of the manifest, which may still bear the name under which it was staged
  std::optional<uint64_t> size = {};
  std::string etag = {};  // empty: not known
};

// Decides which of several writers made a version. Tables go by the text of their folder's path. Any thread may call
// it. kStoreBusy when an answer was lost, and what it was asked for may be done or not.
class VersionReferee {
 public:
  virtual ~VersionReferee() = default;

  virtual Result<std::optional<VersionEntry>> latest(const std::string& table) = 0;
  virtual Result<std::optional<VersionEntry>> find(const std::string& table, uint64_t version) = 0;
  // False when the version has an entry already. Of several writers one succeeds. Beware: the entry may be one's own,
  // when the answer to the first attempt was lost.
  virtual Result<bool> insert(const std::string& table, const VersionEntry& entry) = 0;
  virtual Result<> replace(const std::string& table, const VersionEntry& entry) = 0;
  // Only this very entry, and not another one that its version has got since.
  virtual Result<> remove(const std::string& table, const VersionEntry& entry) = 0;
  virtual Result<> remove_all(const std::string& table) = 0;
};

}  // namespace tamber
