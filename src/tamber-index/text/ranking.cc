#include "tamber-index/text/ranking.h"

namespace tamber {

TextScorer::TextScorer(std::shared_ptr<const TextRanking> ranking, Tokenizer tokenizer)
    : ranking_(std::move(ranking)),
      tokenizer_(std::move(tokenizer)),
      phrase_(*ranking_),
      positions_(ranking_->terms.size()) {
  for (const auto& word : ranking_->fuzzy_words) fuzzy_words_.emplace_back(word, ranking_->max_edits, ranking_->prefix);
  for (uint32_t i = 0; i < ranking_->terms.size(); ++i) meanings_.emplace(ranking_->terms[i].token, i);
}

uint32_t TextScorer::meaning_of(const std::string& token) {
  if (auto found = meanings_.find(token); found != meanings_.end()) return found->second;
  if (fuzzy_words_.empty()) return kNothing;
  bool meant = std::ranges::any_of(fuzzy_words_, [&](auto& word) { return word.matches(token); });
  // Bounds the cache: texts with very many different words must not fill the memory.
  if (meanings_.size() > 100'000) return meant ? kNew : kNothing;
  return meanings_.emplace(token, meant ? kNew : kNothing).first->second;
}

float TextScorer::score(std::string_view text) {
  for (auto& positions : positions_) positions.clear();
  new_tokens_.clear();
  uint32_t length = 0;
  tokenizer_.split(text, [&](std::string_view word, uint32_t position) {
    const auto* token = tokenizer_.token(word);
    if (!token) return;
    ++length;
    uint32_t meaning = meaning_of(*token);
    if (meaning == kNew)
      ++new_tokens_[*token];
    else if (meaning != kNothing)
      positions_[meaning].push_back(position);
  });

  auto has = [&](size_t word) {
    return std::ranges::any_of(ranking_->words[word], [&](uint32_t term) { return !positions_[term].empty(); }) ||
           (!fuzzy_words_.empty() && std::ranges::any_of(new_tokens_, [&](const auto& token) {
             return fuzzy_words_[word].matches(token.first);
           }));
  };
  if (ranking_->all)
    for (size_t word = 0; word < ranking_->words.size(); ++word)
      if (!has(word)) return 0;
  if (!ranking_->phrase.empty() && !phrase_.matches([&](uint32_t term) -> auto& { return positions_[term]; })) return 0;

  float score = 0, norm = ranking_->statistics.length_norm(length);
  for (size_t i = 0; i < positions_.size(); ++i)
    if (!positions_[i].empty())
      score += token_score(static_cast<float>(positions_[i].size()), norm, ranking_->terms[i].idf);
  for (const auto& [token, count] : new_tokens_)
    score += token_score(static_cast<float>(count), norm, ranking_->statistics.idf(1));
  return score;
}

}  // namespace tamber
