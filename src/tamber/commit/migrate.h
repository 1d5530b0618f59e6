// Mending what older writers left out, before a version builds on it.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// Fills in the numbers of rows and bytes that fragments of the next version lack. `current` is the version before it:
// if its writer did not sign, its numbers are not trusted either.
Result<> complete_fragments(const Dataset& current, Manifest& next);

// The indexes of a version, of which those that don't say what fragments they cover, or may be wrong about it, are
// asked for the rows that they have. One that can't tell covers nothing, so it finds nothing, but writes go on.
std::vector<IndexMetadata> complete_indices(const Dataset& dataset);

// Fails unless all data files are of the version that the table says. Old tables said "0.1" whatever they held, and are
// corrected.
Result<> check_storage_version(Manifest& manifest);

}  // namespace tamber
