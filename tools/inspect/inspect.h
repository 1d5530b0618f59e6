// Consistency check: prints the stored parts of a table, and verifies them.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct Inspection {
  std::string text;
  size_t faults = 0;  // each a line that begins with "!"
};

struct InspectOptions {
  OpenOptions open = {};    // its version is inspected; default: the newest that can be read
  bool with_pages = false;  // a line for each page of each column
};

// Reads all files of one version, and the manifests of the others. Fails if there is no table.
Result<Inspection> inspect(const std::string& uri, const InspectOptions& options = {});

}  // namespace tamber
