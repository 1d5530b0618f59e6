// Length-prefixed Protocol Buffers messages in files: four bytes of length (little-endian), then the message. Files
// that are read from their end close with a footer of 16 bytes, which has the position of their first message.
#pragma once

#include <cstring>

#include "platform/store/reader.h"
#include "tamber-core/protobuf.h"
#include "tamber-io/writer.h"

namespace tamber {

// Appends the length and the message.
Result<> append_message(const google::protobuf::MessageLite& message, MutableBuffer& into);
// The same to a file. Returns the position of the length.
Result<uint64_t> write_message(ObjectWriter& writer, const google::protobuf::MessageLite& message);

// A position, a version and the four bytes "TMBR".
Result<> write_footer(ObjectWriter& writer, uint64_t position, uint16_t major, uint16_t minor);

// The message at a position where write_message() put one.
Result<> read_message(const Reader& reader, uint64_t position, google::protobuf::MessageLite& message);
template <class Message>
Result<Message> read_message(const Reader& reader, uint64_t position) {
  Message message;
  TRY(read_message(reader, position, message));
  return message;
}

// The same from bytes that begin with the length.
Result<> read_message(std::span<const uint8_t> bytes, google::protobuf::MessageLite& message);
template <class Message>
Result<Message> read_message(std::span<const uint8_t> bytes) {
  Message message;
  TRY(read_message(bytes, message));
  return message;
}

// Reads a number as files store it (little-endian). The caller checks the bounds.
template <class T>
T number_at(std::span<const uint8_t> bytes, size_t offset) {
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

// Adds the file's path to an error about its contents.
Error in_file(const StorePath& path, const Error& error);

// The last block of the object; all of a smaller one.
Result<Buffer> read_last_block(const Reader& reader);

// Reads the position from a footer; `end` are bytes up to the object's end.
Result<uint64_t> read_metadata_offset(std::span<const uint8_t> end);

}  // namespace tamber
