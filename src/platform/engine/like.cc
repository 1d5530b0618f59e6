#include "platform/engine/like.h"

#include <cstring>

#include "platform/base/unicode.h"

namespace tamber::platform {

LikePattern::LikePattern(std::string_view pattern, std::optional<char32_t> escape, bool ignore_case)
    : segments_(1), ignore_case_(ignore_case) {
  auto add_text = [&](char32_t c) {
    Segment& segment = segments_.back();
    if (segment.empty() || segment.back().free > 0) segment.emplace_back();
    append_character(segment.back().text, ignore_case ? to_lower(c) : c);
  };
  for (size_t at = 0; at < pattern.size();) {
    char32_t c = next_character(pattern, at);
    if (c == escape && at < pattern.size()) {
      add_text(next_character(pattern, at));
    } else if (c == '%') {
      segments_.emplace_back();
    } else if (c == '_') {
      Segment& segment = segments_.back();
      if (segment.empty()) segment.emplace_back();
      ++segment.back().free;
    } else {
      add_text(c);
    }
  }
}

std::optional<std::string> LikePattern::exact() const {
  if (segments_.size() > 1 || segments_[0].size() > 1 || ignore_case_) return {};
  if (segments_[0].empty()) return "";
  if (segments_[0][0].free > 0) return {};
  return segments_[0][0].text;
}

// Moves `at` behind the match.
bool LikePattern::match_at(const Segment& segment, std::string_view text, size_t& at) {
  size_t here = at;
  for (const Run& run : segment) {
    if (text.size() - here < run.text.size() || std::memcmp(text.data() + here, run.text.data(), run.text.size()) != 0)
      return false;
    here += run.text.size();
    for (size_t i = 0; i < run.free; ++i) {
      if (here == text.size()) return false;
      next_character(text, here);
    }
  }
  at = here;
  return true;
}

// The first match from `at` on.
bool LikePattern::find(const Segment& segment, std::string_view text, size_t& at) {
  if (segment.empty()) return true;
  const std::string& first = segment[0].text;
  while (true) {
    if (!first.empty()) {
      auto* found = static_cast<const char*>(memmem(text.data() + at, text.size() - at, first.data(), first.size()));
      if (!found) return false;
      at = found - text.data();
    }
    if (match_at(segment, text, at)) return true;
    if (at == text.size()) return false;
    next_character(text, at);
  }
}

// Whether the text ends with the segment, and that begins at `from` or behind it.
bool LikePattern::match_end(const Segment& segment, std::string_view text, size_t from) {
  size_t end = text.size();
  for (auto run = segment.rbegin(); run != segment.rend(); ++run) {
    for (size_t i = 0; i < run->free; ++i) {
      if (end == from) return false;
      do --end;
      while (end > from && (text[end] & 0xC0) == 0x80);
    }
    if (end - from < run->text.size() ||
        std::memcmp(text.data() + end - run->text.size(), run->text.data(), run->text.size()) != 0)
      return false;
    end -= run->text.size();
  }
  return true;
}

bool LikePattern::matches(std::string_view text) const {
  std::string lower;
  if (ignore_case_) text = lower = to_lower(text);
  size_t at = 0;
  if (!match_at(segments_[0], text, at)) return false;
  if (segments_.size() == 1) return at == text.size();
  for (size_t i = 1; i + 1 < segments_.size(); ++i)
    if (!find(segments_[i], text, at)) return false;
  return match_end(segments_.back(), text, at);
}

}  // namespace tamber::platform
