// Absolute URLs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tamber::platform {

// An absolute URL, split. All but the scheme stay percent-encoded; in the path, "." and ".." are resolved.
struct Url {
  std::string scheme;  // lower case
  std::string user;    // with the password, if there is one
  std::string host;
  std::string port;
  std::string path;  // with its leading "/"
  std::string query;
  std::string fragment;

  // nullopt if the text isn't an absolute URL.
  static std::optional<Url> parse(std::string_view text);
  std::string text() const;
};

// Redacts a URL for errors and logs: drops user, password, query and fragment, which may be secrets. Other texts stay
// as they are.
std::string without_secrets(std::string_view location);

// "%41" to "A"; a "%" without two hexadecimal digits stays.
std::string percent_decode(std::string_view text);

}  // namespace tamber::platform
