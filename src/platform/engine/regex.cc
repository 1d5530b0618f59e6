#include "platform/engine/regex.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include "platform/base/unicode.h"
#include "platform/engine/plan.h"
#include "platform/engine/text_limit.h"
#include "platform/runtime/stop_poll.h"

namespace tamber::platform {
namespace {

re2::RE2::Options quiet() {
  re2::RE2::Options options;
  options.set_log_errors(false);
  return options;
}

}  // namespace

// Lock contention: threads that share one compiled pattern (RE2) all write to its lock, so eight of them are slower
// than one. Therefore each thread compiles its own copy when it first needs it; beyond 16 threads, some share one.
struct Regex::Programs {
  explicit Programs(std::string text) : text(std::move(text)) {}

  const re2::RE2& for_this_thread() {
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
  const auto& program = result.programs_->for_this_thread();
  if (!program.ok())
    return fail(kPlanError, fmt::format("'{}' is no regular expression: {}", pattern, program.error()));
  // Each character of a text may take as many steps.
  constexpr int kMaxInstructions = 200'000;
  if (program.ProgramSize() > kMaxInstructions)
    return fail(kPlanError, fmt::format("'{}' is too complex for a regular expression: it has {} instructions, and {} "
                                        "are allowed",
                                        pattern, program.ProgramSize(), kMaxInstructions));
  return result;
}

bool Regex::matches(std::string_view text) const {
  return programs_->for_this_thread().Match(text, 0, text.size(), re2::RE2::UNANCHORED, nullptr, 0);
}

bool Regex::match(std::string_view text, std::vector<std::optional<std::string_view>>& groups) const {
  const auto& program = programs_->for_this_thread();
  int count = program.NumberOfCapturingGroups();
  std::vector<re2::StringPiece> submatches(count + 1);
  groups.clear();
  if (!program.Match(text, 0, text.size(), re2::RE2::UNANCHORED, submatches.data(), count + 1)) return false;
  for (int i = count ? 1 : 0; i <= count; ++i)
    groups.push_back(submatches[i].data() ? std::optional(std::string_view(submatches[i].data(), submatches[i].size()))
                                          : std::nullopt);
  return true;
}

Result<> Regex::replace(std::string_view text, std::string_view replacement, bool all, std::string& out) const {
  const auto& program = programs_->for_this_thread();
  std::vector<re2::StringPiece> submatches(re2::RE2::MaxSubmatch(replacement) + 1);
  StopPoll stop;
  size_t done = 0;
  std::optional<size_t> last;  // end of the previous match
  for (size_t at = 0; at <= text.size() && (all || !last);) {
    if (!program.Match(text, at, text.size(), re2::RE2::UNANCHORED, submatches.data(),
                       static_cast<int>(submatches.size())))
      break;
    size_t begin = submatches[0].data() - text.data(), end = begin + submatches[0].size();
    if (begin == end && begin == last) {
      // An empty match right after a match doesn't count. Search on from the next character.
      if (at == text.size()) break;
      next_character(text, at);
      continue;
    }
    TRY(append_text(out, text.substr(done, begin - done)));
    for (size_t i = 0; i < replacement.size(); ++i) {
      // check_replacement() ensures that a backslash is followed by a digit or another backslash.
      bool is_group = replacement[i] == '\\' && replacement[++i] != '\\';
      const auto part = is_group ? submatches[replacement[i] - '0'] : re2::StringPiece(&replacement[i], 1);
      TRY(append_text(out, {part.data(), part.size()}));
    }
    TRY(stop.after(end - at + 1));
    last = done = at = end;
  }
  return append_text(out, text.substr(done));
}

Result<> Regex::check_replacement(std::string_view replacement) const {
  std::string error;
  if (!programs_->for_this_thread().CheckRewriteString(replacement, &error))
    return fail(kPlanError, fmt::format("'{}' cannot replace a match: {}", replacement, error));
  return {};
}

}  // namespace tamber::platform
