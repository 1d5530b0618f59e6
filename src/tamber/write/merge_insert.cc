#include "tamber/write/merge_insert.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/base/log.h"
#include "platform/engine/sort.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/read/find.h"
#include "tamber/read/scan.h"
#include "tamber/read/scanner.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"
#include "tamber/write/key_table.h"
#include "tamber/write/updater.h"

namespace tamber {
namespace {

// Replaces a field's id in the list of a data file when another file has the column's values now (tombstone).
constexpr int32_t kMovedField = -2;

// A copy that doesn't keep the payload alive which lies in the same memory. Batches mostly share a dictionary: it is
// not copied.
ArrayPtr copy_apart(const ArrayPtr& column) {
  if (!column->dictionary) return deep_copy(*column);
  Array keys = *column;
  keys.dictionary = make_nulls(column->dictionary->type, 0);
  Array copy = *deep_copy(keys);
  copy.dictionary = column->dictionary;
  return std::make_shared<const Array>(std::move(copy));
}

// The new rows. Only the columns that the join reads are in memory: the key, and what `update_if` names. All columns
// are read again when they are written.
struct Source {
  Rows& rows;
  Schema columns;            // with the table's field ids, in the order of the rows
  std::vector<size_t> keys;  // positions of the key's columns
  bool whole;                // they have all columns of the table

  // After load():
  std::vector<size_t> compared;  // positions of the columns that `update_if` reads
  size_t num_rows = 0;
  std::vector<RecordBatch> key_values = {}, compared_values = {};
  std::vector<RowRef> places = {};  // batch and offset of each row, where single rows are looked up

  static Result<Source> make(const Schema& table, Rows& rows, const MergeInsertOptions& options);
  Result<> load(bool shares_dictionaries);  // see FileFormat
  // One pass over all columns, as the table's fields have them.
  Result<BatchStreamPtr> read() const;
};

Result<Source> Source::make(const Schema& table, Rows& rows, const MergeInsertOptions& options) {
  Schema data = TRY(Schema::from_arrow(*rows.schema()));
  TRY(validate_columns(data));
  for (const Field& field : table.fields)
    if (field.storage_class != StorageClass::Default)
      return fail(kNotSupported, "merge insert into a table with blob columns");
  Source source{rows};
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
    source.keys.push_back(*at);
  }
  return source;
}

Result<BatchStreamPtr> Source::read() const {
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

Result<> Source::load(bool shares_dictionaries) {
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

// Hash join between the new rows (build side) and the table (probe side): finds the rows to replace and to delete.
// Reads only the key columns and what the conditions name. Any thread may call match().
class Join {
 public:
  // Loads the source.
  static Result<std::shared_ptr<Join>> make(const Dataset& dataset, Source& source, const MergeInsertOptions& options) {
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
    auto join = std::make_shared<Join>(source, options);
    join->columns_ = std::make_shared<const Schema>(TRY(table.project(names)));
    auto read = join->columns_->to_arrow();
    if (update_if) {
      std::vector<ArrowFieldPtr> fields;
      for (size_t i : source.compared) fields.push_back(new_columns->fields[i]);
      join->pairs_ = pair_schema(std::move(fields), read->fields);
      join->update_if_ = TRY(bind_test(update_if, *join->pairs_, "a 'when matched update if' expression"));
    }
    if (remove_if) join->remove_if_ = TRY(bind_test(remove_if, *read, "expression"));
    return join;
  }
  Join(const Source& source, const MergeInsertOptions& options)
      : source_(source), options_(options), keys_(source.key_values), matched_(source.num_rows) {}

  const SchemaPtr& columns() const { return columns_; }
  const KeyTable& keys() const { return keys_; }
  bool matched(uint32_t row) const { return matched_[row] != 0; }
  uint64_t num_updates() const { return num_updates_; }

  // The output: a new row and the address of the row that it replaces, or kNone and the address of a row to delete.
  static constexpr uint32_t kNone = UINT32_MAX;
  static const ArrowSchemaPtr& output() {
    static const auto* made = new auto(schema({field("source", uint32()), row_address_field()}));
    return *made;
  }

  // `batch`: rows of the table, with columns() and their addresses.
  Result<RecordBatch> match(const RecordBatch& batch) {
    std::vector<size_t> keys(options_.on.size());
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

 private:
  // Marks all new rows with the key of `last`, the last one of them, as matched. Returns how many they are.
  uint32_t mark(uint32_t last) {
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
  Result<std::vector<KeyTable::Match>> find_updates(const RecordBatch& batch,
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
  Result<std::vector<uint32_t>> find_lost(const RecordBatch& batch, const std::vector<KeyTable::Match>& matches) const {
    Bitmap has_key;
    for (size_t i = 0; i < options_.on.size(); ++i) has_key = both(has_key, logical_validity(*batch.columns[i]));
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

  Result<RecordBatch> pair(const RecordBatch& batch, const std::vector<KeyTable::Match>& matches) const {
    std::vector<uint32_t> old_rows;
    std::vector<RowRef> new_rows;
    for (auto match : matches) {
      old_rows.push_back(match.row);
      new_rows.push_back(source_.places[match.known]);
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

  const Source& source_;
  const MergeInsertOptions& options_;
  KeyTable keys_;
  std::vector<std::atomic<uint32_t>> matched_;  // not 0 for new rows whose key the table has
  std::atomic<uint64_t> num_updates_ = 0;       // pairs of an old row and a new one
  SchemaPtr columns_;
  ArrowSchemaPtr pairs_;
  BoundExpressionPtr update_if_, remove_if_;
};

class JoinNode final : public MapNode {
 public:
  JoinNode(PlanNodePtr input, std::shared_ptr<Join> join) : MapNode(std::move(input)), join_(std::move(join)) {}
  std::string describe() const override { return "MergeJoin"; }
  const ArrowSchemaPtr& schema() const override { return Join::output(); }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [join = join_](const RecordBatch& batch) { return join->match(batch); };
  }

 private:
  std::shared_ptr<Join> join_;
};

// Candidates for a match, found by looking up each new key in an index. Null stands for all rows: then a scan is
// faster.
std::shared_ptr<const CandidateRows> find_keys(const Dataset& dataset, const Source& source,
                                               const MergeInsertOptions& options) {
  constexpr uint64_t kRowsForAKey = 5000;  // that a scan reads in the time of one look-up
  uint64_t rows = 0;
  for (const Fragment& fragment : *dataset.manifest()->fragments) rows += fragment.physical_rows.value_or(0);
  if (options.remove || source.keys.size() != 1 || source.num_rows > rows / kRowsForAKey) return nullptr;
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
  if (condition.args.size() == 1) return std::make_shared<const CandidateRows>();
  auto found = find_rows(dataset, std::make_shared<const Expression>(std::move(condition)), rows / 64, {});
  return found ? std::make_shared<const CandidateRows>(*std::move(found)) : nullptr;
}

struct Pair {
  uint64_t address;
  uint32_t row;
  auto operator<=>(const Pair&) const = default;
};

// Merges new values into a batch of old rows: `old` has the columns that change, then the row addresses. Called batch
// by batch, in the order of the table.
using Replace = std::function<Result<RecordBatch>(const RecordBatch& old)>;

RecordBatch without_last_column(const RecordBatch& batch, const ArrowSchemaPtr& schema) {
  return {schema, batch.num_rows, {batch.columns.begin(), batch.columns.end() - 1}};
}

// New values from rows in memory. The pairs are those of one fragment, by address.
Replace replace_from_memory(std::vector<RecordBatch> batches, const std::vector<RowRef>& places,
                            std::span<const Pair> pairs) {
  ArrowSchemaPtr schema = batches[0].schema;
  batches.insert(batches.begin(), RecordBatch());  // the old rows
  return [=, &places, batches = std::move(batches), next = pairs.begin()](const RecordBatch& old) mutable {
    auto addresses = old.columns.back()->as<uint64_t>();
    std::vector<RowRef> rows(old.num_rows);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      rows[i] = {0, i};
      if (next == pairs.end() || next->address != addresses[i]) continue;
      RowRef place = places[next++->row];
      rows[i] = {place.array + 1, place.row};
    }
    batches[0] = without_last_column(old, schema);
    return interleave(batches, rows);
  };
}

// New values from a stream that is sorted by the address of the row that they go to, which is their last column.
Replace replace_from_stream(BatchStream& values, ArrowSchemaPtr schema) {
  struct Head {
    RecordBatch batch = {};
    uint32_t at = 0;
    bool ended = false;
  };
  // Goes on where the fragment before ended.
  return [&values, schema = std::move(schema),
          head = std::make_shared<Head>()](const RecordBatch& old) -> Result<RecordBatch> {
    auto addresses = old.columns.back()->as<uint64_t>();
    std::vector<RecordBatch> batches{without_last_column(old, schema)};
    if (head->at < head->batch.num_rows) batches.push_back(without_last_column(head->batch, schema));
    std::vector<RowRef> rows(old.num_rows);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      rows[i] = {0, i};
      while (head->at == head->batch.num_rows && !head->ended) {
        auto next = TRY(values.next());
        head->ended = !next;
        if (!next) break;
        *head = {*std::move(next)};
        batches.push_back(without_last_column(head->batch, schema));
      }
      if (!head->ended && head->batch.columns.back()->as<uint64_t>()[head->at] == addresses[i])
        rows[i] = {static_cast<uint32_t>(batches.size() - 1), head->at++};
    }
    return interleave(batches, rows);
  };
}

// For what a merge keeps of the new rows.
TaskContext spill_context(const Dataset& dataset) {
  return query_context({.spill_directory = spill_directory(*dataset.store(), dataset.base())});
}

// Writes some columns of a fragment anew, as one more data file.
Result<Fragment> rewrite_columns(const FileFragment& fragment, const SchemaPtr& columns, const Replace& replace,
                                 NewFiles& files) {
  std::vector<std::string> names;
  for (const Field& field : columns->fields) names.push_back(field.name);
  names.emplace_back(kRowAddress);
  Updater updater = TRY(Updater::open(fragment, {.columns = std::move(names), .write_schema = columns}));
  while (auto old = TRY(updater.next())) TRY(updater.update(TRY(replace(*old))));
  Fragment record = TRY(updater.finish());
  files.add_last(fragment.record(), record);
  const auto& fields = record.files.back().fields;
  for (DataFile& file : std::span(record.files).first(record.files.size() - 1)) {
    std::vector<int32_t> before = file.fields;
    std::ranges::replace_if(
        file.fields, [&](int32_t id) { return std::ranges::find(fields, id) != fields.end(); }, kMovedField);
    // Files of version 0.x don't record columns. Some of them need the original list to find their pages.
    if (file.column_indices.empty() && file.fields != before) file.column_indices = std::move(before);
  }
  return record;
}

// The columns that change, of the new rows that replace others, each with the address of the row that it replaces.
class Replacements final : public BatchStream {
 public:
  // The pairs are sorted by new row.
  Replacements(BatchStreamPtr rows, std::vector<size_t> columns, std::vector<Pair> pairs)
      : rows_(std::move(rows)), columns_(std::move(columns)), pairs_(std::move(pairs)) {
    std::vector<ArrowFieldPtr> fields;
    for (size_t i : columns_) fields.push_back(rows_->schema()->fields[i]);
    fields.push_back(row_address_field());
    schema_ = platform::schema(std::move(fields));
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (auto batch = TRY(rows_->next())) {
      std::vector<uint32_t> rows;
      std::vector<uint64_t> addresses;
      for (; next_ < pairs_.size() && pairs_[next_].row - first_ < batch->num_rows; ++next_) {
        rows.push_back(static_cast<uint32_t>(pairs_[next_].row - first_));
        addresses.push_back(pairs_[next_].address);
      }
      first_ += batch->num_rows;
      if (rows.empty()) continue;
      RecordBatch values = TRY(take(batch->project(columns_), rows));
      values.columns.push_back(make_fixed(uint64(), std::move(addresses)));
      values.schema = schema_;
      return values;
    }
    return std::nullopt;
  }

 private:
  BatchStreamPtr rows_;
  std::vector<size_t> columns_;
  std::vector<Pair> pairs_;
  size_t next_ = 0;
  uint64_t first_ = 0;  // row of the batch
  ArrowSchemaPtr schema_;
};

Result<std::vector<Fragment>> rewrite_columns(const Dataset& dataset, const Source& source, std::vector<Pair> pairs,
                                              NewFiles& files) {
  // The key's values stay the same.
  std::vector<size_t> changed;
  Schema columns;
  for (size_t i = 0; i < source.columns.fields.size(); ++i) {
    if (std::ranges::find(source.keys, i) != source.keys.end()) continue;
    changed.push_back(i);
    columns.fields.push_back(source.columns.fields[i]);
  }
  if (changed.empty() || pairs.empty()) return {};
  auto written = std::make_shared<const Schema>(std::move(columns));
  std::ranges::sort(pairs);
  std::vector<std::span<const Pair>> groups;  // of one fragment each
  for (size_t begin = 0, end; begin < pairs.size(); begin = end) {
    for (end = begin; end < pairs.size() && fragment_of(pairs[end].address) == fragment_of(pairs[begin].address);)
      ++end;
    groups.push_back(std::span(pairs).subspan(begin, end - begin));
  }
  auto fragment = [&](size_t i) { return *dataset.fragment(fragment_of(groups[i][0].address)); };
  if (source.rows.in_memory()) {
    std::vector<RecordBatch> values = TRY(collect(*TRY(source.read())));
    for (RecordBatch& batch : values) batch = batch.project(changed);
    return load_all(groups.size(), dataset.store()->traits().at_once, [&](size_t i) {
      return rewrite_columns(fragment(i), written, replace_from_memory(values, source.places, groups[i]), files);
    });
  }
  // External sort: brings the new values into the order of the table.
  std::vector<FileFragment> fragments;
  for (size_t i = 0; i < groups.size(); ++i) fragments.push_back(fragment(i));
  std::ranges::sort(pairs, {}, &Pair::row);
  auto replacements = std::make_unique<Replacements>(TRY(source.read()), changed, std::move(pairs));
  auto sorted = sort_stream(std::move(replacements), {{changed.size()}}, spill_context(dataset));
  Replace replace = replace_from_stream(*sorted, written->to_arrow());
  std::vector<Fragment> rewritten;
  for (const FileFragment& one : fragments) rewritten.push_back(TRY(rewrite_columns(one, written, replace, files)));
  return rewritten;
}

// The new rows, each as often as `copies` says.
class CopiedRows final : public BatchStream {
 public:
  CopiedRows(BatchStreamPtr rows, std::vector<uint32_t> copies) : rows_(std::move(rows)), copies_(std::move(copies)) {}
  const ArrowSchemaPtr& schema() const override { return rows_->schema(); }

  Result<std::optional<RecordBatch>> next() override {
    while (auto batch = TRY(rows_->next())) {
      std::vector<uint32_t> rows;
      bool all = true;
      for (uint32_t row = 0; row < batch->num_rows; ++row, ++at_) {
        all &= copies_[at_] == 1;
        rows.insert(rows.end(), copies_[at_], row);
      }
      if (rows.empty()) continue;
      if (all) return batch;
      return TRY(take(*batch, rows));
    }
    return std::nullopt;
  }

 private:
  BatchStreamPtr rows_;
  std::vector<uint32_t> copies_;
  size_t at_ = 0;
};

// Fails with a conflict if others have added rows with the keys of rows that this merge inserts.
Result<> check_new_keys(const Dataset& read, const Dataset& newest, const std::vector<std::string>& on,
                        const Join& join) {
  std::unordered_set<uint64_t> known;
  for (const Fragment& fragment : *read.manifest()->fragments) known.insert(fragment.id);
  std::vector<Fragment> added;
  for (const Fragment& fragment : *newest.manifest()->fragments)
    if (!known.contains(fragment.id)) added.push_back(fragment);
  if (added.empty()) return {};
  auto rows = scan_fragments(newest, {.projection = std::make_shared<const Schema>(TRY(read.schema()->project(on))),
                                      .fragments = std::make_shared<const std::vector<Fragment>>(std::move(added))});
  auto stream = TRY(rows->execute({}));
  while (auto batch = TRY(stream->next()))
    for (auto match : join.keys().find(*batch))
      if (!join.matched(match.known))
        return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                    "Rows with the same keys were added meanwhile. Please retry.");
  return {};
}

Result<MergedRows> merge_once(const Dataset& dataset, Rows& rows, const MergeInsertOptions& options) {
  if (options.remove)
    log(LogLevel::Info, log_target::kMergeInsert,
        "The merge insert operation is configured to delete rows from the target table, this requires a potentially "
        "costly full table scan");
  Source source = TRY(Source::make(*dataset.schema(), rows, options));
  auto join = TRY(Join::make(dataset, source, options));
  auto scan = scan_fragments(
      dataset, {.projection = join->columns(), .found = find_keys(dataset, source, options), .with_row_address = true});
  auto stream = TRY(JoinNode(std::move(scan), join).execute({}));
  std::vector<uint32_t> copies(source.num_rows);  // how often each new row is written
  std::vector<Pair> replaced;                     // where columns change in place
  std::vector<uint64_t> gone;
  uint64_t deleted = 0;
  while (auto batch = TRY(stream->next())) {
    auto new_rows = batch->column<uint32_t>(0);
    auto addresses = batch->column<uint64_t>(1);
    for (size_t i = 0; i < batch->num_rows; ++i)
      if (new_rows[i] == Join::kNone) {
        gone.push_back(addresses[i]);
        ++deleted;
      } else if (source.whole) {
        gone.push_back(addresses[i]);
        ++copies[new_rows[i]];
      } else {
        replaced.push_back({addresses[i], new_rows[i]});
      }
  }

  MergedRows merged{.dataset = dataset, .updated = join->num_updates(), .deleted = deleted};
  for (uint32_t row = 0; options.insert && row < copies.size(); ++row)
    if (!join->matched(row)) merged.inserted += copies[row] = 1;
  FileVersion version = TRY(dataset.manifest()->data_format.file_version());
  CommitOptions commit_options{.storage_version = version};
  NewFiles files(dataset.place());
  op::Update update;
  if (source.whole) {
    std::ranges::sort(gone);
    if (auto repeated = std::ranges::unique(gone); !repeated.empty()) {
      log_warning(log_target::kMergeInsert,
                  "Keys repeat among the new rows, and each old row was replaced by all that have its key: {} rows "
                  "more. Merging the same rows again will multiply them",
                  repeated.size());
      gone.erase(repeated.begin(), repeated.end());
    }
    RowsToDelete found;
    found.add(gone);
    auto changed = TRY(found.remove_from(dataset, files));
    update.updated_fragments = std::move(changed.left);
    update.removed_fragment_ids = std::move(changed.emptied);
    commit_options.affected_rows = std::move(changed.rows);
  } else {
    update.updated_fragments = TRY(rewrite_columns(dataset, source, std::move(replaced), files));
    for (const Fragment& fragment : update.updated_fragments)
      for (int32_t id : fragment.files.back().fields)
        for (const Field* field : dataset.schema()->path_to(id))  // files of version 2.1 don't name the lists
          if (std::ranges::count(update.fields_modified, static_cast<uint32_t>(field->id)) == 0)
            update.fields_modified.push_back(static_cast<uint32_t>(field->id));
  }
  if (std::ranges::any_of(copies, std::identity())) {
    CopiedRows new_rows(TRY(source.read()), std::move(copies));
    update.new_fragments = TRY(write_fragments(*dataset.store(), dataset.base(), source.columns, new_rows, version, {},
                                               nullptr, options.progress));
    files.add(update.new_fragments);
  }
  if (merged.inserted > 0)
    commit_options.check = [&](const Dataset& newest) { return check_new_keys(dataset, newest, options.on, *join); };
  merged.dataset = TRY(files.after(commit(dataset, {dataset.version(), std::move(update)}, commit_options)));
  return merged;
}

}  // namespace

Result<MergedRows> merge_insert(const Dataset& dataset, Rows rows, const MergeInsertOptions& options) {
  if (options.on.empty()) return fail(kInvalidInput, "A merge insert operation must specify at least one on key");
  if (!options.update && !options.insert && !options.remove)
    return fail(kInvalidInput, "The merge insert job is not configured to change the data in any way");
  rows.keep(spill_context(dataset));
  RetryLimits retry = options.retry;
  if (options.timeout) retry.time = options.timeout;
  CancellationScope limit(options.timeout ? Stop::within(*options.timeout) : Stop::current());
  uint32_t attempts = 0;
  Dataset newest = dataset;
  return write_to_newest(newest, retry, [&](const Dataset& current) -> Result<MergedRows> {
    ++attempts;
    auto merged = TRY(merge_once(current, rows, options));
    merged.attempts = attempts;
    return merged;
  });
}

}  // namespace tamber
