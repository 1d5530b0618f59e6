#include "tamber-query/translate.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <charconv>

#include "platform/base/unicode.h"
#include "tamber-query/literal.h"

namespace tamber {
namespace {

using sql::Node;
using Kind = Node::Kind;

std::unexpected<Error> invalid(std::string message, std::source_location where = std::source_location::current()) {
  return fail(kInvalidInput, std::move(message), where);
}
std::unexpected<Error> unsupported(const Node& node, std::source_location where = std::source_location::current()) {
  return invalid(fmt::format("Expression '{}' is not supported SQL in tamber", print(node)), where);
}

template <class T>
std::optional<T> parse(std::string_view text) {
  T value{};
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

// Parses a number with a fraction or exponent, rounded as usual: too large ones become infinite, too small ones 0.
std::optional<double> parse_double(std::string_view text) {
  double value = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (end != text.data() + text.size() || error == std::errc::invalid_argument) return {};
  if (error == std::errc()) return value;
  auto exponent = text.find_first_of("eE");
  bool small = exponent == text.npos ? text.find_first_not_of("-0") == text.find('.')
                                     : text.substr(exponent + 1).starts_with('-');
  double most = small ? 0 : std::numeric_limits<double>::infinity();
  return text.starts_with('-') ? -most : most;
}

Result<ArrayPtr> number(const std::string& text) {
  if (auto value = parse<int64_t>(text)) return literal(*value)->value;
  if (auto value = parse_double(text)) return literal(*value)->value;
  return invalid(fmt::format("'{}' is not supported number value.", text));
}

// Parses a hex literal; null if a character is no hex digit. With an odd number of digits, the first one is a byte of
// its own.
ArrayPtr bytes(std::string_view digits) {
  std::string result;
  int half = digits.size() % 2 ? 0 : -1;
  for (char c : digits) {
    int digit = c >= '0' && c <= '9' ? c - '0' : ascii_lower(c) - 'a' + 10;
    if (digit < 0 || digit > 15) return make_nulls(binary(), 1);
    if (half < 0) {
      half = digit;
    } else {
      result += static_cast<char>(half << 4 | digit);
      half = -1;
    }
  }
  return make_text({result}, binary());
}

Result<ArrayPtr> value_of(const Node& node) {
  switch (node.kind) {
    case Kind::Number: return number(node.text);
    case Kind::String: return literal(node.text)->value;
    case Kind::Hex: return bytes(node.text);
    case Kind::True:
    case Kind::False: return literal(node.kind == Kind::True)->value;
    case Kind::Null: return null_literal()->value;
    default: return unsupported(node);
  }
}

bool is_value(const Node& node) {
  return node.kind == Kind::Number || node.kind == Kind::String || node.kind == Kind::Hex || node.kind == Kind::True ||
         node.kind == Kind::False || node.kind == Kind::Null || node.kind == Kind::OtherText;
}

Result<TypePtr> type_of(const sql::Type& type) {
  auto unsigned_or = [&](TypePtr with_sign, TypePtr without) {
    return type.suffix == " UNSIGNED" ? std::move(without) : std::move(with_sign);
  };
  const std::string& name = type.name;
  if (name == "TINYINT") return unsigned_or(int8(), uint8());
  if (name == "SMALLINT") return unsigned_or(int16(), uint16());
  if (name == "INT" || name == "INTEGER") return unsigned_or(int32(), uint32());
  if (name == "BIGINT") return unsigned_or(int64(), uint64());
  if (name == "FLOAT") return float32();
  if (name == "DOUBLE") return float64();
  if (name == "STRING") return utf8();
  if (name == "BINARY") return binary();
  if (name == "DATE") return date32();
  if (name == "BOOLEAN") return boolean();
  if (name == "TIMESTAMP" || name == "DATETIME") {
    if (!type.suffix.empty()) return invalid("Timezone not supported in timestamp");
    if (type.arguments.empty()) return timestamp(TimeUnit::Microsecond);
    constexpr std::string_view kDigits[] = {"0", "3", "6", "9"};
    auto unit = std::ranges::find(kDigits, type.arguments[0]);
    if (unit == std::end(kDigits)) return invalid("Unsupported datetime resolution: " + type.arguments[0]);
    return timestamp(static_cast<TimeUnit>(unit - kDigits));
  }
  if (name == "DECIMAL") {
    auto precision = type.arguments.size() == 2 ? parse<int>(type.arguments[0]) : std::nullopt;
    auto scale = type.arguments.size() == 2 ? parse<int>(type.arguments[1]) : std::nullopt;
    if (!precision || !scale) return invalid("Must provide precision and scale for decimal: " + print(type));
    if (*precision < 1 || *precision > 38 || std::abs(*scale) > 38)
      return invalid(fmt::format("{} has more digits than the 38 that a decimal holds", print(type)));
    return decimal128(static_cast<uint8_t>(*precision), static_cast<int8_t>(*scale));
  }
  constexpr std::string_view kSupported[] = {"int [unsigned]",
                                             "tinyint [unsigned]",
                                             "smallint [unsigned]",
                                             "bigint [unsigned]",
                                             "float",
                                             "double",
                                             "string",
                                             "binary",
                                             "date",
                                             "timestamp(precision)",
                                             "datetime(precision)",
                                             "decimal(precision,scale)",
                                             "boolean"};
  return invalid(fmt::format("Unsupported data type: {}. Supported types: {}", print(type), kSupported));
}

std::optional<Operator> operator_of(std::string_view sign) {
  constexpr std::pair<std::string_view, Operator> kOperators[] = {
      {"+", Operator::Add},          {"-", Operator::Subtract},  {"*", Operator::Multiply},
      {"/", Operator::Divide},       {"%", Operator::Remainder}, {"||", Operator::Concat},
      {"=", Operator::Equal},        {"<>", Operator::NotEqual}, {"<", Operator::Less},
      {"<=", Operator::LessOrEqual}, {">", Operator::Greater},   {">=", Operator::GreaterOrEqual}};
  for (auto [text, op] : kOperators)
    if (text == sign) return op;
  return {};
}

std::string exact_name(const sql::Name& name) { return name.quote ? name.text : ascii_lower(name.text); }

class Translator {
 public:
  explicit Translator(int64_t now) : now_(now) {}

  Result<ExpressionPtr> translate(const Node& node) {
    switch (node.kind) {
      case Kind::Name: return name(node);
      case Kind::TypedText: return typed_text(node);
      case Kind::Array: return array(node);
      case Kind::Nested: return translate(node.args[0]);
      case Kind::And: return all_of(TRY(all(node.args)));
      case Kind::Or: return any_of(TRY(all(node.args)));
      case Kind::Prefix: return prefix(node);
      case Kind::Binary: return operation(node);
      case Kind::IsNull: return test(Expression::Kind::IsNull, node);
      case Kind::IsTrue: return test(Expression::Kind::IsTrue, node);
      case Kind::IsFalse: return test(Expression::Kind::IsFalse, node);
      case Kind::In: return test(Expression::Kind::In, node);
      case Kind::Between: return test(Expression::Kind::Between, node);
      case Kind::Like: return like(node);
      case Kind::Cast: return converted(node);
      case Kind::Call: return function(node);
      case Kind::Member: return member(node);
      case Kind::Element: return element(node);
      case Kind::Slice: TRY(translate(node.args[0])); return invalid("Slice subscript is not supported");
      case Kind::NamedArgument:
      case Kind::Wildcard:
      case Kind::Refused: return unsupported(node);
      default: return literal(TRY(value_of(node)));
    }
  }

 private:
  Result<std::vector<ExpressionPtr>> all(const std::vector<Node>& nodes) {
    std::vector<ExpressionPtr> expressions;
    expressions.reserve(nodes.size());
    for (const Node& node : nodes) expressions.push_back(TRY(translate(node)));
    return expressions;
  }

  // Case is ignored only for the first name, and only without quotes.
  Result<ExpressionPtr> name(const Node& node) {
    std::string first = exact_name(node.names[0]);
    // All references to a column share one node.
    ExpressionPtr& known = columns_[first];
    if (!known) known = column(first);
    auto result = known;
    for (const auto& part : std::span(node.names).subspan(1)) result = get_field(std::move(result), part.text);
    return result;
  }

  Result<ExpressionPtr> typed_text(const Node& node) {
    if (node.args[0].kind != Kind::String) return fail(kInternal, "Expected option to have value");
    auto type = TRY(type_of(*node.type));
    return cast_to(literal(node.args[0].text), std::move(type));
  }

  Result<ExpressionPtr> array(const Node& node) {
    std::vector<ArrayPtr> items;
    TypePtr first = null_type();  // the type of the first item that isn't null
    for (const Node& item : node.args) {
      bool is_negative = item.kind == Kind::Prefix && item.text == "-";
      const Node& value = is_negative ? item.args[0] : item;
      if (is_negative ? value.kind != Kind::Number : !is_value(value))
        return invalid(fmt::format("Expected a literal value in array, instead got {} at position {}", print(value),
                                   items.size()));
      items.push_back(TRY(is_negative ? number("-" + value.text) : value_of(value)));
      if (first->id == TypeId::Null) first = items.back()->type;
      if (*items.back()->type != *first) {
        auto coerced = coerce_value(items.back(), first);
        if (!coerced)
          return invalid(fmt::format("Array expressions must have a consistent datatype. Expected: {}, got: {}",
                                     first->display(), items.back()->type->display()));
        items.back() = std::move(coerced);
      }
    }
    for (ArrayPtr& item : items)
      if (item->type->id == TypeId::Null) item = make_nulls(first, 1);
    auto values = items.empty() ? make_nulls(null_type(), 0) : TRY(concat(items));
    auto type = list(item_field(values->type));
    Buffer offsets = Buffer::adopt(std::vector{0, static_cast<int32_t>(values->length)});
    return literal(make_list(std::move(type), 1, std::move(offsets), std::move(values)));
  }

  Result<ExpressionPtr> prefix(const Node& node) {
    const Node& operand = node.args[0];
    if (node.text == "NOT" || node.text == "~") return negation(TRY(translate(operand)));
    if (node.text != "-") return invalid("Unary operator 'Plus' is not supported");
    if (operand.kind == Kind::Number) {
      if (auto value = parse<int64_t>(operand.text)) return literal(-*value);
      if (auto value = parse_double(operand.text)) return literal(-*value);
      return invalid("negative operator can be only applied to integer and float operands, got: " + operand.text);
    }
    auto value = TRY(translate(operand));
    return std::make_shared<const Expression>(Expression{.kind = Expression::Kind::Negate, .args = {value}});
  }

  Result<ExpressionPtr> operation(const Node& node) {
    auto left = TRY(translate(node.args[0]));
    auto op = operator_of(node.text);
    if (!op) return invalid(fmt::format("Operator {} is not supported", node.text));
    return platform::binary(*op, std::move(left), TRY(translate(node.args[1])));
  }

  Result<ExpressionPtr> test(Expression::Kind kind, const Node& node) {
    auto args = TRY(all(node.args));
    return std::make_shared<const Expression>(
        Expression{.kind = kind, .negated = node.negated, .args = std::move(args)});
  }

  Result<ExpressionPtr> like(const Node& node) {
    auto operand = TRY(translate(node.args[0]));
    auto pattern = TRY(translate(node.args[1]));
    std::optional<char32_t> escape;
    if (size_t at = 0; node.args.size() > 2 && !node.args[2].text.empty())
      escape = next_character(node.args[2].text, at);
    return std::make_shared<const Expression>(Expression{.kind = Expression::Kind::Like,
                                                         .negated = node.negated,
                                                         .ignore_case = node.text == "ILIKE",
                                                         .escape = escape,
                                                         .args = {std::move(operand), std::move(pattern)}});
  }

  Result<ExpressionPtr> converted(const Node& node) {
    auto operand = TRY(translate(node.args[0]));
    auto type = TRY(type_of(*node.type));
    return cast_to(keep_digits(std::move(operand), node.args[0].text, type), type);
  }

  Result<ExpressionPtr> function(const Node& node) {
    if (node.names[0].text == "is_valid") {
      if (node.names.size() > 1) {
        std::vector<std::string> parts;
        for (const auto& name : node.names) parts.push_back(name.text);
        return invalid(fmt::format("Function name must have 1 part, got: {}", parts));
      }
      if (node.args.empty()) return invalid("Unsupported function args: ()");
      if (node.args[0].kind == Kind::Wildcard || node.args[0].kind == Kind::NamedArgument)
        return invalid("Unsupported function args: " + print(node.args[0]));
      return is_not_null(TRY(translate(node.args[0])));
    }
    std::string name;
    for (const auto& part : node.names) name += (name.empty() ? "" : ".") + exact_name(part);
    auto args = TRY(all(node.args));
    if (name == "now" && args.empty()) {
      // A cast, like DATE '…': it is converted to a common type with the column beside it, and doesn't take the
      // column's type like a literal.
      auto type = timestamp(TimeUnit::Nanosecond, "+00:00");
      return cast_to(literal(make_fixed(type, std::vector{now_})), type);
    }
    return call(std::move(name), std::move(args));
  }

  Result<ExpressionPtr> member(const Node& node) {
    auto parent = TRY(translate(node.args[0]));
    if (node.args[1].kind != Kind::Name)
      return invalid("Only dot notation or index access is supported for field access");
    return get_field(std::move(parent), node.args[1].names[0].text);
  }

  Result<ExpressionPtr> element(const Node& node) {
    auto parent = TRY(translate(node.args[0]));
    if (node.args[1].kind == Kind::String) return get_field(std::move(parent), node.args[1].text);
    auto index = TRY(translate(node.args[1]));
    return call("array_element", {std::move(parent), std::move(index)});
  }

  int64_t now_;
  std::unordered_map<std::string, ExpressionPtr> columns_;
};

}  // namespace

Result<ExpressionPtr> translate(const Node& node, int64_t now) { return Translator(now).translate(node); }

}  // namespace tamber
