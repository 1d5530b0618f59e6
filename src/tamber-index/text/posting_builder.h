// Turns texts into postings, while a full-text index is built.
#pragma once

#include "platform/arrow/array.h"
#include "tamber-index/text/runs.h"
#include "tamber-index/text/string_map.h"
#include "tamber-index/text/tokenizer.h"

namespace tamber {

// Tokenizes texts and collects their postings. Not thread-safe.
class PostingBuilder final : public RunBuilder {
 public:
  PostingBuilder(Tokenizer tokenizer, bool with_positions)
      : tokenizer_(std::move(tokenizer)), with_positions_(with_positions), postings_(with_positions) {}

  // Each text is a document. Rows with lists of texts have several.
  Result<> add(const RecordBatch& rows) override;
  size_t memory() const override;
  bool empty() const override { return rows_.size() == 0; }
  Result<PostingSourcePtr> write_run(const std::optional<PostingBuffer::File>& file) override;

 private:
  void add(std::string_view text, uint64_t row);
  static constexpr uint32_t kNoToken = StringMap::kNew - 1;
  static constexpr size_t kWordsAhead = 32;
  uint32_t number_of(std::string_view word, uint32_t hash);

  Tokenizer tokenizer_;
  bool with_positions_;
  StringMap words_;   // cache of the token number for each word: texts repeat few words, and stemming is slow
  StringMap tokens_;  // token numbers, in order of first occurrence
  PostingBuffer postings_;
  DocumentRows rows_;
  std::vector<uint32_t> lengths_;  // by document, in tokens

  struct Seen {
    uint32_t document = UINT32_MAX;  // the last one with the token
    uint32_t posting;                // in `current_`
  };
  std::vector<Seen> seen_;  // by token
  struct Word {
    std::string_view text;
    uint32_t position;
    uint32_t hash;
  };
  std::vector<Word> next_;  // words whose hash slots are being prefetched

  // The postings of the current document, and its words without those that are dropped.
  struct Posting {
    uint32_t token;
    uint32_t frequency;
  };
  std::vector<Posting> current_;
  std::vector<std::pair<uint32_t, uint32_t>> occurrences_;  // posting and position
  std::vector<uint32_t> positions_, ends_;
};

// Calls visit(text, row) for each text of a column of texts or lists of texts. Skips nulls.
Result<> for_each_text(const Array& column, std::span<const uint64_t> rows,
                       const std::function<void(std::string_view, uint64_t)>& visit);

}  // namespace tamber
