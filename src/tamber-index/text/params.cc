/*
 * Reads and writes the parameters of a text index as JSON, and reads JSON arrays of numbers. parse
 * turns the text into one value, the overloads of read check types and fill in fields, and a
 * Problem carries a bare message up to the public function, which adds a position in the text.
 * Parameters may come as an object or as an array in the order of kFields, while to_json writes an
 * object.
 */
#include "tamber-index/text/params.h"

#include <fmt/format.h>

#include <array>

#include "platform/base/json.h"

namespace tamber {
namespace {

using Json = nlohmann::ordered_json;

// The index of a name is the value of its Language, in read as well as in to_text, so the order
// must match the enum.
constexpr std::array<std::string_view, 18> kLanguages = {
    "Arabic",  "Danish",    "Dutch",      "English",  "Finnish", "French",  "German",  "Greek", "Hungarian",
    "Italian", "Norwegian", "Portuguese", "Romanian", "Russian", "Spanish", "Swedish", "Tamil", "Turkish"};
// The order counts twice: the index selects the case in read_field, and it is the position in the
// array form. A name added here needs a case there, or it falls into the default one.
constexpr std::array<std::string_view, 8> kFields = {"base_tokenizer",    "language",     "with_position",
                                                     "max_token_length",  "lower_case",   "stem",
                                                     "remove_stop_words", "ascii_folding"};
constexpr std::string_view kRecord = "struct InvertedIndexParams";

std::unexpected<Error> fail_at(std::string_view json, size_t byte, std::string_view message) {
  auto before = json.substr(0, byte);
  size_t line = std::ranges::count(before, '\n') + 1;
  size_t column = before.size() - (before.rfind('\n') + 1);  // npos + 1 is 0
  return fail(kArrowError, fmt::format("{} at line {} column {}", message, line, column));
}

// The whole text as one value. Finds what an object would hide: a field that is there twice.
Result<Json> parse(std::string_view json) {
  // Checked first, so that text nested too deeply doesn't reach the parser.
  if (is_too_deep_json(json)) return fail_at(json, 0, "recursion limit exceeded");
  std::vector<std::string> seen;
  std::optional<std::string> twice;
  auto watch = [&](int depth, Json::parse_event_t event, Json& parsed) {
    // Depth 1 means the keys of the outermost object; the same name further down is no duplicate.
    // Returning true keeps the parsed item.
    if (event != Json::parse_event_t::key || depth != 1) return true;
    auto key = parsed.get<std::string>();
    if (std::ranges::find(kFields, key) == kFields.end()) return true;
    // value_or keeps the first duplicate if more follow.
    if (std::ranges::find(seen, key) != seen.end()) twice = twice.value_or(key);
    seen.push_back(std::move(key));
    return true;
  };
  try {
    auto value = Json::parse(json, watch);
    // Reported after the parse, so a syntax error anywhere in the text takes precedence.
    if (twice) return fail_at(json, json.size(), fmt::format("duplicate field `{}`", *twice));
    return value;
  } catch (const Json::parse_error& error) {
    // Limited to the size, because the parser can report a position just past the end.
    return fail_at(json, std::min(error.byte, json.size()), "invalid JSON");
  } catch (...) {
    return std::unexpected(caught());
  }
}

std::string invalid_type(const Json& value, std::string_view expected) {
  std::string found = value.is_null()      ? "null"
                      : value.is_object()  ? "map"
                      : value.is_array()   ? "sequence"
                      : value.is_string()  ? "string " + value.dump()
                      : value.is_boolean() ? "boolean `" + value.dump() + "`"
                                           : "number `" + value.dump() + "`";
  return fmt::format("invalid type: {}, expected {}", found, expected);
}

// Each function returns an error message, or nullopt.
using Problem = std::optional<std::string>;

Problem read(const Json& value, std::string& into) {
  if (!value.is_string()) return invalid_type(value, "a string");
  into = value.get<std::string>();
  return {};
}

Problem read(const Json& value, bool& into) {
  if (!value.is_boolean()) return invalid_type(value, "a boolean");
  into = value.get<bool>();
  return {};
}

Problem read(const Json& value, std::optional<uint64_t>& into) {
  into.reset();
  if (value.is_null()) return {};
  // Negative numbers and those with a fraction or exponent fail here: 40 passes, -1 and 40.0 do
  // not.
  if (!value.is_number_unsigned()) return invalid_type(value, "u64");
  into = value.get<uint64_t>();
  return {};
}

Problem read(const Json& value, Language& into) {
  // Accepts "English" as well as {"English": null}. The size is tested before begin() is
  // dereferenced, which an empty object doesn't allow.
  bool tagged = value.is_object() && value.size() == 1 && value.begin()->is_null();
  if (!tagged && !value.is_string()) return invalid_type(value, "string or map");
  std::string name = tagged ? value.begin().key() : value.get<std::string>();
  auto found = std::ranges::find(kLanguages, name);
  if (found == kLanguages.end())
    return fmt::format("unknown variant `{}`, expected one of `{}`", name, fmt::join(kLanguages, "`, `"));
  into = static_cast<Language>(found - kLanguages.begin());
  return {};
}

Problem read_field(size_t field, const Json& value, TextParams& into) {
  switch (field) {
    case 0: return read(value, into.base_tokenizer);
    case 1: return read(value, into.language);
    case 2: return read(value, into.with_position);
    case 3: return read(value, into.max_token_length);
    case 4: return read(value, into.lower_case);
    case 5: return read(value, into.stem);
    case 6: return read(value, into.remove_stop_words);
    default: return read(value, into.ascii_folding);
  }
}

Problem read(const Json& value, TextParams& into) {
  // Without this field in the input the result is nullopt, whatever TextParams starts with. Other
  // optional fields that are absent keep their initial values.
  into.max_token_length.reset();
  if (value.is_array()) {
    // Elements are read before the length is checked, so a wrong type is reported first. Elements
    // after the eighth are not looked at, but make the length invalid.
    for (size_t i = 0; i < std::min(value.size(), kFields.size()); ++i)
      if (auto problem = read_field(i, value[i], into)) return problem;
    // An array that ends before with_position gets its default, but max_token_length, the field after it, is required.
    // So the error for 2 elements says length 3.
    size_t length = value.size() == 2 ? 3 : value.size();
    // Lets 4 to 8 elements pass. Fields after the last element keep their initial values.
    if (length < 2 || length == 3 || length > kFields.size())
      return fmt::format("invalid length {}, expected {} with 8 elements", length, kRecord);
    return {};
  }
  if (!value.is_object()) return invalid_type(value, kRecord);
  // Unknown keys are ignored. A bad value is reported before a missing field.
  for (const auto& [key, item] : value.items())
    if (auto field = std::ranges::find(kFields, key); field != kFields.end())
      if (auto problem = read_field(field - kFields.begin(), item, into)) return problem;
  for (std::string_view needed : {"base_tokenizer", "language"})
    if (!value.contains(needed)) return fmt::format("missing field `{}`", needed);
  return {};
}

}  // namespace

std::string_view to_text(Language language) { return kLanguages[static_cast<size_t>(language)]; }

// Writes what parse_text_params can read back; a missing max_token_length becomes null. Invalid
// UTF-8 in a string is replaced, where dump would throw by default.
std::string to_json(const TextParams& params) {
  Json json = {{"base_tokenizer", params.base_tokenizer},
               {"language", to_text(params.language)},
               {"with_position", params.with_position},
               {"max_token_length", params.max_token_length ? Json(*params.max_token_length) : Json()},
               {"lower_case", params.lower_case},
               {"stem", params.stem},
               {"remove_stop_words", params.remove_stop_words},
               {"ascii_folding", params.ascii_folding}};
  return json.dump(-1, ' ', false, Json::error_handler_t::replace);
}

Result<TextParams> parse_text_params(std::string_view json) {
  TextParams params;
  // The parsed values don't know their positions, so these errors point to the end of the text.
  if (auto problem = read(TRY(parse(json)), params)) return fail_at(json, json.size(), *problem);
  return params;
}

template <class T>
Result<std::vector<T>> parse_numbers(std::string_view json) {
  auto value = TRY(parse(json));
  if (!value.is_array()) return fail_at(json, json.size(), invalid_type(value, "a sequence"));
  std::vector<T> numbers;
  numbers.reserve(value.size());
  for (const auto& item : value) {
    // For uint64_t a number must be whole and not negative, while float takes any JSON number, 3
    // as well as -2.5.
    if (std::is_integral_v<T> ? !item.is_number_unsigned() : !item.is_number())
      return fail_at(json, json.size(), invalid_type(item, std::is_integral_v<T> ? "u64" : "f32"));
    numbers.push_back(item.get<T>());
  }
  return numbers;
}
// The template is defined here and not in a header, so code elsewhere can link to these two types
// and no others.
template Result<std::vector<uint64_t>> parse_numbers(std::string_view json);
template Result<std::vector<float>> parse_numbers(std::string_view json);

}  // namespace tamber
