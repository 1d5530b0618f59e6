#pragma once

#include "platform/engine/expression.h"
#include "platform/sql/syntax.h"
#include "tamber-core/error.h"

namespace tamber {

// What a syntax tree means. Literals have the types that their form tells. now() is this moment, in nanoseconds since
// 1970. Refuses what is no part of the dialect with kInvalidInput.
Result<ExpressionPtr> translate(const sql::Node& node, int64_t now);

}  // namespace tamber
