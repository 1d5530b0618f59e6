#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tamber::platform {

// The pattern of a LIKE: "%" stands for any text, "_" for one character, and the escape character before one of them
// takes its meaning away. Never looks back past a "%", so the cost is bounded by pattern times text.
class LikePattern {
 public:
  LikePattern(std::string_view pattern, std::optional<char32_t> escape, bool ignore_case);

  // Gives up, with any answer, when the work is to stop: callers look at Stop::current() afterwards.
  bool matches(std::string_view text) const;
  // The text when the pattern stands for just that one.
  std::optional<std::string> exact() const;
  // The text when the pattern only asks whether that is anywhere inside.
  std::optional<std::string> part() const;

 private:
  // What stands between two "%": runs of text, each with a number of free characters behind it.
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
