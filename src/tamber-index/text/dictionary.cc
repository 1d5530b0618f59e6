#include "tamber-index/text/dictionary.h"

#include "platform/base/unicode.h"

namespace tamber {
namespace {

// Limits the cost of a comparison. Real queries allow one or two edits.
constexpr uint32_t kMaxEdits = 64;

}  // namespace

Result<Dictionary> Dictionary::make(const RecordBatch& tokens, size_t num_lists) {
  const auto* texts = tokens.find("_token");
  const auto* ids = tokens.find("_token_id");
  if (!texts || !ids || texts->type->id != TypeId::Utf8 || ids->type->id != TypeId::UInt32)
    return fail(kIndexError, "a full-text index without tokens");
  if (texts->null_count()) return fail(kIndexError, "found null token in token set");

  Dictionary result;
  result.texts_ = deep_copy(*texts);
  auto numbers = ids->as<uint32_t>();
  result.ids_.assign(numbers.begin(), numbers.end());
  for (size_t i = 0; i < result.size(); ++i) {
    if (i && result[i] <= result[i - 1])
      return fail(kIndexError, "failed to insert token " + std::string(result[i]) + ": tokens are out of order");
    if (result.ids_[i] >= num_lists) return fail(kIndexError, "a token without a posting list");
  }
  return result;
}

size_t Dictionary::lower_bound(std::string_view text) const {
  size_t begin = 0, end = size();
  while (begin < end) {
    size_t middle = (begin + end) / 2;
    if ((*this)[middle] < text)
      begin = middle + 1;
    else
      end = middle;
  }
  return begin;
}

std::optional<size_t> Dictionary::find(std::string_view token) const {
  size_t i = lower_bound(token);
  return i < size() && (*this)[i] == token ? std::optional(i) : std::nullopt;
}

size_t Dictionary::end_of_prefix(size_t from, std::string_view prefix) const {
  // Galloping search: the end is usually a few tokens away.
  size_t step = 1, end = from + 1;
  while (end < size() && (*this)[end].starts_with(prefix)) end += step *= 2;
  end = std::min(end, size());
  for (size_t begin = from + 1; begin < end;) {
    size_t middle = (begin + end) / 2;
    if ((*this)[middle].starts_with(prefix))
      begin = middle + 1;
    else
      end = middle;
  }
  return end;
}

FuzzyMatcher::FuzzyMatcher(std::string_view word, uint32_t max_edits, size_t prefix)
    : prefix_(word.substr(0, prefix)), max_edits_(std::min(max_edits, kMaxEdits)) {
  for (size_t at = 0; at < word.size();) word_ += next_character(word, at);
  distances_.resize(2 * max_edits_ + 1);
  for (size_t k = 0; k <= max_edits_; ++k) distances_[max_edits_ + k] = k, distances_[max_edits_ - k] = kMaxEdits + 1;
  distances_[max_edits_] = 0;
}

size_t FuzzyMatcher::compare(std::string_view token) {
  // Levenshtein distance, limited to a diagonal band: one row per character of the token; column k of row i is the
  // distance to the first i + k - max_edits characters of the word.
  const size_t width = 2 * max_edits_ + 1;
  size_t at = 0, row = 0;
  while (at < token.size() && row < characters_.size()) {
    size_t next = at;
    if (next_character(token, next) != characters_[row]) break;
    at = next;
    ++row;
  }
  characters_.resize(row);
  distances_.resize((row + 1) * width);
  while (at < token.size()) {
    char32_t character = next_character(token, at);
    characters_ += character;
    distances_.resize(distances_.size() + width);
    const uint32_t* before = &distances_[row++ * width];
    uint32_t* now = &distances_[row * width];
    uint32_t least = kMaxEdits + 1;
    for (size_t k = 0; k < width; ++k) {
      uint32_t distance = kMaxEdits + 1;
      if (row + k >= max_edits_ && row + k - max_edits_ <= word_.size()) {
        size_t length = row + k - max_edits_;
        if (length > 0) distance = before[k] + (word_[length - 1] != character);
        if (k + 1 < width) distance = std::min(distance, before[k + 1] + 1);
        if (k > 0) distance = std::min(distance, now[k - 1] + 1);
      }
      now[k] = std::min(distance, kMaxEdits + 1);
      least = std::min(least, now[k]);
    }
    if (least > max_edits_) {
      // Drop the last row, so that the next token doesn't reuse it as part of a common prefix.
      characters_.pop_back();
      distances_.resize(distances_.size() - width);
      return at;
    }
  }
  return 0;
}

bool FuzzyMatcher::matches(std::string_view token) {
  if (!token.starts_with(prefix_) || compare(token)) return false;
  size_t length = characters_.size(), width = 2 * max_edits_ + 1;
  if (word_.size() + max_edits_ < length || word_.size() > length + max_edits_) return false;
  return distances_[length * width + word_.size() + max_edits_ - length] <= max_edits_;
}

std::vector<size_t> FuzzyMatcher::find(const Dictionary& dictionary, size_t limit) {
  std::vector<size_t> matching_tokens;
  for (size_t i = dictionary.lower_bound(prefix_); i < dictionary.size() && matching_tokens.size() < limit;) {
    auto token = dictionary[i];
    if (!token.starts_with(prefix_)) break;
    if (size_t hopeless = compare(token)) {
      i = dictionary.end_of_prefix(i, token.substr(0, hopeless));
      continue;
    }
    if (matches(token)) matching_tokens.push_back(i);
    ++i;
  }
  return matching_tokens;
}

}  // namespace tamber
