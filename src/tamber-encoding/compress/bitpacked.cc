#include <fmt/format.h>

#include <bit>

#include "bitpack/bitpack.h"
#include "tamber-encoding/compress/kinds.h"

namespace tamber {
namespace {

// The number of bits that the largest integer of a chunk needs.
size_t widest(const uint8_t* chunk, size_t bytes_each) {
  uint64_t all = 0;
  for (size_t i = 0; i < kPackedValues * bytes_each; i += 8) {
    uint64_t word;
    std::memcpy(&word, chunk + i, 8);
    all |= word;
  }
  // Combine the integers in a word, if they are narrower than 64 bits.
  for (size_t bits = 32; bits >= bytes_each * 8; bits /= 2) all = (all | all >> bits) & ((uint64_t(1) << bits) - 1);
  return std::bit_width(all);
}

// A chunk is the number of bits (as an integer of the column's width), followed by the packed values.
class BitpackedReader : public ValueReader {
 public:
  explicit BitpackedReader(size_t bytes_each) : bytes_each_(bytes_each) {}

  Result<> read_chunk(std::span<const std::span<const uint8_t>> parts, size_t count, RowRange wanted,
                      ValueBuilder& to) const override {
    if (parts.size() != 1 || count > kPackedValues || parts[0].size() < bytes_each_)
      return damaged(fmt::format("a packed chunk of {} values", count));
    uint64_t width = 0;
    std::memcpy(&width, parts[0].data(), bytes_each_);
    if (width == 0 || width > bytes_each_ * 8 || parts[0].size() != bytes_each_ + packed_size(width))
      return damaged(fmt::format("a packed chunk of {} bytes for {} bits", parts[0].size(), width));
    // Unpack the whole chunk, then remove the values that are not wanted.
    size_t before = to.values.size();
    to.values.resize(before + kPackedValues * bytes_each_);
    std::span room(to.values.data() + before, kPackedValues * bytes_each_);
    TRY(unpack_chunk(bytes_each_ * 8, width, parts[0].subspan(bytes_each_), room));
    if (wanted.begin > 0)
      std::memmove(room.data(), room.data() + wanted.begin * bytes_each_, wanted.size() * bytes_each_);
    to.values.resize(before + wanted.size() * bytes_each_);
    return {};
  }

 private:
  size_t bytes_each_;
};

bool can_be_packed(const DataType& type) {
  return layout_of(type) == Layout::Fixed && std::has_single_bit(*byte_width(type)) && *byte_width(type) <= 8;
}

}  // namespace

Result<std::optional<ChunkedValues>> bitpacked_chunks(const Array& values) {
  if (!can_be_packed(*values.type) || values.length == 0) return std::nullopt;
  size_t bytes_each = *byte_width(*values.type), chunk_bytes = kPackedValues * bytes_each;
  // The last chunk is padded with zeros.
  size_t full = (values.length - 1) / kPackedValues, rest = values.length - full * kPackedValues;
  std::vector<uint8_t> last(chunk_bytes);
  std::memcpy(last.data(), values.values.data() + full * chunk_bytes, rest * bytes_each);
  auto chunk = [&](size_t i) { return i < full ? values.values.data() + i * chunk_bytes : last.data(); };

  std::vector<size_t> widths;
  size_t size = 0;
  for (size_t i = 0; i <= full; ++i) {
    // Readers don't support a width of 0 bits.
    widths.push_back(std::max<size_t>(1, widest(chunk(i), bytes_each)));
    size += packed_size(widths.back());
  }
  if (size >= values.length * bytes_each) return std::nullopt;

  ChunkedValues chunked;
  chunked.description.mutable_inline_bitpacking()->set_uncompressed_bits_per_value(bytes_each * 8);
  MutableBuffer packed(size + widths.size() * bytes_each);
  uint8_t* at = packed.data();
  for (size_t i = 0; i <= full; ++i) {
    uint64_t width = widths[i];
    std::memcpy(at, &width, bytes_each);
    TRY(pack_chunk(bytes_each * 8, width, {chunk(i), chunk_bytes}, {at + bytes_each, packed_size(width)}));
    at += bytes_each + packed_size(width);
    chunked.counts.push_back(i < full ? kPackedValues : rest);
    chunked.sizes.push_back(static_cast<uint16_t>(bytes_each + packed_size(width)));
  }
  chunked.buffers.push_back(std::move(packed).freeze());
  return chunked;
}

Result<ValueReaderPtr> open_bitpacked(const encodings::InlineBitpacking& packed, const TypePtr& type) {
  if (!can_be_packed(*type) || packed.uncompressed_bits_per_value() != *byte_width(*type) * 8)
    return damaged(
        fmt::format("numbers of {} bits for type {}", packed.uncompressed_bits_per_value(), type->display()));
  return std::make_unique<BitpackedReader>(*byte_width(*type));
}

}  // namespace tamber
