// Which documents have which tokens, while they are on their way into the files of an index.
#pragma once

#include <functional>

#include "tamber-index/text/dictionary.h"
#include "tamber-index/text/text_numbers.h"
#include "tamber-index/text/tokenizer.h"

namespace tamber {

// A long list of numbers under way. Its memory comes from buffers that were used before: to touch new pages costs more
// than all that is done with the numbers.
class Numbers {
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

// The postings of consecutive tokens, one token behind the other, documents ascending.
struct TokenPostings {
  std::vector<uint64_t> starts = {0};  // of each token, and behind the last one
  Numbers documents;
  Numbers frequencies;
  Numbers positions;  // as many for each posting as its frequency says; none when they are not kept
};

// Some documents with their tokens, in memory or in files.
struct TextSource {
  std::vector<uint64_t> rows;     // of each document; kNoRow: it is gone
  std::vector<uint32_t> lengths;  // of each document, in tokens
  Dictionary tokens;
  std::vector<uint32_t> counts;  // how many documents have a token, by its number
  // Of the tokens at the places [first, last) of the dictionary. Any thread may call this, and may have to wait.
  std::function<Result<TokenPostings>(size_t first, size_t last)> read;
};

// Turns texts into postings. One thread at a time.
class PostingGatherer {
 public:
  PostingGatherer(Tokenizer tokenizer, bool with_positions);

  // Tokens of one row may be given in several documents.
  void add(std::string_view text, uint64_t row);
  // Bytes that this needs, with what finish() will need.
  size_t memory() const;
  size_t num_documents() const { return rows_.size(); }

  Result<TextSource> finish() &&;

 private:
  static constexpr uint32_t kNoToken = TextNumbers::kNew - 1;
  static constexpr size_t kWordsAhead = 32;
  uint32_t number_of(std::string_view word, uint32_t hash);

  Tokenizer tokenizer_;
  bool with_positions_;
  TextNumbers words_;   // the token that a word becomes: texts repeat few words, and stems are dear
  TextNumbers tokens_;  // numbered in the order in which they were met

  // A posting for each different token of each document, document by document.
  std::vector<uint64_t> rows_;
  std::vector<uint32_t> lengths_;
  std::vector<uint64_t> ends_;  // of each document's postings
  Numbers postings_, frequencies_, positions_;

  struct Seen {
    uint32_t document = UINT32_MAX;
    uint32_t posting;  // counted from the document's first
  };
  std::vector<Seen> seen_;  // by token
  struct Word {
    std::string_view text;
    uint32_t position;
    uint32_t hash;
  };
  std::vector<Word> next_;                                  // that are on their way from memory
  std::vector<std::pair<uint32_t, uint32_t>> occurrences_;  // in the document at hand: posting and position
};

// Calls visit(text, row) for the texts of a column, which may be lists of them; nulls are left out.
Result<> for_each_text(const Array& column, std::span<const uint64_t> rows,
                       const std::function<void(std::string_view, uint64_t)>& visit);

}  // namespace tamber
