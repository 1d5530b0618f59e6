// Spill to disk: a temporary folder for data that doesn't fit into memory while an index is built.
#pragma once

#include "platform/engine/plan.h"
#include "tamber-index/folder.h"

namespace tamber {

// A new folder on the local disk that only this user can open. The destructor deletes it with its contents.
class ScratchFolder {
 public:
  static Result<ScratchFolder> create(const TaskContext& context);
  ScratchFolder(ScratchFolder&& other) noexcept : name_(std::exchange(other.name_, {})) {}
  ~ScratchFolder();

  // An index folder inside it, without a cache.
  Result<IndexFolder> folder(std::string_view name) const;

 private:
  explicit ScratchFolder(std::string name) : name_(std::move(name)) {}
  std::string name_;
};

}  // namespace tamber
