// Settings of a full-text index, and the JSON form in which index files store them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tamber-core/error.h"

namespace tamber {

enum class Language : uint8_t {
  Arabic,
  Danish,
  Dutch,
  English,
  Finnish,
  French,
  German,
  Greek,
  Hungarian,
  Italian,
  Norwegian,
  Portuguese,
  Romanian,
  Russian,
  Spanish,
  Swedish,
  Tamil,
  Turkish,
};
std::string_view to_text(Language language);

// How texts are split into tokens. Rows and queries need the same settings, so they never change during the life of an
// index.
struct TextParams {
  // "simple": words are runs of letters and digits; "whitespace": splits at spaces; "raw": the whole text is one token.
  std::string base_tokenizer = "simple";
  Language language = Language::English;          // for stemming and stop words
  bool with_position = false;                     // needed for phrase search
  std::optional<uint64_t> max_token_length = 40;  // words of this many bytes or more are dropped
  bool lower_case = true;
  bool stem = true;
  bool remove_stop_words = true;
  bool ascii_folding = true;

  bool operator==(const TextParams&) const = default;
};

std::string to_json(const TextParams& params);
// Defaults for missing keys differ from those above: no limit of length, for example. Errors name the line and column.
Result<TextParams> parse_text_params(std::string_view json);

// Parses a JSON array of numbers, which index files use for other metadata.
template <class T>
Result<std::vector<T>> parse_numbers(std::string_view json);

}  // namespace tamber
