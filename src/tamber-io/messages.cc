#include "tamber-io/messages.h"

#include <fmt/format.h>

#include "tamber-core/error.h"

namespace tamber {
namespace {

constexpr size_t kPrefix = sizeof(uint32_t);
constexpr size_t kFooter = 16;

std::string byte_string(std::span<const uint8_t> bytes) {
  std::string text = "b\"";
  for (char c : bytes) {
    if (c == '\0')
      text += "\\0";
    else if (c == '\t')
      text += "\\t";
    else if (c == '\n')
      text += "\\n";
    else if (c == '\r')
      text += "\\r";
    else if (c == '"' || c == '\\')
      text.append("\\").append(1, c);
    else if (c >= 32 && c < 127)
      text += c;
    else
      text += fmt::format("\\x{:02x}", static_cast<uint8_t>(c));
  }
  return text + "\"";
}

}  // namespace

Result<> append_message(const google::protobuf::MessageLite& message, MutableBuffer& into) {
  size_t start = into.size();
  into.append_value(uint32_t(0));
  TRY(encode(message, into));
  auto length = static_cast<uint32_t>(into.size() - start - kPrefix);
  std::memcpy(into.data() + start, &length, kPrefix);
  return {};
}

Result<uint64_t> write_message(ObjectWriter& writer, const google::protobuf::MessageLite& message) {
  uint64_t position = writer.position();
  MutableBuffer bytes;
  TRY(append_message(message, bytes));
  TRY(writer.append({bytes.data(), bytes.size()}));
  return position;
}

Result<> write_footer(ObjectWriter& writer, uint64_t position, uint16_t major, uint16_t minor) {
  TRY(writer.append_value(position));
  TRY(writer.append_value(major));
  TRY(writer.append_value(minor));
  return writer.append("TMBR");
}

Result<> read_message(const Reader& reader, uint64_t position, google::protobuf::MessageLite& message) {
  if (position > reader.size()) return fail(kIo, fmt::format("{}: file size is too small", reader.path().text()));
  uint64_t room = reader.size() - position;
  auto block = TRY(reader.read({position, position + std::min(room, std::max(reader.block_size(), kPrefix))}));
  if (block.size() < kPrefix || number_at<uint32_t>(block.bytes(), 0) > room - kPrefix)
    return fail(kIo, fmt::format("{}: a message at {} ends outside the file", reader.path().text(), position));
  size_t size = kPrefix + number_at<uint32_t>(block.bytes(), 0);
  if (size <= block.size()) return read_message(block.bytes(), message);
  MutableBuffer whole(size);
  std::memcpy(whole.data(), block.data(), block.size());
  TRY(reader.read_into(position + block.size(), {whole.data() + block.size(), size - block.size()}));
  return read_message({whole.data(), size}, message);
}

Result<> read_message(std::span<const uint8_t> bytes, google::protobuf::MessageLite& message) {
  if (bytes.size() < kPrefix || bytes.size() - kPrefix < number_at<uint32_t>(bytes, 0))
    return fail(kIo, fmt::format("{} bytes are too few for a {}", bytes.size(), message.GetTypeName()));
  return decode(bytes.subspan(kPrefix, number_at<uint32_t>(bytes, 0)), message);
}

Error in_file(const StorePath& path, const Error& error) {
  std::string name = path.text();
  if (error.is(kCorruptFile) && error.subject().empty())
    return Error(kCorruptFile, name, error.message(), error.where());
  // Errors of the store name the object already.
  if (error.kind().domain != ErrorDomain::Library || error.subject() == name || error.message().contains(name))
    return error;
  return Error(error.kind(), error.subject(), error.message() + " in " + name, error.where());
}

Result<Buffer> read_last_block(const Reader& reader) {
  return reader.read({reader.size() - std::min(reader.size(), reader.block_size()), reader.size()});
}

Result<uint64_t> read_metadata_offset(std::span<const uint8_t> end) {
  if (end.size() < kFooter)
    return fail(kIo, fmt::format("does not have sufficient data, len: {}, bytes: {}", end.size(), byte_string(end)));
  return number_at<uint64_t>(end, end.size() - kFooter);
}

}  // namespace tamber
