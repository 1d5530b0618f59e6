// Names for versions, like those of Git: a tagged version is not cleaned up.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct Tag {
  uint64_t version = 0;
  uint64_t manifest_size = 0;  // of the version when the tag was written
};

// The tags of a table. Each is a small file beside the versions, and nothing is remembered of them. A value, cheap to
// copy; any thread may use it.
class Tags {
 public:
  explicit Tags(std::shared_ptr<const Dataset::Place> place) : place_(std::move(place)) {}
  explicit Tags(const Dataset& dataset) : Tags(dataset.place()) {}

  // Fails when a single one can't be read.
  Result<std::map<std::string, Tag>> list() const;

  // The others fail with kInvalidRef for what can't be a name, and with kRefNotFound where there is no such tag.
  Result<uint64_t> version(std::string_view name) const;
  // kRefConflict when the tag exists already, kVersionNotFound when the version doesn't, kTimedOut when a cleanup
  // stands still that may be about to remove it.
  Result<> create(std::string_view name, uint64_t version) const;
  Result<> update(std::string_view name, uint64_t version) const;
  Result<> remove(std::string_view name) const;

 private:
  StorePath folder() const { return place_->base.child("_refs").child("tags"); }
  StorePath path_of(std::string_view name) const { return folder().child(std::string(name) + ".json"); }
  Result<> check_there(std::string_view name) const;
  Result<Tag> read(const StorePath& path) const;
  // `before`: what the tag says now.
  Result<> write(std::string_view name, uint64_t version, const std::optional<Buffer>& before = {}) const;

  std::shared_ptr<const Dataset::Place> place_;
};

}  // namespace tamber
