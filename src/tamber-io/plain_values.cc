/*
 * Turns arrays into the pieces of a page, and the stored offsets of texts back into the places of
 * their bytes. encode_values() picks the encoding by layout; for texts, encode_texts() puts the
 * bytes first and the offsets after them. On the way back, find_texts() checks these offsets and
 * rebases them to an array that starts at 0, without reading the bytes.
 */
#include "tamber-io/plain_values.h"

#include <limits>

#include "platform/arrow/builder.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

// The texts "ab", null and "c" at 100 give the offsets 100, 102, 102, 103. The position is 103,
// where the bytes end and the offsets begin.
template <class Offset>
EncodedValues encode_texts(const Array& texts, uint64_t begin) {
  EncodedValues encoded;
  std::vector<uint64_t> numbers = {begin};
  numbers.reserve(texts.length + 1);
  auto offsets = texts.offsets<Offset>();
  if (texts.null_count() == 0) {
    // The first offset of an array may be above 0: 5, 7, 10 at 100 become 100, 102, 105, and the
    // bytes are taken from 5 on.
    for (Offset end : offsets.subspan(1)) numbers.push_back(begin + static_cast<uint64_t>(end - offsets[0]));
    encoded.pieces.push_back(texts.bytes.slice(offsets[0], numbers.back() - begin));
  } else {
    // Leave out the bytes under nulls, which may be values that were never meant to be stored.
    MutableBuffer bytes;
    for (size_t i = 0; i < texts.length; ++i) {
      if (texts.is_valid(i)) bytes.append(texts.bytes.data() + offsets[i], offsets[i + 1] - offsets[i]);
      numbers.push_back(begin + bytes.size());
    }
    encoded.pieces.push_back(std::move(bytes).freeze());
  }
  encoded.position = numbers.back();
  encoded.pieces.push_back(Buffer::adopt(std::move(numbers)));
  return encoded;
}

// `runs` holds the number of texts in each run. The runs 100, 102, 102, 103 and 200, 204 give the
// offsets 0, 2, 2, 3, 7 and the ranges 100 to 103 and 200 to 204. If nullable, the second text is
// null.
template <class Offset>
Result<TextPlaces> find_texts(std::span<const uint64_t> numbers, std::span<const size_t> runs, bool nullable,
                              uint64_t file_size) {
  size_t count = numbers.size() - runs.size();
  MutableBuffer offsets((count + 1) * sizeof(Offset));
  auto* next = offsets.as<Offset>();
  *next++ = 0;
  ValidityBuilder validity;
  TextPlaces places;
  uint64_t size = 0;
  for (size_t run : runs) {
    auto ends = numbers.first(run + 1);
    numbers = numbers.subspan(run + 1);
    uint64_t begin = ends[0];
    bool ascending = true, any_empty = false;
    for (size_t i = 1; i <= run; ++i) {
      ascending &= ends[i] >= ends[i - 1];
      any_empty |= ends[i] == ends[i - 1];
      *next++ = static_cast<Offset>(ends[i] - begin + size);
    }
    // In ascending offsets the last is the largest, so comparing it alone with the file's size
    // covers the run. The offsets written above may be wrong until this check and the one on
    // `size` have passed, but on failure they are not returned.
    if (!ascending || ends[run] > file_size)
      return fail(kCorruptFile, "", "texts are out of order or outside the file");
    if (nullable && any_empty)
      for (size_t i = 1; i <= run; ++i) validity.append(ends[i] > ends[i - 1]);
    else
      validity.append(run, true);
    if (ends[run] > begin) places.bytes.push_back({begin, ends[run]});
    size += ends[run] - begin;
    if (size > static_cast<uint64_t>(std::numeric_limits<Offset>::max())) return batch_too_large();
  }
  places.offsets = std::move(offsets).freeze();
  places.validity = std::move(validity).finish();
  return places;
}

}  // namespace

EncodedValues encode_values(const Array& values, uint64_t begin) {
  switch (layout_of(*values.type)) {
    case Layout::Bits: return {{values.bits.to_buffer()}, begin};
    // The numbers of all lists lie back to back in the child, so it is encoded in their place.
    case Layout::FixedList: return encode_values(*values.children[0], begin);
    case Layout::Bytes32: return encode_texts<int32_t>(values, begin);
    case Layout::Bytes64: return encode_texts<int64_t>(values, begin);
    default: return {{values.values.slice(0, values.length * byte_width(*values.type).value_or(0))}, begin};
  }
}

Result<TextPlaces> find_texts(const DataType& type, std::span<const uint64_t> numbers, std::span<const size_t> runs,
                              bool nullable, uint64_t file_size) {
  return layout_of(type) == Layout::Bytes32 ? find_texts<int32_t>(numbers, runs, nullable, file_size)
                                            : find_texts<int64_t>(numbers, runs, nullable, file_size);
}

}  // namespace tamber
