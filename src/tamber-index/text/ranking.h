// Which texts match a query, and how well: BM25, whether or not an index has them.
#pragma once

#include <cmath>

#include "tamber-index/text/dictionary.h"
#include "tamber-index/text/tokenizer.h"

namespace tamber {

// The documents of a whole index, which all scores refer to.
struct TextStatistics {
  uint64_t documents = 0;
  uint64_t tokens = 0;

  // What a document's length does to the weight of its words. Without documents each has the average length.
  float length_norm(uint32_t length) const {
    if (documents == 0 || tokens == 0) return 1.2f;
    float average = static_cast<float>(tokens) / static_cast<float>(documents);
    return (static_cast<float>(length) * 0.75f / average + 0.25f) * 1.2f;
  }
  // How much a token says that so many documents have.
  float rarity(uint64_t with_token) const {
    double n = static_cast<double>(with_token), all = static_cast<double>(std::max(documents, with_token));
    return static_cast<float>(std::log1p((all - n + 0.5) / (n + 0.5)));
  }
};
inline float token_score(float frequency, float length_norm, float rarity) {
  return frequency * 2.2f / (length_norm + frequency) * rarity;
}

// A text query over one index. Immutable.
struct TextRanking {
  struct Term {
    std::string token;
    uint64_t documents;  // that have it
    float rarity;
  };
  struct Place {
    uint32_t term;
    uint32_t position;
  };
  // Each token once, the rarest first. Scores are added up in this order, and so are the same bits wherever a document
  // is found.
  std::vector<Term> terms;
  std::vector<std::vector<uint32_t>> words;  // for each typed word the terms that stand for it
  bool all = false;                          // each word must occur
  std::vector<Place> phrase;                 // or these, one behind the other
  uint32_t slop = 0;
  TextStatistics statistics;
  // Words with typos, when all tokens of the index that they may mean are among the terms. Then other tokens that they
  // may mean are new to the index.
  std::vector<std::string> typed;
  uint32_t typos = 0;
  size_t prefix = 0;
};

// Whether the words of a phrase stand one behind the other, each up to `slop` further than typed. The positions of each
// ascend. `reached` is memory to be used again.
class PhraseMatcher {
 public:
  explicit PhraseMatcher(const TextRanking& ranking) : ranking_(ranking) {}
  // positions(term) gives the positions of a term.
  template <class Positions>
  bool matches(Positions&& positions);

 private:
  const TextRanking& ranking_;
  std::vector<int64_t> reached_, next_;
};

// Scores texts that no index has. One thread at a time.
class TextScorer {
 public:
  TextScorer(std::shared_ptr<const TextRanking> ranking, Tokenizer tokenizer);
  // 0 for a text that does not match.
  float score(std::string_view text);

 private:
  // What a token is to the query, besides the number of a term.
  enum : uint32_t { kNothing = UINT32_MAX, kNew = UINT32_MAX - 1 };
  uint32_t meaning_of(const std::string& token);

  std::shared_ptr<const TextRanking> ranking_;
  Tokenizer tokenizer_;
  std::vector<TypoMatcher> typed_;
  PhraseMatcher phrase_;
  std::unordered_map<std::string, uint32_t> meanings_;
  // Of the text at hand: where each term stands, and how often tokens that are new to the index.
  std::vector<std::vector<uint32_t>> positions_;
  std::map<std::string, uint32_t> new_tokens_;
};

template <class Positions>
bool PhraseMatcher::matches(Positions&& positions) {
  for (size_t i = 0; i < ranking_.phrase.size(); ++i) {
    const auto& place = ranking_.phrase[i];
    next_.clear();
    size_t k = 0;  // the last place reached that is not behind the position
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
