// The settings of a full-text index, and their JSON, which index files keep.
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

// How texts become tokens. The same for the rows of an index and for the words that are looked for, so it stays with
// the index for life.
struct TextParams {
  std::string base_tokenizer = "simple";  // letters and digits; or "whitespace", or "raw": the whole text is a token
  Language language = Language::English;  // of stems and stop words
  bool with_position = false;             // needed to find phrases
  std::optional<uint64_t> max_token_length = 40;  // tokens of so many bytes are left out
  bool lower_case = true;
  bool stem = true;
  bool remove_stop_words = true;
  bool ascii_folding = true;

  bool operator==(const TextParams&) const = default;
};

std::string to_json(const TextParams& params);
// Keys that are missing may mean something else than the defaults above: no limit of length, for one. Errors say the
// line and column.
Result<TextParams> parse_text_params(std::string_view json);

// A JSON array of numbers, for what else index files keep as text.
template <class T>
Result<std::vector<T>> parse_numbers(std::string_view json);

}  // namespace tamber
