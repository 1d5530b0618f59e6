/*
 * Implements the SQL text functions, from case mapping to regular expressions, as a table of names
 * and choosers. A chooser checks the arguments and returns a Function: the argument types, the
 * result type and a callback that works on whole columns. Callbacks that return text go through
 * make_texts(), which writes the nulls and hands valid rows to a small function. Regular
 * expressions given as literals are compiled ahead of the rows. Loops over rows report the bytes
 * they handle to a StopPoll, so that a query can be cancelled.
 */
#include <fmt/format.h>

#include <unordered_set>

#include "platform/arrow/builder.h"
#include "platform/base/ascii.h"
#include "platform/base/unicode.h"
#include "platform/engine/function.h"
#include "platform/engine/plan.h"
#include "platform/engine/regex.h"
#include "platform/engine/text_limit.h"
#include "platform/engine/text_search.h"
#include "platform/runtime/stop_poll.h"

namespace tamber::platform {
namespace {

using Texts = std::span<const std::string_view>;

// Builds a text column from what write(row, text) appends for each valid row.
template <class Write>
Result<ArrayPtr> make_texts(const TypePtr& type, size_t rows, const Bitmap& valid, Write&& write) {
  // The column type decides between 32-bit and 64-bit offsets. One string serves all rows, so its
  // memory is reused.
  auto make = [&]<class Offset>(Offset) -> Result<ArrayPtr> {
    BytesBuilder<Offset> texts(type);
    std::string text;
    for (size_t i = 0; i < rows; ++i) {
      // A bitmap that isn't present means that there are no nulls.
      if (valid.present() && !valid[i]) {
        texts.append_null();
        continue;
      }
      text.clear();
      TRY(write(i, text));
      TRY(count_text(text.size()));
      TRY(texts.append(text));
    }
    return std::move(texts).finish();
  };
  return layout_of(*type) == Layout::Bytes32 ? make(int32_t()) : make(int64_t());
}

// Text arguments by row. Checks for cancellation on the way.
class RowsOfTexts {
 public:
  explicit RowsOfTexts(std::span<const Datum> arguments)
      : columns_(arguments.begin(), arguments.end()), texts_(columns_.size()) {}

  // The result views texts_, which the next call overwrites. The poll is told the bytes of all
  // arguments, since the time a row takes depends on its length.
  Result<Texts> at(size_t row) {
    size_t size = 0;
    for (size_t i = 0; i < texts_.size(); ++i) {
      texts_[i] = columns_[i][row];
      size += texts_[i].size();
    }
    TRY(stop_.after(size));
    return Texts(texts_);
  }

 private:
  std::vector<TextRows> columns_;
  std::vector<std::string_view> texts_;
  StopPoll stop_;
};

Result<std::vector<TypePtr>> text_types(std::string_view name, std::span<const Argument> arguments) {
  std::vector<TypePtr> types;
  for (const auto& argument : arguments) types.push_back(TRY(text_type(name, argument)));
  return types;
}

// Functions that return text.
using TextMap = Result<> (*)(Texts texts, std::string& out);
template <TextMap map, size_t least, size_t most = least>
Result<Function> choose_map(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, least, most));
  auto types = TRY(text_types(name, arguments));
  auto type = types[0];
  auto run = [type](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    RowsOfTexts texts(values);
    // A null in any argument makes the row null, so `map` sees valid texts alone.
    return make_texts(type, rows, all_valid(values),
                      [&](size_t i, std::string& out) -> Result<> { return map(TRY(texts.at(i)), out); });
  };
  return Function{std::move(types), type, run};
}

// Functions that return a number.
using TextMeasure = int64_t (*)(Texts texts);
template <TextMeasure measure, size_t count>
Result<Function> choose_measure(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, count, count));
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    // Null rows keep the 0 from here, and the bitmap hides it.
    std::vector<int64_t> results(rows);
    Bitmap valid = all_valid(values);
    RowsOfTexts texts(values);
    for (size_t i = 0; i < rows; ++i)
      if (!valid.present() || valid[i]) results[i] = measure(TRY(texts.at(i)));
    return make_fixed(int64(), std::move(results), valid);
  };
  return Function{TRY(text_types(name, arguments)), int64(), run};
}

Result<> lower(Texts texts, std::string& out) {
  out = to_lower(texts[0]);
  return {};
}
Result<> upper(Texts texts, std::string& out) {
  out = to_upper(texts[0]);
  return {};
}

enum class Side { Left = 1, Right = 2, Both = 3 };
template <Side side>
Result<> trim(Texts texts, std::string& out) {
  std::string_view text = texts[0];
  std::u32string unwanted;
  // The second argument is a set of characters, not a prefix: btrim('xyabyx', 'xy') is 'ab'.
  // Without it, spaces are removed.
  for (size_t at = 0; texts.size() > 1 && at < texts[1].size();) unwanted += next_character(texts[1], at);
  if (texts.size() == 1) unwanted = U" ";
  // `at` becomes the byte length of the first character, which is cut off if unwanted; then it
  // starts from 0 in what is left.
  if constexpr (side != Side::Right)
    for (size_t at = 0; at < text.size() && unwanted.contains(next_character(text, at)); at = 0) text.remove_prefix(at);
  if constexpr (side != Side::Left)
    while (!text.empty()) {
      // Goes back over UTF-8 continuation bytes (10xxxxxx) to the start of the last character: in
      // C3 A9, from A9 to C3.
      size_t last = text.size() - 1;
      while (last > 0 && (text[last] & 0xC0) == 0x80) --last;
      size_t at = last;
      if (!unwanted.contains(next_character(text, at))) break;
      text = text.substr(0, last);
    }
  out = text;
  return {};
}

Result<> replace(Texts texts, std::string& out) {
  auto [text, from, to] = std::tie(texts[0], texts[1], texts[2]);
  size_t done = 0;
  // `done` is where the text not yet copied begins. Matches don't overlap: replace('aaa', 'aa',
  // 'b') writes 'b', goes on at 2 and appends the rest, giving 'ba'. An empty `from` leaves the
  // text as it is.
  for (size_t at; !from.empty() && (at = find_text(text, from, done)) != text.npos; done = at + from.size()) {
    TRY(append_text(out, text.substr(done, at - done)));
    TRY(append_text(out, to));
  }
  return append_text(out, text.substr(done));
}

int64_t length(Texts texts) { return static_cast<int64_t>(count_characters(texts[0])); }
int64_t position(Texts texts) {
  // The match is found by byte, but the result counts characters: in 'äb' the 'b' is at byte 2,
  // after one character, so the result is 2. 0 means not found.
  size_t at = find_text(texts[0], texts[1]);
  return at == std::string_view::npos ? 0 : static_cast<int64_t>(count_characters(texts[0].substr(0, at)) + 1);
}

// substr(text, from[, count]). The first character has position 1; positions before it count, too: substr('abc', 0, 2)
// is 'a'.
Result<Function> choose_substr(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 3));
  // An untyped NULL is let through, since it just makes the rows null.
  for (const auto& argument : arguments.subspan(1))
    if (!is_integer(argument.type->id) && argument.type->id != TypeId::Null) return unfit_argument(name, argument);
  std::vector<TypePtr> types(arguments.size(), int64());
  auto type = types[0] = TRY(text_type(name, arguments[0]));
  auto run = [type](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    TextRows texts(values[0]);
    // With two arguments back() is `from` again, and the counts are not used.
    NumberRows<int64_t> froms(values[1]), counts(values.back());
    bool to_end = values.size() == 2;
    StopPoll stop;
    return make_texts(type, rows, all_valid(values), [&](size_t i, std::string& out) -> Result<> {
      int64_t from = froms[i], count = to_end ? 0 : counts[i], end;
      if (count < 0) return fail(kExecutionError, "substr() takes no negative count");
      // `end` is the position after the last character, computed before `from` is raised to 1:
      // substr('abcdef', -1, 5) has end 4, so it gives the three characters from 1. A sum that
      // overflows lies past any text, so it counts as no end.
      if (to_end || __builtin_add_overflow(from, count, &end)) end = INT64_MAX;
      from = std::max<int64_t>(from, 1);
      if (end <= from) return {};
      auto text = texts[i];
      TRY(stop.after(text.size()));
      // Positions count characters, so they are turned into byte offsets before cutting.
      text.remove_prefix(find_character(text, from - 1));
      out = text.substr(0, find_character(text, end - from));
      return {};
    });
  };
  return Function{std::move(types), type, run};
}

// Concatenation. The function concat() skips nulls, the operator || returns null for a null.
template <bool skips_nulls>
Result<Function> choose_concat(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 1, SIZE_MAX));
  auto run = [](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    StopPoll stop;
    auto join = [&](size_t i, std::string& out) -> Result<> {
      // A repeated value stores a single row that stands for all.
      for (const Datum& value : values)
        if (size_t row = value.repeated ? 0 : i; value.array->is_valid(row))
          TRY(append_text(out, value.array->text(row)));
      return stop.after(out.size());
    };
    // An empty bitmap leaves every row valid, so concat() of nulls alone is an empty text, not
    // null. With ||, rows that have a null don't reach `join`.
    return make_texts(utf8(), rows, skips_nulls ? Bitmap() : all_valid(values), join);
  };
  return Function{std::vector(arguments.size(), utf8()), utf8(), run, !skips_nulls};
}

template <TextTest (*make)(std::string pattern)>
Result<Function> choose_test(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 2));
  auto prepare = [](std::string_view pattern) -> Result<TextTest> { return make(std::string(pattern)); };
  auto types = TRY(text_types(name, arguments));
  auto run = TRY(text_condition(arguments[1], prepare));
  return Function{std::move(types), boolean(), std::move(run)};
}

TextTest starts_with(std::string pattern) {
  return [pattern](std::string_view text) { return text.starts_with(pattern); };
}
TextTest ends_with(std::string pattern) {
  return [pattern](std::string_view text) { return text.ends_with(pattern); };
}
TextTest contains(std::string pattern) {
  return [pattern](std::string_view text) { return text.contains(pattern); };
}

Result<Function> choose_contains(std::string_view name, std::span<const Argument> arguments) {
  // Done for a literal as well, as it checks the arguments and gives the types; a literal then
  // gets another search in place of `run`.
  auto function = TRY(choose_test<contains>(name, arguments));
  const auto& pattern = arguments[1].literal;
  if (pattern && pattern->is_valid(0)) function.run = text_search(std::string(pattern->text(0)));
  return function;
}

// Words are runs of letters and digits, in lower case.
template <class Visit>
void for_each_word(std::string_view text, Visit&& visit) {
  // A word ends at the first other character or at the end of the text: 'Ab, c9' gives 'ab' at the
  // comma and 'c9' at the end. `visit` must copy the word to keep it, because the string is
  // reused.
  std::string word;
  for (size_t at = 0; at < text.size();) {
    bool is_part;
    if (auto byte = static_cast<uint8_t>(text[at]); byte < 0x80) {
      ++at;
      bool letter = is_ascii_letter(static_cast<char>(byte));
      is_part = letter || is_digit(static_cast<char>(byte));
      // Bit 0x20 turns an ASCII capital into its small letter: 'A' is 0x41, 'a' is 0x61.
      if (is_part) word += static_cast<char>(letter ? byte | 0x20 : byte);
    } else {
      // Beyond ASCII, letters count but digits don't.
      char32_t c = next_character(text, at);
      is_part = is_letter(c);
      if (is_part) append_character(word, to_lower(c));
    }
    if (word.empty() || (is_part && at < text.size())) continue;
    visit(std::as_const(word));
    word.clear();
  }
}

// Whether the text has all words of the pattern, in any order.
TextTest contains_tokens(std::string pattern) {
  std::unordered_set<std::string> words;
  for_each_word(pattern, [&](const std::string& word) { words.insert(word); });
  return [words](std::string_view text) {
    // A set, so that a word found twice counts once and the sizes can be compared. A pattern
    // without words has size 0 and matches every text.
    std::unordered_set<std::string> matched_words;
    for_each_word(text, [&](const std::string& word) {
      if (words.contains(word)) matched_words.insert(word);
    });
    return matched_words.size() == words.size();
  };
}

// Flags must be a literal, so that a literal pattern is compiled only once.
Result<std::string> regex_flags(std::string_view name, std::span<const Argument> arguments, size_t at) {
  if (arguments.size() <= at) return "";
  const auto& flags = arguments[at].literal;
  if (!flags || !is_text(flags->type->id) || flags->is_null(0))
    return fail(kPlanError, fmt::format("The flags of '{}' must be a string literal", name));
  return std::string(flags->text(0));
}

Result<Function> choose_regexp_like(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 3));
  // Flags are read when the function is chosen, so an argument that is no literal fails before a
  // row is read.
  auto prepare = [flags = TRY(regex_flags(name, arguments, 2))](std::string_view pattern) -> Result<TextTest> {
    return [regex = TRY(Regex::compile(pattern, flags))](std::string_view text) { return regex.matches(text); };
  };
  auto types = TRY(text_types(name, arguments));
  auto run = TRY(text_condition(arguments[1], prepare));
  return Function{std::move(types), boolean(), std::move(run)};
}

// The pattern of each row, compiled once when it is a literal.
class Patterns {
 public:
  static Result<Patterns> make(const Argument& pattern, std::string flags) {
    Patterns result;
    // A literal that doesn't compile fails here, before any row. A null literal is left out, since
    // its rows are null anyway.
    if (pattern.literal && is_text(pattern.literal->type->id) && pattern.literal->is_valid(0))
      result.one_ = TRY(Regex::compile(pattern.literal->text(0), flags));
    result.flags_ = std::move(flags);
    return result;
  }
  // Without a literal the pattern is compiled again for each row, even if rows repeat it.
  Result<Regex> at(const TextRows& patterns, size_t i) const {
    return one_ ? *one_ : Regex::compile(patterns[i], flags_);
  }

 private:
  std::optional<Regex> one_;
  std::string flags_;
};

// A list of the first match's groups; null when nothing matches.
Result<Function> choose_regexp_match(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 2, 3));
  auto regexes = TRY(Patterns::make(arguments[1], TRY(regex_flags(name, arguments, 2))));
  auto run = [regexes](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    TextRows texts(values[0]), patterns(values[1]);
    Bitmap valid = all_valid(values);
    BytesBuilder<int32_t> items(utf8());
    // List i spans ends[i] to ends[i + 1]. If row 0 matches with two groups and row 1 doesn't
    // match, ends is 0, 2, 2 and row 1 is null.
    std::vector<int32_t> ends = {0};
    ValidityBuilder matched;
    std::vector<std::optional<std::string_view>> groups;
    StopPoll stop;
    for (size_t i = 0; i < rows; ++i) {
      // Tests validity first, so no pattern is compiled for a null row. `groups` is reused and
      // read only after a match.
      bool is_match = (!valid.present() || valid[i]) && TRY(regexes.at(patterns, i)).match(texts[i], groups);
      TRY(stop.after(texts[i].size()));
      if (is_match)
        for (const auto& group : groups) {
          if (group) {
            TRY(count_text(group->size()));
            TRY(items.append(*group));
          } else {
            // Holds the place of the absent group, so that later groups keep their index.
            items.append_null();
          }
        }
      ends.push_back(static_cast<int32_t>(items.length()));
      matched.append(is_match);
    }
    return make_list(list(item_field(utf8())), rows, Buffer::adopt(std::move(ends)), std::move(items).finish(),
                     std::move(matched).finish());
  };
  return Function{TRY(text_types(name, arguments)), list(item_field(utf8())), run};
}

Result<Function> choose_regexp_replace(std::string_view name, std::span<const Argument> arguments) {
  TRY(check_count(name, arguments, 3, 4));
  auto flags = TRY(regex_flags(name, arguments, 3));
  // 'g' belongs to this function, not to Regex, so it is removed before compile() sees the flags.
  // Without it the first match alone is replaced.
  bool all = std::erase(flags, 'g') > 0;
  auto regexes = TRY(Patterns::make(arguments[1], flags));
  auto types = TRY(text_types(name, arguments));
  auto run = [regexes, all, type = types[0]](std::span<const Datum> values, size_t rows) -> Result<ArrayPtr> {
    TextRows texts(values[0]), patterns(values[1]), replacements(values[2]);
    StopPoll stop;
    return make_texts(type, rows, all_valid(values), [&](size_t i, std::string& out) -> Result<> {
      auto regex = TRY(regexes.at(patterns, i));
      // Checked per row, since pattern and replacement may both differ by row, and which groups
      // exist depends on the pattern.
      TRY(regex.check_replacement(replacements[i]));
      TRY(stop.after(texts[i].size()));
      return regex.replace(texts[i], replacements[i], all, out);
    });
  };
  auto type = types[0];
  return Function{std::move(types), type, run};
}

// Numbers in the template arguments are the least and the most arguments a function takes; a
// single number is both.
constexpr FunctionEntry kFunctions[] = {
    {"lower", choose_map<lower, 1>},
    {"upper", choose_map<upper, 1>},
    {"btrim", choose_map<trim<Side::Both>, 1, 2>},
    {"ltrim", choose_map<trim<Side::Left>, 1, 2>},
    {"rtrim", choose_map<trim<Side::Right>, 1, 2>},
    {"replace", choose_map<replace, 3>},
    {"length", choose_measure<length, 1>},
    {"char_length", choose_measure<length, 1>},
    {"strpos", choose_measure<position, 2>},
    {"substr", choose_substr},
    {"concat", choose_concat<true>},
    {"||", choose_concat<false>},
    {"starts_with", choose_test<starts_with>},
    {"ends_with", choose_test<ends_with>},
    {"contains", choose_contains},
    {"contains_tokens", choose_test<contains_tokens>},
    {"regexp_like", choose_regexp_like},
    {"regexp_match", choose_regexp_match},
    {"regexp_replace", choose_regexp_replace},
};

}  // namespace

std::span<const FunctionEntry> text_functions() { return kFunctions; }

}  // namespace tamber::platform
