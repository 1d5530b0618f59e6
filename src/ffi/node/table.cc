#include <fmt/format.h>

#include <cmath>

#include "ffi/node/functions.h"
#include "platform/arrow/ipc.h"
#include "platform/base/machine.h"

namespace tamber::node {
namespace {

// Starts a write in the table's queue. Resolves to a new handle for the same table, or to undefined.
Result<napi_value> start_write(const Call& call, std::shared_ptr<db::Table> table,
                               std::move_only_function<Result<>(db::Table&)> write, bool returns_table = true) {
  WorkQueue& queue = table->writes();
  return call.start(queue,
                    [table = std::move(table), write = std::move(write), returns_table]() mutable -> Result<Answer> {
                      TRY(write(*table));
                      return returns_table ? handle(table) : nothing();
                    });
}

// Drops the details of a write, which the JavaScript API doesn't return.
Result<> done(const Result<db::WriteResult>& result) {
  if (!result) return std::unexpected(result.error());
  return {};
}

// Returns {metrics, newTable}: some numbers, and a new handle for the same table.
Answer report(std::vector<std::pair<const char*, uint64_t>> counts, std::shared_ptr<db::Table> table) {
  return [counts = std::move(counts), table = std::move(table)](napi_env env) {
    napi_value metrics = nullptr, result = nullptr;
    napi_create_object(env, &metrics);
    for (auto [name, count] : counts)
      napi_set_named_property(env, metrics, name, number(static_cast<double>(count))(env));
    napi_create_object(env, &result);
    napi_set_named_property(env, result, "metrics", metrics);
    napi_set_named_property(env, result, "newTable", handle(table)(env));
    return result;
  };
}

template <class T>
Result<std::optional<T>> optional_property(napi_env env, napi_value object, const char* name,
                                           Result<T> (*read)(napi_env, napi_value)) {
  auto value = TRY(property(env, object, name));
  if (!value) return std::nullopt;
  return TRY(read(env, *value));
}

template <class T>
Result<T> required_property(napi_env env, napi_value object, const char* name, Result<T> (*read)(napi_env, napi_value),
                            std::string_view kind) {
  auto value = TRY(optional_property(env, object, name, read));
  if (!value) return wrong_kind(kind);
  return *std::move(value);
}

// An SQL condition, or null.
Result<std::optional<std::string>> condition(const Call& call, size_t i) {
  if (i >= call.count()) return fail(kInternalFailure, "a condition is missing");
  if (type_of(call.env(), call[i]) == napi_null) return std::nullopt;
  return TRY(to_text(call.env(), call[i]));
}

// Ends a search early if its result would be too large for a Buffer or for the machine's memory.
Result<db::SearchResult> find(db::Table& table, const db::SearchRequest& request, uint64_t buffer_limit) {
  uint64_t memory = machine_memory() / 2;  // the program around us needs some, too
  auto found = table.find(request, std::min(buffer_limit, memory));
  if (found || !found.error().is(db::kResultTooLarge)) return found;
  if (buffer_limit < memory)
    return fail(kError, fmt::format("Cannot create a Buffer larger than {:#x} bytes", buffer_limit));
  return fail(kOutOfMemory, "the result is larger than half of the machine's memory");
}

}  // namespace

Result<napi_value> table_search(Call& call) {
  napi_env env = call.env();
  auto table = TRY(call.table());
  napi_value query = TRY(call.object(0));
  db::SearchRequest request;
  if (auto limit = TRY(optional_property(env, query, "_limit", to_number))) {
    if (!(*limit > 0)) return fail(kInternalFailure, "Limit must be a positive integer");
    request.limit = saturated(*limit);
  }
  if (auto select = TRY(optional_property(env, query, "_select", to_array))) {
    auto columns = to_texts(env, *select);
    if (!columns) return fail(kInternalFailure, "a selected column is no text");
    request.columns = *std::move(columns);
  }
  request.prefilter = TRY(required_property(env, query, "_prefilter", to_flag, "boolean"));
  request.fast_search = TRY(optional_property(env, query, "_fastSearch", to_flag)).value_or(false);
  bool copy = TRY(call.flag(1));
  request.filter = TRY(optional_property(env, query, "_filter", to_text));
  if (auto vector = TRY(optional_property(env, query, "_queryVector", to_array))) {
    std::vector<float> numbers;
    auto read = for_items(env, *vector, [&](napi_value item) -> Result<> {
      numbers.push_back(static_cast<float>(TRY(to_number(env, item))));
      return {};
    });
    if (!read) return fail(kInternalFailure, "the query vector has an element that is no number");
    auto metric = TRY(optional_property(env, query, "_metricType", to_text));
    if (metric) {
      auto distance = parse_distance_type(*metric);
      if (!distance) return fail(kInternalFailure, distance.error().message());
      request.distance_type = *distance;
    }
    double probes = TRY(required_property(env, query, "_nprobes", to_number, "number"));
    if (std::isnan(probes)) return fail(kError, "_nprobes: not a valid number");
    if (probes < 0) return fail(kError, "_nprobes: must be > 0");
    if (probes > 0x1p64) return fail(kError, "_nprobes: must be < 18446744073709551615");
    request.minimum_nprobes = saturated(probes);
    request.query_vectors = {std::move(numbers)};
  }
  return call.start(table->reads(),
                    [table, request = std::move(request), copy, limit = max_buffer_size(env)]() -> Result<Answer> {
                      auto found = TRY(find(*table, request, limit));
                      return bytes(TRY(write_ipc_file(found.schema, std::move(found.batches))), copy);
                    });
}

Result<napi_value> table_add(Call& call) {
  auto table = TRY(call.table());
  // Check the types of all arguments before parsing the rows.
  TRY(call.buffer(0));
  std::string mode = TRY(call.text(1));
  IpcFile rows = TRY(call.rows(0));
  constexpr std::pair<std::string_view, WriteMode> modes[] = {
      {"append", WriteMode::Append}, {"overwrite", WriteMode::Overwrite}, {"create", WriteMode::Create}};
  auto chosen = std::ranges::find(modes, mode, &std::pair<std::string_view, WriteMode>::first);
  if (chosen == std::end(modes)) return fail(kError, "invalid write mode " + mode);
  return start_write(call, table, [rows = std::move(rows), mode = chosen->second](db::Table& table) mutable {
    return done(table.add(Rows::trusted(rows.schema, std::move(rows.batches)), mode));
  });
}

Result<napi_value> table_count_rows(Call& call) {
  auto table = TRY(call.table());
  std::optional<std::string> filter;
  if (call.count() > 0) {
    napi_valuetype type = type_of(call.env(), call[0]);
    if (type != napi_undefined && type != napi_null) filter = TRY(call.text(0));
  }
  return call.start(table->reads(), [table, filter]() -> Result<Answer> {
    return number(static_cast<double>(TRY(table->count_rows(filter))));
  });
}

Result<napi_value> table_delete(Call& call) {
  auto table = TRY(call.table());
  return start_write(call, table,
                     [condition = TRY(call.text(0))](db::Table& table) { return done(table.delete_rows(condition)); });
}

Result<napi_value> table_update(Call& call) {
  napi_env env = call.env();
  auto table = TRY(call.table());
  napi_value values = TRY(call.object(1));
  napi_value names = nullptr;
  if (napi_get_all_property_names(env, values, napi_key_own_only, napi_key_skip_symbols, napi_key_numbers_to_strings,
                                  &names) != napi_ok)
    return fail(kPending, "the columns cannot be listed");
  std::vector<std::pair<std::string, std::string>> columns;
  TRY(for_items(env, names, [&](napi_value name) -> Result<> {
    napi_value value = nullptr;
    if (napi_get_property(env, values, name, &value) != napi_ok) return fail(kPending, "a value cannot be read");
    std::string column = TRY(to_text(env, name));
    columns.emplace_back(std::move(column), TRY(to_text(env, value)));
    return {};
  }));
  if (call.count() < 1) return fail(kInternalFailure, "the filter is missing");
  std::optional<std::string> filter;
  napi_valuetype type = type_of(env, call[0]);
  if (type == napi_string)
    filter = TRY(call.text(0));
  else if (type != napi_null)
    return wrong_kind("null");
  return start_write(call, table, [filter, columns = std::move(columns)](db::Table& table) {
    return done(table.update(filter, columns));
  });
}

Result<napi_value> table_merge_insert(Call& call) {
  auto table = TRY(call.table());
  MergeInsertOptions options{.on = {TRY(call.text(0))}};
  options.update = TRY(call.flag(1));
  if (options.update) options.update_if = TRY(condition(call, 2));
  options.insert = TRY(call.flag(3));
  options.remove = TRY(call.flag(4));
  if (options.remove) options.remove_if = TRY(condition(call, 5));
  IpcFile rows = TRY(call.rows(6));
  return start_write(call, table, [rows = std::move(rows), options = std::move(options)](db::Table& table) mutable {
    return done(table.merge_insert(Rows::trusted(rows.schema, std::move(rows.batches)), options));
  });
}

Result<napi_value> table_cleanup_old_versions(Call& call) {
  auto table = TRY(call.table());
  // Arguments of a wrong type are ignored.
  auto is = [&](size_t i, napi_valuetype type) { return i < call.count() && type_of(call.env(), call[i]) == type; };
  double minutes = is(0, napi_number) ? TRY(to_number(call.env(), call[0])) : 20'160;
  // NaN is what Number() makes of a missing setting. Taken as 0, it would remove all old versions.
  if (std::isnan(minutes) || std::abs(std::trunc(minutes)) > 153'722'867'280'912.0)
    return fail(kInternalFailure, "the age is out of range");
  CleanupOptions options{.older_than = std::chrono::minutes(static_cast<int64_t>(minutes)),
                         .delete_unverified = is(1, napi_boolean) && TRY(call.flag(1)),
                         .error_if_tagged_old_versions = is(2, napi_boolean) && TRY(call.flag(2))};
  return call.start(table->writes(), [table, options]() -> Result<Answer> {
    auto removed = TRY(table->clean_up(options));
    return report({{"bytesRemoved", removed.bytes_removed}, {"oldVersions", removed.old_versions}}, table);
  });
}

Result<napi_value> table_compact_files(Call& call) {
  napi_env env = call.env();
  auto table = TRY(call.table());
  napi_value given = TRY(call.object(0));
  CompactionOptions options;
  if (auto rows = TRY(optional_property(env, given, "targetRowsPerFragment", to_number)))
    options.target_rows_per_fragment = saturated(*rows);
  if (auto rows = TRY(optional_property(env, given, "maxRowsPerGroup", to_number)))
    options.max_rows_per_group = saturated(*rows);
  if (auto flag = TRY(optional_property(env, given, "materializeDeletions", to_flag)))
    options.materialize_deletions = *flag;
  if (auto share = TRY(optional_property(env, given, "materializeDeletionsThreshold", to_number)))
    options.materialize_deletions_threshold = static_cast<float>(*share);
  if (auto threads = TRY(optional_property(env, given, "numThreads", to_number)))
    options.num_threads = saturated(*threads);
  return call.start(table->writes(), [table, options]() -> Result<Answer> {
    CompactionMetrics done = TRY(table->compact_files(options));
    return report({{"fragmentsRemoved", done.fragments_removed},
                   {"fragmentsAdded", done.fragments_added},
                   {"filesRemoved", done.files_removed},
                   {"filesAdded", done.files_added}},
                  table);
  });
}

Result<napi_value> table_list_indices(Call& call) {
  auto table = TRY(call.table());
  return call.start(table->reads(), [table]() -> Result<Answer> {
    struct Entry {
      std::string name, uuid;
      std::vector<std::string> columns;
    };
    std::vector<Entry> entries;
    auto dataset = TRY(table->current());
    IndexList indices = dataset.indices();
    for (const IndexMetadata& index : *indices) {
      Entry entry{index.name, platform::to_text(index.uuid), {}};
      for (int32_t id : index.fields)
        if (const Field* field = dataset.schema()->field(id)) entry.columns.push_back(field->name);
      entries.push_back(std::move(entry));
    }
    return [entries = std::move(entries)](napi_env env) {
      napi_value list = nullptr;
      napi_create_array_with_length(env, entries.size(), &list);
      for (uint32_t i = 0; i < entries.size(); ++i) {
        napi_value object = nullptr;
        napi_create_object(env, &object);
        napi_set_named_property(env, object, "name", make_text(env, entries[i].name));
        napi_set_named_property(env, object, "uuid", make_text(env, entries[i].uuid));
        napi_set_named_property(env, object, "columns", make_texts(env, entries[i].columns));
        napi_set_element(env, list, i, object);
      }
      return list;
    };
  });
}

Result<napi_value> table_index_stats(Call& call) {
  auto table = TRY(call.table());
  std::string name = TRY(call.text(0));
  return call.start(table->reads(), [table, name]() -> Result<Answer> {
    auto statistics = TRY(table->index_statistics(name));
    if (!statistics) return null_value();
    return [statistics = *std::move(statistics)](napi_env env) {
      napi_value object = nullptr;
      napi_create_object(env, &object);
      auto set = [&](const char* name, napi_value value) { napi_set_named_property(env, object, name, value); };
      auto number = [&](uint64_t value) {
        napi_value result = nullptr;
        napi_create_double(env, static_cast<double>(value), &result);
        return result;
      };
      set("numIndexedRows", number(statistics.num_indexed_rows));
      set("numUnindexedRows", number(statistics.num_unindexed_rows));
      if (statistics.distance_type) set("distanceType", make_text(env, to_text(*statistics.distance_type)));
      set("indexType", make_text(env, db::to_text(statistics.index_type)));
      set("numIndices", number(statistics.num_indices));
      return object;
    };
  });
}

Result<napi_value> table_create_scalar_index(Call& call) {
  auto table = TRY(call.table());
  db::CreateIndexRequest request{.column = TRY(call.text(0)), .index = db::BTreeIndex{}};
  request.replace = TRY(call.flag(1));
  return start_write(
      call, table, [request = std::move(request)](db::Table& table) { return table.create_index(request); }, false);
}

Result<napi_value> table_create_vector_index(Call& call) {
  napi_env env = call.env();
  auto table = TRY(call.table());
  napi_value options = TRY(call.object(0));
  db::CreateIndexRequest request;
  db::IvfPqIndex index;
  request.column = TRY(optional_property(env, options, "column", to_text)).value_or("vector");
  request.replace = TRY(optional_property(env, options, "replace", to_flag)).value_or(true);
  if (TRY(optional_property(env, options, "index_name", to_text)))
    return fail(kError, "Setting the index_name is no longer supported");
  if (auto metric = TRY(optional_property(env, options, "metric_type", to_text))) {
    auto distance = parse_distance_type(*metric);
    if (!distance) return fail(kError, distance.error().display());
    index.distance_type = *distance;
  }
  auto count = [&](const char* key) -> Result<std::optional<uint32_t>> {
    auto value = TRY(optional_property(env, options, key, to_number));
    if (!value) return std::nullopt;
    if (std::isnan(*value)) return fail(kError, fmt::format("{}: not a valid number", key));
    if (*value < 1) return fail(kError, fmt::format("{}: must be > 0", key));
    if (*value > UINT32_MAX) return fail(kError, fmt::format("{}: must be < 4294967295", key));
    return static_cast<uint32_t>(*value);
  };
  index.num_partitions = TRY(count("num_partitions"));
  index.num_sub_vectors = TRY(count("num_sub_vectors"));
  index.max_iterations = TRY(count("max_iters")).value_or(index.max_iterations);
  request.index = index;
  return start_write(call, table,
                     [request = std::move(request)](db::Table& table) { return table.create_index(request); });
}

Result<napi_value> table_schema(Call& call) {
  auto table = TRY(call.table());
  bool copy = TRY(call.flag(0));
  return call.start(table->reads(), [table, copy]() -> Result<Answer> {
    auto schema = TRY(table->schema());
    return bytes(TRY(write_ipc_file(schema, {make_empty(schema)})), copy);
  });
}

Result<napi_value> table_add_columns(Call& call) {
  napi_env env = call.env();
  std::vector<std::pair<std::string, std::string>> columns;
  TRY(for_items(env, TRY(call.array(0)), [&](napi_value entry) -> Result<> {
    if (type_of(env, entry) != napi_object) return wrong_kind("object");
    std::string name = TRY(required_property(env, entry, "name", to_text, "string"));
    columns.emplace_back(std::move(name), TRY(required_property(env, entry, "valueSql", to_text, "string")));
    return {};
  }));
  return start_write(
      call, TRY(call.table()), [columns = std::move(columns)](db::Table& table) { return table.add_columns(columns); },
      false);
}

Result<napi_value> table_alter_columns(Call& call) {
  napi_env env = call.env();
  std::vector<ColumnChange> changes;
  TRY(for_items(env, TRY(call.array(0)), [&](napi_value entry) -> Result<> {
    if (type_of(env, entry) != napi_object) return wrong_kind("object");
    ColumnChange change{.path = TRY(required_property(env, entry, "path", to_text, "string"))};
    change.new_name = TRY(optional_property(env, entry, "rename", to_text));
    change.nullable = TRY(optional_property(env, entry, "nullable", to_flag));
    if (!change.new_name && !change.nullable)
      return fail(kError, "At least one of 'name' or 'nullable' must be provided");
    changes.push_back(std::move(change));
    return {};
  }));
  return start_write(
      call, TRY(call.table()),
      [changes = std::move(changes)](db::Table& table) { return table.alter_columns(changes); }, false);
}

Result<napi_value> table_drop_columns(Call& call) {
  auto columns = TRY(to_texts(call.env(), TRY(call.array(0))));
  return start_write(
      call, TRY(call.table()), [columns = std::move(columns)](db::Table& table) { return table.drop_columns(columns); },
      false);
}

Result<napi_value> table_drop_index(Call&) { return fail(kInternalFailure, "not yet implemented: not implemented"); }

}  // namespace tamber::node
