#pragma once

#include <string_view>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform::sql {

// Text that is no SQL. The message names the line and column.
inline constexpr ErrorKind kSyntaxError{"Syntax", "sql parser error: {message}", ErrorDomain::Engine};

// One word, sign or literal of SQL text, as a view of it.
struct Token {
  enum class Kind : uint8_t {
    End,
    Word,
    QuotedName,  // `…`
    String,      // '…' or "…": both are text
    Number,
    Hex,        // X'…' or 0x…
    OtherText,  // strings with a prefix, placeholders
    Sign,
  };

  Kind kind;
  char quote = 0;         // QuotedName and String
  uint8_t strength = 0;   // of a sign between two operands
  std::string_view text;  // without quotes, but with doubled quotes in it
  size_t begin;           // in the whole text, quotes included
  size_t end;
};

// The text with doubled quotes as one.
std::string unquoted(const Token& token);

// "at Line: 1, Column: 5", counted in characters; the first line begins behind `columns_before` others.
std::string position_text(std::string_view text, size_t at, size_t columns_before);

// White space and comments are left out. The last token is an End.
Result<std::vector<Token>> tokenize(std::string_view text, size_t columns_before);

}  // namespace tamber::platform::sql
