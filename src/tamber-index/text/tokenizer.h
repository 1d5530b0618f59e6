// The tokenizer of full-text indexes: splits, lower-cases, folds, stems, and drops stop words.
#pragma once

#include <memory>
#include <unordered_set>

#include "platform/base/unicode.h"
#include "tamber-index/text/words.h"

struct sb_stemmer;

namespace tamber {

struct Token {
  std::string text;
  uint32_t position;  // word number in the text; words without a token count, too
};

// Splits texts into words, and turns each word into a token. The token depends only on the word, so callers may cache
// it. Not thread-safe.
class Tokenizer {
 public:
  // Fails for invalid settings. The same settings always give the same result.
  static Result<Tokenizer> make(const TextParams& params);

  // Calls visit(word, position) for each word of a text.
  template <class Visit>
  void split(std::string_view text, Visit&& visit) const;
  // The token of a word, or null if it is dropped. Valid until the next call.
  const std::string* token(std::string_view word);

  std::vector<Token> tokens(std::string_view text);

 private:
  struct DeleteStemmer {
    void operator()(sb_stemmer* stemmer) const;
  };
  enum class Split : uint8_t { Words, WhiteSpace, Whole };

  Split split_ = Split::Words;
  uint64_t max_length_ = UINT64_MAX;
  bool lower_case_ = false, fold_ = false;
  std::unique_ptr<sb_stemmer, DeleteStemmer> stemmer_;
  std::unordered_set<std::string_view> stop_words_;
  std::string token_;
};

// Calls visit(word, position) for each run of letters and digits, unchanged.
template <class Visit>
void split_words(std::string_view text, Visit&& visit) {
  uint32_t position = 0;
  size_t begin = 0, at = 0;
  while (at < text.size()) {
    size_t here = at;
    if (is_word_character(next_character(text, at))) continue;
    if (here > begin) visit(text.substr(begin, here - begin), position++);
    begin = at;
  }
  if (at > begin) visit(text.substr(begin), position);
}

template <class Visit>
void Tokenizer::split(std::string_view text, Visit&& visit) const {
  switch (split_) {
    case Split::Words: return split_words(text, visit);
    case Split::Whole: return visit(text, 0u);
    case Split::WhiteSpace: {
      constexpr std::string_view kSpaces = " \t\n\f\r";
      uint32_t position = 0;
      for (size_t begin = 0; (begin = text.find_first_not_of(kSpaces, begin)) != text.npos;) {
        size_t end = std::min(text.find_first_of(kSpaces, begin), text.size());
        visit(text.substr(begin, end - begin), position++);
        begin = end;
      }
    }
  }
}

}  // namespace tamber
