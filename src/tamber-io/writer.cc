/*
 * Collects appended bytes into parts and uploads full ones on the I/O pool. The upload is started
 * by the first full part; an object that never fills one is stored by finish() with a single put.
 * The first error is kept in failure_, and append() and finish() return it from then on.
 */
#include "tamber-io/writer.h"

#include "platform/base/settings.h"
#include "platform/runtime/concurrent.h"

namespace tamber {
namespace {

constexpr uint64_t kSmallestPart = 5 << 20;
constexpr uint64_t kLargestPart = uint64_t{5} << 30;

Result<uint64_t> first_part_size() {
  uint64_t size = kFirstUploadPart.value();
  if (size < kSmallestPart) return fail(kBadSetting, "TAMBER_INITIAL_UPLOAD_SIZE must be at least 5MB");
  if (size > kLargestPart) return fail(kBadSetting, "TAMBER_INITIAL_UPLOAD_SIZE must be at most 5GB");
  return size;
}

}  // namespace

// After part 0 the minimum grows by 5 MiB every 100 parts: 5 MiB for parts 1 to 100, 10 MiB for
// 101 to 200. A larger `first` wins over it.
uint64_t part_size(size_t index, uint64_t first, bool constant) {
  if (constant || index == 0) return first;
  return std::max(first, kSmallestPart * (1 + (index - 1) / 100));
}

ObjectWriter::ObjectWriter(std::shared_ptr<StoreClient> client, StorePath path, bool constant_parts)
    : client_(std::move(client)), path_(std::move(path)), constant_parts_(constant_parts) {
  if (auto size = first_part_size())
    first_part_size_ = *size;
  else
    failure_ = std::move(size).error();
}

Result<> ObjectWriter::append(std::span<const uint8_t> bytes, const Buffer* owner) {
  if (failure_) return std::unexpected(*failure_);
  if (written_) return keep(Error(kInternal, "writing to an object that is finished: " + path_.text()));
  while (!bytes.empty()) {
    uint64_t size = part_size(next_part_, first_part_size_, constant_parts_);
    size_t count = std::min<uint64_t>(bytes.size(), size - part_.size());
    Buffer whole;
    // Equality means that part_ is empty and the bytes fill a whole part, so the part can share
    // the owner's memory.
    if (count == size && owner) {
      whole = Buffer(owner->owner(), bytes.data(), count);
    } else {
      if (next_part_ > 0) part_.reserve(size);
      part_.append(bytes.data(), count);
      if (part_.size() == size) whole = std::exchange(part_, {}).freeze();
    }
    position_ += count;
    bytes = bytes.subspan(count);
    if (whole.empty()) continue;
    if (auto sent = send_part(std::move(whole)); !sent) return keep(std::move(sent).error());
  }
  return {};
}

Result<WrittenObject> ObjectWriter::finish() {
  if (failure_) return std::unexpected(*failure_);
  if (written_) return *written_;
  auto etag = [&]() -> Result<std::string> {
    if (!upload_) return client_->put(path_, std::move(part_).freeze());
    if (part_.size() > 0) TRY(send_part(std::move(part_).freeze()));
    TRY(settle(in_flight_, 0));
    return upload_->finish();
  }();
  if (!etag) return keep(std::move(etag).error());
  written_ = WrittenObject{position_, *std::move(etag)};
  upload_.reset();
  return *written_;
}

Result<> ObjectWriter::send_part(Buffer part) {
  static const size_t in_flight_most = kUploadsAtOnce.value();
  if (!upload_) upload_ = TRY(client_->start_upload(path_));
  // Makes room for one more task, which bounds how many parts are held in memory.
  TRY(settle(in_flight_, in_flight_most - 1));
  size_t index = next_part_++;
  // position_ already includes this part, so its start lies part.size() bytes back.
  uint64_t offset = position_ - part.size();
  in_flight_.emplace_back(io(), [upload = upload_.get(), index, offset, part = std::move(part)] {
    return upload->put_part(index, offset, part);
  });
  return {};
}

std::unexpected<Error> ObjectWriter::keep(Error error) {
  failure_ = error;
  return std::unexpected(std::move(error));
}

}  // namespace tamber
