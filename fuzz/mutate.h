// Structure-aware mutations for the fuzzer.
#pragma once

#include <random>

#include "fuzz/formats.h"

namespace tamber::fuzz {

using Random = std::mt19937_64;

// Applies one random mutation. Half of them change raw bytes: flip bits, replace integers, delete or repeat a part, or
// splice in a part of `other`. The rest change one field of a stored protobuf message, and correct the lengths around
// it, so that the parser gets beyond the header; `path` tells which messages the file has.
void mutate(std::string_view path, std::string& bytes, const std::string& other, Random& random);

}  // namespace tamber::fuzz
