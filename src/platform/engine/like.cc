/*
 * Compiles LIKE patterns and matches text against them. The constructor cuts the pattern at each
 * "%" into segments; matches() then ties the first segment to the start of the text and the last
 * to its end, and looks for the others from left to right. Taking the leftmost match each time is
 * enough, since it leaves the most text for the segments that follow.
 */
#include "platform/engine/like.h"

#include "platform/base/unicode.h"
#include "platform/engine/text_search.h"
#include "platform/runtime/stop_poll.h"

namespace tamber::platform {

LikePattern::LikePattern(std::string_view pattern, std::optional<char32_t> escape, bool ignore_case)
    : segments_(1), ignore_case_(ignore_case) {
  // A run is text followed by free characters, so text after a "_" opens a new run: "a_b%c"
  // becomes the segments [a with 1 free, b] and [c].
  auto add_text = [&](char32_t c) {
    Segment& segment = segments_.back();
    if (segment.empty() || segment.back().free > 0) segment.emplace_back();
    append_character(segment.back().text, ignore_case ? to_lower(c) : c);
  };
  for (size_t at = 0; at < pattern.size();) {
    char32_t c = next_character(pattern, at);
    // An escape character at the very end has nothing to escape and is treated like any other
    // character.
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
  // Without case the stored text is in lower case, so comparing it directly would give wrong
  // answers.
  if (segments_.size() > 1 || segments_[0].size() > 1 || ignore_case_) return {};
  if (segments_[0].empty()) return "";
  if (segments_[0][0].free > 0) return {};
  return segments_[0][0].text;
}

std::optional<std::string> LikePattern::substring() const {
  // "%text%" has three segments, the outer ones empty. Variants such as "%%text%" have more and
  // are left to matches().
  bool surrounded = segments_.size() == 3 && segments_[0].empty() && segments_[2].empty();
  if (!surrounded || ignore_case_ || segments_[1].size() != 1 || segments_[1][0].free > 0) return {};
  return segments_[1][0].text;
}

// Moves `at` behind the match.
bool LikePattern::match_at(const Segment& segment, std::string_view text, size_t& at) {
  size_t here = at;
  for (const Run& run : segment) {
    if (!text.substr(here).starts_with(run.text)) return false;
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
  StopPoll stop;
  while (true) {
    at = find_text(text, segment[0].text, at);
    if (at == text.npos) return false;
    if (match_at(segment, text, at)) return true;
    // A failed match_at() leaves `at` alone, so the next try starts one whole character later.
    // Cancellation ends the search as if nothing were found.
    if (at == text.size() || !stop.after(segment.size())) return false;
    next_character(text, at);
  }
}

// Whether the text from `from` on ends with the segment.
bool LikePattern::match_end(const Segment& segment, std::string_view text, size_t from) {
  // Characters used by earlier segments can't be used again: "a%a" doesn't match "a".
  text.remove_prefix(from);
  for (auto run = segment.rbegin(); run != segment.rend(); ++run) {
    // Going backwards, the free characters come before the run's text. Each is removed as a whole,
    // with its UTF-8 continuation bytes (10xxxxxx) first.
    for (size_t i = 0; i < run->free; ++i) {
      if (text.empty()) return false;
      while (text.size() > 1 && (text.back() & 0xC0) == 0x80) text.remove_suffix(1);
      text.remove_suffix(1);
    }
    if (!text.ends_with(run->text)) return false;
    text.remove_suffix(run->text.size());
  }
  return true;
}

bool LikePattern::matches(std::string_view text) const {
  std::string lower;
  // `text` becomes a view of `lower`, which therefore lives until the function returns.
  if (ignore_case_) text = lower = to_lower(text);
  size_t at = 0;
  if (!match_at(segments_[0], text, at)) return false;
  if (segments_.size() == 1) return at == text.size();
  for (size_t i = 1; i + 1 < segments_.size(); ++i)
    if (!find(segments_[i], text, at)) return false;
  return match_end(segments_.back(), text, at);
}

}  // namespace tamber::platform
