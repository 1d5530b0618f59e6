// Names of objects.
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "platform/base/error.h"

namespace tamber::platform {

// Where an object lies in its store: parts joined by "/", none of them empty, "." or "..", with no "/" at either end.
// The empty path is the root. Part names are kept as they are, so that a directory called "50% off" stays that.
class StorePath {
 public:
  StorePath() = default;

  // Text that is a path already; a single "/" at either end is dropped. Anything else is refused.
  static Result<StorePath> parse(std::string_view text);

  // One part more. The name stays one part whatever it holds: "/", "." and ".." are escaped, so nothing that comes from
  // a user can leave this directory.
  StorePath child(std::string_view name) const;

  // The last part; empty for the root.
  std::string_view name() const;
  StorePath parent() const;
  bool is_root() const { return text_.empty(); }
  // Whether this lies below `directory`, at any depth.
  bool is_below(const StorePath& directory) const;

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
