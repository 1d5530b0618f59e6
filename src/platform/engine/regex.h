#pragma once

#include <memory>

#include "platform/arrow/type.h"

namespace tamber::platform {

// Regular expression with linear-time matching, so untrusted patterns are safe. Cheap to copy; thread-safe.
class Regex {
 public:
  // Flags: "i" ignores case, "m" lets ^ and $ match at each line, "s" lets . match a line's end, "U" swaps greedy and
  // lazy. Fails with kPlanError.
  static Result<Regex> compile(std::string_view pattern, std::string_view flags = {});

  // Whether it matches anywhere in the text.
  bool matches(std::string_view text) const;
  // The first match: its groups, or all of it when it has none. A group that took no part is absent. False when there
  // is no match.
  bool match(std::string_view text, std::vector<std::optional<std::string_view>>& groups) const;
  // Appends the text, with the first match or all matches replaced; in the replacement, \1 is a group and \0 the match.
  // Call check_replacement() first. Fails if the result is too long, and on cancellation.
  Result<> replace(std::string_view text, std::string_view replacement, bool all, std::string& out) const;
  Result<> check_replacement(std::string_view replacement) const;

 private:
  struct Programs;
  std::shared_ptr<Programs> programs_;
};

}  // namespace tamber::platform
