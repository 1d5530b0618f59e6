#include "platform/store/path.h"

#include <filesystem>
#include <vector>

#include "platform/store/client.h"

namespace tamber::platform {
namespace {

// Calls use(part) for everything between two "/", empty parts included, until it returns false.
template <class Use>
void each_part(std::string_view text, Use use) {
  while (true) {
    auto slash = text.find('/');
    if (!use(text.substr(0, slash)) || slash == text.npos) return;
    text.remove_prefix(slash + 1);
  }
}

}  // namespace

Result<StorePath> StorePath::parse(std::string_view text) {
  std::string_view path = text;
  if (path.starts_with('/')) path.remove_prefix(1);
  if (path.ends_with('/')) path.remove_suffix(1);
  if (path.empty()) return StorePath();
  bool valid = path.find('\0') == path.npos;
  each_part(path, [&](std::string_view part) {
    if (part.empty() || part == "." || part == "..") valid = false;
    return valid;
  });
  if (!valid) return fail(kInvalidPath, std::string(text), "a part is empty, '.', '..' or holds a zero byte");
  return StorePath(std::string(path));
}

StorePath StorePath::child(std::string_view name) const {
  std::string part;
  if (name.empty())
    part = "%00";  // never the directory itself: the caller may be about to remove it
  else if (name == "." || name == "..")
    for (size_t i = 0; i < name.size(); ++i) part += "%2E";
  else
    for (char c : name) {
      if (c == '/')
        part += "%2F";
      else if (c == '\0')
        part += "%00";
      else
        part += c;
    }
  return StorePath(text_.empty() ? part : text_ + "/" + part);
}

std::string_view StorePath::name() const {
  std::string_view text = text_;
  return text.substr(text.rfind('/') + 1);  // npos + 1 is 0
}

StorePath StorePath::parent() const {
  auto slash = text_.rfind('/');
  return slash == text_.npos ? StorePath() : StorePath(text_.substr(0, slash));
}

bool StorePath::is_below(const StorePath& directory) const {
  const auto& above = directory.text_;
  return above.empty() ? !text_.empty()
                       : text_.size() > above.size() && text_.starts_with(above) && text_[above.size()] == '/';
}

std::string_view StorePath::relative_to(const StorePath& directory) const {
  return std::string_view(text_).substr(directory.is_root() ? 0 : directory.text_.size() + 1);
}

std::string file_name(const StorePath& path) { return "/" + path.text(); }

Result<StorePath> path_of_file(std::string_view name) {
  std::string absolute(name);
  if (!absolute.starts_with('/')) {
    std::error_code error;
    auto directory = std::filesystem::current_path(error);
    if (error) return fail(kSystem, "working directory", error.message());
    absolute = directory.string() + "/" + absolute;
  }
  std::vector<std::string_view> parts;
  each_part(absolute, [&](std::string_view part) {
    if (part == "..") {
      if (!parts.empty()) parts.pop_back();
    } else if (!part.empty() && part != ".") {
      parts.push_back(part);
    }
    return true;
  });
  std::string text;
  for (auto part : parts) text.append("/").append(part);
  return StorePath::parse(text);
}

}  // namespace tamber::platform
