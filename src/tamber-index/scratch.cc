/*
 * Creates a uniquely named temporary folder in the task's spill directory, or in the system's one
 * if none is set, hands out index folders inside it, and deletes it with its contents at the end.
 */
#include "tamber-index/scratch.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "platform/base/environment.h"

namespace tamber {

Result<ScratchFolder> ScratchFolder::create(const TaskContext& context) {
  std::string directory = context.spill_directory.empty() ? temporary_directory() : context.spill_directory;
  std::string name = directory + "/.tamber-index-XXXXXX";
  // mkdtemp() replaces the six X's in the buffer itself, so from here on the string is the path of
  // the new folder.
  if (!::mkdtemp(name.data()))
    return fail(kSystem, directory, fmt::format("creating a temporary folder: {}", std::strerror(errno)));
  return ScratchFolder(std::move(name));
}

ScratchFolder::~ScratchFolder() {
  if (name_.empty()) return;
  // Deleting allocates memory, and that may be exactly what ran out.
  (void)catching([&] {
    std::error_code ignored;
    std::filesystem::remove_all(name_, ignored);
    return Result<>();
  });
}

Result<IndexFolder> ScratchFolder::folder(std::string_view name) const {
  return IndexFolder{ObjectStore::scratch(), TRY(path_of_file(name_)).child(name), Cache::disabled()};
}

}  // namespace tamber
