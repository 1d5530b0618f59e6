// SQL translation: turns syntax trees into expressions.
#pragma once

#include "platform/engine/expression.h"
#include "platform/sql/syntax.h"
#include "tamber-core/error.h"

namespace tamber {

// Translates an SQL syntax tree into an expression. Literals get their type from how they are written. `now` is the
// value of now(), in nanoseconds since 1970. Fails with kInvalidInput for syntax that is not supported.
Result<ExpressionPtr> translate(const sql::Node& node, int64_t now);

}  // namespace tamber
