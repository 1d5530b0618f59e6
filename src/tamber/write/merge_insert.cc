#include "tamber/write/merge_insert.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/read/find.h"
#include "tamber/read/scan.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"
#include "tamber/write/key_table.h"
#include "tamber/write/updater.h"

namespace tamber {
namespace {

// Stands in a data file's list of fields where another file has the column's values now.
constexpr int32_t kElsewhere = -2;

// The new rows, with the table's fields for their columns.
struct Source {
  Schema columns;
  std::vector<RecordBatch> batches;
  std::vector<RowRef> places;  // of each row
  std::vector<size_t> keys;    // positions of the key's columns
  bool whole;                  // they have all columns of the table

  static Result<Source> make(const Schema& table, const ArrowSchema& schema, const std::vector<RecordBatch>& rows,
                             const MergeInsertOptions& options);
  std::vector<RecordBatch> project(std::span<const size_t> positions) const {
    std::vector<RecordBatch> parts;
    for (const auto& batch : batches) parts.push_back(batch.project(positions));
    return parts;
  }
};

Result<Source> Source::make(const Schema& table, const ArrowSchema& schema, const std::vector<RecordBatch>& rows,
                            const MergeInsertOptions& options) {
  Schema data = TRY(Schema::from_arrow(schema));
  TRY(validate_columns(data));
  for (const Field& field : table.fields)
    if (field.storage_class != StorageClass::Default)
      return fail(kNotSupported, "merge insert into a table with blob columns");
  Source source;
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
  for (const auto& batch : rows) {
    for (uint32_t i = 0; i < batch.num_rows; ++i)
      source.places.push_back({static_cast<uint32_t>(source.batches.size()), i});
    source.batches.push_back(TRY(concat(columns, {&batch, 1})));
  }
  if (source.places.size() >= UINT32_MAX) return fail(kInvalidInput, "more than 4294967294 rows in one merge insert");
  return source;
}

// Both sides of a pair of rows, as an update's condition sees them.
ArrowSchemaPtr pair_schema(std::vector<ArrowFieldPtr> source, std::vector<ArrowFieldPtr> target) {
  return schema(
      {field("source", struct_type(std::move(source)), false), field("target", struct_type(std::move(target)), false)});
}

// The columns that a condition reads: of one side of the pairs, or of rows alone.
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

// Those whose bit is set.
template <class T>
std::vector<T> chosen(const std::vector<T>& all, const Bitmap& keep) {
  std::vector<T> some;
  keep.for_each_set([&](size_t i) { some.push_back(all[i]); });
  return some;
}

// Finds the rows of the table that new ones replace, and those that are to go. Reads nothing but the key and what the
// conditions name. Any thread may call match().
class Join {
 public:
  static Result<std::shared_ptr<Join>> make(const Schema& table, const Source& source,
                                            const MergeInsertOptions& options) {
    auto join = std::make_shared<Join>(source, options);
    std::vector<std::string> names = options.on;
    auto add = [&](const std::vector<size_t>& positions, const ArrowSchema& columns) {
      for (size_t i : positions)
        if (std::ranges::find(names, columns.fields[i]->name) == names.end()) names.push_back(columns.fields[i]->name);
    };
    ExpressionPtr update_if, remove_if;
    auto all = table.to_arrow(), new_columns = source.columns.to_arrow();
    if (options.update && options.update_if) {
      update_if = TRY(parse_condition(*options.update_if, pair_schema(all->fields, all->fields)));
      join->source_read_ = columns_read(*update_if, "source", *new_columns);
      add(columns_read(*update_if, "target", *new_columns), *new_columns);
    }
    if (options.remove && options.remove_if) {
      remove_if = TRY(parse_condition(*options.remove_if, all));
      add(columns_read(*remove_if, "", *all), *all);
    }
    join->columns_ = std::make_shared<const Schema>(TRY(table.project(names)));
    auto read = join->columns_->to_arrow();
    if (update_if) {
      std::vector<ArrowFieldPtr> fields;
      for (size_t i : join->source_read_) fields.push_back(new_columns->fields[i]);
      join->pairs_ = pair_schema(std::move(fields), read->fields);
      join->update_if_ = TRY(bind_test(update_if, *join->pairs_, "a 'when matched update if' expression"));
    }
    if (remove_if) join->remove_if_ = TRY(bind_test(remove_if, *read, "expression"));
    return join;
  }
  Join(const Source& source, const MergeInsertOptions& options)
      : source_(source), options_(options), keys_(source.project(source.keys)), matched_(source.places.size()) {}

  const SchemaPtr& columns() const { return columns_; }
  const KeyTable& keys() const { return keys_; }
  bool matched(uint32_t row) const { return matched_[row] != 0; }
  uint64_t num_updates() const { return num_updates_; }

  // A new row and the address of one that it replaces. A row that is to go has no new one.
  static constexpr uint32_t kNone = UINT32_MAX;
  static const ArrowSchemaPtr& output() {
    static const auto* made = new auto(schema({field("source", uint32()), row_address_field()}));
    return *made;
  }

  // For rows of the table: columns(), then their addresses.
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
  // Notes that the table has the key of a new row, the last one with it. Returns how many have it.
  uint32_t mark(uint32_t last) {
    if (uint32_t count = matched_[last].load(std::memory_order_relaxed)) return count;
    uint32_t count = 1;
    for (uint32_t row = last; (row = keys_.previous(row)) != KeyTable::kNone; ++count)
      matched_[row].store(1, std::memory_order_relaxed);
    matched_[last].store(count, std::memory_order_relaxed);
    return count;
  }

  // The new rows that replace old ones as a whole, all of them; or the last one for each, where columns change in
  // place. Frequent keys make more pairs than memory holds, so these are looked at in pieces.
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

  // Rows that have a key which no new one has.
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
    for (size_t i : source_read_) {
      std::vector<ArrayPtr> column;
      for (const auto& part : source_.batches) column.push_back(part.columns[i]);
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
  std::vector<size_t> source_read_;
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

// The rows with the new ones' keys, where it is quicker to ask an index for each key than to look at all rows. Null
// stands for all rows.
std::shared_ptr<const CandidateRows> find_keys(const Dataset& dataset, const Source& source,
                                               const MergeInsertOptions& options) {
  constexpr uint64_t kRowsForAKey = 5000;  // that a scan looks at meanwhile
  uint64_t rows = 0;
  for (const Fragment& fragment : *dataset.manifest()->fragments) rows += fragment.physical_rows.value_or(0);
  if (options.remove || source.keys.size() != 1 || source.places.size() > rows / kRowsForAKey) return nullptr;
  Expression condition{.kind = Expression::Kind::In, .args = {column(options.on[0])}};
  for (const auto& batch : source.batches) {
    ArrayPtr keys = batch.columns[source.keys[0]];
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

// A fragment with other values in some of its rows, one new row for each. They go into one more data file, with those
// that stay.
Result<Fragment> rewrite_columns(const FileFragment& fragment, const Source& source, std::span<const Pair> pairs,
                                 NewFiles& files) {
  // The key's values are the same.
  std::vector<size_t> changed;
  std::vector<std::string> names;
  for (size_t i = 0; i < source.columns.fields.size(); ++i) {
    if (std::ranges::find(source.keys, i) != source.keys.end()) continue;
    changed.push_back(i);
    names.push_back(source.columns.fields[i].name);
  }
  auto written = std::make_shared<const Schema>(TRY(source.columns.project(names)));
  std::vector<RecordBatch> batches = source.project(changed);
  batches.insert(batches.begin(), RecordBatch());  // the old rows
  names.emplace_back(kRowAddress);
  Updater updater = TRY(Updater::open(fragment, {.columns = std::move(names), .write_schema = written}));
  auto next = pairs.begin();
  while (auto old = TRY(updater.next())) {
    auto addresses = old->columns.back()->as<uint64_t>();
    std::vector<RowRef> rows(old->num_rows);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      rows[i] = {0, i};
      if (next == pairs.end() || next->address != addresses[i]) continue;
      RowRef place = source.places[next++->row];
      rows[i] = {place.array + 1, place.row};
    }
    batches[0] = {batches.back().schema, old->num_rows, {old->columns.begin(), old->columns.end() - 1}};
    TRY(updater.update(TRY(interleave(batches, rows))));
  }
  Fragment record = TRY(updater.finish());
  files.add_last(fragment.record(), record);
  const auto& fields = record.files.back().fields;
  for (DataFile& file : std::span(record.files).first(record.files.size() - 1)) {
    std::vector<int32_t> before = file.fields;
    std::ranges::replace_if(
        file.fields, [&](int32_t id) { return std::ranges::find(fields, id) != fields.end(); }, kElsewhere);
    // Files of version 0.x have no columns to record. But some have nothing else either that tells where their pages
    // lie.
    if (file.column_indices.empty() && file.fields != before) file.column_indices = std::move(before);
  }
  return record;
}

Result<std::vector<Fragment>> rewrite_columns(const Dataset& dataset, const Source& source, std::vector<Pair> pairs,
                                              NewFiles& files) {
  if (source.columns.fields.size() == source.keys.size()) return {};
  std::ranges::sort(pairs);
  std::vector<std::span<const Pair>> groups;  // of one fragment each
  for (size_t begin = 0, end; begin < pairs.size(); begin = end) {
    for (end = begin; end < pairs.size() && fragment_of(pairs[end].address) == fragment_of(pairs[begin].address);)
      ++end;
    groups.push_back(std::span(pairs).subspan(begin, end - begin));
  }
  return load_all(groups.size(), dataset.store()->traits().at_once, [&](size_t i) {
    return rewrite_columns(*dataset.fragment(fragment_of(groups[i][0].address)), source, groups[i], files);
  });
}

// The new rows, each as often as `copies` says.
Result<std::vector<RecordBatch>> copy_rows(const Source& source, const std::vector<uint32_t>& copies) {
  std::vector<RecordBatch> result;
  size_t at = 0;
  for (const auto& batch : source.batches) {
    std::vector<uint32_t> rows;
    bool all = true;
    for (uint32_t row = 0; row < batch.num_rows; ++row, ++at) {
      all &= copies[at] == 1;
      rows.insert(rows.end(), copies[at], row);
    }
    if (!rows.empty()) result.push_back(all ? batch : TRY(take(batch, rows)));
  }
  return result;
}

// Others may have added rows with keys that looked new here.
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

Result<MergedRows> merge_once(const Dataset& dataset, const ArrowSchema& schema, const std::vector<RecordBatch>& rows,
                              const MergeInsertOptions& options) {
  if (options.remove)
    log(LogLevel::Info, log_target::kMergeInsert,
        "The merge insert operation is configured to delete rows from the target table, this requires a potentially "
        "costly full table scan");
  Source source = TRY(Source::make(*dataset.schema(), schema, rows, options));
  auto join = TRY(Join::make(*dataset.schema(), source, options));
  auto scan = scan_fragments(
      dataset, {.projection = join->columns(), .found = find_keys(dataset, source, options), .with_row_address = true});
  auto stream = TRY(JoinNode(std::move(scan), join).execute({}));
  std::vector<Pair> replaced;
  std::vector<uint64_t> gone;
  while (auto batch = TRY(stream->next())) {
    auto new_rows = batch->column<uint32_t>(0);
    auto addresses = batch->column<uint64_t>(1);
    for (size_t i = 0; i < batch->num_rows; ++i)
      if (new_rows[i] == Join::kNone)
        gone.push_back(addresses[i]);
      else
        replaced.push_back({addresses[i], new_rows[i]});
  }

  MergedRows merged{.dataset = dataset, .updated = join->num_updates(), .deleted = gone.size()};
  std::vector<uint32_t> copies(source.places.size());
  for (uint32_t row = 0; options.insert && row < copies.size(); ++row)
    if (!join->matched(row)) merged.inserted += copies[row] = 1;
  FileVersion version = TRY(dataset.manifest()->data_format.file_version());
  if (TRY(dataset.file_format())->shares_dictionaries)
    source.columns = TRY(with_dictionaries(source.columns, source.batches));
  CommitOptions commit_options{.storage_version = version};
  NewFiles files(dataset.place());
  op::Update update;
  if (source.whole) {
    for (const Pair& pair : replaced) {
      ++copies[pair.row];
      gone.push_back(pair.address);
    }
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
    auto deleted = TRY(found.remove_from(dataset, files));
    update.updated_fragments = std::move(deleted.left);
    update.removed_fragment_ids = std::move(deleted.emptied);
    commit_options.affected_rows = std::move(deleted.rows);
  } else {
    update.updated_fragments = TRY(rewrite_columns(dataset, source, std::move(replaced), files));
    for (const Fragment& fragment : update.updated_fragments)
      for (int32_t id : fragment.files.back().fields)
        for (const Field* field : dataset.schema()->path_to(id))  // files of version 2.1 don't name the lists
          if (std::ranges::count(update.fields_modified, static_cast<uint32_t>(field->id)) == 0)
            update.fields_modified.push_back(static_cast<uint32_t>(field->id));
  }
  auto new_rows = stream_of(source.columns.to_arrow(), TRY(copy_rows(source, copies)));
  update.new_fragments = TRY(write_fragments(*dataset.store(), dataset.base(), source.columns, *new_rows, version));
  files.add(update.new_fragments);
  if (merged.inserted > 0)
    commit_options.check = [&](const Dataset& newest) { return check_new_keys(dataset, newest, options.on, *join); };
  merged.dataset = TRY(files.after(commit(dataset, {dataset.version(), std::move(update)}, commit_options)));
  return merged;
}

}  // namespace

Result<MergedRows> merge_insert(const Dataset& dataset, const ArrowSchemaPtr& schema, std::vector<RecordBatch> rows,
                                const MergeInsertOptions& options) {
  if (options.on.empty()) return fail(kInvalidInput, "A merge insert operation must specify at least one on key");
  if (!options.update && !options.insert && !options.remove)
    return fail(kInvalidInput, "The merge insert job is not configured to change the data in any way");
  uint32_t attempts = 0;
  Dataset newest = dataset;
  return write_to_newest(newest, options.retry, [&](const Dataset& current) -> Result<MergedRows> {
    ++attempts;
    auto merged = TRY(merge_once(current, *schema, rows, options));
    merged.attempts = attempts;
    return merged;
  });
}

}  // namespace tamber
