// Values as data files of the 0.x format keep them in their pages, and manifests in their dictionaries.
//
// Those of fixed width lie back to back. Of texts first come the bytes, then, as 64-bit numbers, where in the file each
// of them begins and where the last one ends; a page of texts is known by the place of these numbers. There is no place
// for nulls: where there may be some, every empty text is one.
#pragma once

#include "platform/arrow/array.h"
#include "platform/store/reader.h"

namespace tamber {

struct EncodedValues {
  std::vector<Buffer> pieces;  // one after the other
  uint64_t position = 0;       // by which they are found again
};
// Numbers, booleans, texts, and fixed-size lists of the former two. `begin` is where in the file they will lie.
EncodedValues encode_values(const Array& values, uint64_t begin);

// Texts of which only the numbers are known.
struct TextPlaces {
  Buffer offsets;  // as the type has them, from 0 on
  Bitmap validity;
  std::vector<ByteRange> bytes;  // where in the file they lie; without empty ranges
};
// `numbers` are those of several runs of texts, each with one number more than texts. What they say is checked against
// the file's size.
Result<TextPlaces> find_texts(const DataType& type, std::span<const uint64_t> numbers, std::span<const size_t> runs,
                              bool nullable, uint64_t file_size);

}  // namespace tamber
