// Damage.
#pragma once

#include <random>

#include "fuzz/formats.h"

namespace tamber::fuzz {

using Random = std::mt19937_64;

// One change: bits and bytes, whole numbers, parts cut out, doubled or taken from `other`; or, where the path tells
// which stored messages there are, another value of one of their fields, with the lengths around it set right.
void mutate(std::string_view path, std::string& bytes, const std::string& other, Random& random);

}  // namespace tamber::fuzz
