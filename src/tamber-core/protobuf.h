// Reads and writes protobuf messages in files.
#pragma once

#include <google/protobuf/message_lite.h>

#include <span>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

namespace tamber {

// Parses a message. Damaged bytes give an IO error that names the message type.
Result<> decode(std::span<const uint8_t> bytes, google::protobuf::MessageLite& message);
template <class Message>
Result<Message> decode(std::span<const uint8_t> bytes) {
  Message message;
  TRY(decode(bytes, message));
  return message;
}
// Parses a message stored in a bytes field of another one.
template <class Message>
Result<Message> decode(std::string_view bytes) {
  return decode<Message>(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
}

// Appends the message to `into`. Fails if it is too large to be parsed again.
Result<> encode(const google::protobuf::MessageLite& message, MutableBuffer& into);

}  // namespace tamber
