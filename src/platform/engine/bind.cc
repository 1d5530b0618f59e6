// Binder: one pass over an expression resolves columns, types and functions and folds constants. simplify() returns the
// rewritten source of that pass.
#include <fmt/format.h>

#include "platform/arrow/calendar.h"
#include "platform/base/ascii.h"
#include "platform/base/unicode.h"
#include "platform/engine/and_or.h"
#include "platform/engine/function.h"
#include "platform/engine/like.h"
#include "platform/engine/plan.h"
#include "platform/engine/text_limit.h"
#include "platform/engine/types.h"
#include "platform/engine/value_set.h"

namespace tamber::platform {
namespace {

using Kind = Expression::Kind;
using Bound = BoundExpressionPtr;

// Looks at the source, not the class: folding replaces a node by one whose source is a literal.
// Check this before calling value_of() or reading its row 0.
bool is_literal(const Bound& bound) { return bound->source()->kind == Kind::Literal; }
const ArrayPtr& value_of(const Bound& bound) { return bound->source()->value; }
bool is_null_literal(const Bound& bound) { return is_literal(bound) && value_of(bound)->is_null(0); }
// An untyped NULL is a valid condition whose answer is unknown, so the Null type passes too.
// chain() and the others convert it to boolean before they use its bits.
bool is_condition(const TypePtr& type) { return type->id == TypeId::Null || plain_type(type)->id == TypeId::Boolean; }

// Whether SQL without backquotes reads the name `field` as `name`: in lower case, and up to the first blank or sign.
bool lacks_backquotes(std::string_view field, std::string_view name) {
  // For the name `order`, the field "Order Date" matches, since a blank follows the prefix, but
  // "Orders" doesn't, since a letter follows.
  if (name.empty() || !equal_ignoring_case(field.substr(0, name.size()), name)) return false;
  if (field.size() == name.size()) return true;
  char next = field[name.size()];
  // Where char is signed, bytes of non-ASCII characters are negative, so they don't count as the
  // end of a name.
  return next > 0 && next != '_' && !is_digit(next) && !is_ascii_letter(next);
}

// Finds its column by position, so a batch must have its columns in the order of the schema that
// the expression was bound to.
class ColumnReader final : public BoundExpression {
 public:
  ColumnReader(ExpressionPtr source, const ArrowField& field, size_t index)
      : BoundExpression(std::move(source), field.type, field.nullable), index_(index) {}
  Result<Datum> evaluate(const RecordBatch& batch) const override { return Datum{batch.columns[index_]}; }
  std::optional<size_t> column_index() const override { return index_; }

 private:
  size_t index_;
};

class Constant final : public BoundExpression {
 public:
  explicit Constant(const ExpressionPtr& source)
      : BoundExpression(source, source->value->type, source->value->is_null(0)) {}
  Result<Datum> evaluate(const RecordBatch&) const override { return Datum::value(source()->value); }
};

// An operation on the values of its arguments.
class Computed final : public BoundExpression {
 public:
  using Run = std::function<Result<Datum>(std::span<const Datum> values, size_t rows)>;
  // How dictionary columns are passed to the function. ByEntry: it runs on the entries if they are fewer than the rows;
  // it must treat each row alone and return null for null. Decoded: as plain values. Kept: as they are.
  enum class Dictionaries { ByEntry, Decoded, Kept };

  Computed(ExpressionPtr source, TypePtr type, bool nullable, std::vector<Bound> args, Dictionaries dictionaries,
           Run run)
      : BoundExpression(std::move(source), std::move(type), nullable),
        args_(std::move(args)),
        dictionaries_(dictionaries),
        run_(std::move(run)) {}

  // Evaluates the arguments, then runs the function in one of two ways. If the sole argument that
  // varies by row is a dictionary column, the function may run once per entry, and the answers are
  // spread over the rows. Otherwise, or if that fails, dictionaries are decoded unless they are
  // Kept, and the function runs on the rows.
  Result<Datum> evaluate(const RecordBatch& batch) const override {
    std::vector<Datum> values;
    values.reserve(args_.size());
    size_t columns = 0;
    ArrayPtr keys;
    for (const auto& arg : args_) {
      values.push_back(TRY(arg->evaluate(batch)));
      const Datum& value = values.back();
      if (value.repeated) continue;
      // Counts plain columns too. With a second column the entries of a dictionary would no longer
      // line up with the other values, so the shortcut needs exactly one.
      ++columns;
      // With 1,000 rows and 10 entries the function handles 10 values. With more entries than rows
      // the shortcut would cost more than it saves.
      if (value.array->type->id == TypeId::Dictionary && value.array->dictionary->length < value.array->length)
        keys = value.array;
    }
    if (keys && columns == 1 && dictionaries_ == Dictionaries::ByEntry) {
      // On failure use the rows instead: the entry that failed, or that has most of the text, may be unused.
      if (auto answers = run_entries(values, keys)) return answers;
    }
    for (Datum& value : values) {
      if (value.array->type->id != TypeId::Dictionary || dictionaries_ == Dictionaries::Kept) continue;
      // The count comes before the cast, so if it fails, no text has been copied out for the rows
      // yet.
      TRY(count_entries(*value.array->dictionary, *value.array));
      value.array = TRY(cast(value.array, value.array->type->value));
    }
    return run_(values, batch.num_rows);
  }

 private:
  // Takes the values by copy, because evaluate() still needs the original ones if this fails. The
  // dictionary stands in for the column, so the function sees as many rows as there are entries,
  // and scalars stay as they are.
  Result<Datum> run_entries(std::vector<Datum> values, const ArrayPtr& keys) const {
    for (Datum& value : values)
      if (value.array == keys) value.array = keys->dictionary;
    auto answers = TRY(TRY(run_(values, keys->dictionary->length)).expand(keys->dictionary->length));
    // Boolean answers have a fixed size and go through a table of bytes. Other types are gathered
    // by key, after their text has been counted.
    if (answers->type->id == TypeId::Boolean) return Datum{look_up(*answers, *keys)};
    TRY(count_entries(*answers, *keys));
    // Presents the keys as a plain integer column. Its validity is that of the rows, so a row with
    // a null key gets a null answer.
    return Datum{TRY(take(*answers, *make_fixed(keys->type->key, keys->length, keys->values, keys->validity)))};
  }

  // Counts an entry's text for each row that uses it.
  static Result<> count_entries(const Array& entries, const Array& keys) {
    // An entry between offsets 10 and 14 that three rows use adds 12 bytes. Null rows are skipped,
    // since their keys may point outside the offsets.
    auto count = [&]<class Offset>(std::span<const Offset> offsets) {
      size_t bytes = 0;
      visit_width(*byte_width(*keys.type), [&]<class Key>(Key) {
        auto rows = keys.as<Key>();
        for (size_t i = 0; i < rows.size(); ++i)
          if (keys.is_valid(i)) bytes += offsets[size_t(rows[i]) + 1] - offsets[rows[i]];
      });
      return count_texts(bytes);
    };
    switch (layout_of(*entries.type)) {
      case Layout::Bytes32: return count(entries.offsets<int32_t>());
      case Layout::Bytes64: return count(entries.offsets<int64_t>());
      default: return {};
    }
  }

  // Looks up the result of each row's entry.
  static ArrayPtr look_up(const Array& answers, const Array& keys) {
    // A row is null if its key is null or if the answer for its entry is null. The second lookup
    // is needed only if some answer is null.
    Bitmap valid = keys.validity;
    if (answers.null_count() > 0) valid = bitmap_and(valid, look_up(answers.validity, keys));
    return make_boolean(look_up(answers.bits, keys), std::move(valid));
  }
  static Bitmap look_up(const Bitmap& answers, const Array& keys) {
    // One more, since keys under nulls may be out of range.
    std::vector<uint8_t> table(answers.length() + 1);
    // Spreads the bits into bytes, so that the loop below reads a key's answer without shifts or
    // branches. The additional last slot stays 0.
    answers.for_each_set([&](size_t i) { table[i] = 1; });
    BitmapBuilder bits(keys.length);
    visit_width(*byte_width(*keys.type), [&]<class Key>(Key) {
      auto rows = keys.as<Key>();
      for (size_t i = 0; i < rows.size(); i += 64) {
        uint64_t word = 0;
        // Builds one word for up to 64 rows; the last word may hold fewer. With 3 entries, a stray
        // key of 9 is clamped to slot 3 and reads 0, and a negative key becomes a huge unsigned
        // number and ends there too.
        size_t count = std::min<size_t>(64, rows.size() - i);
        for (size_t j = 0; j < count; ++j)
          word |= uint64_t(table[std::min<size_t>(rows[i + j], answers.length())]) << j;
        bits.append_word(word, count);
      }
    });
    return std::move(bits).finish();
  }

  std::vector<Bound> args_;
  Dictionaries dictionaries_;
  Run run_;
};
using enum Computed::Dictionaries;

Bound constant(ArrayPtr value) { return std::make_shared<const Constant>(literal(std::move(value))); }

// Relies on the order of Operator: the comparisons come last, starting with Equal. A new operator
// that is no comparison must go before them.
bool is_comparison(Operator op) { return op >= Operator::Equal; }

// Comparison must list its values in the same order as Operator does from Equal on, since only the
// distance from Equal is carried over.
Comparison comparison(Operator op) {
  return static_cast<Comparison>(static_cast<int>(op) - static_cast<int>(Operator::Equal));
}

// The operator to use once the two sides have been swapped: 5 < x becomes x > 5. Equality works
// both ways and stays.
Operator mirrored(Operator op) {
  switch (op) {
    case Operator::Less: return Operator::Greater;
    case Operator::LessOrEqual: return Operator::GreaterOrEqual;
    case Operator::Greater: return Operator::Less;
    case Operator::GreaterOrEqual: return Operator::LessOrEqual;
    default: return op;
  }
}

// Expects a comparison. The default stands for GreaterOrEqual, so another operator would silently
// come out as Less.
Operator inverse(Operator op) {
  switch (op) {
    case Operator::Equal: return Operator::NotEqual;
    case Operator::NotEqual: return Operator::Equal;
    case Operator::Less: return Operator::GreaterOrEqual;
    case Operator::LessOrEqual: return Operator::Greater;
    case Operator::Greater: return Operator::LessOrEqual;
    default: return Operator::Less;
  }
}

// The negated condition without a NOT, such as a >= b for a < b; null if there is no such form.
ExpressionPtr inverse(const Expression& e) {
  // Nulls need no special care: a comparison with null gives null in both forms, as NOT null does.
  auto copy = e;
  switch (e.kind) {
    // Two NOTs cancel out, so the inner condition is returned as it is.
    case Kind::Not: return e.args[0];
    case Kind::Binary:
      if (!is_comparison(e.op)) return nullptr;
      copy.op = inverse(e.op);
      break;
    case Kind::IsNull:
    case Kind::IsTrue:
    case Kind::IsFalse:
    case Kind::Between:
    case Kind::Like:
    case Kind::In: copy.negated = !e.negated; break;
    default: return nullptr;
  }
  return std::make_shared<const Expression>(std::move(copy));
}

// Converts a literal to the type that it is compared with, if that is lossless; otherwise null. Floats are rounded:
// beside a float32 column, 0.1 becomes the nearest float32, or no row would equal it.
ArrayPtr exact(const ArrayPtr& value, const TypePtr& type) {
  if (*value->type == *type) return value;
  if (!common_type(value->type, type)) return nullptr;
  auto there = cast(value, type);
  // Null and floating targets skip the way back: a null has no value to lose, and rounding is
  // accepted for floats. A failed cast gives null here.
  if (!there || value->is_null(0) || is_floating(type->id)) return there.value_or(nullptr);
  // The way back reveals a loss. Beside an int32 column, the int64 literal 5 survives both casts,
  // while 1.5 can't come back as 1.5 and gives null, so the caller has to find another type.
  auto back = cast(*there, value->type);
  return back && equal(**back, *value) ? *there : nullptr;
}

// Converts a date or time literal to the coarser type that it is compared with, rounded so that the result is the same
// for every row; null if that is not possible.
ArrayPtr rounded(const ArrayPtr& value, Operator op, const TypePtr& type) {
  // Zero ticks mean that the type is no date or time. Equality is left out because rounding would
  // change it: a date never equals 01:00 on some day, but it could equal the rounded day.
  int64_t from = ticks_per_day(*value->type), to = ticks_per_day(*type);
  if (!from || !to || from <= to || !common_type(value->type, type) || value->is_null(0) || op == Operator::Equal ||
      op == Operator::NotEqual)
    return nullptr;
  int64_t steps = *byte_width(*value->type) == 4 ? value->as<int32_t>()[0] : value->as<int64_t>()[0];
  // Floor division also holds before the epoch: one second before it belongs to day -1, not to day
  // 0.
  int64_t down = floor_divide(steps, from / to);
  // Take dates against a timestamp in seconds of day 10 at 01:00, which is 867,600. The quotient
  // by 86,400 is 10 and the remainder is not zero. So < and >= round up to day 11, while <= and >
  // keep day 10, and every date gets the same answer as before.
  bool up = floor_remainder(steps, from / to) != 0 && (op == Operator::Less || op == Operator::GreaterOrEqual);
  if (*byte_width(*type) == 8) return make_fixed(type, std::vector{down + up});
  return make_fixed(type, std::vector{static_cast<int32_t>(down + up)});
}

// Binds from the leaves up. Each method checks types, adds casts to its arguments and mostly ends
// in finish(), which folds constants. Some methods build a simpler expression and bind that
// instead, so rewrites build on each other.
class Binder {
 public:
  explicit Binder(const ArrowSchema& schema) : schema_(schema) {}

  // The kinds in the first switch handle their own arguments: AND and OR may stop early, NOT first
  // tries to disappear, and calls treat some names specially. For the others, arguments are bound
  // up front.
  Result<Bound> bind(const ExpressionPtr& e) {
    switch (e->kind) {
      case Kind::Column: return column(e);
      case Kind::Literal: return std::make_shared<const Constant>(e);
      case Kind::And:
      case Kind::Or: return chain(e);
      case Kind::Not: return negated(e);
      case Kind::Call: return call(e);
      default: break;
    }
    auto args = TRY(bind_args(*e));
    switch (e->kind) {
      case Kind::Binary:
        if (is_comparison(e->op)) return compared(e, std::move(args));
        return e->op == Operator::Concat ? joined(e, std::move(args)) : calculated(e, std::move(args));
      case Kind::Negate: return negative(e, std::move(args));
      case Kind::IsNull: return null_test(e, std::move(args));
      case Kind::IsTrue:
      case Kind::IsFalse: return truth_test(e, std::move(args));
      case Kind::Between: return between(e, std::move(args));
      case Kind::Like: return like(e, std::move(args));
      case Kind::In: return in(e, std::move(args));
      // What remains is a cast, whose target is the type of the expression itself.
      default: return converted(args[0], e->type);
    }
  }

 private:
  // Decodes literals that were cast to a dictionary, so that other code always finds plain values.
  Result<std::vector<Bound>> bind_args(const Expression& e) {
    std::vector<Bound> args;
    args.reserve(e.args.size());
    for (const auto& arg : e.args) {
      args.push_back(TRY(bind(arg)));
      Bound& bound = args.back();
      if (is_literal(bound)) bound = TRY(converted(bound, plain_type(bound->type())));
    }
    return args;
  }

  Result<Bound> column(const ExpressionPtr& e) {
    // The reference points into the cache, so storing the new reader through it makes later uses
    // of the name share one object. For an unknown name the entry stays null, and the next lookup
    // searches again.
    Bound& bound_column = columns_[e->name];
    if (bound_column) return bound_column;
    auto index = schema_.index_of(e->name);
    if (!index) {
      std::string names, hint;
      for (const auto& field : schema_.fields) {
        names += (names.empty() ? "" : ", ") + field->name;
        // A field that differs from the name in case alone beats one that merely starts with it.
        // For `order` with the fields "Order Date" and "Order", the hint ends up as `Order`.
        bool whole = field->name.size() == e->name.size();
        if (lacks_backquotes(field->name, e->name) && (hint.empty() || whole))
          hint = fmt::format(" Did you mean `{}`? Names with capital letters, blanks or signs go in backquotes.",
                             field->name);
      }
      return fail(kUnknownColumn, fmt::format("No field named {}. Valid fields are {}.{}", e->name, names, hint));
    }
    return bound_column = std::make_shared<const ColumnReader>(e, *schema_.fields[*index], *index);
  }

  // The expression with its rewritten arguments; the same object if nothing changed.
  static ExpressionPtr rebuilt(const ExpressionPtr& e, const std::vector<Bound>& args) {
    // Compares pointers, not contents. Returning the same object lets a parent see in turn that
    // nothing changed, so an expression in its final form is not copied.
    bool same = std::ranges::equal(e->args, args, [](const auto& a, const auto& b) { return a == b->source(); });
    if (same) return e;
    auto copy = *e;
    copy.args.clear();
    for (const auto& arg : args) copy.args.push_back(arg->source());
    return std::make_shared<const Expression>(std::move(copy));
  }

  // Constant folding. Constants that fail to evaluate are kept, since rows may never need them.
  static Bound finish(const ExpressionPtr& e, TypePtr type, bool nullable, std::vector<Bound> args,
                      Computed::Dictionaries dictionaries, Computed::Run run) {
    // Both this and the source must be computed before `args` is moved into the node. With no
    // arguments at all the answer is true, so such a call is folded as well.
    bool is_constant = std::ranges::all_of(args, is_literal);
    auto source = rebuilt(e, args);
    auto node = std::make_shared<const Computed>(std::move(source), std::move(type), nullable, std::move(args),
                                                 dictionaries, std::move(run));
    if (!is_constant) return node;
    constexpr size_t kMaxText = 1 << 20;  // since it stays as long as the expression
    TextLimit limit(kMaxText);
    // One row without columns is enough, since the arguments are literals and read nothing from
    // the batch.
    auto value = node->evaluate(RecordBatch{schema({}), 1, {}});
    auto array = value ? value->expand(1) : std::unexpected(value.error());
    // The folded value has a literal as its source, so the enclosing expression can be folded
    // next. If evaluation fails, also by exceeding the text limit, the node stays and any error is
    // left to the rows.
    return array ? constant(*array) : node;
  }

  static bool any_nullable(const std::vector<Bound>& args) {
    return std::ranges::any_of(args, [](const Bound& arg) { return arg->nullable(); });
  }

  static Result<Bound> converted(const Bound& arg, const TypePtr& type) {
    if (*arg->type() == *type) return arg;
    // Members of structs go by their names, if both types have the same.
    if (!can_cast(*order_members(make_nulls(arg->type(), 0), *type)->type, *type))
      return fail(kPlanError, fmt::format("Unsupported CAST from {} to {}", arg->type()->display(), type->display()));
    // The cast becomes part of the source, so simplify() shows it, and a literal argument is
    // converted right here.
    return finish(cast_to(arg->source(), type), type, arg->nullable(), {arg}, ByEntry,
                  [type](std::span<const Datum> values, size_t) -> Result<Datum> {
                    return Datum{TRY(cast(order_members(values[0].array, *type), type)), values[0].repeated};
                  });
  }

  // Casts the operands of a comparison to one type: that of the first if the others are literals that fit it exactly,
  // so that a column needs no cast; otherwise the common type. Dictionaries of that type are left alone.
  static Result<> unify(std::vector<Bound>& args, std::string_view what) {
    const TypePtr first = plain_type(args[0]->type());
    // Works on a copy, so that `args` is untouched if a later literal doesn't fit and the common
    // type is needed after all.
    auto fitted = args;
    bool fits = first->id != TypeId::Null;
    for (size_t i = 1; i < args.size() && fits; ++i) {
      // Types are compared by the values they hold, so a dictionary of the right type counts as
      // fitting and keeps its encoding.
      if (*plain_type(args[i]->type()) == *first) continue;
      auto value = is_literal(args[i]) ? exact(value_of(args[i]), first) : nullptr;
      fits = value != nullptr;
      if (value) fitted[i] = constant(std::move(value));
    }
    if (fits) {
      args = std::move(fitted);
      return {};
    }
    TypePtr common = first;
    bool moments = true;
    for (const auto& arg : args) {
      // The loop still runs to its end for dates and times, so that pairs without a common type
      // are reported before the early return.
      moments &= ticks_per_day(*plain_type(arg->type())) != 0;
      auto next = common_type(common, arg->type());
      if (!next)
        return fail(kPlanError, fmt::format("{} cannot compare {} with {}", what, common->display(),
                                            plain_type(arg->type())->display()));
      common = next;
    }
    // Dates and times are compared without a cast: in the finest unit, some would overflow.
    if (moments) return {};
    for (auto& arg : args)
      if (*plain_type(arg->type()) != *common) arg = TRY(converted(arg, common));
    return {};
  }

  // BETWEEN and IN return null for a null in the tested value, but not always for one in a bound or item. So only a
  // tested column may be evaluated by dictionary entry.
  static Computed::Dictionaries if_tested(const std::vector<Bound>& args) {
    // Take 5 BETWEEN x AND 3 with a null x: 5 >= null is null, 5 <= 3 is false, and together they
    // are false. Running by entry would give null for that row.
    return is_literal(args[0]) ? Decoded : ByEntry;
  }

  static Result<> check_order(const TypePtr& type) {
    // Equality of nested values is fine, so compared() calls this for the other operators only.
    if (is_nested(type->id)) return fail(kPlanError, fmt::format("Values of {} have no order", type->display()));
    return {};
  }

  Result<Bound> compared(const ExpressionPtr& e, std::vector<Bound> args) {
    ExpressionPtr source = e;
    Operator op = e->op;
    // Puts the literal on the right, where the rounding below and unify() look for it. The
    // operator is mirrored to keep the meaning.
    if (is_literal(args[0]) && !is_literal(args[1])) {
      op = mirrored(op);
      std::swap(args[0], args[1]);
      source = binary(op, args[0]->source(), args[1]->source());
    }
    // Must happen before unify(), which never rounds times and would leave the finer literal as it
    // is.
    if (is_literal(args[1]))
      if (auto value = rounded(value_of(args[1]), op, plain_type(args[0]->type())))
        args[1] = constant(std::move(value));
    TRY(unify(args, "A condition"));
    if (op != Operator::Equal && op != Operator::NotEqual) TRY(check_order(plain_type(args[0]->type())));
    // A comparison with null is null in every row, so the other side need not be read. This
    // follows the type checks, so a mismatch is still reported.
    if (is_null_literal(args[0]) || is_null_literal(args[1])) return constant(make_nulls(boolean(), 1));
    bool nullable = any_nullable(args);
    return finish(
        source, boolean(), nullable, std::move(args), ByEntry,
        [how = comparison(op)](std::span<const Datum> values, size_t) { return compare(how, values[0], values[1]); });
  }

  Result<Bound> calculated(const ExpressionPtr& e, std::vector<Bound> args) {
    bool is_sum = e->op == Operator::Add || e->op == Operator::Subtract;
    // If there is no arithmetic type for the pair, the operands keep their types, and the probe
    // below decides whether they can be combined.
    if (auto common = arithmetic_type(args[0]->type(), args[1]->type(), is_sum))
      for (auto& arg : args) arg = TRY(converted(arg, common));
    // A cast by number: the arithmetic operators must have the same values in both enums.
    auto how = static_cast<Arithmetic>(e->op);
    // Computing with empty columns gives the type of the result.
    auto probe = arithmetic(how, {make_nulls(args[0]->type(), 0)}, {make_nulls(args[1]->type(), 0)});
    if (!probe)
      return fail(kPlanError, fmt::format("Cannot compute {}: {} and {}", e->display(), args[0]->type()->display(),
                                          args[1]->type()->display()));
    bool nullable = any_nullable(args);
    return finish(e, probe->array->type, nullable, std::move(args), ByEntry,
                  [how](std::span<const Datum> values, size_t) { return arithmetic(how, values[0], values[1]); });
  }

  Result<Bound> joined(const ExpressionPtr& e, std::vector<Bound> args) {
    // Concatenation is looked up as a function named "||", which brings its own rules for argument
    // types and nulls.
    auto function = TRY(choose_function("||", describe(args)));
    return run_function(e, std::move(function), std::move(args));
  }

  Result<Bound> negative(const ExpressionPtr& e, std::vector<Bound> args) {
    TypePtr type = plain_type(args[0]->type());
    if (!is_numeric(type->id) && type->id != TypeId::Null)
      return fail(kPlanError, fmt::format("Negation only supports numbers, not {}", type->display()));
    // An unsigned type can't hold a negated value, so the operand moves to the type that a sum
    // with int8 would have.
    if (is_integer(type->id) && !is_signed_integer(type->id)) type = arithmetic_type(type, int8(), true);
    args[0] = TRY(converted(args[0], type));
    bool nullable = args[0]->nullable();
    return finish(e, type, nullable, std::move(args), ByEntry,
                  [](std::span<const Datum> values, size_t) { return negate(values[0]); });
  }

  Result<Bound> null_test(const ExpressionPtr& e, std::vector<Bound> args) {
    // A value that can't be null settles the test: IS NULL is false and IS NOT NULL is true, which
    // is just the negated flag.
    if (!args[0]->nullable()) return bind(literal(e->negated));
    const Expression& tested = *args[0]->source();
    if (tested.kind == Kind::Call && tested.name == "regexp_match") {
      // A test for a match doesn't need the groups.
      return bind(std::make_shared<const Expression>(Expression{
          .kind = Kind::IsTrue, .negated = !e->negated, .args = {platform::call("regexp_like", tested.args)}}));
    }
    // Not ByEntry, which would answer null for a null row, where this test must answer true or
    // false.
    return finish(e, boolean(), false, std::move(args), Kept,
                  [negated = e->negated](std::span<const Datum> values, size_t) -> Result<Datum> {
                    return negated ? is_not_null(values[0]) : is_null(values[0]);
                  });
  }

  Result<Bound> truth_test(const ExpressionPtr& e, std::vector<Bound> args) {
    TRY(check_condition(args[0]));
    args[0] = TRY(converted(args[0], boolean()));
    return finish(e, boolean(), false, std::move(args), Decoded,
                  [kind = e->kind, negated = e->negated](std::span<const Datum> values, size_t) -> Result<Datum> {
                    // IS FALSE is computed as IS TRUE of the opposite. The answer is built without
                    // validity, so a null condition gives false, and true once negated.
                    auto tested = kind == Kind::IsTrue ? values[0] : TRY(logical_not(values[0]));
                    Datum answer{make_boolean(selected(*tested.array)), values[0].repeated};
                    return negated ? logical_not(answer) : answer;
                  });
  }

  static Result<> check_condition(const Bound& arg) {
    if (is_condition(arg->type())) return {};
    return fail(kPlanError, fmt::format("{} is no condition but {}", arg->display(), arg->type()->display()));
  }

  Result<Bound> between(const ExpressionPtr& e, std::vector<Bound> args) {
    // The bounds are rounded like x >= low and x <= high. For dates between day 10 at 01:00 and
    // day 12 at 05:00, the low bound moves up to day 11 and the high one down to day 12.
    for (size_t i : {1, 2})
      if (is_literal(args[i]))
        if (auto value = rounded(value_of(args[i]), i == 1 ? Operator::GreaterOrEqual : Operator::LessOrEqual,
                                 plain_type(args[0]->type())))
          args[i] = constant(std::move(value));
    TRY(unify(args, "BETWEEN"));
    TRY(check_order(plain_type(args[0]->type())));
    bool nullable = any_nullable(args);
    auto dictionaries = if_tested(args);
    return finish(e, boolean(), nullable, std::move(args), dictionaries,
                  [negated = e->negated](std::span<const Datum> values, size_t) -> Result<Datum> {
                    // A null bound doesn't decide the answer alone: if the other bound rules the
                    // value out, the result is false, not null.
                    auto answer = TRY(logical_and(TRY(compare(Comparison::GreaterOrEqual, values[0], values[1])),
                                                  TRY(compare(Comparison::LessOrEqual, values[0], values[2]))));
                    return negated ? logical_not(answer) : answer;
                  });
  }

  Result<Bound> like(const ExpressionPtr& e, std::vector<Bound> args) {
    // Type errors come first, so that a null on one side doesn't hide a number on the other.
    for (auto& arg : args)
      if (!is_text(plain_type(arg->type())->id) && arg->type()->id != TypeId::Null)
        return fail(kPlanError, fmt::format("LIKE takes text, not {}", arg->type()->display()));
    if (is_null_literal(args[0]) || is_null_literal(args[1])) return constant(make_nulls(boolean(), 1));
    for (auto& arg : args)
      if (arg->type()->id == TypeId::Null) arg = TRY(converted(arg, utf8()));
    // Turns a pattern into a test that owns its LikePattern, so the test doesn't depend on the
    // text of the pattern any longer.
    auto prepare = [escape = e->escape, ignore_case = e->ignore_case](std::string_view pattern) -> Result<TextTest> {
      return [like = LikePattern(pattern, escape, ignore_case)](std::string_view text) { return like.matches(text); };
    };
    Argument pattern{plain_type(args[1]->type()), is_literal(args[1]) ? value_of(args[1]) : nullptr};
    std::optional<std::string> part;
    if (pattern.literal) {
      LikePattern literal_pattern(pattern.literal->text(0), e->escape, e->ignore_case);
      // A pattern that stands for one exact text is a plain equality. Binding it anew lets the
      // result be folded, and chain() can then merge it with other equalities.
      if (auto text = literal_pattern.exact())
        return bind(binary(e->negated ? Operator::NotEqual : Operator::Equal, args[0]->source(), literal(*text)));
      part = literal_pattern.substring();
    }
    // A literal pattern that only looks for a substring uses a text search instead of the general
    // matcher. strict() answers null for a null scalar before either runs.
    auto run = strict(part ? text_search(*part) : TRY(text_condition(pattern, prepare)), boolean());
    bool nullable = any_nullable(args);
    return finish(e, boolean(), nullable, std::move(args), ByEntry,
                  [run, negated = e->negated](std::span<const Datum> values, size_t rows) -> Result<Datum> {
                    auto answer = TRY(run(values, rows));
                    return negated ? logical_not(answer) : answer;
                  });
  }

  Result<Bound> in(const ExpressionPtr& e, std::vector<Bound> args) {
    // A list of one item is an equality, so it takes the same path and gets the rounding and casts
    // of compared().
    if (args.size() == 2)
      return bind(binary(e->negated ? Operator::NotEqual : Operator::Equal, args[0]->source(), args[1]->source()));
    TRY(unify(args, "IN"));
    bool nullable = any_nullable(args);
    // Types can still differ after unify(), which leaves dates and times of different units alone.
    // A single set can't hold those.
    bool one_type = std::ranges::all_of(
        args, [&](const Bound& arg) { return *plain_type(arg->type()) == *plain_type(args[0]->type()); });
    if (!one_type || !std::ranges::all_of(args.begin() + 1, args.end(), is_literal)) {
      auto dictionaries = if_tested(args);
      return finish(e, boolean(), nullable, std::move(args), dictionaries,
                    [negated = e->negated](std::span<const Datum> values, size_t) -> Result<Datum> {
                      // The general form is a chain of ORs over the items. The first item starts
                      // the chain, and there are at least two here, since a single one has been
                      // handled above.
                      Datum answer = TRY(compare(Comparison::Equal, values[0], values[1]));
                      for (const Datum& item : values.subspan(2))
                        answer = TRY(logical_or(answer, TRY(compare(Comparison::Equal, values[0], item))));
                      return negated ? logical_not(answer) : answer;
                    });
    }
    std::vector<ArrayPtr> items;
    for (const auto& arg : std::span(args).subspan(1)) items.push_back(value_of(arg));
    auto column = TRY(concat(items));
    bool has_null = column->null_count() > 0;
    auto set = std::make_shared<const ValueSet>(std::move(column));
    // Must come before the resize: the source needs the whole list, while running needs only the
    // tested value, because the items are in the set.
    auto source = rebuilt(e, args);
    args.resize(1);
    auto run = [set, has_null, negated = e->negated](std::span<const Datum> values, size_t) -> Result<Datum> {
      const Array& tested = *values[0].array;
      // For the list (1, NULL), the value 1 is found and valid, so it gives true. The value 3 is
      // neither, so it gives null. Negation then keeps that null. Without a null in the list, only
      // null values give null.
      Bitmap found = set->contains(tested);
      // Three-valued logic: if the list has a null, a value that is not found gives null.
      Datum answer{make_boolean(found, has_null ? found : tested.validity), values[0].repeated};
      return negated ? logical_not(answer) : answer;
    };
    // Built without finish(), which would derive the source from the shortened arguments and lose
    // the list. Folding is therefore done here.
    auto node = std::make_shared<const Computed>(source, boolean(), nullable, args, ByEntry, run);
    if (!is_literal(args[0])) return node;
    return constant(TRY(TRY(node->evaluate(RecordBatch{schema({}), 1, {}})).expand(1)));
  }

  Result<Bound> negated(const ExpressionPtr& e) {
    // Tried before binding, so that NOT (a < b) is bound as a >= b straight away and needs no pass
    // of its own.
    if (auto other = inverse(*e->args[0])) return bind(other);
    auto arg = TRY(bind(e->args[0]));
    TRY(check_condition(arg));
    // The bound expression may have a negated form even if the original has none.
    if (auto other = inverse(*arg->source())) return bind(other);
    std::vector args = {TRY(converted(arg, boolean()))};
    return finish(e, boolean(), arg->nullable(), std::move(args), Decoded,
                  [](std::span<const Datum> values, size_t) { return logical_not(values[0]); });
  }

  // Drops the operands that change nothing, stops at one that decides, and merges equalities. What
  // is left goes to AndOrExpression as boolean operands in their original order.
  Result<Bound> chain(const ExpressionPtr& e) {
    bool is_and = e->kind == Kind::And;
    std::vector<Bound> operands;
    size_t nulls = 0;
    for (const auto& arg : e->args) {
      auto operand = TRY(bind(arg));
      TRY(check_condition(operand));
      if (is_null_literal(operand)) {
        // More than one null changes nothing.
        if (nulls++ > 0) continue;
        // One null must stay: TRUE AND NULL is null, not true. It gets the boolean type here.
        operand = constant(make_nulls(boolean(), 1));
      } else if (is_literal(operand)) {
        operand = TRY(converted(operand, boolean()));
        // FALSE decides an AND and TRUE decides an OR, whatever the other operands are, nulls
        // included. The rest of the operands are not even bound then. The opposite constant is
        // neutral and is skipped.
        if (value_of(operand)->bits[0] != is_and) return operand;
        continue;
      }
      operands.push_back(TRY(converted(operand, boolean())));
    }
    // Only neutral constants were given, so AND is true and OR is false.
    if (operands.empty()) return bind(literal(is_and));
    TRY(merge_equals(operands, is_and));
    // One operand may be left after dropping constants or merging, and it needs no node around it.
    if (operands.size() == 1) return operands[0];
    std::vector<ExpressionPtr> sources;
    for (const auto& operand : operands) sources.push_back(operand->source());
    auto source = std::ranges::equal(sources, e->args) ? e
                  : is_and                             ? all_of(std::move(sources))
                                                       : any_of(std::move(sources));
    return std::make_shared<const AndOrExpression>(std::move(source), std::move(operands), schema_);
  }

  // x = 1 OR x = 2 becomes x IN (1, 2), and x <> 1 AND x <> 2 its inverse: one lookup instead of a pass for each.
  Result<> merge_equals(std::vector<Bound>& operands, bool is_and) {
    // Accepts equalities and lists whose items are literals, in the form that fits the connective:
    // plain for OR, negated for AND. The tested value comes first, since compared() has moved
    // literals to the right.
    auto is_member = [&](const Expression& e) {
      bool is_equal = e.kind == Kind::Binary && e.op == (is_and ? Operator::NotEqual : Operator::Equal);
      return (is_equal || (e.kind == Kind::In && e.negated == is_and)) &&
             std::ranges::all_of(e.args.begin() + 1, e.args.end(),
                                 [](const auto& arg) { return arg->kind == Kind::Literal; });
    };
    auto hash_of = [](const Expression* e) { return hash(*e); };
    auto are_equal = [](const Expression* a, const Expression* b) { return equal(*a, *b); };
    // Groups by the content of the tested expression, as the same column may come from separate
    // objects. The keys point into the sources of `operands`, so those must stay alive until the
    // last lookup.
    std::unordered_map<const Expression*, std::vector<size_t>, decltype(hash_of), decltype(are_equal)> members;
    for (size_t i = 0; i < operands.size(); ++i)
      if (const auto& source = *operands[i]->source(); is_member(source)) members[source.args[0].get()].push_back(i);
    // As many groups as operands means that no two share a tested value.
    if (members.size() == operands.size()) return {};
    std::vector<Bound> merged = operands;
    // For x = 1 OR y = 3 OR x IN (2, 5), the places of x are 0 and 2. Place 0 becomes x IN (1, 2,
    // 5), place 2 is cleared and erased below, and y = 3 stays behind the list.
    for (const auto& [tested, places] : members) {
      if (places.size() < 2) continue;
      Expression list{.kind = Kind::In, .negated = is_and, .args = {operands[places[0]]->source()->args[0]}};
      for (size_t place : places) {
        const auto& args = operands[place]->source()->args;
        list.args.insert(list.args.end(), args.begin() + 1, args.end());
        merged[place] = nullptr;
      }
      // Goes back through in(), with at least two items, so types are unified again for the whole
      // list.
      merged[places[0]] = TRY(bind(std::make_shared<const Expression>(std::move(list))));
    }
    std::erase(merged, nullptr);
    operands = std::move(merged);
    return {};
  }

  static std::vector<Argument> describe(const std::vector<Bound>& args) {
    std::vector<Argument> arguments;
    for (const auto& arg : args)
      arguments.push_back({plain_type(arg->type()), is_literal(arg) ? value_of(arg) : nullptr});
    return arguments;
  }

  // Runs once if all arguments are scalars. No text limit then, since splitting the batch would not reduce the text.
  static Result<Datum> run_rows(const Function::Run& run, std::span<const Datum> values, size_t rows) {
    if (!std::ranges::all_of(values, &Datum::repeated)) return Datum{TRY(run(values, rows))};
    std::optional<TextLimit> none;
    // A batch of one row keeps the limit in force, so constants folded by finish() still respect
    // its limit.
    if (rows > 1) none.emplace(SIZE_MAX);
    return Datum::value(TRY(run(values, 1)));
  }

  // Returns null for a null scalar, without calling the function.
  static Computed::Run strict(Function::Run run, TypePtr type) {
    return [run = std::move(run), type = std::move(type)](std::span<const Datum> values, size_t rows) -> Result<Datum> {
      // Checks scalars only. Nulls in columns are left to the function, which gets their validity
      // with the array.
      for (const Datum& value : values)
        if (value.repeated && value.array->is_null(0)) return Datum::value(make_nulls(type, 1));
      return run_rows(run, values, rows);
    };
  }

  Result<Bound> run_function(const ExpressionPtr& e, Function function, std::vector<Bound> args) {
    for (size_t i = 0; i < args.size(); ++i)
      if (const TypePtr& type = function.arguments[i]; *plain_type(args[i]->type()) != *type)
        args[i] = TRY(converted(args[i], type));
    // The type is copied, as the function's parts are moved into the node afterwards.
    auto type = function.type;
    // Strict functions give null for null, which is what running by entry requires. The others may
    // turn a null into a value, so they get decoded rows.
    if (function.strict) return finish(e, type, true, std::move(args), ByEntry, strict(std::move(function.run), type));
    return finish(e, type, true, std::move(args), Decoded,
                  [run = std::move(function.run)](std::span<const Datum> values, size_t rows) {
                    return run_rows(run, values, rows);
                  });
  }

  Result<Bound> call(const ExpressionPtr& e) {
    auto args = TRY(bind_args(*e));
    bool has_name =
        args.size() == 2 && is_literal(args[1]) && is_text(args[1]->type()->id) && !is_null_literal(args[1]);
    // The result type of these two depends on the text of the second argument, not just on its
    // type, so they are resolved here. Without a literal text there, the call goes on to the
    // ordinary function lookup.
    if (e->name == "get_field" && has_name) return field_of(e, std::move(args));
    if (e->name == "arrow_cast" && has_name) {
      auto name = value_of(args[1])->text(0);
      auto type = parse_type(name);
      if (!type) return fail(kPlanError, fmt::format("Unsupported type '{}'", name));
      return converted(args[0], type);
    }
    auto function = TRY(choose_function(e->name, describe(args)));
    return run_function(e, std::move(function), std::move(args));
  }

  Result<Bound> field_of(const ExpressionPtr& e, std::vector<Bound> args) {
    const DataType& parent = *args[0]->type();
    auto name = value_of(args[1])->text(0);
    if (parent.id != TypeId::Struct)
      return fail(kPlanError,
                  fmt::format("{} has no field '{}': it is {}", args[0]->display(), name, parent.display()));
    // Names must match exactly, including case, and the first of several equal names wins.
    auto member =
        std::ranges::find(parent.fields, name, [](const auto& field) { return std::string_view(field->name); });
    if (member == parent.fields.end())
      return fail(kUnknownColumn, fmt::format("No field named {} in {}.", name, args[0]->display()));
    size_t index = member - parent.fields.begin();
    auto type = (*member)->type;
    // A struct that is null has no members, so the result can be null even if the member itself is
    // declared as never null.
    bool nullable = args[0]->nullable() || (*member)->nullable;
    return finish(
        e, type, nullable, std::move(args), Kept, [index](std::span<const Datum> values, size_t) -> Result<Datum> {
          const Array& parent = *values[0].array;
          const ArrayPtr& child = parent.children[index];
          // Without nulls in the struct the child is passed on as it is. Otherwise its validity is
          // combined with that of the struct: a 7 stored in the child under a null struct must
          // read as null.
          if (!parent.validity.present()) return Datum{child, values[0].repeated};
          return Datum{with_validity(*child, bitmap_and(parent.validity, child->validity)), values[0].repeated};
        });
  }

  // Only a reference, so the schema must outlive the binder.
  const ArrowSchema& schema_;
  std::unordered_map<std::string, Bound> columns_;
};

}  // namespace

Result<BoundExpressionPtr> bind_expression(const ExpressionPtr& expression, const ArrowSchema& schema) {
  // The binder and its column cache last for this one call. The result keeps column positions, so
  // it fits batches of this schema only.
  return Binder(schema).bind(expression);
}

Result<ExpressionPtr> simplify(const ExpressionPtr& expression, const ArrowSchema& schema) {
  // Binds in full and keeps just the source, so unknown columns and type errors are reported here
  // as well.
  return TRY(bind_expression(expression, schema))->source();
}

}  // namespace tamber::platform
