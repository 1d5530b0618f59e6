// Errors of the platform libraries, the query engine included, as errors of this library.
#pragma once

#include "tamber-core/error.h"

namespace tamber {

// Converts an error for the public API: errors of this library stay as they are; platform errors get a kind of this
// library, and keep their text and source location.
Error library_error(const Error& error);

}  // namespace tamber
