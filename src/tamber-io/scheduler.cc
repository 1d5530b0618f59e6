/*
 * Turns requested byte ranges into reads and runs them under a limit that all files of a scan
 * share. A call takes what the page cache holds on its own thread and splits the rest into pieces.
 * These wait in one ReadQueue, by priority, until a slot is free; the caller reads some of its
 * own, the I/O pool the others. Whoever ends a piece must then look for the next one to start, or
 * waiting pieces would be stranded. The caller blocks until its last piece has ended, because the
 * pieces use its memory and its Stop.
 */
#include "tamber-io/scheduler.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <numeric>

#include "platform/runtime/pool.h"
#include "platform/runtime/stop.h"

namespace tamber {
namespace {

using Priority = unsigned __int128;

// Up to this size, copying from the page cache costs less than waking another thread to do it.
constexpr size_t kCopiedHere = 256 << 10;

// Coalesced reads, ascending and disjoint, and for each requested range the read that contains it.
struct CoalescedReads {
  std::vector<ByteRange> reads;
  std::vector<uint32_t> read_of;
};

CoalescedReads coalesce(std::span<const ByteRange> ranges, uint64_t gap) {
  CoalescedReads coalesced;
  coalesced.read_of.resize(ranges.size());
  auto add = [&](size_t i) {
    auto& reads = coalesced.reads;
    // The gap is how many unwanted bytes may lie between two joined ranges. With a gap of 64, {0,
    // 100} and {164, 200} become {0, 200}, while a range from 165 starts a new read. The max is
    // for a range that lies inside the last read and must not shorten it.
    if (!reads.empty() && ranges[i].begin <= reads.back().end + gap)
      reads.back().end = std::max(reads.back().end, ranges[i].end);
    else
      reads.push_back(ranges[i]);
    // Stored under the caller's index, even if the ranges are added in sorted order, so results
    // need no reordering.
    coalesced.read_of[i] = static_cast<uint32_t>(reads.size() - 1);
  };
  if (std::ranges::is_sorted(ranges, {}, &ByteRange::begin)) {
    for (size_t i = 0; i < ranges.size(); ++i) add(i);
  } else {
    std::vector<uint32_t> order(ranges.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](uint32_t i) { return ranges[i].begin; });
    for (auto i : order) add(i);
  }
  return coalesced;
}

// Number of reads for so many bytes.
size_t reads_for(size_t size) { return size ? (size - 1) / ObjectStore::max_read_size() + 1 : 1; }

// Splits a read into parts of nearly the same size and calls use(offset, part) for each.
template <class Use>
void split(uint64_t offset, std::span<uint8_t> into, Use use) {
  if (into.empty()) return;
  // With a maximum of 100,000, 250,002 bytes give three parts of 83,334 instead of two full ones
  // and a short rest. What the division leaves over goes to the last part.
  size_t count = reads_for(into.size());
  size_t size = into.size() / count;
  for (size_t i = 0; i < count; ++i) {
    size_t begin = i * size;
    use(offset + begin, into.subspan(begin, i + 1 < count ? size : into.size() - begin));
  }
}

}  // namespace

struct ReadRequest;

// One read of a byte range: the unit of work of the I/O pool.
struct ReadPiece final : Runnable {
  ReadPiece(ReadRequest& request, uint64_t offset, std::span<uint8_t> into)
      : request(request), offset(offset), into(into) {}

  void run() noexcept override;

  ReadRequest& request;
  uint64_t offset;
  std::span<uint8_t> into;
};

// One call to read. Shared by the caller and the pieces that are running.
struct ReadRequest : std::enable_shared_from_this<ReadRequest> {
  ReadRequest(std::shared_ptr<ReadQueue> queue, ReaderPtr reader)
      : queue(std::move(queue)), reader(std::move(reader)) {}

  // One buffer for each range.
  std::vector<Buffer> take_results() {
    std::vector<Buffer> results(ranges.size());
    if (auto* whole = reader->resident()) {
      for (size_t i = 0; i < ranges.size(); ++i) results[i] = whole->slice(ranges[i].begin, ranges[i].size());
      return results;
    }
    // Freezing moves the memory out of the request, so this must wait for the last piece and can
    // happen only once.
    std::vector<Buffer> blocks(memory.size());
    for (size_t i = 0; i < memory.size(); ++i) blocks[i] = std::move(memory[i]).freeze();
    for (size_t i = 0; i < ranges.size(); ++i) {
      size_t read = coalesced.read_of[i];
      results[i] = blocks[read].slice(ranges[i].begin - coalesced.reads[read].begin, ranges[i].size());
    }
    return results;
  }

  std::shared_ptr<ReadQueue> queue;
  ReaderPtr reader;
  // Taken when the request is constructed, on the caller's thread, because the pieces may run on
  // others. No piece uses it after complete().
  const Stop& stop = Stop::current();  // of the caller, who waits
  std::vector<ByteRange> ranges;
  CoalescedReads coalesced;
  std::vector<MutableBuffer> memory;  // of each read
  std::deque<ReadPiece> pieces;       // a deque, since their addresses must not change

  // Under the queue's lock.
  size_t unfinished = 0;
  std::optional<Error> failure;  // the first
  std::condition_variable finished;
};

// Priority queue of the pieces to read. As soon as a slot is free, the one with the smallest priority starts.
class ReadQueue {
 public:
  explicit ReadQueue(size_t slots) : slots_(slots) {}

  // Reads all pieces of the request.
  Result<> read(ReadRequest& request, Priority priority) {
    // Allocates the nodes now; merge() only moves them. So nothing can fail while reads fill the caller's memory.
    std::multimap<Priority, ReadPiece*> pieces;
    for (auto& piece : request.pieces) pieces.emplace(priority, &piece);
    {
      std::lock_guard lock(mutex_);
      // Set under the same lock that makes the pieces visible, as another thread may complete one
      // right afterwards. It must come before merge(), which empties the local map.
      request.unfinished = pieces.size();
      waiting_.merge(pieces);
    }
    while (auto piece = begin_reads(&request)) read(*piece);
    std::unique_lock lock(mutex_);
    // Waits for all pieces even after a failure: running ones still write into the caller's
    // memory, and waiting_ holds plain pointers to the others.
    request.finished.wait(lock, [&] { return request.unfinished == 0; });
    if (request.failure) return std::unexpected(*request.failure);
    return {};
  }

  // Starts as many pieces as there are slots. One piece of the request `mine` is returned, for the caller to read
  // itself instead of waiting.
  std::shared_ptr<ReadPiece> begin_reads(const ReadRequest* mine = nullptr) {
    // The loop goes on after it has found a piece for the caller, so the other free slots are
    // filled before the caller starts to read.
    std::shared_ptr<ReadPiece> own_piece;
    while (auto piece = next()) {
      if (&piece->request == mine && !own_piece)
        own_piece = std::move(piece);
      else
        begin(std::move(piece));
    }
    return own_piece;
  }

  // The caller's Stop is checked when the piece has its turn. Pieces of a stopped request thus
  // pass through without reading, but still reach complete(), which returns the slot and wakes the
  // caller.
  void read(ReadPiece& piece) {
    const auto& request = piece.request;
    complete(piece, catching([&]() -> Result<> {
               TRY(request.stop.check());
               CancellationScope under(request.stop);
               return request.reader->read_into(piece.offset, piece.into);
             }));
  }

  void count(const ReadRequest& request) {
    uint64_t iops = 0, bytes = 0;
    for (auto read : request.coalesced.reads) {
      iops += reads_for(read.size());
      bytes += read.size();
    }
    count(1, iops, bytes);
  }
  void count(uint64_t requests, uint64_t iops, uint64_t bytes) {
    requests_.fetch_add(requests, std::memory_order_relaxed);
    iops_.fetch_add(iops, std::memory_order_relaxed);
    bytes_.fetch_add(bytes, std::memory_order_relaxed);
  }
  ReadStatistics statistics() const { return {requests_, iops_, bytes_}; }

 private:
  // Called with a slot taken. A short piece first gets its cached prefix here: if 4,096 of 5,000
  // bytes at offset 1,000 are cached, 904 bytes at 5,096 remain.
  void begin(std::shared_ptr<ReadPiece> piece) {
    if (piece->into.size() <= kCopiedHere) {
      size_t done = piece->request.reader->read_cached(piece->offset, piece->into);
      piece->offset += done;
      piece->into = piece->into.subspan(done);
      if (piece->into.empty()) return complete(*piece, {});
    }
    // If the pool doesn't take the piece, it is read here; otherwise its slot would never return
    // and its caller would wait forever. The pointer is copied, not moved, for this case.
    if (!catching([&]() -> Result<bool> { return io().submit(piece); }).value_or(false)) read(*piece);
  }

  std::shared_ptr<ReadPiece> next() {
    std::lock_guard lock(mutex_);
    if (slots_ == 0 || waiting_.empty()) return nullptr;
    auto& piece = *waiting_.begin()->second;
    waiting_.erase(waiting_.begin());
    --slots_;
    // Points to the piece but shares ownership of the request, so both stay alive for run() even
    // if the caller has returned meanwhile.
    return {piece.request.shared_from_this(), &piece};
  }

  void complete(ReadPiece& piece, Result<> result) {
    std::lock_guard lock(mutex_);
    ++slots_;
    auto& request = piece.request;
    if (!result && !request.failure) request.failure = std::move(result).error();
    if (--request.unfinished == 0) request.finished.notify_all();
  }

  std::mutex mutex_;
  std::multimap<Priority, ReadPiece*> waiting_;
  size_t slots_;

  std::atomic<uint64_t> requests_ = 0;
  std::atomic<uint64_t> iops_ = 0;
  std::atomic<uint64_t> bytes_ = 0;
};

void ReadPiece::run() noexcept {
  request.queue->read(*this);
  request.queue->begin_reads();
}

// A resident file gets no memory here and therefore no pieces; take_results() slices it directly.
Result<std::shared_ptr<ReadRequest>> FileScheduler::prepare(std::span<const ByteRange> ranges) const {
  for (auto range : ranges) TRY(reader_->check(range));
  auto request = std::make_shared<ReadRequest>(queue_, reader_);
  request->ranges.assign(ranges.begin(), ranges.end());
  request->coalesced = coalesce(ranges, block_size_);
  // The second argument gives the memory the position within 64 bytes that the read has in the
  // file. The slice for a range from 165 then starts at an address that is 37 modulo 64.
  if (!reader_->resident())
    for (auto read : request->coalesced.reads) request->memory.emplace_back(read.size(), read.begin % 64);
  return request;
}

Result<std::vector<Buffer>> FileScheduler::read(std::span<const ByteRange> ranges, uint64_t priority) const {
  auto request = TRY(prepare(ranges));
  queue_->count(*request);
  for (size_t i = 0; i < request->memory.size(); ++i) {
    uint64_t begin = request->coalesced.reads[i].begin;
    std::span<uint8_t> into(request->memory[i].data(), request->memory[i].size());
    // Only what follows the cached prefix needs a slot. The pieces point into memory, which must
    // not change until finish() returns.
    size_t cached = reader_->read_cached(begin, into);
    split(begin + cached, into.subspan(cached),
          [&](uint64_t offset, std::span<uint8_t> part) { request->pieces.emplace_back(*request, offset, part); });
  }
  TRY(finish(request, priority));
  return request->take_results();
}

Result<Buffer> FileScheduler::read(ByteRange range, uint64_t priority) const {
  TRY(reader_->check(range));
  if (auto* whole = reader_->resident()) return whole->slice(range.begin, range.size());
  MutableBuffer bytes(range.size(), range.begin % 64);
  TRY(read_into(range.begin, {bytes.data(), bytes.size()}, priority));
  return std::move(bytes).freeze();
}

// Counts only on success, so a caller who falls back to read() is counted once.
std::optional<std::vector<Buffer>> FileScheduler::try_read(std::span<const ByteRange> ranges) const {
  auto request = prepare(ranges);
  if (!request) return std::nullopt;
  auto& memory = (*request)->memory;
  for (size_t i = 0; i < memory.size(); ++i)
    if (reader_->read_cached((*request)->coalesced.reads[i].begin, {memory[i].data(), memory[i].size()}) <
        memory[i].size())
      return std::nullopt;
  queue_->count(**request);
  return (*request)->take_results();
}

Result<> FileScheduler::read_into(uint64_t offset, std::span<uint8_t> into, uint64_t priority) const {
  TRY(reader_->check({offset, offset + into.size()}));
  queue_->count(1, reads_for(into.size()), into.size());
  size_t cached = reader_->read_cached(offset, into);
  if (cached == into.size()) return {};
  auto request = std::make_shared<ReadRequest>(queue_, reader_);
  split(offset + cached, into.subspan(cached),
        [&](uint64_t begin, std::span<uint8_t> part) { request->pieces.emplace_back(*request, begin, part); });
  return finish(request, priority);
}

// A cached prefix may have been written to `into` even if this returns false.
bool FileScheduler::try_read_into(uint64_t offset, std::span<uint8_t> into) const {
  if (reader_->read_cached(offset, into) < into.size()) return false;
  queue_->count(1, reads_for(into.size()), into.size());
  return true;
}

Result<> FileScheduler::finish(const std::shared_ptr<ReadRequest>& request, uint64_t priority) const {
  // The base priority fills the upper 64 bits and so decides first: base 1 with priority 0 comes
  // after base 0 with any priority. It is widened before the shift, since shifting a 64-bit value
  // by 64 is undefined.
  return request->pieces.empty() ? Result<>() : queue_->read(*request, Priority{base_priority_} << 64 | priority);
}

ScanScheduler::ScanScheduler(ObjectStorePtr store)
    : store_(std::move(store)), queue_(std::make_shared<ReadQueue>(store_->traits().at_once)) {}

Result<FileScheduler> ScanScheduler::open(const StorePath& path, uint64_t base_priority,
                                          std::optional<uint64_t> size) const {
  return schedule(TRY(store_->open(path, size)), base_priority);
}

FileScheduler ScanScheduler::schedule(ReaderPtr file, uint64_t base_priority) const {
  return FileScheduler(std::move(file), queue_, store_->traits().block_size, base_priority);
}

ReadStatistics ScanScheduler::statistics() const { return queue_->statistics(); }

}  // namespace tamber
