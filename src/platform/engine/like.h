#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tamber::platform {

// Compiled LIKE pattern: "%" matches any text, "_" one character, and the escape character makes the next one literal.
// Never backtracks past a "%", so the cost is bounded by pattern length times text length.
class LikePattern {
 public:
  LikePattern(std::string_view pattern, std::optional<char32_t> escape, bool ignore_case);

  // On cancellation it returns early with an arbitrary result, so callers check Stop::current() afterwards.
  bool matches(std::string_view text) const;
  // The text, if the pattern has no wildcards.
  std::optional<std::string> exact() const;
  // The text, if the pattern only searches for a substring ("%text%").
  std::optional<std::string> substring() const;

 private:
  // The pattern between two "%": literal texts, each followed by "_" as often as `free` says.
  struct Run {
    std::string text;
    size_t free = 0;
  };
  using Segment = std::vector<Run>;

  static bool match_at(const Segment& segment, std::string_view text, size_t& at);
  static bool find(const Segment& segment, std::string_view text, size_t& at);
  static bool match_end(const Segment& segment, std::string_view text, size_t from);

  std::vector<Segment> segments_;  // one more than there are "%"
  bool ignore_case_;
};

}  // namespace tamber::platform
