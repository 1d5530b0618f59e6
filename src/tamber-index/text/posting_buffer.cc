/*
 * Collects posting lists in memory and turns them into a sorted run that can be read back by
 * ranges of tokens. add() encodes a posting and appends the bytes to a chain of slices, which
 * allocate() cuts from large blocks. write_run() lays the lists out by token, in a file or in one
 * buffer, and returns a SortedRun. There, loads() picks byte ranges with the sparse index in
 * parts, and read() and decode() restore the postings, so decode() has to mirror add() exactly.
 */
#include "tamber-index/text/posting_buffer.h"

#include <algorithm>

#include "tamber-io/open_files.h"

namespace tamber {
namespace {

constexpr uint32_t kFirstSlice = 16, kLargestSlice = 1 << 14;
constexpr uint32_t kLink = sizeof(uint32_t);
constexpr uint32_t kLongList = 4096;  // postings; longer lists are split
constexpr size_t kPart = 1 << 14;     // bytes of a run that are read at least
constexpr size_t kWriteSize = 1 << 20;
constexpr size_t kLongestNumber = 10;  // bytes of an encoded number

// Varint encoding (LEB128).
uint8_t* put(uint8_t* to, uint64_t number) {
  // The low seven bits go first, and a set high bit says that more follow. 300 becomes 172 and 2:
  // its low bits are 44, plus 128, and 300 >> 7 is 2.
  for (; number >= 128; number >>= 7) *to++ = static_cast<uint8_t>(number | 128);
  *to++ = static_cast<uint8_t>(number);
  return to;
}

void append_number(MutableBuffer& into, uint64_t number) {
  uint8_t bytes[kLongestNumber];
  into.append(bytes, put(bytes, number) - bytes);
}

// Decodes numbers up to the end of the bytes. Beyond it there are zeros, and failed() is true.
class NumberReader {
 public:
  explicit NumberReader(std::string_view bytes)
      : at_(reinterpret_cast<const uint8_t*>(bytes.data())), end_(at_ + bytes.size()) {}

  uint64_t next() {
    if (at_ < end_ && *at_ < 128) return *at_++;
    uint64_t number = 0;
    for (int shift = 0; at_ < end_ && shift < 64; shift += 7) {
      uint8_t byte = *at_++;
      number |= uint64_t(byte & 127) << shift;
      if (byte < 128) return number;
    }
    failed_ = true;
    return 0;
  }
  std::string_view take(uint64_t size) {
    if (size > static_cast<uint64_t>(end_ - at_)) {
      failed_ = true;
      return {};
    }
    at_ += size;
    return {reinterpret_cast<const char*>(at_ - size), size};
  }
  bool at_end() const { return at_ == end_; }
  bool failed() const { return failed_; }

 private:
  const uint8_t *at_, *end_;
  bool failed_ = false;
};

// The lists of a PostingBuffer in the order of their tokens, then the lengths of the documents. Each list begins with
// its token, the number of its postings and its size in bytes.
struct SortedRun final : PostingSource {
  struct Part {
    std::string first;  // token
    uint64_t offset;
    uint64_t postings;
  };

  std::vector<Sample> samples() const override {
    std::vector<Sample> samples;
    for (const auto& part : parts) samples.push_back({part.first, part.postings});
    return samples;
  }

  std::vector<Load> loads(const TokenRange& tokens) const override {
    // The part before the first one may have some of the tokens, too.
    auto begin = std::ranges::lower_bound(parts, tokens.first, {}, &Part::first);
    // With parts that begin at "a", "k" and "p" and a range from "m", lower_bound() finds "p", but
    // "m" itself would be in the part of "k".
    if (begin != parts.begin()) --begin;
    auto end = tokens.last ? std::ranges::lower_bound(parts, *tokens.last, {}, &Part::first) : parts.end();
    std::vector<Load> loads;
    while (begin < end) {
      ByteRange range{begin->offset, begin->offset};
      for (uint64_t postings = 0; begin < end && postings < kPostingsPerLoad; ++begin) {
        postings += begin->postings;
        range.end = begin + 1 == parts.end() ? lists_end : begin[1].offset;
      }
      loads.emplace_back([this, range, tokens] { return read(range, tokens); });
    }
    return loads;
  }

  Result<std::vector<uint32_t>> lengths() const override {
    Buffer bytes = TRY(reader->read({lists_end, reader->size()}));
    std::vector<uint32_t> lengths(bytes.size() / sizeof(uint32_t));
    if (!lengths.empty()) std::memcpy(lengths.data(), bytes.data(), bytes.size());
    return lengths;
  }

  Result<PostingLists> read(ByteRange range, const TokenRange& tokens) const {
    Buffer bytes = TRY(reader->read(range));
    PostingLists result;
    result.owner = bytes.owner();
    NumberReader from(bytes.text());
    while (!from.at_end()) {
      auto token = from.take(from.next());
      uint64_t postings = from.next();
      auto list = from.take(from.next());
      if (from.failed()) return damaged();
      // A range covers whole parts, so it can have tokens on either side of the wanted ones. As
      // tokens ascend, the first one past the end finishes the loop.
      if (token < tokens.first) continue;
      if (tokens.last && token >= *tokens.last) break;
      TRY(decode(list, postings, result));
      result.lists.push_back({token, postings});
    }
    return result;
  }

  Result<> decode(std::string_view list, uint64_t postings, PostingLists& into) const {
    // A posting takes at least one byte, so a damaged count is caught here, before it can cause a
    // huge allocation.
    if (postings > list.size()) return damaged();
    size_t first = into.documents.size();
    into.documents.resize(first + postings);
    into.frequencies.resize(first + postings);
    uint32_t *documents = &into.documents[first], *frequencies = &into.frequencies[first];
    NumberReader from(list);
    uint64_t document = 0;
    for (uint64_t i = 0; i < postings; ++i) {
      uint64_t step = from.next();
      // The lowest bit of a step says that the frequency is 1 and was left out; the rest is the
      // distance from the previous document. Without positions, the bytes 11, 6, 3 mean document 5
      // once, then document 8 three times.
      document += step >> 1;
      uint64_t frequency = step & 1 ? 1 : from.next();
      // Each occurrence takes a byte only if its position is stored.
      if (document >= rows.size() || frequency > (with_positions ? list.size() : UINT32_MAX)) return damaged();
      documents[i] = static_cast<uint32_t>(document);
      frequencies[i] = static_cast<uint32_t>(frequency);
      if (!with_positions) continue;
      for (uint32_t position = 0; frequency; --frequency)
        into.positions.push_back(position += static_cast<uint32_t>(from.next()));
    }
    // Past the end next() returns zeros, so one check after the loops is enough.
    return from.failed() ? damaged() : Result<>();
  }

  static std::unexpected<Error> damaged() { return fail(kIndexError, "a temporary file of an index build is damaged"); }

  bool with_positions = false;
  std::vector<Part> parts;
  uint64_t lists_end = 0;
  ReaderPtr reader;
};

}  // namespace

// Returns the address of `size` adjacent bytes. A slice must not straddle two blocks, as these are
// separate allocations; the rest of a full block stays unused. used_ starts at kBlock, so the
// first call creates a block.
uint32_t PostingBuffer::allocate(uint32_t size) {
  if (used_ + size > kBlock) {
    if (blocks_.size() == (uint64_t(1) << 32) / kBlock) throw std::bad_alloc();  // addresses have 32 bits
    blocks_.emplace_back(kBlock);
    used_ = 0;
  }
  return static_cast<uint32_t>(blocks_.size() - 1) * kBlock + std::exchange(used_, used_ + size);
}

// Fills the last slice, then chains new ones until the bytes fit. An empty list has at == end, so
// its first byte allocates a slice. Of 20 bytes, 12 go into the first slice of 16 and 8 into the
// next one of 32; the last four bytes of a slice are kept for the link.
void PostingBuffer::append(List& list, const uint8_t* bytes, size_t count) {
  list.size += count;
  while (count > list.end - list.at) {
    uint32_t part = list.end - list.at;
    if (part > 0) std::memcpy(place(list.at), bytes, part);
    bytes += part;
    count -= part;
    uint32_t size = list.slice_size ? std::min(2 * list.slice_size, kLargestSlice) : kFirstSlice;
    uint32_t slice = allocate(size);
    if (list.slice_size)
      std::memcpy(place(list.end), &slice, kLink);
    else
      list.first = slice;
    list.at = slice;
    list.end = slice + size - kLink;
    list.slice_size = size;
  }
  std::memcpy(place(list.at), bytes, count);
  list.at += count;
}

// Slice sizes are not stored along the chain but worked out by the same doubling as in append(),
// so both have to change together. The last slice has no link yet, hence the check before reading
// one.
void PostingBuffer::copy(const List& list, MutableBuffer& into) const {
  size_t remaining_bytes = list.size;
  uint32_t slice = list.first;
  for (uint32_t size = kFirstSlice; remaining_bytes > 0; size = std::min(2 * size, kLargestSlice)) {
    size_t part = std::min<size_t>(remaining_bytes, size - kLink);
    into.append(place(slice), part);
    remaining_bytes -= part;
    if (remaining_bytes > 0) std::memcpy(&slice, place(slice + size - kLink), kLink);
  }
}

void PostingBuffer::add(uint32_t number, uint32_t document, uint32_t frequency, const uint32_t* positions) {
  if (number >= lists_.size()) lists_.resize(number + 1);
  List& list = lists_[number];
  // The split waits for the next posting, so the list that stays in lists_ is not left empty. It
  // starts again from document 0, which makes its first step the whole document number, and each
  // piece can be decoded alone.
  if (list.postings == kLongList) full_.push_back({number, std::exchange(list, List())});
  uint64_t step = uint64_t(document - std::exchange(list.document, document)) << 1;
  ++list.postings;
  size_t most = kLongestNumber * (with_positions_ ? size_t(2) + frequency : 2);
  if (encoded_.size() < most) encoded_.resize(2 * most);
  uint8_t* to = encoded_.data();
  to = frequency == 1 ? put(to, step | 1) : put(put(to, step), frequency);
  if (with_positions_)
    for (uint32_t i = 0, before = 0; i < frequency; before = positions[i++]) to = put(to, positions[i] - before);
  append(list, encoded_.data(), to - encoded_.data());
}

Result<PostingSourcePtr> PostingBuffer::write_run(const std::vector<std::pair<std::string_view, uint32_t>>& keys,
                                                  DocumentRows rows, const std::vector<uint32_t>& lengths,
                                                  const std::optional<File>& file) && {
  auto run = std::make_unique<SortedRun>();
  run->rows = std::move(rows);
  run->with_positions = with_positions_;
  std::optional<ObjectWriter> writer;
  if (file) writer.emplace(file->folder.store->create(file->folder.path.child(file->name)));
  MutableBuffer bytes;
  uint64_t written = 0;
  auto write_out = [&]() -> Result<> {
    written += bytes.size();
    return writer->append(std::exchange(bytes, {}).freeze());
  };
  auto add = [&](std::string_view key, const List& list) -> Result<> {
    uint64_t offset = written + bytes.size();
    // Parts begin only where a list begins. With lists at offsets 0, 10000 and 20000, the second
    // still belongs to the first part, and the third opens a new one because 20000 is at least
    // 16384.
    if (run->parts.empty() || offset - run->parts.back().offset >= kPart)
      run->parts.push_back({std::string(key), offset, 0});
    run->parts.back().postings += list.postings;
    run->num_postings += list.postings;
    append_number(bytes, key.size());
    bytes.append(key);
    append_number(bytes, list.postings);
    append_number(bytes, list.size);
    copy(list, bytes);
    return writer && bytes.size() >= kWriteSize ? write_out() : Result<>();
  };

  // A split list has several entries with the same number. The stable sort keeps them in the order
  // they filled up, and the remainder in lists_ follows them, so documents still ascend across all
  // pieces of a token.
  std::ranges::stable_sort(full_, {}, &Full::number);
  for (const auto& [key, number] : keys) {
    run->token_bytes += key.size();
    for (const auto& part : std::ranges::equal_range(full_, number, {}, &Full::number)) TRY(add(key, part.list));
    TRY(add(key, lists_[number]));
  }
  run->lists_end = written + bytes.size();
  bytes.append(lengths.data(), lengths.size() * sizeof(uint32_t));
  if (writer) {
    // `bytes` still holds the last lists and the lengths, which must be written before the file is
    // finished and opened for reading.
    TRY(write_out());
    TRY(writer->finish());
    run->reader = TRY(open_for_long(file->folder.store, file->folder.path.child(file->name)));
  } else {
    run->reader = reader_of(StorePath(), std::move(bytes).freeze(), 1);
  }
  return run;
}

}  // namespace tamber
