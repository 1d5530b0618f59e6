#include "platform/engine/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "platform/engine/plan.h"

namespace tamber::platform {

Result<Regex> Regex::compile(std::string_view pattern, std::string_view flags) {
  re2::RE2::Options options;
  options.set_log_errors(false);
  std::string prefix;
  for (char flag : flags) {
    if (!std::string_view("imsU").contains(flag))
      return fail(kPlanError, fmt::format("Regular expressions have no flag '{}'", flag));
    prefix += flag;
  }
  auto text = prefix.empty() ? std::string(pattern) : fmt::format("(?{}){}", prefix, pattern);
  Regex result;
  auto program = std::make_shared<const re2::RE2>(text, options);
  if (!program->ok())
    return fail(kPlanError, fmt::format("'{}' is no regular expression: {}", pattern, program->error()));
  result.program_ = std::move(program);
  return result;
}

bool Regex::matches(std::string_view text) const { return re2::RE2::PartialMatch(text, *program_); }

bool Regex::match(std::string_view text, std::vector<std::optional<std::string_view>>& groups) const {
  int count = program_->NumberOfCapturingGroups();
  std::vector<re2::StringPiece> found(count + 1);
  groups.clear();
  if (!program_->Match(text, 0, text.size(), re2::RE2::UNANCHORED, found.data(), count + 1)) return false;
  for (int i = count ? 1 : 0; i <= count; ++i)
    groups.push_back(found[i].data() ? std::optional(std::string_view(found[i].data(), found[i].size()))
                                     : std::nullopt);
  return true;
}

void Regex::replace(std::string& text, std::string_view replacement, bool all) const {
  if (all)
    re2::RE2::GlobalReplace(&text, *program_, replacement);
  else
    re2::RE2::Replace(&text, *program_, replacement);
}

Result<> Regex::check_replacement(std::string_view replacement) const {
  std::string error;
  if (!program_->CheckRewriteString(replacement, &error))
    return fail(kPlanError, fmt::format("'{}' cannot replace a match: {}", replacement, error));
  return {};
}

}  // namespace tamber::platform
