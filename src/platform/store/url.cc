/*
 * Splits URLs into encoded parts, joins them again and strips what may be secret from them.
 * Parsing cuts from the outside in: scheme, fragment, query, authority, then path. Each part is
 * encoded only after it has been cut out, so the separators are still found in the raw text.
 * Redaction parses, clears fields and rebuilds the text, with a plain text cut for what doesn't
 * parse.
 */
#include "platform/store/url.h"

#include <algorithm>
#include <vector>

#include "platform/base/ascii.h"

namespace tamber::platform {
namespace {

int hex_value(char c) {
  if (is_digit(c)) return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

// Percent-encodes the characters that are not allowed in a URL.
std::string encoded(std::string_view text) {
  std::string result;
  for (unsigned char c : text) {
    // "%" passes through, so existing escapes aren't encoded twice: "a b%20" becomes "a%20b%20".
    if (c > 0x20 && c < 0x7f && std::string_view("\"<>`{}").find(static_cast<char>(c)) == std::string_view::npos) {
      result += static_cast<char>(c);
    } else {
      result += '%';
      result += "0123456789ABCDEF"[c >> 4];
      result += "0123456789ABCDEF"[c & 15];
    }
  }
  return result;
}

// Keeps a stack of segments: "/a/./b/../c" gives "/a/c". Segments are compared decoded, so
// "%2E%2E" also goes up, but are kept as written. At the root, ".." has nothing to remove.
std::string resolved(std::string_view path) {
  std::vector<std::string_view> parts;
  bool directory = false;
  // `<=` admits the empty segment after a final slash, which keeps "/a/" distinct from "/a".
  for (size_t at = 1; at <= path.size();) {
    auto slash = std::min(path.find('/', at), path.size());
    auto part = path.substr(at, slash - at);
    auto plain = percent_decode(part);
    directory = plain == "." || plain == "..";
    if (plain == ".." && !parts.empty()) parts.pop_back();
    if (!directory) parts.push_back(part);
    at = slash + 1;
  }
  std::string result;
  for (auto part : parts) result.append("/").append(part);
  // A final "." or ".." names a directory: "/a/b/.." gives "/a/".
  return directory || result.empty() ? result + "/" : result;
}

// Cuts `text` at the first `mark` and returns the rest behind it.
std::string_view cut_at(std::string_view& text, char mark) {
  auto at = text.find(mark);
  if (at == text.npos) return {};
  auto rest = text.substr(at + 1);
  text = text.substr(0, at);
  return rest;
}

}  // namespace

std::optional<Url> Url::parse(std::string_view text) {
  while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ') text.remove_prefix(1);
  while (!text.empty() && static_cast<unsigned char>(text.back()) <= ' ') text.remove_suffix(1);
  auto colon = text.find(':');
  if (colon == text.npos || colon == 0 || !is_ascii_letter(text[0])) return std::nullopt;
  Url url;
  for (char c : text.substr(0, colon)) {
    if (!is_ascii_letter(c) && !is_digit(c) && c != '+' && c != '-' && c != '.') return std::nullopt;
    url.scheme += ascii_lower(c);
  }
  text.remove_prefix(colon + 1);
  // The fragment goes first, since a "?" behind "#" belongs to it.
  url.fragment = encoded(cut_at(text, '#'));
  url.query = encoded(cut_at(text, '?'));
  if (text.starts_with("//")) {
    text.remove_prefix(2);
    auto slash = std::min(text.find('/'), text.size());
    auto authority = text.substr(0, slash);
    text.remove_prefix(slash);
    // The last "@" counts, so a password may contain others.
    if (auto at = authority.rfind('@'); at != authority.npos) {
      url.user = encoded(authority.substr(0, at));
      authority.remove_prefix(at + 1);
    }
    // A colon inside brackets belongs to the address.
    if (auto port = authority.rfind(':'); port != authority.npos && authority.find(']', port) == authority.npos) {
      // "[::1]:80" gets here with port 80; "[::1]" doesn't, as a "]" follows its last colon.
      url.port = authority.substr(port + 1);
      if (!std::ranges::all_of(url.port, is_digit)) return std::nullopt;
      authority = authority.substr(0, port);
    }
    url.host = encoded(authority);
  }
  if (text.starts_with('/'))
    url.path = resolved(encoded(text));
  else
    url.path = encoded(text);
  return url;
}

// Empty parts lose their mark too, so "host:" comes back as "host".
std::string Url::text() const {
  std::string text = scheme + "://";
  if (!user.empty()) text += user + "@";
  text += host;
  if (!port.empty()) text += ":" + port;
  text += path;
  if (!query.empty()) text += "?" + query;
  if (!fragment.empty()) text += "#" + fragment;
  return text;
}

std::string without_secrets(std::string_view location) {
  // A scheme of one letter is taken for a drive, as in "C:\dir", and not rebuilt as a URL.
  if (auto url = Url::parse(location); url && url->scheme.size() > 1) {
    url->user.clear();
    url->query.clear();
    url->fragment.clear();
    std::string text = url->text();
    if (!location.contains("://")) text.erase(url->scheme.size() + 1, 2);  // perhaps a host with its port
    return text;
  }
  // Keys used as passwords often contain "/", which makes the URL invalid. Cut at the last "@" instead.
  auto authority = location.find("://"), at = location.rfind('@');
  if (authority == location.npos || at == location.npos || at < authority) return std::string(location);
  return std::string(location.substr(0, authority + 3)) + std::string(location.substr(at + 1));
}

std::string percent_decode(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    // Both digits must lie within the text, so a final "%4" stays.
    int high = text[i] == '%' && i + 2 < text.size() ? hex_value(text[i + 1]) : -1;
    int low = high >= 0 ? hex_value(text[i + 2]) : -1;
    if (low < 0) {
      result += text[i];
    } else {
      result += static_cast<char>(high * 16 + low);
      // Skips the digits. Output isn't decoded again: "%2541" gives "%41".
      i += 2;
    }
  }
  return result;
}

}  // namespace tamber::platform
