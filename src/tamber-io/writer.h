// Writing one object.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/arrow/buffer.h"
#include "platform/runtime/task.h"
#include "platform/store/client.h"

namespace tamber {

struct WrittenObject {
  uint64_t size = 0;
  std::string etag;
};

// How long part `index` of an upload is, when the first has `first` bytes. Stores limit the number of parts, so those
// of large objects grow, unless the store wants them equal.
uint64_t part_size(size_t index, uint64_t first, bool constant);

// A new object, written from its first byte to its last. Full parts travel in the background while the next is
// gathered. Nobody sees the object before finish(), and after it the object is there for good. Dropped before that, the
// writer leaves nothing. After an error nothing but dropping it is possible. One thread at a time.
class ObjectWriter {
 public:
  // `constant_parts` is for stores that want all parts of one size.
  ObjectWriter(std::shared_ptr<StoreClient> client, StorePath path, bool constant_parts = false);
  ObjectWriter(ObjectWriter&&) = default;  // takes memory, like the move of a deque
  ObjectWriter& operator=(ObjectWriter&&) = delete;

  const StorePath& path() const { return path_; }
  // Where in the object the next byte will lie.
  uint64_t position() const { return position_; }

  Result<> append(std::span<const uint8_t> bytes) { return append(bytes, nullptr); }
  Result<> append(std::string_view text) {
    return append({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  }
  // Long buffers are not copied.
  Result<> append(const Buffer& bytes) { return append(bytes.bytes(), &bytes); }
  // A number, lowest byte first.
  template <class T>
  requires std::is_arithmetic_v<T> Result<> append_value(T value) {
    return append({reinterpret_cast<const uint8_t*>(&value), sizeof value});
  }

  Result<WrittenObject> finish();

 private:
  Result<> append(std::span<const uint8_t> bytes, const Buffer* owner);
  Result<> send_part(Buffer part);
  std::unexpected<Error> keep(Error error);

  std::shared_ptr<StoreClient> client_;
  StorePath path_;
  bool constant_parts_;
  uint64_t position_ = 0;
  uint64_t first_part_size_ = 0;
  size_t next_part_ = 0;
  MutableBuffer part_;
  std::optional<Error> failure_;
  std::optional<WrittenObject> written_;
  std::unique_ptr<Upload> upload_;
  std::deque<Task<>> in_flight_;  // after upload_, so that parts have ended before the upload goes
};

}  // namespace tamber
