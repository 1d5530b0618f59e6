// Top-k search over posting lists with block-max pruning.
#pragma once

#include <atomic>

#include "tamber-core/row_moves.h"
#include "tamber-index/text/posting_codec.h"
#include "tamber-index/text/ranking.h"

namespace tamber {

// The posting list of one token, compressed as in the file. Immutable.
struct PostingList {
  struct Block {
    uint32_t first_document;
    float max_score;
    uint64_t offset;  // in `bytes`
  };
  uint32_t length = 0;
  std::vector<Block> blocks;
  Buffer bytes;

  size_t count(size_t block) const { return std::min<size_t>(kPostingBlock, length - block * kPostingBlock); }
  const uint8_t* data(size_t block) const { return bytes.data() + blocks[block].offset; }
};
inline size_t memory_size(const PostingList& list) {
  return sizeof list + list.blocks.size() * sizeof(PostingList::Block) + list.bytes.size();
}

// The positions of a token in consecutive documents of its posting list, or in all of them.
struct PositionList {
  size_t first = 0;                    // the number of the first posting
  std::vector<uint64_t> starts = {0};  // one per posting, and the end
  std::vector<uint32_t> positions;

  bool has(size_t posting) const { return posting >= first && posting - first + 1 < starts.size(); }
  std::span<const uint32_t> of(size_t posting) const {
    posting -= first;
    return std::span(positions).subspan(starts[posting], starts[posting + 1] - starts[posting]);
  }
};
inline size_t memory_size(const PositionList& list) {
  return sizeof list + 8 * list.starts.size() + 4 * list.positions.size();
}

// The top-k rows so far. Parallel searches of one query share a score threshold (`floor`): rows below it can't be in
// the result.
class BestRows {
 public:
  struct Row {
    uint64_t id;
    float score;
    uint64_t address = id;  // the present one
    // Best first. Ties are broken by address, so that a search for more rows begins with the same ones.
    bool operator<(const Row& other) const {
      return score != other.score ? score > other.score : address < other.address;
    }
  };

  // With `repeats` a row may be offered several times, and only its best score counts. The floor is the k-th best score
  // times `wand_factor`; before there are k rows, it is what `floor` was in the beginning. For `moves` see TextQuery.
  BestRows(uint64_t count, std::atomic<float>& floor, bool repeats, float wand_factor, const RowMoves* moves)
      : count_(count),
        shared_floor_(floor),
        floor_(floor),
        repeats_(repeats),
        wand_factor_(wand_factor),
        moves_(moves) {}

  float floor() const { return std::max(floor_, shared_floor_.load(std::memory_order_relaxed)); }
  void offer(Row row);
  // Unsorted.
  std::vector<Row> take() { return std::move(rows_); }

 private:
  uint64_t count_;
  std::atomic<float>& shared_floor_;
  float floor_;
  bool repeats_;
  float wand_factor_;
  const RowMoves* moves_;
  std::vector<Row> rows_;  // once full, a heap with the worst row on top
  std::unordered_map<uint64_t, float> scores_;
};

// What a match or a phrase needs of one partition. The lists of terms that the partition lacks are null.
struct TextMatches {
  const TextRanking* ranking;
  std::vector<std::shared_ptr<const PostingList>> lists;  // by term
  std::vector<float> bounds;                              // by term: factor for the maximum scores of its blocks
  // For phrases: loads the positions around a posting of a term. May block.
  std::function<Result<std::shared_ptr<const PositionList>>(uint32_t term, uint32_t posting)> positions;
};

// A query as a tree: its leaves are matches and phrases, numbered from left to right. Other nodes find the documents
// that all of `must` find, or without any of these some of `should`, and none of `must_not`.
struct TextNode {
  float boost = 1;  // factor for the score, which is the sum of `must` and `should`
  std::optional<size_t> leaf = {};
  std::vector<TextNode> must = {}, should = {}, must_not = {};
};

// One partition, as a query sees it.
struct SearchedPartition {
  std::span<const uint64_t> rows;       // by document
  std::span<const float> length_norms;  // by document
  std::vector<TextMatches> leaves;
};

// Scores the matching documents in [begin, end) and offers those that may be in the top k. `allowed` is a prefilter;
// null allows all rows. Returns how many documents were scored.
Result<uint64_t> search_documents(const TextNode& query, const SearchedPartition& partition, uint32_t begin,
                                  uint32_t end, const RowIdTreeMap* allowed, BestRows& best);

}  // namespace tamber
