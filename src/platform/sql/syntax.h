// Syntax tree (AST) of SQL expressions, before names and types are resolved.
#pragma once

#include <memory>
#include <string>
#include <vector>

namespace tamber::platform::sql {

struct Name {
  std::string text;
  char quote = 0;  // ` or ", or none
};

struct Type {
  std::string name;                         // in upper case when SQL knows it: "INT", "DOUBLE PRECISION"
  std::vector<std::string> arguments = {};  // "10" and "2" of DECIMAL(10, 2)
  std::string suffix = {};                  // " UNSIGNED", " WITH TIME ZONE", "[]"
};

struct Node {
  enum class Kind {
    Name,    // names: a, or a.b.c
    Number,  // text
    String,  // text without its quotes, quote
    Hex,     // text: the digits
    True,
    False,
    Null,
    OtherText,  // text: a literal of an unsupported form, as written
    TypedText,  // type args[0]: DATE '2024-01-31'
    Array,      // [args…]
    Nested,     // (args[0])
    And,        // args, two or more
    Or,
    Prefix,  // text args[0]
    Binary,  // args[0] text args[1]
    IsNull,  // args[0]; the forms with NOT are negated
    IsTrue,
    IsFalse,
    In,             // args[0] in args[1…]
    Between,        // args[0] between args[1] and args[2]
    Like,           // args[0] text args[1], where text is LIKE or ILIKE; args[2] is the escape, if there is one
    Cast,           // args[0] to type; text is the function's name or "::"
    Call,           // names(args…)
    NamedArgument,  // text => args[0]
    Member,         // args[0].args[1]
    Element,        // args[0][args[1]]
    Slice,          // args[0][text]
    Wildcard,       // text
    Refused,        // text: valid SQL that is not supported, as written
  };

  Kind kind;
  std::string text = {};
  std::vector<Node> args = {};
  std::vector<Name> names = {};
  std::shared_ptr<const Type> type = {};
  char quote = 0;
  bool negated = false;
  int depth = 1;  // of this subtree; limited, so that code may recurse over it
};

// Prints SQL text, with keywords in upper case and single spaces.
std::string print(const Node& node);
std::string print(const Type& type);

}  // namespace tamber::platform::sql
