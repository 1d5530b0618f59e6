// Stored messages.
#pragma once

#include <google/protobuf/message_lite.h>

#include <span>

#include "platform/arrow/buffer.h"
#include "tamber-core/error.h"

namespace tamber {

// Reads a message from bytes of a file; damaged ones give an IO error that names the message.
Result<> decode(std::span<const uint8_t> bytes, google::protobuf::MessageLite& message);
template <class Message>
Result<Message> decode(std::span<const uint8_t> bytes) {
  Message message;
  TRY(decode(bytes, message));
  return message;
}
// One that another message holds as bytes.
template <class Message>
Result<Message> decode(std::string_view bytes) {
  return decode<Message>(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
}

// Appends the message. Fails where it would be too large ever to be read again.
Result<> encode(const google::protobuf::MessageLite& message, MutableBuffer& into);

}  // namespace tamber
