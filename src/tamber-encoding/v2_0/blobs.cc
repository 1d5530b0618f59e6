#include "tamber-encoding/v2_0/blobs.h"

#include "platform/arrow/builder.h"
#include "tamber-encoding/damaged.h"

namespace tamber::v2_0 {
namespace {

// The position of null values; no value begins there. Empty values have position 0.
constexpr uint64_t kNullPosition = 1;

}  // namespace

Result<ArrayPtr> write_blobs(const Array& values, const AddBytes& add) {
  auto offsets = values.offsets<int64_t>();
  std::vector<uint64_t> positions(values.length), sizes(values.length);
  for (size_t i = 0; i < values.length; ++i) {
    if (values.is_null(i)) {
      positions[i] = kNullPosition;
    } else if (offsets[i] < offsets[i + 1]) {
      sizes[i] = static_cast<uint64_t>(offsets[i + 1] - offsets[i]);
      positions[i] = TRY(add(values.bytes.slice(static_cast<size_t>(offsets[i]), sizes[i])));
    }
  }
  return make_struct(blob_description_field().type(), values.length,
                     {make_fixed(uint64(), std::move(positions)), make_fixed(uint64(), std::move(sizes))});
}

Bitmap valid_blobs(const Array& places) {
  auto positions = places.children[0]->as<uint64_t>(), sizes = places.children[1]->as<uint64_t>();
  ValidityBuilder valid;
  for (size_t i = 0; i < places.length; ++i) valid.append(sizes[i] > 0 || positions[i] != kNullPosition);
  return std::move(valid).finish();
}

Result<ArrayPtr> read_blobs(const Array& places, PageBytes& bytes) {
  auto positions = places.children[0]->as<uint64_t>(), sizes = places.children[1]->as<uint64_t>();
  std::vector<ByteRange> ranges;
  std::vector<int64_t> offsets = {0};
  uint64_t size = 0;
  for (size_t i = 0; i < places.length; ++i) {
    uint64_t end = 0;
    // Values don't overlap, so their total size is at most that of the file.
    if (__builtin_add_overflow(positions[i], sizes[i], &end) || end > bytes.file_size() ||
        (size += sizes[i]) > bytes.file_size())
      return damaged("a value lies outside of the file");
    offsets.push_back(static_cast<int64_t>(size));
    if (sizes[i] > 0) ranges.push_back({positions[i], end});
  }
  auto values = bytes.get_joined(ranges);
  if (!values) return nullptr;
  return make_bytes(large_binary(), places.length, Buffer::adopt(std::move(offsets)), *std::move(values),
                    valid_blobs(places));
}

}  // namespace tamber::v2_0
