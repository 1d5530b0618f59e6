// One partition of a full-text index in its files.
#pragma once

#include "tamber-index/folder.h"
#include "tamber-index/text/postings.h"
#include "tamber-index/text/search.h"

namespace tamber {

// An open partition: its tokens and documents are in memory, posting lists are read when they are asked for, and stay
// in the folder's cache. Immutable; any thread may use it, and may have to wait for reads.
class TextPartition {
 public:
  static Result<std::shared_ptr<const TextPartition>> open(const IndexFolder& folder, uint64_t id);
  // The only partition of an index that is laid out as they were at first.
  static Result<std::shared_ptr<const TextPartition>> open_legacy(const IndexFolder& folder);

  const Dictionary& tokens() const { return tokens_; }
  std::span<const uint64_t> rows() const { return rows_; }
  std::span<const uint32_t> lengths() const { return lengths_; }
  TextStatistics statistics() const { return statistics_; }
  uint32_t count(uint32_t token) const { return counts_[token]; }  // documents that have it
  bool is_legacy() const { return !first_rows_.empty(); }
  bool has_positions() const { return has_positions_; }
  size_t memory() const;

  // Whether a list is in memory.
  bool has_postings(uint32_t token) const { return cache_.get<PostingList>(std::to_string(token)) != nullptr; }
  // By the token's number.
  Result<std::shared_ptr<const PostingList>> postings(uint32_t token) const;
  Result<std::shared_ptr<const PositionList>> positions(uint32_t token) const;
  // All posting lists, without positions, into the cache.
  Result<> load_postings() const;
  // What the blocks' highest scores of a token are to be multiplied with, for an index of these statistics.
  float bound(uint32_t token, const TextStatistics& index, float rarity) const;

 private:
  friend TextSource source_of(std::shared_ptr<const TextPartition> partition);
  struct Posting {
    uint32_t document;
    uint32_t frequency;
    uint32_t row;  // where its positions lie in the batch that was read
  };

  TextPartition(const IndexFolder& folder, std::string name, FileReader lists)
      : cache_(folder.cache.with_prefix(name)), lists_(std::move(lists)) {}
  Result<> open_documents(const IndexFolder& folder, std::string_view name);
  Result<PostingList> read_postings(uint32_t token) const;
  Result<std::vector<PostingList>> read_postings(uint32_t first, uint32_t last) const;
  Result<PositionList> read_positions(uint32_t token) const;
  Result<RecordBatch> read_legacy(uint32_t token, bool positions, std::vector<Posting>& postings) const;
  Result<TokenPostings> read_tokens(size_t first, size_t last) const;

  Cache cache_;
  FileReader lists_;
  Dictionary tokens_;
  std::vector<uint64_t> rows_;
  std::vector<uint32_t> lengths_;
  std::vector<uint32_t> counts_;
  TextStatistics statistics_;
  bool has_positions_ = false;
  float score_factor_ = 1;            // that the stored scores lack
  std::vector<uint64_t> first_rows_;  // legacy: of each token's postings
};
using TextPartitionPtr = std::shared_ptr<const TextPartition>;

// The rarity of a token as it went into the stored scores. Single numbers are rounded at each step, which makes up to a
// tenth of it, or all, where nearly all documents have the token.
inline float stored_rarity(uint64_t documents, uint64_t with_token) {
  auto all = static_cast<float>(documents), n = static_cast<float>(with_token);
  return std::log((all - n + 0.5f) / (n + 0.5f) + 1);
}

// All that it has, to be written again.
TextSource source_of(TextPartitionPtr partition);

// Writes the documents that are left of all sources into new partitions, and what ties them together: a whole index.
Result<> write_text_index(std::vector<TextSource> sources, const TextParams& params, const IndexFolder& into);
// The files of one partition.
Result<> write_partition(std::span<const TextSource> sources, uint64_t id, bool with_positions,
                         const IndexFolder& into);

}  // namespace tamber
