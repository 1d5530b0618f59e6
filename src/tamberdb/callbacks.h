// What the program gives to a write: functions and streams. What they throw becomes a kRuntime error with its own text,
// unlike exceptions of the library, which are reported as bugs.
#pragma once

#include "tamber/write/columns.h"
#include "tamber/write/fragments.h"
#include "tamber/write/rows.h"

namespace tamber::db {

OnProgress guarded(OnProgress progress);
ColumnFunction guarded(ColumnFunction function);
// Also validates the rows: see Rows::checked().
Result<Rows> guarded(Rows rows);

}  // namespace tamber::db
