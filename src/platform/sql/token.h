#pragma once

#include <string_view>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform::sql {

// Invalid SQL. The message has the line and column.
inline constexpr ErrorKind kSyntaxError{"Syntax", "sql parser error: {message}", ErrorDomain::Engine};

// SQL token. `text` points into the source.
struct SqlToken {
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
  char quote = 0;          // QuotedName and String
  uint8_t precedence = 0;  // of a binary operator; 0 for other tokens
  std::string_view text;   // without quotes, but with doubled quotes in it
  size_t begin;            // offset in the source, quotes included
  size_t end;
};

// The token's text, with doubled quotes unescaped.
std::string unquoted(const SqlToken& token);

// "at Line: 1, Column: 5", counted in characters; the first line starts after `columns_before` others.
std::string position_text(std::string_view text, size_t at, size_t columns_before);

// SQL tokenizer. Skips white space and comments. The last token is End.
Result<std::vector<SqlToken>> tokenize(std::string_view text, size_t columns_before);

}  // namespace tamber::platform::sql
