// Plain encoding of values: in the pages of 0.x data files, and for dictionaries in manifests.
//
// Fixed-width values are stored back to back. Texts are stored as their bytes, followed by 64-bit file offsets: where
// each text begins, and where the last one ends. The position of a page of texts is that of the offsets. Nulls are not
// stored: in a nullable column, every empty text is read as null.
#pragma once

#include "platform/arrow/array.h"
#include "platform/store/reader.h"

namespace tamber {

struct EncodedValues {
  std::vector<Buffer> pieces;  // stored one after the other
  uint64_t position = 0;       // of the page, as said above
};
// For numbers, booleans, texts, and fixed-size lists of numbers and booleans. `begin` is their offset in the file.
EncodedValues encode_values(const Array& values, uint64_t begin);

// Location of texts in a file, whose bytes are not read yet.
struct TextPlaces {
  Buffer offsets;  // as in an array of the type, starting at 0
  Bitmap validity;
  std::vector<ByteRange> bytes;  // ranges of the file; without empty ones
};
// `numbers` are the stored offsets of several runs of texts, one more than texts for each run. They are validated
// against the file's size.
Result<TextPlaces> find_texts(const DataType& type, std::span<const uint64_t> numbers, std::span<const size_t> runs,
                              bool nullable, uint64_t file_size);

}  // namespace tamber
