#include "tamber-index/text/tokenizer.h"

#include <fmt/format.h>
#include <libstemmer.h>

namespace tamber {

void Tokenizer::DeleteStemmer::operator()(sb_stemmer* stemmer) const { sb_stemmer_delete(stemmer); }

Result<Tokenizer> Tokenizer::make(const TextParams& params) {
  Tokenizer tokenizer;
  if (params.base_tokenizer == "simple")
    tokenizer.split_ = Split::Words;
  else if (params.base_tokenizer == "whitespace")
    tokenizer.split_ = Split::WhiteSpace;
  else if (params.base_tokenizer == "raw")
    tokenizer.split_ = Split::Whole;
  else
    return fail(kInvalidInput, "unknown base tokenizer " + params.base_tokenizer);

  tokenizer.max_length_ = params.max_token_length.value_or(UINT64_MAX);
  tokenizer.lower_case_ = params.lower_case;
  tokenizer.fold_ = params.ascii_folding;
  if (params.stem) {
    auto language = ascii_lower(to_text(params.language));
    tokenizer.stemmer_.reset(sb_stemmer_new(language.c_str(), "UTF_8"));
    if (!tokenizer.stemmer_) return fail(kInternal, "no stemmer for " + language);
  }
  if (params.remove_stop_words) {
    auto words = stop_words(params.language);
    if (words.empty())
      return fail(kInvalidInput,
                  fmt::format("removing stop words for language {} is not supported yet", to_text(params.language)));
    for (size_t begin = 0; begin < words.size();) {
      size_t end = std::min(words.find(' ', begin), words.size());
      tokenizer.stop_words_.insert(words.substr(begin, end - begin));
      begin = end + 1;
    }
  }
  return tokenizer;
}

const std::string* Tokenizer::token(std::string_view word) {
  if (word.size() >= max_length_) return nullptr;
  token_ = word;
  if (lower_case_) tamber::lower_case(token_);
  if (stemmer_) {
    const auto* stem = sb_stemmer_stem(stemmer_.get(), reinterpret_cast<const sb_symbol*>(token_.data()),
                                       static_cast<int>(std::min<size_t>(token_.size(), INT32_MAX)));
    if (!stem) throw std::bad_alloc();
    token_.assign(reinterpret_cast<const char*>(stem), sb_stemmer_length(stemmer_.get()));
  }
  // Stop words are compared after stemming, so those whose stem differs are kept.
  if (stop_words_.contains(token_)) return nullptr;
  if (fold_) fold_to_ascii(token_);
  return &token_;
}

std::vector<Token> Tokenizer::tokens(std::string_view text) {
  std::vector<Token> tokens;
  split(text, [&](std::string_view word, uint32_t position) {
    if (const auto* token = this->token(word)) tokens.push_back({*token, position});
  });
  return tokens;
}

}  // namespace tamber
