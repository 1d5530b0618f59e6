#include "tamber-index/text/search.h"

#include <bit>

#include "tamber-core/row_id_index.h"

namespace tamber {
namespace {

// Term-at-a-time scoring in windows of documents: the scores of a window stay in the L1 cache while each term adds to
// them. This is faster than document-at-a-time iteration, and skips windows whose maximum score is too low.
constexpr uint32_t kWindow = 4096;
constexpr uint64_t kEnd = uint64_t(1) << 32;
using Bits = std::array<uint64_t, kWindow / 64>;

// Allows for rounding errors in sums of maximum scores.
constexpr float kSlack = 1 + 1e-5f;

// A forward-only cursor over a posting list. Blocks are unpacked only when needed.
class Cursor {
 public:
  Cursor(const PostingList* list, float bound) : list_(list), bound_(bound) {
    if (!list_ || list_->length == 0) list_ = nullptr;
  }

  // A lower bound of the next document; exact if the block is unpacked.
  uint64_t document() const {
    if (!list_) return kEnd;
    return unpacked_ ? documents_[at_] : std::max(reached_, list_->blocks[block_].first_document);
  }

  void skip_to(uint32_t document) {
    if (!list_ || document <= reached_) return;
    reached_ = document;
    const auto& blocks = list_->blocks;
    if (block_ + 1 < blocks.size() && blocks[block_ + 1].first_document <= document) {
      size_t step = 1;
      while (block_ + step < blocks.size() && blocks[block_ + step].first_document <= document) step *= 2;
      auto begin = blocks.begin() + block_ + step / 2, end = blocks.begin() + std::min(block_ + step, blocks.size());
      auto after = std::upper_bound(begin, end, document,
                                    [](uint32_t value, const auto& block) { return value < block.first_document; });
      open(after - blocks.begin() - 1);
    }
    if (!unpacked_) return;
    while (at_ < count_ && documents_[at_] < document) ++at_;
    if (at_ == count_) open(block_ + 1);
  }

  // Upper bound of this term's score for documents before `end`.
  float max_score(uint32_t end) const {
    float most = 0;
    if (list_)
      for (size_t i = block_; i < list_->blocks.size() && list_->blocks[i].first_document < end; ++i) {
        float score = list_->blocks[i].max_score * bound_;
        // A NaN or negative bound is unusable: nothing may be skipped.
        most = score >= 0 ? std::max(most, score) : std::numeric_limits<float>::infinity();
      }
    return most;
  }

  // Calls visit(documents, frequencies, first posting) for the postings before `end`. Skips blocks for which
  // wanted(first, end) is false.
  template <class Wanted, class Visit>
  void take(uint32_t end, Wanted&& wanted, Visit&& visit) {
    while (list_ && list_->blocks[block_].first_document < end) {
      bool last = block_ + 1 == list_->blocks.size();
      uint64_t next = last ? kEnd : list_->blocks[block_ + 1].first_document;
      if (!wanted(std::max(reached_, list_->blocks[block_].first_document), std::min<uint64_t>(next, end))) {
        if (next >= end) return;
        open(block_ + 1);
        continue;
      }
      if (!unpacked_) unpack();
      size_t first = at_;
      while (at_ < count_ && documents_[at_] < end) ++at_;
      if (at_ > first) {
        unpack_frequencies();
        visit(std::span(documents_ + first, at_ - first), frequencies_ + first, block_ * kPostingBlock + first);
      }
      if (at_ < count_) return;
      open(block_ + 1);
    }
  }

 private:
  void open(size_t block) {
    if (block == block_) return;
    block_ = block;
    unpacked_ = false;
    if (block_ == list_->blocks.size()) list_ = nullptr;
  }
  void unpack() {
    count_ = list_->count(block_);
    unpack_documents(list_->data(block_), count_, documents_);
    unpacked_ = true;
    with_frequencies_ = false;
    at_ = 0;
    while (at_ < count_ && documents_[at_] < reached_) ++at_;
  }
  void unpack_frequencies() {
    if (std::exchange(with_frequencies_, true)) return;
    tamber::unpack_frequencies(list_->data(block_), count_, frequencies_);
  }

  const PostingList* list_;  // null at the end
  float bound_;
  uint32_t reached_ = 0;
  size_t block_ = 0;
  bool unpacked_ = false, with_frequencies_ = false;
  size_t count_ = 0, at_ = 0;
  uint32_t documents_[kPostingBlock], frequencies_[kPostingBlock];
};

bool any(const Bits& bits, uint32_t begin, uint32_t end) {
  for (uint32_t word = begin / 64; word * 64 < end; ++word) {
    uint64_t mask = ~uint64_t(0);
    if (word == begin / 64) mask <<= begin % 64;
    if (end < word * 64 + 64) mask &= (uint64_t(1) << end % 64) - 1;
    if (bits[word] & mask) return true;
  }
  return false;
}

class Search {
 public:
  Search(const TextMatches& matches, const RowIdTreeMap* allowed, BestRows& best)
      : matches_(matches), ranking_(*matches.ranking), allowed_(allowed), best_(best), phrase_(ranking_) {
    cursors_.reserve(ranking_.terms.size());
    for (size_t i = 0; i < ranking_.terms.size(); ++i) cursors_.emplace_back(matches.lists[i].get(), matches.bounds[i]);
    found_.resize(cursors_.size());
    if (ranking_.phrase.empty()) return;
    // Phrase search stores the posting number of each document for each term. Long phrases get smaller windows to bound
    // that memory.
    constexpr size_t kMaxPostings = 1 << 20;
    width_ = std::clamp<size_t>(std::bit_floor(kMaxPostings / std::max<size_t>(cursors_.size(), 1)), 64, kWindow);
    postings_.resize(cursors_.size() * width_);
  }

  uint64_t run(uint32_t begin, uint32_t end) {
    for (uint64_t at = begin; at < end;) {
      for (auto& cursor : cursors_) cursor.skip_to(static_cast<uint32_t>(at));
      at = next_document();
      if (at >= end) break;
      window_ = static_cast<uint32_t>(at);
      uint32_t window_end = std::min<uint64_t>(at + width_, end);
      if (promising(window_end)) {
        score(window_end);
        offer();
      }
      at = window_end;
    }
    return scored_;
  }

 private:
  // A lower bound of the first document that may match.
  uint64_t next_document() const {
    auto least = [&](const auto& terms) {
      uint64_t document = kEnd;
      for (uint32_t term : terms) document = std::min(document, cursors_[term].document());
      return document;
    };
    uint64_t next = ranking_.all ? 0 : kEnd;
    for (const auto& word : ranking_.words)
      next = ranking_.all ? std::max(next, least(word)) : std::min(next, least(word));
    return ranking_.words.empty() ? kEnd : next;
  }

  bool promising(uint32_t end) const {
    float floor = best_.floor(), most = 0;
    if (floor <= 0) return true;
    for (const auto& cursor : cursors_) most += cursor.max_score(end);
    return most * kSlack >= floor;
  }

  void score(uint32_t end) {
    for (auto& bits : found_) std::fill_n(bits.begin(), width_ / 64, 0);
    alive_.fill(~uint64_t(0));
    for (uint32_t term = 0; term < cursors_.size(); ++term) {
      auto wanted = [&](uint32_t from, uint64_t to) {
        // Ignore documents before the window. After skip_to() only an unopened block can have some.
        from = std::max(from, window_);
        return !ranking_.all || from >= to || any(alive_, from - window_, static_cast<uint32_t>(to) - window_);
      };
      cursors_[term].skip_to(window_);
      cursors_[term].take(end, wanted,
                          [&](std::span<const uint32_t> documents, const uint32_t* frequencies, size_t posting) {
                            add(term, documents, frequencies, posting);
                          });
      // After the last term of a word, drop the documents that have none of its terms.
      if (ranking_.all)
        for (const auto& word : ranking_.words)
          if (word.back() == term) keep_only(word);
    }
  }

  void add(uint32_t term, std::span<const uint32_t> documents, const uint32_t* frequencies, size_t posting) {
    float scores[kPostingBlock], norms[kPostingBlock];
    float idf = ranking_.terms[term].idf;
    for (size_t i = 0; i < documents.size(); ++i) norms[i] = matches_.length_norms[documents[i]];
    for (size_t i = 0; i < documents.size(); ++i)
      scores[i] = token_score(static_cast<float>(frequencies[i]), norms[i], idf);
    auto& bits = found_[term];
    for (size_t i = 0; i < documents.size(); ++i) {
      uint32_t at = documents[i] - window_;
      scores_[at] += scores[i];
      bits[at / 64] |= uint64_t(1) << at % 64;
    }
    if (!ranking_.phrase.empty())
      for (size_t i = 0; i < documents.size(); ++i)
        postings_[term * width_ + documents[i] - window_] = static_cast<uint32_t>(posting + i);
  }

  void keep_only(const std::vector<uint32_t>& word) {
    for (size_t i = 0; i < width_ / 64; ++i) {
      uint64_t any = 0;
      for (uint32_t term : word) any |= found_[term][i];
      alive_[i] &= any;
    }
  }

  void offer() {
    for (size_t i = 0; i < width_ / 64; ++i) {
      uint64_t scored = 0;
      for (const auto& bits : found_) scored |= bits[i];
      if (!scored) continue;
      scored_ += std::popcount(scored & alive_[i]);
      float floor = best_.floor();
      for (uint64_t bits = scored & alive_[i]; bits; bits &= bits - 1) {
        uint32_t at = i * 64 + std::countr_zero(bits);
        if (scores_[at] < floor || !(scores_[at] > 0)) continue;
        uint64_t row = matches_.rows[window_ + at];
        if (row == kNoRow || (allowed_ && !allowed_->contains(row))) continue;
        if (!ranking_.phrase.empty() && !phrase_.matches([&](uint32_t term) {
              return matches_.positions[term]->of(postings_[term * width_ + at]);
            }))
          continue;
        best_.offer({row, scores_[at]});
        floor = best_.floor();
      }
      std::fill_n(&scores_[i * 64], 64, 0.0f);
    }
  }

  const TextMatches& matches_;
  const TextRanking& ranking_;
  const RowIdTreeMap* allowed_;
  BestRows& best_;
  PhraseMatcher phrase_;
  std::vector<Cursor> cursors_;
  uint32_t window_ = 0;     // the first document of the window
  size_t width_ = kWindow;  // the number of documents in a window
  uint64_t scored_ = 0;     // documents scored so far
  std::array<float, kWindow> scores_ = {};
  std::vector<Bits> found_;         // by term
  std::vector<uint32_t> postings_;  // by term and document, for phrase search: the posting number
  Bits alive_ = {};                 // documents that have all words processed so far
};

}  // namespace

void BestRows::offer(Row row) {
  if (row.score < floor() || count_ == 0) return;
  if (repeats_) {
    auto [known, is_new] = scores_.try_emplace(row.id, row.score);
    if (!is_new) {
      if (known->second >= row.score) return;
      known->second = row.score;
      std::erase_if(rows_, [&](const Row& other) { return other.id == row.id; });
    }
  }
  if (rows_.size() == count_) {
    if (!(row < rows_.front())) return;
    std::pop_heap(rows_.begin(), rows_.end());
    rows_.back() = row;
    std::push_heap(rows_.begin(), rows_.end());
  } else {
    rows_.push_back(row);
    if (rows_.size() < count_) return;
    std::make_heap(rows_.begin(), rows_.end());
  }
  floor_ = rows_.front().score * wand_factor_;
  for (float known = shared_floor_; known < floor_ && !shared_floor_.compare_exchange_weak(known, floor_);) {
  }
}

uint64_t search_documents(const TextMatches& matches, uint32_t begin, uint32_t end, const RowIdTreeMap* allowed,
                          BestRows& best) {
  // On the heap: too large for the stacks of some threads.
  return std::make_unique<Search>(matches, allowed, best)->run(begin, end);
}

}  // namespace tamber
