// Sequential writer for one object, with multipart upload.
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

// Size of part `index` of a multipart upload whose first part has `first` bytes. Stores limit the number of parts, so
// the parts of large objects grow, unless the store wants equal ones.
uint64_t part_size(size_t index, uint64_t first, bool constant);

// Writes a new object from its first byte to its last. Full parts are uploaded in the background. The object becomes
// visible, and durable, with finish(). Destroying the writer before that leaves nothing behind. After an error it can
// only be destroyed. Not thread-safe.
class ObjectWriter {
 public:
  // `constant_parts` is for stores that want all parts of one size.
  ObjectWriter(std::shared_ptr<StoreClient> client, StorePath path, bool constant_parts = false);
  ObjectWriter(ObjectWriter&&) = default;  // may throw, like the move of a deque
  ObjectWriter& operator=(ObjectWriter&&) = delete;

  const StorePath& path() const { return path_; }
  // Offset of the next byte in the object.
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
  std::deque<Task<>> in_flight_;  // declared after upload_, so that its destructor waits for the parts first
};

}  // namespace tamber
