// Errors of page decoders. Their subject, the path of the file, is empty: the caller adds it with in_file().
#pragma once

#include "tamber-core/error.h"

namespace tamber {

inline std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", "a page is damaged: " + std::move(what), where);
}

}  // namespace tamber
