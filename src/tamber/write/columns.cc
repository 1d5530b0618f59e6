#include "tamber/write/columns.h"

#include <fmt/format.h>

#include <mutex>
#include <set>
#include <unordered_map>

#include "platform/arrow/appender.h"
#include "platform/arrow/batch.h"
#include "platform/arrow/check.h"
#include "platform/arrow/compute.h"
#include "platform/base/memory_limits.h"
#include "platform/base/settings.h"
#include "platform/engine/batches.h"
#include "platform/engine/text_limit.h"
#include "platform/http/crypto.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber-encoding/format.h"
#include "tamber-io/dictionaries.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/next_version.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/fragment.h"
#include "tamber/write/updater.h"
#include "tamber/write/written_columns.h"

namespace tamber {
namespace {

Result<> check_new_names(const Schema& schema, const std::vector<ArrowFieldPtr>& fields) {
  for (const Field& old : schema.fields)
    for (const auto& field : fields)
      if (field->name == old.name)
        return fail(kInvalidInput, fmt::format("Column {} already exists in the dataset", old.name));
  for (size_t i = 0; i < fields.size(); ++i)
    for (size_t j = 0; j < i; ++j)
      if (fields[i]->name == fields[j]->name)
        return fail(kInvalidInput, fmt::format("Column {} is added twice", fields[i]->name));
  return {};
}

// Checks that the table's file format can store these columns. Otherwise adding rows later would fail.
Result<> check_storable(const Dataset& dataset, const Schema& columns) {
  TRY(check_readable_by_others(columns));
  FileVersion version = TRY(dataset.manifest()->data_format.file_version());
  return TRY(find_format(version))->check_storable(columns);
}

// Appends new fields to the schema. Their ids must be new: those of dropped columns are still in data files.
Result<SchemaPtr> with_fields(const Dataset& dataset, const std::vector<ArrowFieldPtr>& fields) {
  ArrowSchema added{fields};
  Schema columns = TRY(Schema::from_arrow(added));
  for (const Field& one : columns.fields)
    if (one.storage_class != StorageClass::Default)  // the blob table wouldn't have it, and would refuse new rows
      return fail(kNotSupported,
                  fmt::format("Column \"{}\" is not a default storage column and cannot yet be added", one.name));
  TRY(check_storable(dataset, columns));
  Schema merged = TRY(dataset.schema()->merge(added));
  merged.assign_missing_ids(dataset.manifest()->max_field_id());
  TRY(validate_columns(merged));
  return std::make_shared<const Schema>(std::move(merged));
}

// Runs a write again after conflicts, on the newest version.
template <class Write>
Result<Dataset> repeat(const Dataset& dataset, const Write& write) {
  WrittenColumns done(dataset);
  Dataset newest = dataset;
  return write_to_newest(newest, {}, [&](const Dataset& now) { return done.keep_if_committed(write(now, done)); });
}

std::string hash_of(const RecordBatch& rows) {
  std::string bytes;
  for (const ArrayPtr& column : rows.columns) {
    std::unordered_map<size_t, Digest> entries;  // many rows may share a long text, so it is hashed once
    for (size_t row = 0; row < rows.num_rows; ++row) {
      if (!column->dictionary || column->is_null(row)) {
        append_row_key(*column, row, bytes, FloatKey::Bits);
        continue;
      }
      auto [entry, is_new] = entries.try_emplace(key_at(*column, row));
      if (is_new) {
        std::string value;
        append_row_key(*column, row, value, FloatKey::Bits);
        entry->second = sha256(bytes_of(value));
      }
      bytes.append(entry->second.begin(), entry->second.end());
    }
  }
  return to_hex(sha256(bytes_of(bytes)));
}

Result<RecordBatch> compute_values(const ColumnFunction& function, const RecordBatch& rows,
                                   ColumnCheckpoint::BatchKey key) {
  // Saved batches have a hash of the rows that they were computed from in their metadata. The key is in its name, since
  // programs may save all batches with the schema of the first.
  const std::string name = fmt::format("tamber::computed_from/{}/{}", key.fragment_id, key.batch_number);
  const std::string hash = function.checkpoint ? hash_of(rows) : "";
  if (function.checkpoint)
    if (auto saved = TRY(function.checkpoint->load_batch(key)); saved && saved->num_rows == rows.num_rows) {
      auto from = saved->schema->metadata.find(name);
      if (from == saved->schema->metadata.end() || from->second == hash) return *std::move(saved);
    }
  RecordBatch values = TRY(function.values(rows));
  TRY(check(values, true));
  if (function.checkpoint) {
    RecordBatch saved = values;
    Metadata metadata = values.schema->metadata;
    metadata.insert_or_assign(name, hash);
    saved.schema = values.schema->with_metadata(std::move(metadata));
    TRY(function.checkpoint->save_batch(key, saved));
  }
  return values;
}

// Writes a data file with the new columns of a fragment. `written`: these columns with their field ids. nullopt if the
// fragment has no rows: it is left out, since without a file, columns that can't be null could not be read.
Result<std::optional<Fragment>> write_columns(const FileFragment& fragment, const ColumnFunction& function,
                                              WrittenColumns& done, SchemaPtr& written) {
  if (TRY(fragment.count_rows()) == 0) return std::nullopt;
  std::optional<Fragment> saved = TRY(done.find(fragment, *written));
  if (!saved && function.checkpoint)
    if (auto earlier = TRY(function.checkpoint->load_fragment(static_cast<uint32_t>(fragment.id()))))
      saved = TRY(done.with_saved_file(fragment, *earlier, *written));
  if (saved) return saved;
  Updater updater = TRY(
      Updater::open(fragment, {.columns = function.reads, .write_schema = written, .batch_size = function.batch_size}));
  ColumnCheckpoint::BatchKey key{static_cast<uint32_t>(fragment.id()), 0};
  for (; auto batch = TRY(updater.next()); ++key.batch_number)
    TRY(updater.update(TRY(project(TRY(compute_values(function, *batch, key)), *function.columns))));
  Fragment updated_fragment = TRY(updater.finish());
  written = updater.write_schema();
  if (updated_fragment.files.size() == fragment.record().files.size()) return updated_fragment;
  if (function.checkpoint)
    TRY(function.checkpoint->save_fragment(updated_fragment));
  else
    done.add(fragment, updated_fragment);
  return updated_fragment;
}

// How many fragments from the first one on can be written at the same time. Each of them may be in memory as a whole.
size_t count_small(std::span<const FileFragment> fragments, size_t at_once) {
  auto is_large = [&](const FileFragment& fragment) {
    uint64_t bytes = 0;
    for (const DataFile& file : fragment.record().files) bytes += file.size.get().value_or(kScanBufferBytes.value());
    return bytes > kScanBufferBytes.value() / at_once;
  };
  return std::ranges::find_if(fragments, is_large) - fragments.begin();
}

// The same for all fragments. `any_thread`: whether any thread may call the function.
Result<std::vector<Fragment>> write_columns(const Dataset& dataset, const ColumnFunction& function,
                                            WrittenColumns& done, SchemaPtr written, bool any_thread = false) {
  if (function.columns->fields.empty()) return *dataset.manifest()->fragments;  // files hold at least one
  const StoreTraits& store = dataset.store()->traits();
  // In version 0.x each file continues the dictionaries of the one before.
  const bool in_parallel =
      any_thread && store.remote && !function.checkpoint && !TRY(dataset.file_format())->shares_dictionaries;
  std::vector<Fragment> updated_fragments;
  std::vector<FileFragment> fragments = dataset.fragments();
  for (std::span<const FileFragment> rest = fragments; !rest.empty();) {
    size_t count = in_parallel ? std::max<size_t>(count_small(rest, store.at_once), 1) : 1;
    auto write = [&](size_t i) {
      SchemaPtr same = written;
      return write_columns(rest[i], function, done, count == 1 ? written : same);
    };
    // Repeated texts take little of a file, but 8 MiB in each of several batches.
    size_t width = std::clamp<size_t>(kNewColumnsLimit.bytes() / (16 << 20), 1, store.at_once);
    auto is_long = [](const FileFragment& one) { return one.record().physical_rows.value_or(UINT64_MAX) > 1024; };
    if (size_t(std::ranges::count_if(rest.first(count), is_long)) <= width) width = store.at_once;
    for (auto& fragment : TRY(load_all(count, width, write)))
      if (fragment) updated_fragments.push_back(*std::move(fragment));
    rest = rest.subspan(count);
  }
  return updated_fragments;
}

// Whether a column's type can be changed: only to another of the same kind.
bool may_become(const DataType& from, const DataType& to) {
  // Made of NULL, or of empty lists only: it could never hold a value.
  if (from.id == TypeId::Null) return can_cast(from, to);
  auto is_list = [](const DataType& type) { return type.id >= TypeId::List && type.id <= TypeId::FixedSizeList; };
  if (is_list(from) && is_list(to)) return can_cast(from, to) && may_become(*from.item()->type, *to.item()->type);
  constexpr bool (*kKinds[])(TypeId) = {[](TypeId id) { return id == TypeId::Boolean; },
                                        is_integer,
                                        is_floating,
                                        is_decimal,
                                        is_temporal,
                                        is_text,
                                        is_bytes};
  return can_cast(from, to) && std::ranges::any_of(kKinds, [&](auto kind) { return kind(from.id) && kind(to.id); });
}

Result<Dataset> commit_columns(const Dataset& dataset, std::vector<Fragment> fragments, SchemaPtr schema) {
  op::Merge operation{std::move(fragments), std::move(schema)};
  return commit(dataset, {.read_version = dataset.version(), .operation = std::move(operation)});
}

Result<Dataset> commit_schema(const Dataset& dataset, Schema schema) {
  TRY(validate_columns(schema));
  op::Project operation{std::make_shared<const Schema>(std::move(schema))};
  return commit(dataset, {.read_version = dataset.version(), .operation = std::move(operation)});
}

Result<Dataset> add_computed(const Dataset& dataset, const ColumnFunction& function, WrittenColumns& done,
                             bool any_thread = false) {
  TRY(check_new_names(*dataset.schema(), function.columns->fields));
  Schema inputs = *dataset.schema();
  if (function.reads) {
    std::vector<std::string> names = *function.reads;
    std::erase_if(names, [](auto& name) { return name == kRowId || name == kRowAddress; });
    inputs = TRY(inputs.project(names));
  }
  ColumnFunction current = function;
  current.values = std::cref(function.values);  // a copy would begin again with the function's first state
  if (!done.begin(dataset, std::move(inputs))) current.checkpoint = nullptr;
  SchemaPtr schema = TRY(with_fields(dataset, function.columns->fields));
  auto written = std::make_shared<const Schema>(TRY(schema->project(*function.columns)));
  auto fragments = TRY(write_columns(dataset, current, done, std::move(written), any_thread));
  return commit_columns(dataset, std::move(fragments), std::move(schema));
}

Result<Dataset> add_expressions(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns,
                                WrittenColumns& done) {
  Planner planner(dataset.schema()->to_arrow());
  std::vector<ExpressionPtr> parsed;
  // If all values are null, no files need to be written.
  bool only_nulls = TRY(dataset.file_format())->can_omit_columns;
  for (const auto& [name, text] : columns) {
    parsed.push_back(TRY(planner.parse_expression(text, TrailingText::Refuse)));
    const Expression& value = *parsed.back();
    only_nulls = only_nulls && value.kind == Expression::Kind::Cast &&
                 value.args[0]->kind == Expression::Kind::Literal && value.args[0]->value->is_null(0);
  }
  std::vector<ArrowFieldPtr> fields;
  if (only_nulls) {
    for (size_t i = 0; i < columns.size(); ++i) fields.push_back(field(columns[i].first, parsed[i]->type));
    return add_columns(dataset, ArrowSchema{std::move(fields)});
  }
  // Read only the columns that the expressions use.
  std::vector<std::string> inputs;
  for (auto& expression : parsed) {
    expression = TRY(planner.optimize(expression));
    for (auto& path : referenced_columns(*expression)) inputs.push_back(path[0]);
  }
  std::ranges::sort(inputs);
  inputs.erase(std::unique(inputs.begin(), inputs.end()), inputs.end());
  ArrowSchemaPtr read = TRY(dataset.schema()->project(inputs)).to_arrow();
  std::vector<BoundExpressionPtr> expressions;
  for (size_t i = 0; i < columns.size(); ++i) {
    expressions.push_back(TRY(bind_expression(parsed[i], *read)));
    fields.push_back(field(columns[i].first, expressions[i]->type(), expressions[i]->nullable()));
  }
  ArrowSchemaPtr output = schema(std::move(fields));
  auto values = [&](const RecordBatch& rows) -> Result<RecordBatch> {
    RecordBatch computed{output, rows.num_rows, {}};
    for (const auto& expression : expressions) computed.columns.push_back(TRY(compute(*expression, rows)));
    return computed;
  };
  return add_computed(dataset, {output, values, std::move(inputs)}, done, true);
}

}  // namespace

Result<Dataset> add_columns(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns) {
  return repeat(dataset, [&](const Dataset& now, WrittenColumns& done) { return add_expressions(now, columns, done); });
}

Result<Dataset> add_columns(const Dataset& dataset, const ArrowSchema& nulls) {
  TRY(check_new_names(*dataset.schema(), nulls.fields));
  Schema added = TRY(Schema::from_arrow(nulls));
  if (!std::ranges::all_of(added.all_fields(), &Field::nullable))
    return fail(kInvalidInput, "All-null columns must be nullable.");
  if (!TRY(dataset.file_format())->can_omit_columns)
    return fail(kNotSupported, "Cannot add all-null columns to legacy dataset version.");
  return commit_columns(dataset, *dataset.manifest()->fragments, TRY(with_fields(dataset, nulls.fields)));
}

Result<Dataset> add_columns(const Dataset& dataset, const ColumnFunction& function) {
  return repeat(dataset, [&](const Dataset& now, WrittenColumns& done) { return add_computed(now, function, done); });
}

Result<Dataset> add_columns(const Dataset& dataset, BatchStream& values) {
  TRY(check_new_names(*dataset.schema(), values.schema()->fields));
  SchemaPtr schema = TRY(with_fields(dataset, values.schema()->fields));
  RowReader reader(values);
  auto next = [&](const RecordBatch& rows) -> Result<RecordBatch> {
    RecordBatch read = TRY(reader.read(rows.num_rows));
    if (read.num_rows == rows.num_rows) return read;
    return fail(kInvalidInput, "Stream ended before producing values for all rows in dataset");
  };
  WrittenColumns files(dataset);
  auto written = std::make_shared<const Schema>(TRY(schema->project(*values.schema())));
  auto fragments =
      TRY(write_columns(dataset, {values.schema(), next, std::vector<std::string>()}, files, std::move(written)));
  if (!TRY(reader.at_end())) return fail(kInvalidInput, "Stream produced more values than expected for dataset");
  return files.keep_if_committed(commit_columns(dataset, std::move(fragments), std::move(schema)));
}

Result<Dataset> alter_columns(const Dataset& dataset, std::span<const ColumnChange> changes,
                              std::optional<Metadata> metadata) {
  const Schema& table = *dataset.schema();
  Schema changed = table;
  if (metadata) changed.metadata = *std::move(metadata);
  std::set<int32_t> retyped;  // top-level columns with new types
  for (const ColumnChange& change : changes) {
    const Field* field = table.field(change.path);
    if (!field) return fail(kInvalidInput, fmt::format("Column \"{}\" does not exist in the dataset", change.path));
    if (field->storage_class != StorageClass::Default)
      return fail(kNotSupported,
                  fmt::format("Column \"{}\" is not a default storage column and cannot yet be altered", change.path));
    if (change.nullable == false && field->nullable)
      return fail(kInvalidInput,
                  fmt::format("Column \"{}\" is already nullable and thus cannot be made non-nullable", change.path));
    Field* found = changed.field(field->id);
    if (!found)
      return fail(kInvalidInput,
                  fmt::format("Column \"{}\" is part of another one that takes a new type", change.path));
    Field& target = *found;
    if (change.new_name) target.name = *change.new_name;
    if (change.nullable) target.nullable = *change.nullable;
    if (!change.type) continue;
    if (!may_become(*field->type(), *change.type))
      return fail(kInvalidInput, fmt::format("Cannot cast column \"{}\" from {} to {}", change.path,
                                             field->type()->display(), change.type->display()));
    target = TRY(Field::from_arrow(*target.to_arrow()->with_type(change.type)));
    target.id = field->id;
    retyped.insert(table.path_to(field->id)[0]->id);
  }
  // Rows whose schema has a primary key that may be null are refused, so there would be no more.
  if (std::ranges::any_of(changes, [](const ColumnChange& change) { return change.nullable == true; }) &&
      Schema::from_arrow(*table.to_arrow()))
    TRY(Schema::from_arrow(*changed.to_arrow()));
  if (retyped.empty()) return commit_schema(dataset, std::move(changed));

  // Write whole top-level columns, with new field ids, so that old values are never read as new ones.
  Schema written;
  std::vector<std::string> reads;
  int32_t next_id = dataset.manifest()->max_field_id() + 1;
  for (size_t i = 0; i < table.fields.size(); ++i) {
    if (!retyped.contains(table.fields[i].id)) continue;
    reads.push_back(table.fields[i].name);
    changed.fields[i].reset_ids();
    changed.fields[i].assign_ids(-1, next_id);
    written.fields.push_back(changed.fields[i]);
  }
  TRY(validate_columns(changed));
  TRY(check_storable(dataset, written));
  ColumnFunction casts{written.to_arrow(), {}, std::move(reads)};
  casts.values = [&](const RecordBatch& rows) -> Result<RecordBatch> {
    RecordBatch values{casts.columns, rows.num_rows, {}};
    for (size_t i = 0; i < rows.columns.size(); ++i)
      values.columns.push_back(TRY(cast(rows.columns[i], casts.columns->fields[i]->type)));
    return values;
  };
  WrittenColumns files(dataset);
  auto fragments = TRY(write_columns(dataset, casts, files, std::make_shared<const Schema>(std::move(written))));
  drop_unread_files(fragments, changed);
  return files.keep_if_committed(
      commit_columns(dataset, std::move(fragments), std::make_shared<const Schema>(std::move(changed))));
}

Result<Dataset> drop_columns(const Dataset& dataset, std::span<const std::string> paths) {
  const Schema& schema = *dataset.schema();
  for (const std::string& path : paths) {
    const Field* field = schema.field(path);
    if (!field) return fail(kInvalidInput, fmt::format("Column {} does not exist in the dataset", path));
    if (field->storage_class != StorageClass::Default)
      return fail(kNotSupported,
                  fmt::format("Column \"{}\" is not a default storage column and cannot yet be dropped", path));
    // Would drop the whole list instead of one member of its items.
    auto parents = schema.path_to(path);
    for (size_t i = 0; i + 1 < parents.size(); ++i)
      if (parents[i]->type_id() != TypeId::Struct)
        return fail(kNotSupported, fmt::format("\"{}\" lies inside a list and cannot be dropped alone", path));
  }
  Schema left = schema.exclude(TRY(schema.project(paths)));
  if (left.of_class(StorageClass::Default).fields.empty())
    return fail(kInvalidInput, "Cannot drop all columns from a dataset");
  return commit_schema(dataset, std::move(left));
}

}  // namespace tamber
