// The tokens of an index, and those that a word with typos may mean (fuzzy search, Levenshtein distance).
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"

namespace tamber {

// Tokens in the order of their bytes, each with the number under which its postings are found. Immutable.
class Dictionary {
 public:
  Dictionary() = default;
  // A Utf8 column in order.
  Dictionary(ArrayPtr texts, std::vector<uint32_t> ids) : texts_(std::move(texts)), ids_(std::move(ids)) {}
  // From the columns _token and _token_id of an index file. Numbers must be below `num_lists`.
  static Result<Dictionary> make(const RecordBatch& tokens, size_t num_lists);

  size_t size() const { return ids_.size(); }
  std::string_view operator[](size_t i) const { return TextColumn<int32_t>(*texts_)[i]; }
  uint32_t id(size_t i) const { return ids_[i]; }
  // Where a token stands.
  std::optional<size_t> find(std::string_view token) const;
  // The first token not before this text.
  size_t lower_bound(std::string_view text) const;
  // The first token after `from` that does not begin with this text, as the one at `from` does.
  size_t end_of_prefix(size_t from, std::string_view prefix) const;

  size_t memory() const { return texts_ ? sliced_size(*texts_) + 4 * ids_.size() : 0; }

 private:
  ArrayPtr texts_;
  std::vector<uint32_t> ids_;
};

// Finds tokens that are one word but for a few characters inserted, left out or replaced. One thread at a time.
class TypoMatcher {
 public:
  // The first `prefix` bytes of the word must be right.
  TypoMatcher(std::string_view word, uint32_t typos, size_t prefix = 0);

  bool matches(std::string_view token);
  // The first `most` of them, by their places.
  std::vector<size_t> find(const Dictionary& dictionary, size_t most);

 private:
  // Compares a token as far as it may still match. Gives the length of the part that no token can begin with, or 0.
  size_t compare(std::string_view token);

  std::string prefix_;
  std::u32string word_;
  size_t typos_;
  // Of the last token: its characters, and for each the distances between the token up to there and the beginnings of
  // the word whose length is about the same. The next token mostly begins like it.
  std::u32string characters_;
  std::vector<uint32_t> distances_;
};

}  // namespace tamber
