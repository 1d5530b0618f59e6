#include "tamber-core/protobuf.h"

#include <fmt/format.h>
#include <google/protobuf/stubs/logging.h>

#include <limits>

namespace tamber {
namespace {
constexpr size_t kMaxMessage = std::numeric_limits<int32_t>::max();
}

Result<> decode(std::span<const uint8_t> bytes, google::protobuf::MessageLite& message) {
  // Otherwise protobuf would log to the stderr of the host process.
  static const bool quiet = (google::protobuf::SetLogHandler(nullptr), true);
  if (quiet && bytes.size() <= kMaxMessage && message.ParseFromArray(bytes.data(), static_cast<int>(bytes.size())))
    return {};
  return fail(kIo, fmt::format("failed to decode Protobuf message: {}", message.GetTypeName()));
}

Result<> encode(const google::protobuf::MessageLite& message, MutableBuffer& into) {
  size_t size = message.ByteSizeLong();
  if (size > kMaxMessage)
    return fail(kIo, fmt::format("{} takes {} bytes, more than a message may have", message.GetTypeName(), size));
  size_t at = into.size();
  into.resize(at + size);
  message.SerializeWithCachedSizesToArray(into.data() + at);
  return {};
}

}  // namespace tamber
