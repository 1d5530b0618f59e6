// External merge sort of postings. While an index is built, they are collected in memory as compressed lists, and
// written as a sorted run whenever the memory budget is used up. In the end the runs are merged.
#pragma once

#include "tamber-index/folder.h"
#include "tamber-index/text/postings.h"

namespace tamber {

// Posting lists that grow side by side in a few blocks of memory. Not thread-safe.
class PostingBuffer {
 public:
  explicit PostingBuffer(bool with_positions) : with_positions_(with_positions) {}

  // Appends a posting to a list. Lists are numbered from 0. Documents ascend within a list. Positions ascend too, and
  // are as many as the frequency; they are ignored if the buffer has none.
  void add(uint32_t list, uint32_t document, uint32_t frequency, const uint32_t* positions = nullptr);
  // Fetches the end of a list into the CPU cache, for an add() that follows soon.
  void prefetch(uint32_t list) const {
    if (list < lists_.size()) __builtin_prefetch(place(lists_[list].at), 1);
  }
  size_t memory() const {
    return blocks_.size() * kBlock + lists_.capacity() * sizeof(List) + full_.capacity() * sizeof(Full);
  }

  // Where a run is written: a file of a scratch folder.
  struct File {
    const IndexFolder& folder;
    std::string name;
  };
  // Writes the lists as a sorted run, into memory if there is no file. `keys`: the token of each list, ascending.
  // `lengths` may be empty.
  Result<PostingSourcePtr> write_run(const std::vector<std::pair<std::string_view, uint32_t>>& keys, DocumentRows rows,
                                     const std::vector<uint32_t>& lengths, const std::optional<File>& file) &&;

 private:
  static constexpr uint32_t kBlock = 1 << 18;

  // A chain of slices. Each slice is twice as large as the one before it, up to a limit, and ends with the address of
  // the next one.
  struct List {
    uint32_t first = 0;       // address of the first slice
    uint32_t at = 0;          // address of the next byte
    uint32_t end = 0;         // end of the last slice, without the link
    uint32_t slice_size = 0;  // of the last slice
    uint32_t size = 0;        // of all bytes
    uint32_t document = 0;    // the last one
    uint32_t postings = 0;
  };
  // Long lists are split, so that runs can be read in parts.
  struct Full {
    uint32_t number;
    List list;
  };

  uint8_t* place(uint32_t address) { return blocks_[address / kBlock].data() + address % kBlock; }
  const uint8_t* place(uint32_t address) const { return blocks_[address / kBlock].data() + address % kBlock; }
  uint32_t allocate(uint32_t size);
  void append(List& list, const uint8_t* bytes, size_t count);
  void copy(const List& list, MutableBuffer& into) const;

  bool with_positions_;
  std::vector<MutableBuffer> blocks_;
  uint32_t used_ = kBlock;  // of the last block
  std::vector<List> lists_;
  std::vector<Full> full_;
  std::vector<uint8_t> encoded_;  // scratch space of add()
};

}  // namespace tamber
