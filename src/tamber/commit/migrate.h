// Repairs metadata that older writers left out or got wrong, before a new version builds on it.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// Fills in missing row counts and file sizes of fragments. `current` is the version before `next`: if it names no
// writer version, its counts are not trusted but determined again.
Result<> complete_fragments(const Dataset& current, Manifest& next);

// The indexes of a version. Where the set of covered fragments is missing or unreliable, it is determined from the rows
// in the index. If that fails, it is empty: the index is not used then, but writes still work.
std::vector<IndexMetadata> complete_indices(const Dataset& dataset);

// Checks that all data files have the format version that the manifest names. Old writers always put "0.1" there, which
// is corrected.
Result<> check_storage_version(Manifest& manifest);

}  // namespace tamber
