// What is stored of a table, and whether it fits together.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct Inspection {
  std::string text;
  size_t faults = 0;  // each a line that begins with "!"
};

struct InspectOptions {
  OpenOptions open = {};    // with the version to look at, the newest that can be read when not given
  bool with_pages = false;  // a line for each page of each column
};

// Reads all that the version needs. Of other versions only what they record. Fails where no table is.
Result<Inspection> inspect(const std::string& uri, const InspectOptions& options = {});

}  // namespace tamber
