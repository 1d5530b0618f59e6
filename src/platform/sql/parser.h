#pragma once

#include "platform/sql/syntax.h"
#include "platform/sql/token.h"

namespace tamber::platform::sql {

// Maximum nesting of brackets and operands. A chain of operators counts as one level.
inline constexpr int kMaxNesting = 50;
// Maximum depth of the syntax tree. Long chains of operators other than AND and OR reach it.
inline constexpr int kMaxDepth = 1000;

struct Parsed {
  Node tree;
  // The first token after the expression. End if there is none, or only a ";".
  SqlToken rest;
  std::string rest_position;  // for messages
};

// Parses one expression at the beginning of a text. Error positions are shifted by `columns_before`, the number of
// characters in front of the text. Fails with kSyntaxError.
Result<Parsed> parse_expression(std::string_view text, size_t columns_before);

}  // namespace tamber::platform::sql
