/*
 * Turns the text of one SQL expression into a tree of Nodes. parse_expression tokenizes the text
 * and gives the tokens to a Parser, whose methods share one cursor, at_. expression() reads an
 * operand with prefix(), then folds operators onto it with infix() as long as they bind tightly
 * enough, and both call back into expression() for their own operands. Syntax that is recognised
 * but gets no structure becomes a Refused node, which holds only text: either printed anew from
 * parsed parts or copied from the source. An error ends the parse, except one inside typed_text().
 */
#include "platform/sql/parser.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "platform/base/unicode.h"

namespace tamber::platform::sql {
namespace {

// Types that may precede a string literal: DATE '2024-01-31'. Others are recognised only where a type is required.
constexpr std::string_view kTypeNames[] = {
    "BIGINT",   "BINARY",  "BLOB",   "BOOL",  "BOOLEAN",   "BYTEA",   "CHAR",    "CHARACTER", "CLOB",    "DATE",
    "DATETIME", "DECIMAL", "DOUBLE", "FLOAT", "INT",       "INTEGER", "JSON",    "REAL",      "NUMERIC", "UUID",
    "SMALLINT", "STRING",  "TEXT",   "TIME",  "TIMESTAMP", "TINYINT", "VARCHAR", "VARBINARY",
};

// Functions with keywords between their arguments.
constexpr std::string_view kSpecialForms[] = {"CONVERT",  "EXISTS",    "EXTRACT", "OVERLAY",
                                              "POSITION", "SUBSTRING", "TRIM"};

// Changes ASCII letters only, independent of the locale: 'a' is 97 and becomes 65, 'A'. Bytes of
// multi-byte characters stay as they are.
std::string upper(std::string_view word) {
  std::string text(word);
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c -= 32;
  return text;
}

// Quoted names never match, because their kind isn't Word. So a quoted "date" is a name even where
// DATE would start a literal.
template <class Words>
bool is_one_of(const SqlToken& token, const Words& words) {
  return token.kind == SqlToken::Kind::Word &&
         std::ranges::any_of(words, [&](std::string_view word) { return equal_ignoring_case(token.text, word); });
}

// Adding children through here keeps depth right: one more than the deepest child. expression()
// compares it with kMaxDepth, so a child pushed directly into args would escape that limit. The
// depth is read before the child is moved away.
void adopt(Node& parent, Node child) {
  parent.depth = std::max(parent.depth, child.depth + 1);
  parent.args.push_back(std::move(child));
}

template <class... Children>
Node make(Node::Kind kind, std::string text, Children... children) {
  Node node{kind, std::move(text)};
  node.args.reserve(sizeof...(children));
  (adopt(node, std::move(children)), ...);
  return node;
}

// Operator precedence parser (Pratt). Doesn't backtrack, except over the name of a type.
class Parser {
 public:
  Parser(std::string_view text, std::vector<SqlToken> tokens, size_t columns_before)
      : text_(text), tokens_(std::move(tokens)), columns_before_(columns_before) {}

  Result<Parsed> run() {
    Node tree = TRY(expression());
    if (is_sign(";") && peek(1).kind == SqlToken::Kind::End) ++at_;
    return Parsed{std::move(tree), peek(), position_text(text_, peek().begin, columns_before_)};
  }

 private:
  // A higher number binds tighter. Operators made of signs bring their precedence with their
  // token, on the same scale. kZone is just above kTimes, so that the operand of a leading minus,
  // read with kTimes, still includes a following AT TIME ZONE or COLLATE.
  enum Precedence {
    kOr = 5,
    kAnd = 10,
    kNot = 15,
    kIs = 17,
    kLike = 19,
    kCompare = 20,
    kXor = 24,
    kTimes = 40,
    kZone = 41
  };

  // Looking past the end gives the last token again, so lookahead needs no bounds check. Loops
  // such as the one in skip_brackets() rely on that token being End.
  const SqlToken& peek(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }
  bool is_word(std::string_view word, size_t ahead = 0) const {
    return peek(ahead).kind == SqlToken::Kind::Word && equal_ignoring_case(peek(ahead).text, word);
  }
  bool is_sign(std::string_view sign, size_t ahead = 0) const {
    return peek(ahead).kind == SqlToken::Kind::Sign && peek(ahead).text == sign;
  }
  // The cursor moves only on a match. The incremented at_ is at least 1 and therefore converts to
  // true.
  bool take_word(std::string_view word) { return is_word(word) && ++at_; }
  bool take_sign(std::string_view sign) { return is_sign(sign) && ++at_; }

  // Reports the position of the current token, so it has to be called before the offending token
  // is consumed.
  std::unexpected<Error> error(std::string_view what) const {
    return fail(kSyntaxError, fmt::format("{} {}", what, position_text(text_, peek().begin, columns_before_)));
  }
  std::unexpected<Error> expected(std::string_view what) const {
    auto found = peek().kind == SqlToken::Kind::End ? "EOF" : source(at_, at_ + 1);
    return error(fmt::format("Expected: {}, found: {}", what, found));
  }
  Result<> expect_word(std::string_view word) {
    if (!take_word(word)) return expected(word);
    return {};
  }
  Result<> expect_sign(std::string_view sign) {
    if (!take_sign(sign)) return expected(sign);
    return {};
  }

  // The source text of the tokens [from, to).
  std::string_view source(size_t from, size_t to) const {
    // Copies everything between the two tokens, including spaces and comments. The range must not
    // be empty, as the token before `to` gives the end.
    return text_.substr(tokens_[from].begin, tokens_[to - 1].end - tokens_[from].begin);
  }
  Node refused_since(size_t from) const { return {Node::Kind::Refused, std::string(source(from, at_))}; }

  // Skips from an opening bracket to after the matching closing one.
  Result<> skip_brackets() {
    // Must start at "(": with any other token, open stays 0 and the loop ends after that one
    // token. Brackets inside string literals don't count, since a literal is a single token. There
    // is no recursion, so the contents aren't subject to kMaxNesting.
    int open = 0;
    do {
      if (peek().kind == SqlToken::Kind::End) return expected(")");
      if (is_sign("(")) ++open;
      if (is_sign(")")) --open;
      ++at_;
    } while (open > 0);
    return {};
  }

  // Reads an operand and all following operators that bind tighter than `least`. An operator of
  // equal precedence ends the loop, which groups to the left: in a - b - c, the right side of the
  // first minus stops at the second one, and the caller's loop then continues with (a - b) as its
  // left side.
  Result<Node> expression(int least = 0) {
    // The outermost call counts as a level too: 49 brackets around a name make 50 calls and pass,
    // 50 brackets fail. This bounds the recursion of the parser itself.
    if (nested_ == kMaxNesting) return error("recursion limit exceeded");
    ++nested_;
    Node left = TRY(prefix());
    for (int precedence; (precedence = infix_precedence()) > least;) {
      left = TRY(infix(std::move(left), precedence));
      // A chain such as a + a + a is read in this loop without nesting, yet each step puts the
      // tree so far below a new node. Checking at every step keeps the depth bounded for whatever
      // recurses over the tree, such as its destruction.
      if (left.depth > kMaxDepth) return error("recursion limit exceeded");
    }
    // Not reached when an error returns early. That is harmless because such an error ends the
    // whole parse; type(), whose errors typed_text() ignores, never gets here.
    --nested_;
    return left;
  }

  // Precedence of the next operator; 0 if there is none.
  int infix_precedence(size_t ahead = 0) const {
    const SqlToken& token = peek(ahead);
    if (token.kind == SqlToken::Kind::Sign) return token.precedence;
    if (token.kind != SqlToken::Kind::Word) return 0;
    if (is_word("AND", ahead)) return kAnd;
    if (is_word("OR", ahead)) return kOr;
    // NOT is an operator here only in front of IN, BETWEEN or a word like LIKE. `negated` adds 1
    // to the lookahead if NOT is there, so the same tests serve both forms.
    bool negated = is_word("NOT", ahead);
    const SqlToken& word = peek(ahead + negated);
    if (is_one_of(word, std::initializer_list<std::string_view>{"IN", "BETWEEN"})) return kCompare;
    if (is_one_of(word, std::initializer_list<std::string_view>{"LIKE", "ILIKE", "SIMILAR", "REGEXP", "RLIKE"}))
      return kLike;
    if (negated) return 0;
    if (is_word("IS", ahead)) return kIs;
    if (is_word("XOR", ahead)) return kXor;
    if (is_word("DIV", ahead)) return kTimes;
    if (is_word("COLLATE", ahead) || (is_word("AT", ahead) && is_word("TIME", ahead + 1))) return kZone;
    return 0;
  }

  // The current token must be the operator to which infix_precedence() gave this precedence. Takes
  // over the left operand and returns the combined node.
  Result<Node> infix(Node left, int precedence) {
    if (precedence == kAnd || precedence == kOr) {
      ++at_;
      Node right = TRY(expression(precedence));
      auto kind = precedence == kAnd ? Node::Kind::And : Node::Kind::Or;
      // Chains of the same operator share one node: a OR b OR c becomes one Or with three
      // arguments. So their depth doesn't grow with their length. A bracketed group is of kind
      // Nested and is not merged.
      if (left.kind != kind) left = make(kind, "", std::move(left));
      adopt(left, std::move(right));
      return left;
    }
    if (peek().kind == SqlToken::Kind::Sign) return sign_infix(std::move(left), precedence);
    if (take_word("IS")) return is_test(std::move(left));
    if (is_word("AT") || is_word("COLLATE")) {
      std::string what = take_word("COLLATE") ? "COLLATE" : (at_ += 1, "AT TIME ZONE");
      if (what[0] == 'A') {
        TRY(expect_word("TIME"));
        TRY(expect_word("ZONE"));
      }
      Node right = TRY(expression(precedence));
      return Node{Node::Kind::Refused, fmt::format("{} {} {}", print(left), what, print(right))};
    }
    bool negated = take_word("NOT");
    std::string word = upper(peek().text);
    ++at_;
    if (word == "IN") return in(std::move(left), negated);
    if (word == "BETWEEN") {
      // kCompare stops the lower bound before AND, which has precedence 10 and belongs to BETWEEN.
      // The upper bound stops at the next AND likewise: in a BETWEEN 1 AND 2 + 3 AND c, it is 2 +
      // 3, and c belongs to an And around the whole.
      Node low = TRY(expression(kCompare));
      TRY(expect_word("AND"));
      Node high = TRY(expression(kCompare));
      Node node = make(Node::Kind::Between, "", std::move(left), std::move(low), std::move(high));
      node.negated = negated;
      return node;
    }
    if (word == "LIKE" || word == "ILIKE") {
      Node pattern = TRY(expression(kLike));
      Node node = make(Node::Kind::Like, word, std::move(left), std::move(pattern));
      node.negated = negated;
      if (take_word("ESCAPE")) {
        if (peek().kind != SqlToken::Kind::String) return expected("a string");
        adopt(node, text_literal());
      }
      return node;
    }
    if (word == "SIMILAR") {
      TRY(expect_word("TO"));
      word = "SIMILAR TO";
    }
    Node right = TRY(expression(precedence));
    // REGEXP, RLIKE and SIMILAR TO have the precedence of LIKE and are refused. XOR and DIV are
    // left over and become Binary.
    if (precedence == kLike)
      return Node{Node::Kind::Refused,
                  fmt::format("{} {}{} {}", print(left), negated ? "NOT " : "", word, print(right))};
    return make(Node::Kind::Binary, word, std::move(left), std::move(right));
  }

  Result<Node> sign_infix(Node left, int precedence) {
    std::string sign(peek().text);
    ++at_;
    if (sign == "::") {
      Node node = make(Node::Kind::Cast, sign, std::move(left));
      node.type = TRY(type());
      return node;
    }
    if (sign == ".") return member(std::move(left));
    if (sign == "[") return element(std::move(left));
    // The sign is already consumed, so ANY is the current token and its bracket the next one.
    // Without a bracket, any is an ordinary column name. The bracket may contain a subquery and is
    // therefore skipped, not parsed.
    if (precedence == kCompare && is_sign("(", 1) &&
        is_one_of(peek(), std::initializer_list<std::string_view>{"ANY", "ALL", "SOME"})) {
      size_t from = at_++;
      TRY(skip_brackets());
      return Node{Node::Kind::Refused, fmt::format("{} {} {}", print(left), sign, source(from, at_))};
    }
    Node right = TRY(expression(precedence));
    // Unifies spellings, so that users of the tree see only "=" and "<>".
    return make(Node::Kind::Binary, sign == "==" ? "=" : sign == "!=" ? "<>" : sign, std::move(left), std::move(right));
  }

  Result<Node> is_test(Node left) {
    bool negated = take_word("NOT");
    constexpr std::pair<std::string_view, Node::Kind> kTests[] = {
        {"NULL", Node::Kind::IsNull}, {"TRUE", Node::Kind::IsTrue}, {"FALSE", Node::Kind::IsFalse}};
    for (auto [word, kind] : kTests) {
      if (!take_word(word)) continue;
      Node node = make(kind, "", std::move(left));
      node.negated = negated;
      return node;
    }
    // `left` is still intact here, because the loop above moves it only when it returns.
    std::string text = print(left) + (negated ? " IS NOT " : " IS ");
    if (take_word("UNKNOWN")) return Node{Node::Kind::Refused, text + "UNKNOWN"};
    if (take_word("NORMALIZED")) return Node{Node::Kind::Refused, text + "NORMALIZED"};
    if (!take_word("DISTINCT")) return expected("[NOT] NULL | TRUE | FALSE | DISTINCT FROM after IS");
    TRY(expect_word("FROM"));
    return Node{Node::Kind::Refused, text + "DISTINCT FROM " + print(TRY(expression(kIs)))};
  }

  Result<Node> in(Node left, bool negated) {
    size_t from = at_;
    // If UNNEST is consumed, its bracket is the current token. Otherwise the lookahead of 1 looks
    // behind the opening bracket for a subquery. Either way, `from` still marks the start of the
    // text to keep.
    if (take_word("UNNEST") || is_word("SELECT", 1) || is_word("WITH", 1)) {
      if (!is_sign("(")) return expected("(");
      TRY(skip_brackets());
      return Node{Node::Kind::Refused,
                  fmt::format("{} {}IN {}", print(left), negated ? "NOT " : "", source(from, at_))};
    }
    TRY(expect_sign("("));
    Node node = make(Node::Kind::In, "", std::move(left));
    node.negated = negated;
    TRY(list(node, ")"));
    return node;
  }

  // Expressions separated by commas, and the closing bracket `end`.
  Result<> list(Node& parent, std::string_view end) {
    // Requires at least one expression, so "IN ()" is an error. Callers that allow an empty list
    // check for the closing bracket first.
    do adopt(parent, TRY(expression()));
    while (take_sign(","));
    return expect_sign(end);
  }

  Result<Node> member(Node left) {
    // A dot after a name extends its path: a.b.c is one Name with three names. After anything
    // else, such as a call or an element, the dot makes a Member node.
    bool is_path = left.kind == Node::Kind::Name;
    if (take_sign("*")) return Node{Node::Kind::Wildcard, print(left) + ".*"};
    // After a dot, quotes of any kind make a name.
    const SqlToken& token = peek();
    bool is_name = token.kind == SqlToken::Kind::Word || token.kind == SqlToken::Kind::QuotedName ||
                   token.kind == SqlToken::Kind::String;
    // Reads a single operand with prefix() instead of expression(), so that operators after it
    // apply to the whole member.
    if (!is_name) return make(Node::Kind::Member, "", std::move(left), TRY(prefix()));
    Name name{unquoted(token), token.quote};
    ++at_;
    if (is_path) {
      left.names.push_back(std::move(name));
      // A path has no child nodes, so its length stands in for the depth. This makes kMaxDepth
      // apply to a.a.a... as well.
      left.depth = static_cast<int>(left.names.size());
      return is_sign("(") ? call(std::move(left.names), at_ - 1) : std::move(left);
    }
    Node right{Node::Kind::Name};
    right.names.push_back(std::move(name));
    if (is_sign("(")) right = TRY(call(std::move(right.names), at_ - 1));
    return make(Node::Kind::Member, "", std::move(left), std::move(right));
  }

  Result<Node> element(Node left) {
    size_t from = at_;
    std::optional<Node> index;
    // The index is parsed before it is known whether this is a slice. If a ":" follows, only the
    // source text of the bounds is kept, and parsing them serves to find their end and their
    // errors. Bounds may be missing, as in [:2] or [1:].
    if (!is_sign(":")) index = TRY(expression());
    if (!is_sign(":")) {
      TRY(expect_sign("]"));
      return make(Node::Kind::Element, "", std::move(left), *std::move(index));
    }
    while (take_sign(":"))
      if (!is_sign("]") && !is_sign(":")) TRY(expression());
    Node node = make(Node::Kind::Slice, std::string(source(from, at_)), std::move(left));
    TRY(expect_sign("]"));
    return node;
  }

  Result<Node> prefix() {
    // The reference stays valid while the cursor moves on, as tokens_ is never changed after
    // construction. The case of "-", "+" and "~" relies on this.
    const SqlToken& token = peek();
    switch (token.kind) {
      case SqlToken::Kind::End: return expected("an expression");
      case SqlToken::Kind::Word: return word();
      case SqlToken::Kind::QuotedName: return name();
      case SqlToken::Kind::String: return text_literal();
      case SqlToken::Kind::Number: ++at_; return Node{Node::Kind::Number, std::string(token.text)};
      case SqlToken::Kind::Hex: ++at_; return Node{Node::Kind::Hex, std::string(token.text)};
      case SqlToken::Kind::OtherText: ++at_; return Node{Node::Kind::OtherText, std::string(token.text)};
      case SqlToken::Kind::Sign: break;
    }
    if (take_sign("*")) return Node{Node::Kind::Wildcard, "*"};
    if (is_sign("-") || is_sign("+") || is_sign("~")) {
      ++at_;
      return make(Node::Kind::Prefix, std::string(token.text), TRY(expression(kTimes)));
    }
    if (take_sign("[")) {
      Node array{Node::Kind::Array};
      // list() would reject an empty array.
      if (!take_sign("]")) TRY(list(array, "]"));
      return array;
    }
    if (!is_sign("(")) return expected("an expression");
    size_t from = at_;
    if (is_word("SELECT", 1) || is_word("WITH", 1)) {
      TRY(skip_brackets());
      return refused_since(from);
    }
    ++at_;
    Node nested{Node::Kind::Nested};
    TRY(list(nested, ")"));
    // One expression in brackets stays visible as Nested. Several, as in (a, b), form a tuple,
    // which is refused with its source text.
    return nested.args.size() == 1 ? std::move(nested) : refused_since(from);
  }

  // The current token must be a string; both callers have checked this.
  Node text_literal() {
    const SqlToken& token = tokens_[at_++];
    Node node{Node::Kind::String, unquoted(token)};
    node.quote = token.quote;
    return node;
  }

  Result<Node> name() {
    const SqlToken& token = tokens_[at_++];
    Node node{Node::Kind::Name};
    node.names.push_back({unquoted(token), token.quote});
    return is_sign("(") ? call(std::move(node.names), at_ - 1) : std::move(node);
  }

  // Keywords are not reserved: where one can't have its usual meaning, it is a name. So a column may be called "case".
  Result<Node> word() {
    size_t from = at_;
    // Has to come first: it decides whether a word like DATE begins a literal, and restores the
    // cursor if not. Then `from` and the lookahead below still refer to this word.
    if (auto type = typed_text()) {
      Node node = make(Node::Kind::TypedText, "", TRY(prefix()));
      node.type = std::move(type);
      return node;
    }
    if (take_word("NOT")) return make(Node::Kind::Prefix, "NOT", TRY(expression(kNot)));
    if (take_word("TRUE")) return Node{Node::Kind::True};
    if (take_word("FALSE")) return Node{Node::Kind::False};
    if (take_word("NULL")) return Node{Node::Kind::Null};
    const SqlToken& next = peek(1);
    if (is_word("INTERVAL") && (next.kind == SqlToken::Kind::String || next.kind == SqlToken::Kind::Number)) {
      at_ += 2;
      constexpr std::string_view kUnits[] = {"YEAR", "MONTH", "WEEK", "DAY", "HOUR", "MINUTE", "SECOND"};
      if (is_one_of(peek(), kUnits)) ++at_;
      return refused_since(from);
    }
    if (is_word("ARRAY") && is_sign("[", 1)) {
      // Skips only the word; prefix() then reads the bracket, so ARRAY[1] and [1] give the same
      // tree.
      ++at_;
      return prefix();
    }
    // True if the next token shows that this word is an operand already: the end, an operator, or
    // a sign other than "(". So in "case = 1" case is a column, while in "case when a" WHEN is no
    // operator and a CASE expression begins.
    bool is_operand = next.kind == SqlToken::Kind::End || (next.kind == SqlToken::Kind::Sign && next.text != "(") ||
                      infix_precedence(1) > 0;
    if (is_word("CASE") && !is_operand) return case_when();
    if (is_sign("(", 1)) {
      if (is_one_of(peek(), std::initializer_list<std::string_view>{"CAST", "TRY_CAST", "SAFE_CAST"})) return cast();
      if (is_one_of(peek(), kSpecialForms)) {
        ++at_;
        TRY(skip_brackets());
        return refused_since(from);
      }
    }
    return name();
  }

  // The parts are parsed, so errors in them are found, and put together again with print(). Only
  // the resulting text is kept. The optional operand between CASE and the first WHEN is printed
  // with them.
  Result<Node> case_when() {
    ++at_;
    std::string text = "CASE";
    if (!is_word("WHEN")) text += " " + print(TRY(expression()));
    do {
      TRY(expect_word("WHEN"));
      text += " WHEN " + print(TRY(expression()));
      TRY(expect_word("THEN"));
      text += " THEN " + print(TRY(expression()));
    } while (is_word("WHEN"));
    if (take_word("ELSE")) text += " ELSE " + print(TRY(expression()));
    TRY(expect_word("END"));
    return Node{Node::Kind::Refused, text + " END"};
  }

  Result<Node> cast() {
    std::string function = upper(tokens_[at_].text);
    // Skips the function's name and the "(" that word() has seen behind it.
    at_ += 2;
    Node node = make(Node::Kind::Cast, std::move(function), TRY(expression()));
    TRY(expect_word("AS"));
    node.type = TRY(type());
    if (take_word("FORMAT")) TRY(expression());
    TRY(expect_sign(")"));
    return node;
  }

  // Arguments of a function call; the next token is "(". `from` is the last token of the function's name.
  Result<Node> call(std::vector<Name> names, size_t from) {
    ++at_;
    Node node{Node::Kind::Call};
    node.names = std::move(names);
    // Aggregate and window functions have keywords within and after their arguments. They are parsed only to be
    // rejected as a whole.
    bool special = is_one_of(peek(), std::initializer_list<std::string_view>{"DISTINCT", "ALL"}) &&
                   peek(1).kind != SqlToken::Kind::Sign && ++at_;
    if (!is_sign(")")) do {
        if (peek().kind == SqlToken::Kind::Word && is_sign("=>", 1)) {
          std::string name(peek().text);
          at_ += 2;
          adopt(node, make(Node::Kind::NamedArgument, std::move(name), TRY(expression())));
        } else {
          adopt(node, TRY(expression()));
        }
      } while (take_sign(","));
    // A word after the arguments begins something like ORDER BY b. Everything up to the closing
    // bracket is skipped, and inner brackets are skipped as pairs so that theirs isn't taken for
    // the end of the call.
    while (peek().kind == SqlToken::Kind::Word) {
      special = true;
      while (!is_sign(")") && !is_sign("(") && peek().kind != SqlToken::Kind::End) ++at_;
      if (is_sign("(")) TRY(skip_brackets());
    }
    TRY(expect_sign(")"));
    constexpr std::string_view kClauses[] = {"OVER", "FILTER", "WITHIN"};
    // Several clauses may follow each other, as in FILTER (...) OVER (...). Each consists of
    // words, then possibly a bracket.
    while (is_one_of(peek(), kClauses)) {
      special = true;
      while (peek().kind == SqlToken::Kind::Word) ++at_;
      if (is_sign("(")) TRY(skip_brackets());
    }
    return special ? refused_since(from) : std::move(node);
  }

  // The type, if a known one precedes a literal; otherwise null, and no token is consumed.
  std::shared_ptr<const Type> typed_text() {
    if (!is_one_of(peek(), kTypeNames)) return nullptr;
    size_t from = at_;
    // A failure only means that this is no typed literal. In date(a + b), type() fails at "+", the
    // cursor goes back, and word() reads a function call instead.
    auto found = type();
    if (found && (peek().kind == SqlToken::Kind::String || peek().kind == SqlToken::Kind::Number)) return *found;
    at_ = from;
    return nullptr;
  }

  Result<std::shared_ptr<const Type>> type() {
    if (peek().kind != SqlToken::Kind::Word && peek().kind != SqlToken::Kind::QuotedName)
      return expected("a data type name");
    Type type{std::string(peek().text)};
    // Known types are stored in upper case, others as written.
    if (std::string known = upper(type.name); std::ranges::find(kTypeNames, known) != std::end(kTypeNames))
      type.name = known;
    ++at_;
    if (type.name == "DOUBLE" && take_word("PRECISION")) type.name += " PRECISION";
    if (type.name.starts_with("CHAR") && take_word("VARYING")) type.name += " VARYING";
    if (take_sign("(")) {
      do {
        // Permits empty brackets.
        if (is_sign(")")) break;
        std::string sign = take_sign("-") ? "-" : "";
        if (peek().kind == SqlToken::Kind::End || peek().kind == SqlToken::Kind::Sign) return expected("a number");
        type.arguments.push_back(sign + std::string(tokens_[at_++].text));
      } while (take_sign(","));
      TRY(expect_sign(")"));
    }
    if (take_word("UNSIGNED")) type.suffix = " UNSIGNED";
    // Looks ahead for TIME before consuming anything, so that a WITH or WITHOUT that doesn't
    // belong to the type is left to the caller.
    if ((is_word("WITH") || is_word("WITHOUT")) && is_word("TIME", 1)) {
      type.suffix = " " + upper(tokens_[at_].text) + " TIME ZONE";
      at_ += 2;
      TRY(expect_word("ZONE"));
    }
    return std::make_shared<const Type>(std::move(type));
  }

  std::string_view text_;
  std::vector<SqlToken> tokens_;
  size_t columns_before_;
  size_t at_ = 0;
  int nested_ = 0;
};

}  // namespace

// The tokenizer gets the same shift, so that its errors and those of the parser count columns
// alike. Tokens left after the expression are not an error here; the caller has to look at `rest`.
Result<Parsed> parse_expression(std::string_view text, size_t columns_before) {
  return Parser(text, TRY(tokenize(text, columns_before)), columns_before).run();
}

}  // namespace tamber::platform::sql
