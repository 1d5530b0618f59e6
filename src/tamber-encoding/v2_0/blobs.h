// Blob columns: values are written directly to the file, and the pages hold their positions and sizes.
#pragma once

#include "tamber-encoding/format.h"

namespace tamber::v2_0 {

// Writes the values, and returns their positions and sizes.
Result<ArrayPtr> write_blobs(const Array& values, const AddBytes& add);
// The validity bitmap: null values are stored with a special position.
Bitmap valid_blobs(const Array& places);
// Reads the values as LargeBinary. Returns null if bytes are missing.
Result<ArrayPtr> read_blobs(const Array& places, PageBytes& bytes);

}  // namespace tamber::v2_0
