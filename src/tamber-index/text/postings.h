// Postings in memory while an index is built or merged.
#pragma once

#include <functional>

#include "tamber-index/text/dictionary.h"
#include "tamber-index/text/string_map.h"
#include "tamber-index/text/tokenizer.h"

namespace tamber {

// A growing array of numbers. Its memory comes from recycled buffers: page faults of fresh memory would cost more than
// all the work on the numbers.
class NumberBuffer {
 public:
  size_t size() const { return bytes_.size() / sizeof(uint32_t); }
  bool empty() const { return size() == 0; }
  const uint32_t* data() const { return reinterpret_cast<const uint32_t*>(bytes_.data()); }
  const uint32_t* begin() const { return data(); }
  const uint32_t* end() const { return data() + size(); }
  uint32_t operator[](size_t i) const { return data()[i]; }
  uint32_t& operator[](size_t i) { return bytes_.as<uint32_t>()[i]; }

  void push_back(uint32_t number) { bytes_.append_value(number); }
  void append(std::span<const uint32_t> numbers) { bytes_.append(numbers.data(), numbers.size_bytes()); }
  void resize(size_t size) { bytes_.resize(size * sizeof(uint32_t)); }  // new ones are not cleared
  void clear() { bytes_.resize(0); }

 private:
  MutableBuffer bytes_;
};

// The postings of consecutive tokens, one token after the other, with ascending documents.
struct TokenPostings {
  std::vector<uint64_t> starts = {0};  // start of each token's postings, and the end
  NumberBuffer documents;
  NumberBuffer frequencies;
  NumberBuffer positions;  // as many per posting as its frequency; empty if not kept
};

// Documents with their tokens, in memory or in files: the input of a merge.
struct TextSource {
  std::vector<uint64_t> rows;     // by document; kNoRow: deleted
  std::vector<uint32_t> lengths;  // by document, in tokens
  Dictionary tokens;
  std::vector<uint32_t> counts;  // document frequency, by token id
  // Reads the postings of the tokens [first, last) of the dictionary. Any thread may call it, and calls may block.
  std::function<Result<TokenPostings>(size_t first, size_t last)> read;
};

// Tokenizes texts and collects their postings. Not thread-safe.
class PostingBuilder {
 public:
  PostingBuilder(Tokenizer tokenizer, bool with_positions);

  // A row may be added several times: each text is a document of its own.
  void add(std::string_view text, uint64_t row);
  // Bytes in use, with those that finish() will need.
  size_t memory() const;
  size_t num_documents() const { return rows_.size(); }

  Result<TextSource> finish() &&;

 private:
  static constexpr uint32_t kNoToken = StringMap::kNew - 1;
  static constexpr size_t kWordsAhead = 32;
  uint32_t number_of(std::string_view word, uint32_t hash);

  Tokenizer tokenizer_;
  bool with_positions_;
  StringMap words_;   // cache of the token id for each word: texts repeat few words, and stemming is slow
  StringMap tokens_;  // token ids, in order of first occurrence

  // One posting for each distinct token of each document, document by document.
  std::vector<uint64_t> rows_;
  std::vector<uint32_t> lengths_;
  std::vector<uint64_t> ends_;  // end of each document's postings
  NumberBuffer postings_, frequencies_, positions_;

  struct Seen {
    uint32_t document = UINT32_MAX;
    uint32_t posting;  // relative to the document's first
  };
  std::vector<Seen> seen_;  // by token
  struct Word {
    std::string_view text;
    uint32_t position;
    uint32_t hash;
  };
  std::vector<Word> next_;                                  // words whose hash slots are being prefetched
  std::vector<std::pair<uint32_t, uint32_t>> occurrences_;  // of the current document: posting and position
};

// Calls visit(text, row) for each text of a column of texts or lists of texts. Skips nulls.
Result<> for_each_text(const Array& column, std::span<const uint64_t> rows,
                       const std::function<void(std::string_view, uint64_t)>& visit);

}  // namespace tamber
