#include "platform/store/reader.h"

#include "platform/store/client.h"

namespace tamber::platform {

Result<> Reader::check(ByteRange range) const {
  if (range.begin <= range.end && range.end <= size_) return {};
  return fail(kStoreError, path_.text(),
              "Invalid range " + std::to_string(range.begin) + ".." + std::to_string(range.end) +
                  " for object of size " + std::to_string(size_) + " bytes");
}

Result<Buffer> Reader::read(ByteRange range) const {
  TRY(check(range));
  if (auto* whole = resident()) return whole->slice(range.begin, range.size());
  MutableBuffer bytes(range.size(), range.begin % 64);
  TRY(read_into(range.begin, {bytes.data(), bytes.size()}));
  return std::move(bytes).freeze();
}

}  // namespace tamber::platform
