// Large values: each lies in the file by itself, and the pages of its column only tell where.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// Writes the values, and gives position and size of each.
Result<ArrayPtr> write_blobs(const Array& values, const AddBytes& add);
// Which of the places have a value.
Bitmap valid_blobs(const Array& places);
// The values that lie there, as LargeBinary. Null when `bytes` must fetch first.
Result<ArrayPtr> read_blobs(const Array& places, PageBytes& bytes);

}  // namespace tamber::v2_0
