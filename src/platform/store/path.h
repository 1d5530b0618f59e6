// Object paths.
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "platform/base/error.h"

namespace tamber::platform {

// Path of an object in its store: components separated by "/", none of them empty, "." or "..", without "/" at either
// end. The empty path is the root. Components are never decoded, so a directory called "50% off" keeps its name.
class StorePath {
 public:
  StorePath() = default;

  // Parses a path; a single "/" at either end is dropped. Fails with kInvalidPath.
  static Result<StorePath> parse(std::string_view text);

  // Appends one component. Safe against path traversal: "/", "." and ".." in `name` are escaped, so names that come
  // from users can't leave this directory.
  StorePath child(std::string_view name) const;

  // The last component; empty for the root.
  std::string_view name() const;
  StorePath parent() const;
  bool is_root() const { return text_.empty(); }
  // Whether this lies below `directory`, at any depth.
  bool is_below(const StorePath& directory) const;
  // The part of the path after `directory`, which this must lie below.
  std::string_view relative_to(const StorePath& directory) const;

  const std::string& text() const { return text_; }
  auto operator<=>(const StorePath&) const = default;

 private:
  explicit StorePath(std::string text) : text_(std::move(text)) {}

  std::string text_;
};

// The one conversion between paths of the local store and names of the file system: "a/b" is "/a/b".
std::string file_name(const StorePath& path);
// Relative names, "." and ".." are resolved against the working directory; symbolic links stay as they are.
Result<StorePath> path_of_file(std::string_view name);

}  // namespace tamber::platform
