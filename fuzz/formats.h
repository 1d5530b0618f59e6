// The fuzz targets: each untrusted format, stored or received, with its seed corpus and the function that reads it.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tamber::fuzz {

// One fuzz input: the objects of a store by path. Formats without files have one object, whose path is empty.
using Files = std::map<std::string, std::string>;

// To fuzz a new format, add a line to the table in formats.cc.
struct Format {
  std::string_view name;
  std::function<std::vector<Files>()> seeds;  // the seed corpus: small valid inputs
  void (*read)(const Files&);                 // runs all code that reads such bytes, and ignores errors
  std::string_view damaged = "";              // only paths with this prefix are mutated
};
const std::vector<Format>& formats();

}  // namespace tamber::fuzz
