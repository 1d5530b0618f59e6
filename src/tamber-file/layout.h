// Layout of data files of version 2.x: pages, metadata, and a footer with the positions of the metadata. Numbers are
// little-endian.
#pragma once

#include <cstdint>
#include <string_view>

namespace tamber {

constexpr uint64_t kPageAlignment = 64;
constexpr uint8_t kPadByte = 0x48;
constexpr std::string_view kMagic = "TMBR";

constexpr uint64_t padding_behind(uint64_t size) { return (kPageAlignment - size % kPageAlignment) % kPageAlignment; }

struct Footer {
  uint64_t columns_start = 0;       // position of the first column's metadata
  uint64_t column_table_start = 0;  // position and size of each column's metadata, 16 bytes a column
  uint64_t buffer_table_start = 0;  // the same for the global buffers; directly after the column table
  uint32_t num_global_buffers = 0;  // the first is the FileDescriptor, the others are those of the caller
  uint32_t num_columns = 0;
  uint16_t major = 0;
  uint16_t minor = 0;
  char magic[4] = {};
};
constexpr size_t kFooterSize = 40;
static_assert(sizeof(Footer) == kFooterSize);

constexpr std::string_view kColumnEncodingType = "/tamber.encodings.ColumnEncoding";

}  // namespace tamber
