#pragma once

#include "platform/sql/syntax.h"
#include "platform/sql/token.h"

namespace tamber::platform::sql {

// Expressions may be nested this deep in brackets and operands; a chain of operators costs one level for all of it.
inline constexpr int kMostNested = 50;
// A tree may be this deep in all, which long chains of operators other than AND and OR reach.
inline constexpr int kMostDeep = 1000;

struct Parsed {
  Node tree;
  // The first token behind the expression. An End when there is none, or nothing but one ";".
  Token rest;
  std::string rest_position;  // for messages
};

// One expression at the beginning of a text. Positions in messages count `columns_before` characters in front of it.
// Fails with kSyntaxError.
Result<Parsed> parse_expression(std::string_view text, size_t columns_before);

}  // namespace tamber::platform::sql
