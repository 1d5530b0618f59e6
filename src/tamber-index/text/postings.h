// Postings on their way into an index: what builds and rewrites merge.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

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

// The row of each document. Consecutive rows are stored as one span.
class DocumentRows {
 public:
  uint32_t size() const { return size_; }
  void push_back(uint64_t row) {
    if (spans_.empty() || row != spans_.back().row + (size_ - spans_.back().document)) spans_.push_back({size_, row});
    ++size_;
  }
  // Calls visit(row) for documents that ascend.
  template <class Documents, class Visit>
  void translate(const Documents& documents, Visit&& visit) const {
    auto span = spans_.begin();
    for (uint32_t document : documents) {
      if (auto next = span + 1; next != spans_.end() && next->document <= document)
        span = std::ranges::upper_bound(next, spans_.end(), document, {}, &Span::document) - 1;
      visit(span->row + (document - span->document));
    }
  }
  size_t memory() const { return spans_.size() * sizeof(Span); }

 private:
  struct Span {
    uint32_t document;
    uint64_t row;
  };
  std::vector<Span> spans_;
  uint32_t size_ = 0;
};

// The posting lists of consecutive tokens. A long list may come in several parts, one after the other.
struct PostingLists {
  struct List {
    std::string_view token;
    uint64_t postings;
  };
  std::vector<List> lists;
  NumberBuffer documents;                  // ascending within a list
  NumberBuffer frequencies;                // one for each document
  NumberBuffer positions;                  // as many for each document as its frequency; empty if they are not kept
  std::shared_ptr<const void> owner = {};  // of the tokens
};

// Half open. Without `last` up to the end.
struct TokenRange {
  std::string first;
  std::optional<std::string> last;
};

// Documents with their posting lists in token order, in memory or in files: the input of a merge. Immutable. Any thread
// may call it, and calls may block.
class PostingSource {
 public:
  virtual ~PostingSource() = default;

  // Tokens, ascending, with the number of postings from each to the next one. Frequent tokens occur several times.
  struct Sample {
    std::string_view token;
    uint64_t postings;
  };
  virtual std::vector<Sample> samples() const = 0;

  // Reads the lists of some tokens in parts of limited size, which follow each other.
  using Load = std::function<Result<PostingLists>()>;
  static constexpr uint64_t kPostingsPerLoad = 1 << 16;
  virtual std::vector<Load> loads(const TokenRange& tokens) const = 0;

  // The number of tokens in each document.
  virtual Result<std::vector<uint32_t>> lengths() const = 0;

  DocumentRows rows;  // kNoRow: deleted
  uint64_t num_postings = 0;
  uint64_t token_bytes = 0;  // the size of all tokens
};
using PostingSourcePtr = std::unique_ptr<const PostingSource>;

}  // namespace tamber
