// Tags: names for versions, as in Git. Cleanup keeps tagged versions.
#pragma once

#include "tamber-table/paths.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct Tag {
  uint64_t version = 0;
  uint64_t manifest_size = 0;  // in bytes, when the tag was written
};

// The tags of a table. Each is a small file, read anew each time. A value, cheap to copy and thread-safe.
class Tags {
 public:
  explicit Tags(std::shared_ptr<const Dataset::Place> place) : place_(std::move(place)) {}
  explicit Tags(const Dataset& dataset) : Tags(dataset.place()) {}

  // Fails if any tag can't be read.
  Result<std::map<std::string, Tag>> list() const;

  // The other functions fail with kInvalidRef for an invalid name, and with kRefNotFound if there is no such tag.
  Result<uint64_t> version(std::string_view name) const;
  // kRefConflict if the tag exists, kVersionNotFound if the version doesn't, kTimedOut if a stalled cleanup may be
  // about to remove that.
  Result<> create(std::string_view name, uint64_t version) const;
  Result<> update(std::string_view name, uint64_t version) const;
  Result<> remove(std::string_view name) const;

 private:
  StorePath folder() const { return tags_folder(place_->base); }
  StorePath path_of(std::string_view name) const { return folder().child(std::string(name) + ".json"); }
  Result<> check_there(std::string_view name) const;
  Result<Tag> read(const StorePath& path) const;
  // `before`: the tag's current content.
  Result<> write(std::string_view name, uint64_t version, const std::optional<Buffer>& before = {}) const;

  std::shared_ptr<const Dataset::Place> place_;
};

}  // namespace tamber
