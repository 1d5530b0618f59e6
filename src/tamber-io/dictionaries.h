// Stores dictionary values outside of pages: in manifests, and in data files of the 0.x format. Newer data files have
// dictionaries in their pages.
#pragma once

#include "platform/store/reader.h"
#include "tamber-core/schema.h"

namespace tamber {

bool has_dictionaries(const Schema& schema);

// Appends the values of all dictionary fields to `bytes`, which begin at offset `begin` of the file, and stores their
// positions in the fields.
Result<> store_dictionaries(Schema& schema, MutableBuffer& bytes, uint64_t begin = 0);

// Reads them back. An empty text comes back as a null.
Result<> load_dictionaries(Schema& schema, const Reader& file);

}  // namespace tamber
