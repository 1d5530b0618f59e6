// Everything stored or received that a database must not trust, with a function that reads it.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tamber::fuzz {

// Objects by path. Formats that know no files have one without a name.
using Files = std::map<std::string, std::string>;

// A new format is a line in the table.
struct Format {
  std::string_view name;
  std::function<std::vector<Files>()> seeds;  // sound ones, small and each different
  void (*read)(const Files&);                 // does all that is ever done with such bytes; their errors are fine
  std::string_view damaged = "";              // only paths that begin with this are changed
};
const std::vector<Format>& formats();

}  // namespace tamber::fuzz
