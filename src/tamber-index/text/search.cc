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

// The documents of a window that a query finds. Scores of other documents are undefined.
struct Window {
  uint32_t begin = 0, end = 0;
  Bits found = {};
  std::array<float, kWindow> scores = {};

  size_t words() const { return (end - begin + 63) / 64; }
  // Calls visit(place) for those of the 64 documents from 64 * word on that are in `bits`.
  template <class Visit>
  static void for_each(size_t word, uint64_t bits, Visit&& visit) {
    for (; bits; bits &= bits - 1) visit(word * 64 + std::countr_zero(bits));
  }
};

// A match or a phrase.
class LeafSearch {
 public:
  // The largest window that it can handle. Phrases store the posting number of each document for each term, so long
  // ones get smaller windows to bound that memory.
  static size_t max_width(const TextRanking& ranking) {
    constexpr size_t kMaxPostings = 1 << 20;
    if (ranking.phrase.empty()) return kWindow;
    return std::clamp<size_t>(std::bit_floor(kMaxPostings / ranking.terms.size()), 64, kWindow);
  }

  LeafSearch(const TextMatches& matches, std::span<const float> length_norms, size_t width)
      : matches_(matches), ranking_(*matches.ranking), length_norms_(length_norms), width_(width), phrase_(ranking_) {
    cursors_.reserve(ranking_.terms.size());
    for (size_t i = 0; i < ranking_.terms.size(); ++i) cursors_.emplace_back(matches.lists[i].get(), matches.bounds[i]);
    found_.resize(cursors_.size());
    if (!is_phrase()) return;
    postings_.resize(cursors_.size() * width_);
    positions_.resize(cursors_.size());
  }

  bool is_phrase() const { return !ranking_.phrase.empty(); }

  // A lower bound of the first document from `document` on that may match.
  uint64_t skip_to(uint32_t document) {
    for (auto& cursor : cursors_) cursor.skip_to(document);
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

  // An upper bound of the scores before `end`.
  float max_score(uint32_t end) const {
    float most = 0;
    for (const auto& cursor : cursors_) most += cursor.max_score(end);
    return most;
  }

  // Scores a window, whose bounds are given, and into which skip_to() led. Phrases are only candidates: their words may
  // be anywhere.
  void score(Window& window) {
    window.scores.fill(0);
    for (auto& bits : found_) std::fill_n(bits.begin(), window.words(), 0);
    Bits alive;
    alive.fill(~uint64_t(0));
    for (uint32_t term = 0; term < cursors_.size(); ++term) {
      auto wanted = [&](uint32_t from, uint64_t to) {
        // Ignore documents before the window. After skip_to() only an unopened block can have some.
        from = std::max(from, window.begin);
        return !ranking_.all || from >= to || any(alive, from - window.begin, static_cast<uint32_t>(to) - window.begin);
      };
      cursors_[term].skip_to(window.begin);
      cursors_[term].take(window.end, wanted,
                          [&](std::span<const uint32_t> documents, const uint32_t* frequencies, size_t posting) {
                            add(window, term, documents, frequencies, posting);
                          });
      // After the last term of a word, drop the documents that have none of its terms.
      if (ranking_.all)
        for (const auto& word : ranking_.words)
          if (word.back() == term) keep_only(word, window.words(), alive);
    }
    for (size_t i = 0; i < window.words(); ++i) {
      uint64_t any = 0;
      for (const auto& bits : found_) any |= bits[i];
      window.found[i] = any & alive[i];
    }
  }

  // Whether a document of the last window has the phrase. May block.
  Result<bool> has_phrase(size_t place) {
    for (uint32_t term = 0; term < cursors_.size(); ++term) {
      uint32_t posting = postings_[term * width_ + place];
      if (!positions_[term] || !positions_[term]->has(posting))
        positions_[term] = TRY(matches_.positions(term, posting));
      if (!positions_[term]->has(posting)) return fail(kIndexError, "a full-text index with damaged positions");
    }
    return phrase_.matches([&](uint32_t term) { return positions_[term]->of(postings_[term * width_ + place]); });
  }

 private:
  void add(Window& window, uint32_t term, std::span<const uint32_t> documents, const uint32_t* frequencies,
           size_t posting) {
    float scores[kPostingBlock], norms[kPostingBlock];
    float idf = ranking_.terms[term].idf;
    for (size_t i = 0; i < documents.size(); ++i) norms[i] = length_norms_[documents[i]];
    for (size_t i = 0; i < documents.size(); ++i)
      scores[i] = token_score(static_cast<float>(frequencies[i]), norms[i], idf);
    auto& bits = found_[term];
    for (size_t i = 0; i < documents.size(); ++i) {
      uint32_t place = documents[i] - window.begin;
      window.scores[place] += scores[i];
      bits[place / 64] |= uint64_t(1) << place % 64;
    }
    if (is_phrase())
      for (size_t i = 0; i < documents.size(); ++i)
        postings_[term * width_ + documents[i] - window.begin] = static_cast<uint32_t>(posting + i);
  }

  void keep_only(const std::vector<uint32_t>& word, size_t words, Bits& alive) const {
    for (size_t i = 0; i < words; ++i) {
      uint64_t any = 0;
      for (uint32_t term : word) any |= found_[term][i];
      alive[i] &= any;
    }
  }

  const TextMatches& matches_;
  const TextRanking& ranking_;
  std::span<const float> length_norms_;
  size_t width_;
  PhraseMatcher phrase_;
  std::vector<Cursor> cursors_;
  std::vector<Bits> found_;  // by term
  // For phrases: by term and document the number of the posting, and by term the positions that were read last.
  std::vector<uint32_t> postings_;
  std::vector<std::shared_ptr<const PositionList>> positions_;
};

// A node of the query with all below it.
class NodeSearch {
 public:
  NodeSearch(const TextNode& node, const SearchedPartition& partition, size_t width) : node_(node) {
    if (node.leaf) leaf_ = std::make_unique<LeafSearch>(partition.leaves[*node.leaf], partition.length_norms, width);
    for (const auto* children : {&node.must, &node.should, &node.must_not})
      for (const auto& child : *children) {
        children_.emplace_back(child, partition, width);
        below_zero_ |= child.boost < 0 || children_.back().below_zero_;
      }
  }

  // See LeafSearch.
  uint64_t skip_to(uint32_t document) {
    if (leaf_) return leaf_->skip_to(document);
    uint64_t next = node_.must.empty() ? kEnd : 0;
    for (size_t i = 0; i < children_.size(); ++i) {
      uint64_t of_child = children_[i].skip_to(document);
      if (i < num_must())
        next = std::max(next, of_child);
      else if (i < num_positive() && node_.must.empty())
        next = std::min(next, of_child);
    }
    return next;
  }
  float max_score(uint32_t end) const {
    // Not by multiplication: bounds may be infinite.
    if (node_.boost <= 0) return node_.boost < 0 && below_zero_ ? std::numeric_limits<float>::infinity() : 0;
    float most = leaf_ ? leaf_->max_score(end) : 0;
    for (size_t i = 0; i < num_positive(); ++i) most += children_[i].max_score(end);
    return most * node_.boost;
  }

  // Finds and scores the documents of a window that are in `wanted`.
  Result<> find(const Bits& wanted, Window& window) {
    if (leaf_) {
      if (leaf_->skip_to(window.begin) >= window.end) {
        window.found.fill(0);
        return {};
      }
      leaf_->score(window);
      for (size_t i = 0; i < window.words(); ++i) {
        uint64_t hits = 0;
        for (uint64_t bits = window.found[i] & wanted[i]; bits; bits &= bits - 1) {
          size_t place = i * 64 + std::countr_zero(bits);
          if (window.scores[place] > 0 && (!leaf_->is_phrase() || TRY(leaf_->has_phrase(place)))) hits |= bits & -bits;
        }
        window.found[i] = hits;
      }
    } else {
      TRY(combine(wanted, window));
    }
    if (node_.boost != 1)
      for (size_t i = 0; i < window.words(); ++i)
        Window::for_each(i, window.found[i], [&](size_t place) { window.scores[place] *= node_.boost; });
    return {};
  }

  LeafSearch* leaf() const { return leaf_.get(); }

 private:
  size_t num_must() const { return node_.must.size(); }
  size_t num_positive() const { return node_.must.size() + node_.should.size(); }

  Result<> combine(const Bits& wanted, Window& window) {
    window.scores.fill(0);
    window.found.fill(0);
    if (!part_) part_ = std::make_unique<Window>();
    for (size_t child = 0; child < children_.size(); ++child) {
      part_->begin = window.begin;
      part_->end = window.end;
      // The first child, and `should` without `must`, may find other documents than those found so far.
      bool adds = child < num_positive() && (child == 0 || num_must() == 0);
      TRY(children_[child].find(adds ? wanted : window.found, *part_));
      for (size_t i = 0; i < window.words(); ++i) {
        uint64_t part = part_->found[i];
        if (child >= num_positive()) {
          window.found[i] &= ~part;
          continue;
        }
        Window::for_each(i, part, [&](size_t place) { window.scores[place] += part_->scores[place]; });
        if (adds)
          window.found[i] |= part;
        else if (child < num_must())
          window.found[i] &= part;
      }
    }
    return {};
  }

  const TextNode& node_;
  std::unique_ptr<LeafSearch> leaf_;
  std::vector<NodeSearch> children_;  // must, should, must_not
  std::unique_ptr<Window> part_;      // what a child finds
  bool below_zero_ = false;           // some scores may be negative, before they are multiplied by `boost`
};

class Search {
 public:
  Search(const TextNode& query, const SearchedPartition& partition, const RowIdTreeMap* allowed, BestRows& best)
      : rows_(partition.rows),
        allowed_(allowed),
        best_(best),
        width_(width_of(partition)),
        query_(query, partition, width_) {}

  Result<uint64_t> run(uint32_t begin, uint32_t end) {
    for (uint64_t at = begin; at < end; at = window_.end) {
      at = query_.skip_to(static_cast<uint32_t>(at));
      if (at >= end) break;
      window_.begin = static_cast<uint32_t>(at);
      window_.end = static_cast<uint32_t>(std::min<uint64_t>(at + width_, end));
      if (!promising()) continue;
      TRY(query_.leaf() ? offer_leaf(*query_.leaf()) : offer_combined());
    }
    return scored_;
  }

 private:
  static size_t width_of(const SearchedPartition& partition) {
    size_t width = kWindow;
    for (const auto& leaf : partition.leaves) width = std::min(width, LeafSearch::max_width(*leaf.ranking));
    return width;
  }

  bool promising() const {
    float floor = best_.floor();
    return floor <= 0 || query_.max_score(window_.end) * kSlack >= floor;
  }

  // Looks for phrases last, as this takes most of the time.
  Result<> offer_leaf(LeafSearch& leaf) {
    leaf.score(window_);
    for (size_t i = 0; i < window_.words(); ++i) {
      scored_ += std::popcount(window_.found[i]);
      for (uint64_t bits = window_.found[i]; bits; bits &= bits - 1) {
        size_t place = i * 64 + std::countr_zero(bits);
        float score = window_.scores[place];
        if (score < best_.floor() || !(score > 0) || !is_allowed(place)) continue;
        if (!leaf.is_phrase() || TRY(leaf.has_phrase(place))) offer(place);
      }
    }
    return {};
  }

  Result<> offer_combined() {
    static constexpr Bits kAll = [] {
      Bits bits;
      bits.fill(~uint64_t(0));
      return bits;
    }();
    TRY(query_.find(kAll, window_));
    for (size_t i = 0; i < window_.words(); ++i) {
      scored_ += std::popcount(window_.found[i]);
      Window::for_each(i, window_.found[i], [&](size_t place) {
        if (window_.scores[place] >= best_.floor() && is_allowed(place)) offer(place);
      });
    }
    return {};
  }

  bool is_allowed(size_t place) const {
    uint64_t row = rows_[window_.begin + place];
    return row != kNoRow && (!allowed_ || allowed_->contains(row));
  }
  void offer(size_t place) { best_.offer({rows_[window_.begin + place], window_.scores[place]}); }

  std::span<const uint64_t> rows_;
  const RowIdTreeMap* allowed_;
  BestRows& best_;
  size_t width_;
  NodeSearch query_;
  Window window_;
  uint64_t scored_ = 0;  // documents scored so far
};

}  // namespace

void BestRows::offer(Row row) {
  if (row.score < floor() || count_ == 0) return;
  if (moves_) row.address = moves_->now(row.id);
  if (repeats_) {
    auto [entry, is_new] = scores_.try_emplace(row.id, row.score);
    if (!is_new) {
      if (entry->second >= row.score) return;
      entry->second = row.score;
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
  float worst = rows_.front().score;
  floor_ = worst > 0 ? worst * wand_factor_ : worst;
  for (float known = shared_floor_; known < floor_ && !shared_floor_.compare_exchange_weak(known, floor_);) {
  }
}

Result<uint64_t> search_documents(const TextNode& query, const SearchedPartition& partition, uint32_t begin,
                                  uint32_t end, const RowIdTreeMap* allowed, BestRows& best) {
  // On the heap: too large for the stacks of some threads.
  return std::make_unique<Search>(query, partition, allowed, best)->run(begin, end);
}

}  // namespace tamber
