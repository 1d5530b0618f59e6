// BM25 ranking of texts, with or without an index.
#pragma once

#include <cmath>

#include "tamber-index/text/dictionary.h"
#include "tamber-index/text/tokenizer.h"

namespace tamber {

// Corpus statistics of a whole index, which BM25 scores are based on.
struct TextStatistics {
  uint64_t documents = 0;
  uint64_t tokens = 0;

  // BM25 length normalization (k1 = 1.2, b = 0.75). Without documents each has the average length.
  float length_norm(uint32_t length) const {
    if (documents == 0 || tokens == 0) return 1.2f;
    float average = static_cast<float>(tokens) / static_cast<float>(documents);
    return (static_cast<float>(length) * 0.75f / average + 0.25f) * 1.2f;
  }
  // IDF (inverse document frequency) of a token that `with_token` documents have.
  float idf(uint64_t with_token) const {
    double n = static_cast<double>(with_token), all = static_cast<double>(std::max(documents, with_token));
    return static_cast<float>(std::log1p((all - n + 0.5) / (n + 0.5)));
  }
};
inline float token_score(float frequency, float length_norm, float idf) {
  return frequency * 2.2f / (length_norm + frequency) * idf;
}

// A text query resolved against one index: its tokens with their IDF. Immutable.
struct TextRanking {
  struct Term {
    std::string token;
    uint64_t documents;  // document frequency
    float idf;
  };
  struct Place {
    uint32_t term;
    uint32_t position;
  };
  // Each token once, the rarest first. Scores are always added up in this order, so that a document gets the same bits
  // wherever it is scored.
  std::vector<Term> terms;
  std::vector<std::vector<uint32_t>> words;  // for each word of the query, the terms that it expands to
  bool all = false;                          // AND: each word must occur
  std::vector<Place> phrase;                 // phrase search: these terms, one after the other
  uint32_t slop = 0;
  TextStatistics statistics;
  // Fuzzy search: the words of the query, if `terms` has all their matches in the index. Any other token that matches
  // one of them is then new to the index.
  std::vector<std::string> fuzzy_words;
  uint32_t max_edits = 0;
  size_t prefix = 0;
};

// Phrase matching: whether the words occur one after the other, each at most `slop` positions later than in the query.
// The positions of each word must ascend.
class PhraseMatcher {
 public:
  explicit PhraseMatcher(const TextRanking& ranking) : ranking_(ranking) {}
  // positions(term) returns the positions of a term.
  template <class Positions>
  bool matches(Positions&& positions);

 private:
  const TextRanking& ranking_;
  std::vector<int64_t> reached_, next_;
};

// Scores texts that are not in the index. Not thread-safe.
class TextScorer {
 public:
  TextScorer(std::shared_ptr<const TextRanking> ranking, Tokenizer tokenizer);
  // Returns 0 for a text that doesn't match.
  float score(std::string_view text);

 private:
  // The meaning of a token for the query is the number of a term, or one of these: no match, or a match that is new to
  // the index.
  enum : uint32_t { kNothing = UINT32_MAX, kNew = UINT32_MAX - 1 };
  uint32_t meaning_of(const std::string& token);

  std::shared_ptr<const TextRanking> ranking_;
  Tokenizer tokenizer_;
  std::vector<FuzzyMatcher> fuzzy_words_;
  PhraseMatcher phrase_;
  std::unordered_map<std::string, uint32_t> meanings_;
  // Of the current text: the positions of each term, and the frequencies of matching tokens that are new to the index.
  std::vector<std::vector<uint32_t>> positions_;
  std::map<std::string, uint32_t> new_tokens_;
};

template <class Positions>
bool PhraseMatcher::matches(Positions&& positions) {
  for (size_t i = 0; i < ranking_.phrase.size(); ++i) {
    const auto& place = ranking_.phrase[i];
    next_.clear();
    size_t k = 0;  // the last match of the words so far that is not after the position
    for (uint32_t position : positions(place.term)) {
      int64_t at = int64_t(position) - place.position;
      if (i > 0) {
        if (reached_[0] > at) continue;
        while (k + 1 < reached_.size() && reached_[k + 1] <= at) ++k;
        if (at > reached_[k] + ranking_.slop) continue;
      }
      next_.push_back(at);
    }
    if (next_.empty()) return false;
    std::swap(reached_, next_);
  }
  return !ranking_.phrase.empty();
}

}  // namespace tamber
