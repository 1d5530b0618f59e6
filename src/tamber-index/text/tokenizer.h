// From texts to tokens, by the settings of an index.
#pragma once

#include <memory>
#include <unordered_set>

#include "platform/base/unicode.h"
#include "tamber-index/text/words.h"

struct sb_stemmer;

namespace tamber {

struct Token {
  std::string text;
  uint32_t position;  // among all words of the text, those without a token included
};

// Splits texts into words and makes tokens of these. What becomes of a word depends on nothing but the word, so whoever
// meets the same ones again and again may remember their tokens. One thread at a time.
class Tokenizer {
 public:
  // Fails for settings that nobody can follow; the same ones always give the same answer.
  static Result<Tokenizer> make(const TextParams& params);

  // Calls visit(word, position) for each word of a text.
  template <class Visit>
  void split(std::string_view text, Visit&& visit) const;
  // The token of a word, if it has one. Overwritten by the next call.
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

// The runs of letters and digits, as they are typed.
template <class Visit>
void split_words(std::string_view text, Visit&& visit) {
  uint32_t position = 0;
  size_t begin = 0, at = 0;
  while (at < text.size()) {
    size_t here = at;
    if (in_words(next_character(text, at))) continue;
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
