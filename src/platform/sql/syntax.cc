/*
 * Turns a tree of SQL nodes back into text by recursion: the node's kind picks the spelling, the
 * children are printed the same way, and small helpers handle lists, names and quotes. Parentheses
 * come from Nested nodes and from kinds whose own syntax has them, not from precedence, so a tree
 * for a * (b + c) needs a Nested node around the sum. Neither the number of args nor the depth is
 * checked here, so a tree must have the shape that Node::Kind describes.
 */
#include "platform/sql/syntax.h"

#include <span>

namespace tamber::platform::sql {
namespace {

// Doubles each quote character inside the text, so that it doesn't end the literal: it's in single
// quotes becomes 'it''s'.
std::string quoted(std::string_view text, char quote) {
  std::string result(1, quote);
  for (char c : text) result.append(c == quote ? 2 : 1, c);
  return result + quote;
}

// Knows the first item by its address, so the items must lie in one contiguous container with
// data(), and the loop must take them by reference.
template <class Items, class Print>
std::string joined(const Items& items, std::string_view separator, Print&& print) {
  std::string text;
  for (const auto& item : items) {
    if (&item != items.data()) text += separator;
    text += print(item);
  }
  return text;
}

std::string print_all(std::span<const Node> nodes, std::string_view separator = ", ") {
  return joined(nodes, separator, [](const Node& node) { return print(node); });
}

std::string print_names(const std::vector<Name>& names) {
  return joined(names, ".", [](const Name& name) { return name.quote ? quoted(name.text, name.quote) : name.text; });
}

}  // namespace

std::string print(const Type& type) {
  std::string text = type.name;
  // DECIMAL with the arguments 10 and 2 gives DECIMAL(10,2); without arguments there are no
  // parentheses at all.
  if (!type.arguments.empty()) text += "(" + joined(type.arguments, ",", [](const auto& item) { return item; }) + ")";
  return text + type.suffix;
}

std::string print(const Node& node) {
  const auto& args = node.args;
  std::string_view negation = node.negated ? "NOT " : "";
  auto is = [&](std::string_view what) { return print(args[0]) + " IS " + std::string(negation).append(what); };
  // Ends with a space, ready for the right operand: a negated IN on a gives "a NOT IN ".
  auto operation = [&](std::string_view what) {
    return print(args[0]) + " " + std::string(negation).append(what) + " ";
  };
  switch (node.kind) {
    case Node::Kind::Name: return print_names(node.names);
    case Node::Kind::String: return quoted(node.text, node.quote);
    // The node doesn't keep which form the source had, so 0x1F is printed as X'1F' too.
    case Node::Kind::Hex: return "X" + quoted(node.text, '\'');
    case Node::Kind::True: return "true";
    case Node::Kind::False: return "false";
    case Node::Kind::Null: return "NULL";
    case Node::Kind::Number:
    case Node::Kind::OtherText:
    case Node::Kind::Wildcard:
    case Node::Kind::Refused: return node.text;
    case Node::Kind::TypedText: return print(*node.type) + " " + print(args[0]);
    case Node::Kind::Array: return "[" + print_all(args) + "]";
    case Node::Kind::Nested: return "(" + print(args[0]) + ")";
    case Node::Kind::And: return print_all(args, " AND ");
    case Node::Kind::Or: return print_all(args, " OR ");
    case Node::Kind::Prefix: return node.text + (node.text == "NOT" ? " " : "") + print(args[0]);
    case Node::Kind::Binary: return operation(node.text) + print(args[1]);
    case Node::Kind::IsNull: return is("NULL");
    case Node::Kind::IsTrue: return is("TRUE");
    case Node::Kind::IsFalse: return is("FALSE");
    // args[0] is the left operand, so the list starts at index 1: {a, 1, 2} gives a IN (1, 2).
    case Node::Kind::In: return operation("IN") + "(" + print_all(std::span(args).subspan(1)) + ")";
    case Node::Kind::Between: return operation("BETWEEN") + print(args[1]) + " AND " + print(args[2]);
    case Node::Kind::Like:
      return operation(node.text) + print(args[1]) + (args.size() > 2 ? " ESCAPE " + print(args[2]) : "");
    case Node::Kind::Cast:
      if (node.text == "::") return print(args[0]) + "::" + print(*node.type);
      return node.text + "(" + print(args[0]) + " AS " + print(*node.type) + ")";
    case Node::Kind::Call: return print_names(node.names) + "(" + print_all(args) + ")";
    case Node::Kind::NamedArgument: return node.text + " => " + print(args[0]);
    case Node::Kind::Member: return print(args[0]) + "." + print(args[1]);
    case Node::Kind::Element: return print(args[0]) + "[" + print(args[1]) + "]";
    case Node::Kind::Slice: return print(args[0]) + "[" + node.text + "]";
  }
  // Reached only if kind holds no enumerator. The switch has no default, so that compilers can
  // warn about a kind without a case.
  return {};
}

}  // namespace tamber::platform::sql
