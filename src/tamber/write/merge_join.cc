#include "tamber/write/merge_join.h"

#include <fmt/format.h>

#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-query/planner.h"
#include "tamber/read/find.h"
#include "tamber/read/scan.h"

namespace tamber {
namespace {

// A copy in memory of its own, so that the batch with the other columns can be freed. The dictionary is not copied:
// batches usually share it.
ArrayPtr copy_apart(const ArrayPtr& column) {
  if (!column->dictionary) return deep_copy(*column);
  Array keys = *column;
  keys.dictionary = make_nulls(column->dictionary->type, 0);
  Array copy = *deep_copy(keys);
  copy.dictionary = column->dictionary;
  return std::make_shared<const Array>(std::move(copy));
}

// The schema of matched pairs of rows, for the condition of an update.
ArrowSchemaPtr pair_schema(std::vector<ArrowFieldPtr> source, std::vector<ArrowFieldPtr> target) {
  return schema(
      {field("source", struct_type(std::move(source)), false), field("target", struct_type(std::move(target)), false)});
}

// The columns that a condition reads: of one side of the pairs, or, without a side, of single rows.
std::vector<size_t> columns_read(const Expression& condition, std::string_view side, const ArrowSchema& columns) {
  std::vector<size_t> read;
  auto paths = referenced_columns(condition);
  for (size_t i = 0; i < columns.fields.size(); ++i)
    if (std::ranges::any_of(paths, [&](const ColumnPath& path) {
          if (side.empty()) return path[0] == columns.fields[i]->name;
          return path[0] == side && (path.size() == 1 || path[1] == columns.fields[i]->name);
        }))
      read.push_back(i);
  return read;
}

Result<ExpressionPtr> parse_condition(const std::string& text, ArrowSchemaPtr columns) {
  Planner planner(std::move(columns));
  return planner.optimize(TRY(planner.parse_filter(text, TrailingText::Refuse)));
}

Result<BoundExpressionPtr> bind_test(const ExpressionPtr& condition, const ArrowSchema& columns,
                                     std::string_view what) {
  auto bound = TRY(bind_expression(condition, columns));
  if (bound->type()->id != TypeId::Boolean)
    return fail(kInvalidInput,
                fmt::format("Merge insert conditions must be expressions that return a boolean value, received {} "
                            "({}) which has data type {}",
                            what, condition->display(), bound->type()->display()));
  return bound;
}

// The elements whose bit is set.
template <class T>
std::vector<T> chosen(const std::vector<T>& all, const Bitmap& keep) {
  std::vector<T> some;
  keep.for_each_set([&](size_t i) { some.push_back(all[i]); });
  return some;
}

class JoinNode final : public MapNode {
 public:
  JoinNode(PlanNodePtr input, std::shared_ptr<MergeJoin> join) : MapNode(std::move(input)), join_(std::move(join)) {}
  std::string describe() const override { return "MergeJoin"; }
  const ArrowSchemaPtr& schema() const override { return MergeJoin::output(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [join = join_](const RecordBatch& batch) { return join->match(batch); };
  }

 private:
  std::shared_ptr<MergeJoin> join_;
};

// Candidates for a match and rows that may be removed, found by looking up each new key and the condition in indexes.
// Null stands for all rows: then a scan is faster.
std::shared_ptr<const CandidateRows> find_keys(const Dataset& dataset, const MergeSource& source,
                                               const MergeInsertOptions& options, const ExpressionPtr& remove_if) {
  constexpr uint64_t kRowsForAKey = 5000;  // that a scan reads in the time of one look-up
  uint64_t rows = 0;
  for (const Fragment& fragment : *dataset.manifest()->fragments) rows += fragment.physical_rows.value_or(0);
  // On remote stores a scan also needs a request for each fragment, and a look-up hardly more than that.
  uint64_t requests = dataset.store()->traits().remote ? dataset.manifest()->fragments->size() : 0;
  if ((options.remove && !remove_if) || source.keys.size() != 1 || source.num_rows > rows / kRowsForAKey + requests)
    return nullptr;
  Expression condition{.kind = Expression::Kind::In, .args = {column(options.on[0])}};
  for (const auto& batch : source.key_values) {
    ArrayPtr keys = batch.columns[0];
    if (keys->dictionary) {
      auto values = cast(keys, keys->type->value);
      if (!values) return nullptr;
      keys = *std::move(values);
    }
    for (size_t i = 0; i < keys->length; ++i)
      if (keys->is_valid(i)) condition.args.push_back(literal(keys->slice(i, 1)));
  }
  std::vector<ExpressionPtr> wanted;
  if (options.remove) wanted.push_back(remove_if);  // first: if no index knows it, the keys needn't be looked up
  if (condition.args.size() > 1) wanted.push_back(std::make_shared<const Expression>(std::move(condition)));
  if (wanted.empty()) return std::make_shared<const CandidateRows>();
  auto found = find_rows(dataset, any_of(std::move(wanted)), rows / 64 + requests, {});
  return found ? std::make_shared<const CandidateRows>(*std::move(found)) : nullptr;
}

}  // namespace

Result<MergeSource> MergeSource::make(const Schema& table, Rows& rows, const MergeInsertOptions& options) {
  Schema data = TRY(Schema::from_arrow(*rows.schema()));
  TRY(validate_columns(data));
  for (const Field& field : table.fields)
    if (field.storage_class != StorageClass::Default)
      return fail(kNotSupported, "merge insert into a table with blob columns");
  MergeSource source{rows};
  for (const Field& field : data.fields)
    if (const Field* same = table.field(field.name)) source.columns.fields.push_back(*same);
  constexpr auto kIgnore = SchemaCompareOptions::Nullability::Ignore;
  TRY(data.check_compatible(source.columns, {.nullability = kIgnore}));
  if (options.insert)
    TRY(data.check_compatible(table,
                              {.allow_missing_if_nullable = true, .ignore_field_order = true, .nullability = kIgnore}));
  source.whole = data.fields.size() == table.fields.size();
  if (!source.whole && options.remove)
    return fail(kNotSupported,
                "Deleting rows from the target table when there is no match in the source table is not supported when "
                "the source data has a different schema than the target data");

  ArrowSchemaPtr columns = source.columns.to_arrow();
  for (const std::string& name : options.on) {
    auto at = columns->index_of(name);
    if (!at) return fail(kSchemaError, fmt::format("The key column {} is not among the new rows' columns", name));
    if (std::ranges::count(source.keys, *at) == 0) source.keys.push_back(*at);
  }
  return source;
}

Result<BatchStreamPtr> MergeSource::read() const {
  class Renamed final : public BatchStream {
   public:
    Renamed(BatchStreamPtr rows, ArrowSchemaPtr schema) : rows_(std::move(rows)), schema_(std::move(schema)) {}
    const ArrowSchemaPtr& schema() const override { return schema_; }
    Result<std::optional<RecordBatch>> next() override {
      auto batch = TRY(rows_->next());
      if (!batch) return std::nullopt;
      return TRY(concat(schema_, {&*batch, 1}));
    }

   private:
    BatchStreamPtr rows_;
    ArrowSchemaPtr schema_;
  };
  return std::make_unique<Renamed>(TRY(rows.read()), columns.to_arrow());
}

Result<> MergeSource::load(bool shares_dictionaries) {
  Schema with_values = columns;
  auto stream = TRY(read());
  const bool in_memory = rows.in_memory() != nullptr;
  auto keep = [&](const RecordBatch& batch, const std::vector<size_t>& positions, std::vector<RecordBatch>& values) {
    values.push_back(batch.project(positions));
    if (!in_memory)
      for (ArrayPtr& column : values.back().columns) column = copy_apart(column);
  };
  while (auto batch = TRY(stream->next())) {
    TRY(Stop::current().check());
    num_rows += batch->num_rows;
    if (num_rows >= UINT32_MAX) return fail(kInvalidInput, "more than 4294967294 rows in one merge insert");
    if (!whole || !compared.empty())
      for (uint32_t i = 0; i < batch->num_rows; ++i) places.push_back({static_cast<uint32_t>(key_values.size()), i});
    keep(*batch, keys, key_values);
    keep(*batch, compared, compared_values);
    if (shares_dictionaries) with_values = TRY(with_dictionaries(std::move(with_values), {&*batch, 1}));
  }
  columns = std::move(with_values);
  return {};
}

Result<std::shared_ptr<MergeJoin>> MergeJoin::make(const Dataset& dataset, MergeSource& source,
                                                   const MergeInsertOptions& options) {
  const Schema& table = *dataset.schema();
  std::vector<std::string> names = options.on;
  auto add = [&](const std::vector<size_t>& positions, const ArrowSchema& columns) {
    for (size_t i : positions)
      if (std::ranges::find(names, columns.fields[i]->name) == names.end()) names.push_back(columns.fields[i]->name);
  };
  ExpressionPtr update_if, remove_if;
  auto all = table.to_arrow(), new_columns = source.columns.to_arrow();
  if (options.update && options.update_if) {
    update_if = TRY(parse_condition(*options.update_if, pair_schema(all->fields, all->fields)));
    source.compared = columns_read(*update_if, "source", *new_columns);
    add(columns_read(*update_if, "target", *new_columns), *new_columns);
  }
  if (options.remove && options.remove_if) {
    remove_if = TRY(parse_condition(*options.remove_if, all));
    add(columns_read(*remove_if, "", *all), *all);
  }
  TRY(source.load(TRY(dataset.file_format())->shares_dictionaries));
  auto join = std::make_shared<MergeJoin>(source, options);
  join->columns_ = std::make_shared<const Schema>(TRY(table.project(names)));
  auto read = join->columns_->to_arrow();
  if (update_if) {
    std::vector<ArrowFieldPtr> fields;
    for (size_t i : source.compared) fields.push_back(new_columns->fields[i]);
    join->pairs_ = pair_schema(std::move(fields), read->fields);
    join->update_if_ = TRY(bind_test(update_if, *join->pairs_, "a 'when matched update if' expression"));
  }
  if (remove_if) join->remove_if_ = TRY(bind_test(remove_if, *read, "expression"));
  join->removed_ = std::move(remove_if);
  return join;
}
const ArrowSchemaPtr& MergeJoin::output() {
  static const auto* made = new auto(schema({field("source", uint32()), row_address_field()}));
  return *made;
}

Result<RecordBatch> MergeJoin::match(const RecordBatch& batch) {
  std::vector<size_t> keys(source_.keys.size());
  for (size_t i = 0; i < keys.size(); ++i) keys[i] = i;
  auto matches = keys_.find(batch.project(keys));
  for (auto match : matches) mark(match.known);
  std::vector<uint32_t> gone;
  if (options_.remove) gone = TRY(find_lost(batch, matches));

  auto addresses = batch.columns.back()->as<uint64_t>();
  std::vector<uint32_t> rows;
  std::vector<uint64_t> replaced;
  for (auto match : TRY(find_updates(batch, matches))) {
    rows.push_back(match.known);
    replaced.push_back(addresses[match.row]);
  }
  for (uint32_t row : gone) {
    rows.push_back(kNone);
    replaced.push_back(addresses[row]);
  }
  size_t count = rows.size();
  return RecordBatch{
      output(), count, {make_fixed(uint32(), std::move(rows)), make_fixed(uint64(), std::move(replaced))}};
}

// Marks all new rows with the key of `last`, the last one of them, as matched. Returns how many they are.
uint32_t MergeJoin::mark(uint32_t last) {
  if (uint32_t count = matched_[last].load(std::memory_order_relaxed)) return count;
  uint32_t count = 1;
  for (uint32_t row = last; (row = keys_.previous(row)) != KeyTable::kNone; ++count)
    matched_[row].store(1, std::memory_order_relaxed);
  matched_[last].store(count, std::memory_order_relaxed);
  return count;
}

// The matches that fulfil the condition. Of several new rows for one old row, all count if whole rows are replaced,
// but only the last one if columns change in place. Works in pieces, since frequent keys can make more pairs than fit
// into memory.
Result<std::vector<KeyTable::Match>> MergeJoin::find_updates(const RecordBatch& batch,
                                                             const std::vector<KeyTable::Match>& matches) {
  std::vector<KeyTable::Match> updates;
  if (!options_.update) return updates;
  if (!source_.whole && !update_if_) {
    for (auto match : matches) num_updates_ += mark(match.known);
    return matches;
  }
  constexpr size_t kPiece = 64 << 10;
  std::vector<KeyTable::Match> piece;
  auto finish_piece = [&]() -> Result<> {
    if (update_if_ && !piece.empty()) piece = chosen(piece, TRY(select(*update_if_, TRY(pair(batch, piece)))));
    num_updates_ += piece.size();
    for (auto match : piece)
      if (source_.whole || updates.empty() || updates.back().row != match.row) updates.push_back(match);
    piece.clear();
    return {};
  };
  for (auto match : matches)
    for (; match.known != KeyTable::kNone; match.known = keys_.previous(match.known)) {
      piece.push_back(match);
      if (piece.size() == kPiece) TRY(finish_piece());
    }
  TRY(finish_piece());
  return updates;
}

// The rows to delete: their key is not among the new rows.
Result<std::vector<uint32_t>> MergeJoin::find_lost(const RecordBatch& batch,
                                                   const std::vector<KeyTable::Match>& matches) const {
  Bitmap has_key;
  for (size_t i = 0; i < source_.keys.size(); ++i) has_key = bitmap_and(has_key, logical_validity(*batch.columns[i]));
  std::vector<uint32_t> lost;
  auto match = matches.begin();
  for (uint32_t row = 0; row < batch.num_rows; ++row) {
    bool found = match != matches.end() && match->row == row;
    match += found;
    if (!found && (!has_key.present() || has_key[row])) lost.push_back(row);
  }
  if (!remove_if_ || lost.empty()) return lost;
  return chosen(lost, TRY(select(*remove_if_, TRY(take(batch, lost)))));
}

Result<RecordBatch> MergeJoin::pair(const RecordBatch& batch, const std::vector<KeyTable::Match>& matches) const {
  std::vector<uint32_t> old_rows;
  std::vector<RowRef> new_rows;
  for (auto match : matches) {
    old_rows.push_back(match.row);
    if (!source_.compared.empty()) new_rows.push_back(source_.places[match.known]);
  }
  std::vector<ArrayPtr> source, target;
  for (size_t i = 0; i < source_.compared.size(); ++i) {
    std::vector<ArrayPtr> column;
    for (const auto& part : source_.compared_values) column.push_back(part.columns[i]);
    source.push_back(TRY(interleave(column, new_rows)));
  }
  for (size_t i = 0; i + 1 < batch.columns.size(); ++i) target.push_back(TRY(take(*batch.columns[i], old_rows)));
  size_t count = matches.size();
  return RecordBatch{pairs_,
                     count,
                     {make_struct(pairs_->fields[0]->type, count, std::move(source)),
                      make_struct(pairs_->fields[1]->type, count, std::move(target))}};
}

Result<BatchStreamPtr> run_join(const Dataset& dataset, const MergeSource& source, const MergeInsertOptions& options,
                                const std::shared_ptr<MergeJoin>& join) {
  auto scan = scan_fragments(dataset, {.projection = join->columns(),
                                       .found = find_keys(dataset, source, options, join->removed()),
                                       .with_row_address = true});
  return JoinNode(std::move(scan), join).execute({});
}

}  // namespace tamber
