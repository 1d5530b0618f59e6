/*
 * Splits SQL text into tokens in one pass from left to right. The tokenizer keeps two offsets: one
 * marks where the current token or comment begins, the other how far it has read. Each round skips
 * space and comments, marks the beginning, and lets the first character choose a reader, which
 * moves the read offset to the token's end before the token is added. Token text is a view into
 * the source, so the source must outlive the tokens; doubled quotes stay in it until unquoted() is
 * called. The first error ends the run, and its position is the beginning of the token or comment
 * at hand.
 */
#include "platform/sql/token.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/base/unicode.h"

namespace tamber::platform::sql {
namespace {

// A sign that is no binary operator keeps precedence 0.
struct Sign {
  std::string_view text;
  uint8_t precedence = 0;
};
// Longer ones first, so that the longest match wins. Precedence as in Parser::infix_precedence().
constexpr Sign kSigns[] = {
    {"<=>", 20}, {"->>", 16}, {"!~*", 20}, {"||", 40}, {"->", 16}, {"=>"},     {"::", 50}, {"==", 20}, {"<=", 20},
    {">=", 20},  {"<>", 20},  {"!=", 20},  {"<<", 22}, {">>", 22}, {"&&", 16}, {"//", 40}, {"~*", 20}, {"!~", 20},
    {"=", 20},   {"<", 20},   {">", 20},   {"+", 30},  {"-", 30},  {"*", 40},  {"/", 40},  {"%", 40},  {"|", 21},
    {"&", 23},   {"^", 22},   {"~", 20},   {".", 100}, {"[", 50},  {"]"},      {"("},      {")"},      {","},
    {";"},       {":"},       {"!"},       {"{"},      {"}"},
};

bool is_hex_digit(char c) { return is_digit(c) || (ascii_lower(c) >= 'a' && ascii_lower(c) <= 'f'); }
// Decides the first character of a word. Digits and $ may follow later in a word but not start
// one, as read() gives them to other readers.
bool starts_name(char32_t c) { return c == '_' || c == '#' || c == '@' || is_letter(c); }

class Tokenizer {
 public:
  Tokenizer(std::string_view text, size_t columns_before) : text_(text), columns_before_(columns_before) {}

  // Good for one call: it moves the tokens out and leaves the offsets at the end of the text.
  Result<std::vector<SqlToken>> run() {
    while (true) {
      TRY(skip_space());
      if (at_ == text_.size()) break;
      begin_ = at_;
      TRY(read());
    }
    // End gets an empty range at the end of the text, so that an error about a missing token has a
    // position too.
    begin_ = at_;
    add(SqlToken::Kind::End, {});
    return std::move(tokens_);
  }

 private:
  // Gives '\0' past the end, so that callers can look ahead without checking the length.
  char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }

  std::unexpected<Error> error(std::string_view what) const {
    return fail(kSyntaxError, fmt::format("{} {}", what, position_text(text_, begin_, columns_before_)));
  }

  // Takes the token's range from begin_ and at_, so at_ must already be behind the token, closing
  // quote included.
  void add(SqlToken::Kind kind, std::string_view text, char quote = 0, uint8_t precedence = 0) {
    tokens_.push_back({kind, quote, precedence, text, begin_, at_});
  }

  Result<> skip_space() {
    while (at_ < text_.size()) {
      // Set for each comment, so that the error for an unclosed one points to its start and not to
      // the token before it.
      begin_ = at_;
      if (text_.substr(at_).starts_with("--")) {
        // Without a line break, find() gives npos and the comment runs to the end of the text. The
        // line break itself is skipped as white space in the next round.
        at_ = std::min(text_.find('\n', at_), text_.size());
      } else if (text_.substr(at_).starts_with("/*")) {
        size_t end = text_.find("*/", at_ + 2);
        if (end == text_.npos) return error("Unexpected EOF while in a multi-line comment");
        at_ = end + 2;
      } else {
        size_t next = at_;
        if (!is_white_space(next_character(text_, next))) break;
        at_ = next;
      }
    }
    return {};
  }

  // Reads a quoted text; a doubled quote is an escaped one.
  Result<std::string_view> read_quoted() {
    // Expects at_ on the opening quote and leaves it behind the closing one. For 'it''s', the
    // quote at offset 3 is followed by another, so the search goes on from 5, finds the last quote
    // at 6 and returns it''s, still doubled.
    char quote = text_[at_];
    size_t from = ++at_;
    while (true) {
      at_ = text_.find(quote, at_);
      if (at_ == text_.npos) {
        at_ = text_.size();
        return error(quote == '`' ? "Expected close delimiter '`' before EOF." : "Unterminated string literal");
      }
      ++at_;
      if (peek() != quote) return text_.substr(from, at_ - 1 - from);
      ++at_;
    }
  }

  Result<> read() {
    char c = peek();
    if (c == '\'' || c == '"') {
      add(SqlToken::Kind::String, TRY(read_quoted()), c);
    } else if (c == '`') {
      add(SqlToken::Kind::QuotedName, TRY(read_quoted()), c);
    } else if (is_digit(c) || (c == '.' && is_digit(peek(1)))) {
      read_number();
    } else if (c == '$' || c == '?') {
      TRY(read_placeholder());
    } else if (size_t next = at_; starts_name(next_character(text_, next))) {
      TRY(read_word());
    } else {
      auto sign =
          std::ranges::find_if(kSigns, [&](const Sign& one) { return text_.substr(at_).starts_with(one.text); });
      if (sign == std::end(kSigns))
        return error(fmt::format("Unexpected character '{}'", text_.substr(at_, next - at_)));
      at_ += sign->text.size();
      add(SqlToken::Kind::Sign, sign->text, 0, sign->precedence);
    }
    return {};
  }

  void read_digits() {
    while (is_digit(peek())) ++at_;
  }

  void read_number() {
    // Without a hexadecimal digit after it, 0x isn't a prefix: 0xg gives the number 0 and the word
    // xg.
    if (peek() == '0' && peek(1) == 'x' && is_hex_digit(peek(2))) {
      at_ += 2;
      while (is_hex_digit(peek())) ++at_;
      return add(SqlToken::Kind::Hex, text_.substr(begin_ + 2, at_ - begin_ - 2));
    }
    read_digits();
    if (peek() == '.') {
      ++at_;
      read_digits();
    }
    // An exponent needs a digit, directly or after a sign. 1e+5 is one number, but 1e is the
    // number 1 and the word e.
    if (ascii_lower(peek()) == 'e' && is_digit(peek(peek(1) == '+' || peek(1) == '-' ? 2 : 1))) {
      // Skips the e and the sign, or the e and the first digit; both are known to be there.
      at_ += 2;
      read_digits();
    }
    add(SqlToken::Kind::Number, text_.substr(begin_, at_ - begin_));
  }

  Result<> read_word() {
    while (at_ < text_.size()) {
      size_t next = at_;
      char32_t c = next_character(text_, next);
      // The check for ASCII comes before the cast to char, which would cut a larger character down
      // to some other one.
      if (!starts_name(c) && !(c < 0x80 && is_digit(static_cast<char>(c))) && c != '$') break;
      at_ = next;
    }
    auto word = text_.substr(begin_, at_ - begin_);
    // X'…' is a hexadecimal literal. The other prefixes are not supported, so only their end matters.
    if (word.size() == 1 && (peek() == '\'' || (peek() == '"' && ascii_lower(word[0]) != 'x'))) {
      char prefix = ascii_lower(word[0]);
      if (prefix == 'x') {
        add(SqlToken::Kind::Hex, TRY(read_quoted()));
        return {};
      }
      if (prefix == 'b' || prefix == 'r' || prefix == 'n') {
        TRY(read_quoted());
        add(SqlToken::Kind::OtherText, text_.substr(begin_, at_ - begin_));
        return {};
      }
    }
    add(SqlToken::Kind::Word, word);
    return {};
  }

  // ?, $1, or text between $tag$ and $tag$.
  Result<> read_placeholder() {
    ++at_;
    while (text_[begin_] == '$' && (is_letter(peek()) || is_digit(peek()) || peek() == '_')) ++at_;
    // The tag includes both of its $ signs, and the search starts behind it. In $a$x$a$ the tag is
    // $a$, found again at offset 4, so the token ends at 7. A lone $1 has no second $ and ends
    // after its digits.
    if (text_[begin_] == '$' && peek() == '$') {
      ++at_;
      auto tag = text_.substr(begin_, at_ - begin_);
      size_t end = text_.find(tag, at_);
      if (end == text_.npos) return error("Unterminated dollar-quoted string");
      at_ = end + tag.size();
    }
    add(SqlToken::Kind::OtherText, text_.substr(begin_, at_ - begin_));
    return {};
  }

  std::string_view text_;
  size_t columns_before_;
  size_t at_ = 0;
  size_t begin_ = 0;  // of the token or comment at hand
  std::vector<SqlToken> tokens_;
};

}  // namespace

// Keeps the first quote of each pair and skips the second: it''s becomes it's. This relies on
// read_quoted(), which leaves quotes in the text only in pairs.
std::string unquoted(const SqlToken& token) {
  std::string text;
  text.reserve(token.text.size());
  for (size_t i = 0; i < token.text.size(); ++i) {
    text += token.text[i];
    if (token.text[i] == token.quote) ++i;
  }
  return text;
}

std::string position_text(std::string_view text, size_t at, size_t columns_before) {
  auto before = text.substr(0, at);
  size_t line = 1 + std::ranges::count(before, '\n');
  if (line > 1) before.remove_prefix(before.rfind('\n') + 1);
  return fmt::format("at Line: {}, Column: {}", line, 1 + count_characters(before) + (line == 1 ? columns_before : 0));
}

Result<std::vector<SqlToken>> tokenize(std::string_view text, size_t columns_before) {
  return Tokenizer(text, columns_before).run();
}

}  // namespace tamber::platform::sql
