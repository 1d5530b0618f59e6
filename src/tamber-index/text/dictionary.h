// The term dictionary of a full-text index, and fuzzy matching of its tokens by Levenshtein edit distance.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-core/error.h"

namespace tamber {

// Sorted tokens, each with the id of its posting list. Immutable.
class Dictionary {
 public:
  Dictionary() = default;
  // `texts`: a sorted Utf8 column.
  Dictionary(ArrayPtr texts, std::vector<uint32_t> ids) : texts_(std::move(texts)), ids_(std::move(ids)) {}
  // From the columns _token and _token_id of an index file. Fails if an id is not below `num_lists`.
  static Result<Dictionary> make(const RecordBatch& tokens, size_t num_lists);

  size_t size() const { return ids_.size(); }
  std::string_view operator[](size_t i) const { return TextColumn<int32_t>(*texts_)[i]; }
  uint32_t id(size_t i) const { return ids_[i]; }
  // The position of a token.
  std::optional<size_t> find(std::string_view token) const;
  // The position of the first token that is not less than this text.
  size_t lower_bound(std::string_view text) const;
  // `from` is the position of a token with this prefix: the position of the first later token without it.
  size_t end_of_prefix(size_t from, std::string_view prefix) const;

  size_t memory() const { return texts_ ? sliced_size(*texts_) + 4 * ids_.size() : 0; }

 private:
  ArrayPtr texts_;
  std::vector<uint32_t> ids_;
};

// Finds the tokens within an edit distance of one word; an edit inserts, deletes or replaces one character. Not
// thread-safe.
class FuzzyMatcher {
 public:
  // The first `prefix` bytes of the word must match exactly.
  FuzzyMatcher(std::string_view word, uint32_t max_edits, size_t prefix = 0);

  bool matches(std::string_view token);
  // The positions of the first `limit` matches.
  std::vector<size_t> find(const Dictionary& dictionary, size_t limit);

 private:
  // Compares a token until it can't match any more. Returns the length of the prefix that rules out every token that
  // begins with it, or 0.
  size_t compare(std::string_view token);

  std::string prefix_;
  std::u32string word_;
  size_t max_edits_;
  // The dynamic-programming table of the last token: its characters, and for each a band of edit distances between the
  // token up to there and the prefixes of the word. Rows of the prefix shared with the next token are reused.
  std::u32string characters_;
  std::vector<uint32_t> distances_;
};

}  // namespace tamber
