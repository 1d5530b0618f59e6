// Pages of data files by themselves, which is much faster than whole tables.
#pragma once

#include "fuzz/formats.h"
#include "platform/arrow/array.h"

namespace tamber::fuzz {

// The pages of each of these columns in version 2.0 and 2.1.
std::vector<Files> pages_of(const RecordBatch& rows);
void read_pages(const Files& files);

}  // namespace tamber::fuzz
