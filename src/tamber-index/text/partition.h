// One partition of a full-text index: reading and writing its files.
#pragma once

#include "platform/engine/plan.h"
#include "tamber-core/row_moves.h"
#include "tamber-index/folder.h"
#include "tamber-index/text/postings.h"
#include "tamber-index/text/search.h"

namespace tamber {

// An open partition. Tokens and document lengths are in memory; posting lists are read on demand and stay in the
// folder's cache. Immutable; any thread may call it, and calls may block on reads.
class TextPartition {
 public:
  static Result<std::shared_ptr<const TextPartition>> open(const IndexFolder& folder, uint64_t id);
  // For indexes of the oldest layout, which have one partition.
  static Result<std::shared_ptr<const TextPartition>> open_legacy(const IndexFolder& folder);

  const Dictionary& tokens() const { return tokens_; }
  std::span<const uint64_t> rows() const { return rows_; }
  std::span<const uint32_t> lengths() const { return lengths_; }
  TextStatistics statistics() const { return statistics_; }
  uint32_t count(uint32_t token) const { return counts_[token]; }  // document frequency
  bool is_legacy() const { return !first_rows_.empty(); }
  bool has_positions() const { return has_positions_; }
  size_t memory() const;

  // Whether a posting list is in the cache.
  bool has_postings(uint32_t token) const { return cache_.get<PostingList>(std::to_string(token)) != nullptr; }
  // By token id.
  Result<std::shared_ptr<const PostingList>> postings(uint32_t token) const;
  // The positions of the documents around this place of a token's posting list. Long lists are read in parts.
  Result<std::shared_ptr<const PositionList>> positions(uint32_t token, uint32_t posting) const;
  // Loads all posting lists into the cache, without positions.
  Result<> load_postings() const;
  // Reads the postings of the tokens [first, last) of the dictionary, or of a single one the postings [begin, end).
  // `begin` is the start of a block.
  Result<PostingLists> read_lists(size_t first, size_t last) const;
  Result<PostingLists> read_part(size_t token, uint32_t begin, uint32_t end) const;
  bool can_read_parts() const { return !offsets_.empty(); }
  // The factor that turns a token's stored maximum scores into upper bounds for an index with these statistics.
  float bound(uint32_t token, const TextStatistics& index, float idf) const;

 private:
  struct Posting {
    uint32_t document;
    uint32_t frequency;
    uint32_t row;  // row of its positions in the batch that was read
  };
  // How many postings and blocks the file has before a token.
  struct Offsets {
    uint64_t postings = 0, blocks = 0;
  };

  TextPartition(const IndexFolder& folder, std::string name, FileReader lists)
      : cache_(folder.cache.with_prefix(name)), lists_(std::move(lists)) {}
  Result<> open_documents(const IndexFolder& folder, std::string_view name);
  Result<PostingList> read_postings(uint32_t token) const;
  Result<std::vector<PostingList>> read_postings(uint32_t first, uint32_t last) const;
  Result<PositionList> read_positions(uint32_t token, uint32_t begin, uint32_t end) const;
  Result<PositionList> read_legacy_positions(uint32_t token) const;
  Result<RecordBatch> read_legacy(uint32_t token, bool positions, std::vector<Posting>& postings) const;
  void find_offsets();
  Offsets offsets_of(uint32_t token) const;

  Cache cache_;
  FileReader lists_;
  Dictionary tokens_;
  std::vector<uint64_t> rows_;
  std::vector<uint32_t> lengths_;
  std::vector<uint32_t> counts_;
  std::vector<Offsets> offsets_;  // of every 128th token; empty if lists can only be read whole
  TextStatistics statistics_;
  bool has_positions_ = false;
  float score_factor_ = 1;            // constant factor that the stored scores were written without
  std::vector<uint64_t> first_rows_;  // legacy: first row of each token's postings
};
using TextPartitionPtr = std::shared_ptr<const TextPartition>;

// The IDF of a token as it went into the stored scores, with float rounding at each step. Rounding can change it by a
// tenth, or make it 0, if nearly all documents have the token.
inline float stored_idf(uint64_t documents, uint64_t with_token) {
  auto all = static_cast<float>(documents), n = static_cast<float>(with_token);
  return std::log((all - n + 0.5f) / (n + 0.5f) + 1);
}

// The partition as the input of a merge, with the present addresses of its rows.
PostingSourcePtr source_of(TextPartitionPtr partition, const RowMoves& moves);

// Merges the live documents of all sources into new partitions, and writes the metadata: a complete index.
Result<> write_text_index(std::span<const PostingSourcePtr> sources, const TextParams& params, const IndexFolder& into,
                          const TaskContext& context);

}  // namespace tamber
