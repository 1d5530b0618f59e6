/*
 * Evaluates a chain of AND or OR conditions over a batch, in order of cost, and stops when no row
 * is open any more. The constructor ranks the operands and notes the columns of the costlier ones.
 * run then goes through them: undecided_rows finds the rows that the answers so far leave open,
 * and the next operand sees either the whole batch or, through evaluate_undecided, just those
 * rows. select runs this on parts of the batch and asks only for the true rows.
 */
#include "platform/engine/and_or.h"

#include "platform/engine/text_limit.h"

namespace tamber::platform {
namespace {

void find_columns(const Expression& expression, const ArrowSchema& schema, std::vector<size_t>& columns) {
  if (expression.kind == Expression::Kind::Column) {
    if (auto index = schema.index_of(expression.name)) columns.push_back(*index);
    return;
  }
  for (const auto& arg : expression.args) find_columns(*arg, schema, columns);
}

uint64_t valid_word(const Array& answers, size_t i) {
  return answers.validity.present() ? answers.validity.word(i) : ~uint64_t(0);
}

}  // namespace

AndOrExpression::Cost AndOrExpression::cost_of(const Expression& e) {
  using Kind = Expression::Kind;
  Cost cost = Cost::Vectorized;
  if (e.kind == Kind::Like) cost = Cost::Search;
  // Operators before Equal in the enum count as able to fail, so the place of a new operator there
  // decides its cost.
  if ((e.kind == Kind::Binary && e.op < Operator::Equal) || e.kind == Kind::Negate || e.kind == Kind::Cast ||
      (e.kind == Kind::Call && e.name != "get_field"))
    return Cost::MayFail;
  for (const auto& arg : e.args) cost = std::max(cost, cost_of(*arg));
  return cost;
}

AndOrExpression::AndOrExpression(ExpressionPtr source, std::vector<BoundExpressionPtr> operands,
                                 const ArrowSchema& schema)
    : BoundExpression(source, boolean(), std::ranges::any_of(operands, [](const auto& o) { return o->nullable(); })),
      is_and_(source->kind == Expression::Kind::And) {
  for (auto& condition : operands) {
    Operand operand{condition, cost_of(*condition->source()), {}};
    if (operand.cost != Cost::Vectorized) {
      find_columns(*condition->source(), schema, operand.columns);
      // std::ranges::unique drops only neighbours, so the sort has to come first. A column named
      // twice would otherwise be filtered twice.
      std::ranges::sort(operand.columns);
      operand.columns.erase(std::ranges::unique(operand.columns).begin(), operand.columns.end());
    }
    operands_.push_back(std::move(operand));
  }
  std::ranges::stable_sort(operands_, {}, &Operand::cost);
}

Result<Bitmap> AndOrExpression::select(const RecordBatch& batch) const {
  std::vector<ArrayPtr> answers;
  TRY(with_text_limit(batch, [&](const RecordBatch& part) -> Result<> {
    answers.push_back(TRY(TRY(run(part, true)).expand(part.num_rows)));
    return {};
  }));
  return selected(*TRY(concat(answers)));
}

// Undecided rows: for AND those that are not false yet, for OR those that are not true yet.
Bitmap AndOrExpression::undecided_rows(const Array& answers, bool only_true) const {
  BitmapBuilder undecided(answers.length);
  for (size_t i = 0; i < answers.length; i += 64) {
    uint64_t bits = answers.bits.word(i), valid = valid_word(answers, i);
    // A null stays open for AND because null AND false is false, unless only true rows count: it
    // can't become true any more. For OR it is open in both cases, because null OR true is true.
    uint64_t word = !is_and_ ? ~(bits & valid) : only_true ? bits & valid : bits | ~valid;
    undecided.append_word(word, std::min<size_t>(64, answers.length - i));
  }
  return std::move(undecided).finish();
}

// Evaluates an operand for the undecided rows only. The others get a value that doesn't change them: false for AND,
// true for OR.
Result<Datum> AndOrExpression::evaluate_undecided(const Operand& operand, const RecordBatch& batch,
                                                  const Bitmap& undecided) const {
  // Columns that the operand doesn't read stay null pointers but keep their places, so column
  // indexes remain valid.
  RecordBatch part{batch.schema, undecided.count(), std::vector<ArrayPtr>(batch.columns.size())};
  for (size_t i : operand.columns) part.columns[i] = TRY(filter(*batch.columns[i], undecided));
  auto answers = TRY(TRY(operand.condition->evaluate(part)).expand(part.num_rows));
  size_t words = (batch.num_rows + 63) / 64;
  std::vector<uint64_t> bits(words, is_and_ ? 0 : ~uint64_t(0)), valid(words, ~uint64_t(0));
  // For OR, decided rows start as true and undecided ones as false, so the loop below only has to
  // add the true answers.
  if (!is_and_)
    for (size_t i = 0; i < words; ++i) bits[i] = ~undecided.word(i * 64);
  // The position among the packed answers: if rows 3 and 7 are undecided, their answers are at 0
  // and 1.
  size_t next = 0;
  undecided.for_each_set([&](size_t row) {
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

Result<Datum> AndOrExpression::run(const RecordBatch& batch, bool only_true) const {
  size_t rows = batch.num_rows;
  Datum answers{TRY(TRY(operands_[0].condition->evaluate(batch)).expand(rows))};
  for (const Operand& operand : std::span(operands_).subspan(1)) {
    Bitmap undecided = undecided_rows(*answers.array, only_true);
    size_t count = undecided.count();
    if (count == 0) break;
    // An operand that may fail must not see decided rows, because an error there would end the
    // evaluation for a row that no longer matters. For a search narrowing only saves work, so it
    // has to leave out enough: of 1000 rows, at most 499 may be undecided.
    bool narrow = operand.cost == Cost::MayFail ? count < rows : operand.cost == Cost::Search && count < rows / 2;
    auto next = TRY(narrow ? evaluate_undecided(operand, batch, undecided) : operand.condition->evaluate(batch));
    answers = TRY(is_and_ ? logical_and(answers, next) : logical_or(answers, next));
  }
  return answers;
}

}  // namespace tamber::platform
