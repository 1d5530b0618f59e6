#include "platform/engine/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "platform/engine/plan.h"

namespace tamber::platform {
namespace {

re2::RE2::Options quiet() {
  re2::RE2::Options options;
  options.set_log_errors(false);
  return options;
}

}  // namespace

// A program's threads all write to one lock for each text: eight of them are then slower than one. So each thread, or
// a few of many, has a program of its own, made when it first needs one.
struct Regex::Programs {
  explicit Programs(std::string text) : text(std::move(text)) {}

  const re2::RE2& mine() {
    static std::atomic<size_t> threads = 0;
    thread_local const size_t place = threads++ % std::size(slots);
    Slot& slot = slots[place];
    std::call_once(slot.once, [&] { slot.program.emplace(text, quiet()); });
    return *slot.program;
  }

  struct Slot {
    std::once_flag once;
    std::optional<re2::RE2> program;
  };
  std::string text;
  Slot slots[16];
};

Result<Regex> Regex::compile(std::string_view pattern, std::string_view flags) {
  for (char flag : flags)
    if (!std::string_view("imsU").contains(flag))
      return fail(kPlanError, fmt::format("Regular expressions have no flag '{}'", flag));
  Regex result;
  result.programs_ =
      std::make_shared<Programs>(flags.empty() ? std::string(pattern) : fmt::format("(?{}){}", flags, pattern));
  if (const auto& program = result.programs_->mine(); !program.ok())
    return fail(kPlanError, fmt::format("'{}' is no regular expression: {}", pattern, program.error()));
  return result;
}

bool Regex::matches(std::string_view text) const {
  return programs_->mine().Match(text, 0, text.size(), re2::RE2::UNANCHORED, nullptr, 0);
}

bool Regex::match(std::string_view text, std::vector<std::optional<std::string_view>>& groups) const {
  const auto& program = programs_->mine();
  int count = program.NumberOfCapturingGroups();
  std::vector<re2::StringPiece> found(count + 1);
  groups.clear();
  if (!program.Match(text, 0, text.size(), re2::RE2::UNANCHORED, found.data(), count + 1)) return false;
  for (int i = count ? 1 : 0; i <= count; ++i)
    groups.push_back(found[i].data() ? std::optional(std::string_view(found[i].data(), found[i].size()))
                                     : std::nullopt);
  return true;
}

void Regex::replace(std::string& text, std::string_view replacement, bool all) const {
  if (all)
    re2::RE2::GlobalReplace(&text, programs_->mine(), replacement);
  else
    re2::RE2::Replace(&text, programs_->mine(), replacement);
}

Result<> Regex::check_replacement(std::string_view replacement) const {
  std::string error;
  if (!programs_->mine().CheckRewriteString(replacement, &error))
    return fail(kPlanError, fmt::format("'{}' cannot replace a match: {}", replacement, error));
  return {};
}

}  // namespace tamber::platform
