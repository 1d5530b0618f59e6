// Fuzzes the pages of data files on their own, which is much faster than with whole tables.
#pragma once

#include "fuzz/formats.h"
#include "platform/arrow/array.h"

namespace tamber::fuzz {

// Encodes each column as pages of version 2.0 and 2.1.
std::vector<Files> pages_of(const RecordBatch& rows);
// Pages in the encodings that only older writers used.
std::vector<Files> old_pages();
// Decodes the pages, and expects errors or valid arrays.
void read_pages(const Files& files);

}  // namespace tamber::fuzz
