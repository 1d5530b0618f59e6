/*
 * Evaluates conditions joined by AND or OR over a batch while keeping one running three-valued
 * answer per row. The constructor ranks the operands by effort; run() evaluates the first on the
 * whole batch, then has open_rows() find the rows still undecided before each further operand.
 * Depending on effort, the operand sees the whole batch or, through evaluate_open(), just those
 * rows, and its answers are merged into the running ones. At least one operand is required, since
 * run() reads the first unconditionally.
 */
#include "platform/engine/chain.h"

#include "platform/engine/text_limit.h"

namespace tamber::platform {
namespace {

void find_columns(const Expression& expression, const ArrowSchema& schema, std::vector<size_t>& found) {
  if (expression.kind == Expression::Kind::Column) {
    if (auto index = schema.index_of(expression.name)) found.push_back(*index);
    return;
  }
  for (const auto& arg : expression.args) find_columns(*arg, schema, found);
}

uint64_t valid_word(const Array& answers, size_t i) {
  return answers.validity.present() ? answers.validity.word(i) : ~uint64_t(0);
}

}  // namespace

// A node takes the highest effort in its subtree, so `a + 1 = 2` is MayFail because of the
// addition. This relies on the enumerators of Effort being declared in ascending order.
Chain::Effort Chain::effort_of(const Expression& e) {
  using Kind = Expression::Kind;
  Effort effort = Effort::Vectorized;
  if (e.kind == Kind::Like) effort = Effort::Search;
  if ((e.kind == Kind::Binary && e.op < Operator::Equal) || e.kind == Kind::Negate || e.kind == Kind::Cast ||
      (e.kind == Kind::Call && e.name != "get_field"))
    return Effort::MayFail;
  for (const auto& arg : e.args) effort = std::max(effort, effort_of(*arg));
  return effort;
}

Chain::Chain(ExpressionPtr source, std::vector<BoundExpressionPtr> operands, const ArrowSchema& schema)
    : BoundExpression(source, boolean(), std::ranges::any_of(operands, [](const auto& o) { return o->nullable(); })),
      is_and_(source->kind == Expression::Kind::And) {
  for (auto& condition : operands) {
    Operand operand{condition, effort_of(*condition->source()), {}};
    if (operand.effort != Effort::Vectorized) {
      find_columns(*condition->source(), schema, operand.columns);
      std::ranges::sort(operand.columns);
      operand.columns.erase(std::ranges::unique(operand.columns).begin(), operand.columns.end());
    }
    operands_.push_back(std::move(operand));
  }
  // Stable, so operands of equal effort keep their written order. `10 / x > 1 AND x != 0` runs the
  // comparison with zero first, which keeps the division away from those rows.
  std::ranges::stable_sort(operands_, {}, &Operand::effort);
}

Result<Bitmap> Chain::select(const RecordBatch& batch) const {
  std::vector<ArrayPtr> answers;
  TRY(in_parts(batch, [&](const RecordBatch& part) -> Result<> {
    answers.push_back(TRY(TRY(run(part, true)).expand(part.num_rows)));
    return {};
  }));
  return selected(*TRY(concat(answers)));
}

// Undecided rows: for AND those that are not false yet, for OR those that are not true yet.
Bitmap Chain::open_rows(const Array& answers, bool only_true) const {
  BitmapBuilder open(answers.length);
  for (size_t i = 0; i < answers.length; i += 64) {
    uint64_t bits = answers.bits.word(i), valid = valid_word(answers, i);
    // For AND, rows that are true, false, null give 1, 0, 1, because a null can still become
    // false. With only_true they give 1, 0, 0, because a null can no longer become true.
    uint64_t word = !is_and_ ? ~(bits & valid) : only_true ? bits & valid : bits | ~valid;
    open.append_word(word, std::min<size_t>(64, answers.length - i));
  }
  return std::move(open).finish();
}

// Evaluates an operand for the undecided rows only. The others get a value that doesn't change them: false for AND,
// true for OR.
Result<Datum> Chain::evaluate_open(const Operand& operand, const RecordBatch& batch, const Bitmap& open) const {
  // Columns the operand doesn't read stay null pointers, so operand.columns must name each one
  // that its condition touches.
  RecordBatch part{batch.schema, open.count(), std::vector<ArrayPtr>(batch.columns.size())};
  for (size_t i : operand.columns) part.columns[i] = TRY(filter(*batch.columns[i], open));
  auto answers = TRY(TRY(operand.condition->evaluate(part)).expand(part.num_rows));
  size_t words = (batch.num_rows + 63) / 64;
  std::vector<uint64_t> bits(words, is_and_ ? 0 : ~uint64_t(0)), valid(words, ~uint64_t(0));
  if (!is_and_)
    for (size_t i = 0; i < words; ++i) bits[i] = ~open.word(i * 64);
  // Position in the filtered answers, while `row` is the position in the batch: if rows 2 and 5
  // are open, they take answers 0 and 1.
  size_t next = 0;
  open.for_each_set([&](size_t row) {
    uint64_t bit = uint64_t(1) << row % 64;
    if (answers->is_null(next))
      valid[row / 64] &= ~bit;
    else if (answers->bits[next])
      bits[row / 64] |= bit;
    ++next;
  });
  bool has_nulls = answers->null_count() > 0;
  return Datum{make_boolean(Bitmap(Buffer::adopt(std::move(bits)), 0, batch.num_rows),
                            has_nulls ? Bitmap(Buffer::adopt(std::move(valid)), 0, batch.num_rows) : Bitmap())};
}

Result<Datum> Chain::run(const RecordBatch& batch, bool only_true) const {
  size_t rows = batch.num_rows;
  Datum answers{TRY(TRY(operands_[0].condition->evaluate(batch)).expand(rows))};
  for (const Operand& operand : std::span(operands_).subspan(1)) {
    Bitmap open = open_rows(*answers.array, only_true);
    size_t count = open.count();
    if (count == 0) break;
    // With 600 of 1000 rows open, a text search still runs on the whole batch, but an operand that
    // may fail gets just the 600.
    bool narrow =
        operand.effort == Effort::MayFail ? count < rows : operand.effort == Effort::Search && count < rows / 2;
    auto next = TRY(narrow ? evaluate_open(operand, batch, open) : operand.condition->evaluate(batch));
    answers = TRY(is_and_ ? logical_and(answers, next) : logical_or(answers, next));
  }
  return answers;
}

}  // namespace tamber::platform
