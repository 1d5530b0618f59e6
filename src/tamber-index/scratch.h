// Spill to disk: a temporary folder for data that doesn't fit into memory while an index is built.
#pragma once

#include "platform/engine/plan.h"
#include "platform/store/file.h"
#include "tamber-index/folder.h"

namespace tamber {

// A new folder on the local disk that only this user can open. The destructor deletes it with its contents.
class ScratchFolder {
 public:
  static Result<ScratchFolder> create(const TaskContext& context) {
    return ScratchFolder(TRY(TemporaryDirectory::create(context.spill_directory)));
  }

  // An index folder inside it, without a cache.
  IndexFolder folder(std::string_view name) const {
    return {ObjectStore::scratch(), directory_.path().child(name), Cache::disabled()};
  }

 private:
  explicit ScratchFolder(TemporaryDirectory directory) : directory_(std::move(directory)) {}
  TemporaryDirectory directory_;
};

}  // namespace tamber
