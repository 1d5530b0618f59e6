/*
 * Connects to a database and lists, opens, creates and drops its tables. Each function first
 * converts its arguments on the JavaScript thread, then passes a closure with its own copies to
 * Call::start. Connecting runs on the general queue, as there is no database yet; the others take
 * the database from the receiver and run on its queue. Their closures share ownership of it, so it
 * survives even if JavaScript drops its handle meanwhile.
 */
#include <cmath>

#include "ffi/node/functions.h"

namespace tamber::node {
namespace {

// The argument `i` in seconds. Values of other types mean that there is none.
Result<std::optional<std::chrono::nanoseconds>> interval(const Call& call, size_t i) {
  if (i >= call.count() || type_of(call.env(), call[i]) != napi_number) return std::nullopt;
  double seconds = TRY(to_number(call.env(), call[i]));
  if (seconds < 0) return fail(kInternalFailure, "cannot convert float seconds to Duration: value is negative");
  // Negated so that NaN, which passes the check above, fails here together with infinity.
  if (!(seconds < 0x1p64))
    return fail(kInternalFailure, "cannot convert float seconds to Duration: value is either too big or NaN");
  // About 292 years, the longest duration that the type can hold.
  if (seconds > 9e9) return std::chrono::nanoseconds::max();
  // 1.5 seconds become 1500000000. The largest value that gets here, 9e9 seconds, is 9e18
  // nanoseconds and still fits in 64 bits.
  return std::chrono::nanoseconds(std::llround(seconds * 1e9));
}

}  // namespace

Result<napi_value> database_new(Call& call) {
  std::string uri = TRY(call.text(0));
  // Argument 2 is checked before the list in argument 1, so if both are invalid, the error is
  // about the interval.
  db::ConnectOptions options{.read_consistency_interval = TRY(interval(call, 2))};
  napi_env env = call.env();
  TRY(for_items(env, TRY(call.array(1)), [&](napi_value entry) -> Result<> {
    // Only the first two items of an entry are read: further ones are ignored, and a missing one
    // is undefined and fails as no string.
    if (!to_array(env, entry)) return fail(kInternalFailure, "a storage option is no pair of key and value");
    std::string texts[2];
    for (uint32_t i = 0; i < 2; ++i) {
      napi_value text = nullptr;
      if (napi_get_element(env, entry, i, &text) != napi_ok) return fail(kPending, "an option cannot be read");
      texts[i] = TRY(to_text(env, text));
    }
    // If a key occurs twice, the later value wins.
    options.store.storage_options[texts[0]] = texts[1];
    return {};
  }));
  return call.start([uri, options = std::move(options)]() -> Result<Answer> {
    return handle(TRY(db::Database::connect(uri, options)));
  });
}

Result<napi_value> database_table_names(Call& call) {
  auto database = TRY(call.database());
  return call.start(database->calls(), [database]() -> Result<Answer> {
    // The answer holds only the names; their JavaScript strings are created when it runs.
    return [names = TRY(database->table_names())](napi_env env) { return make_texts(env, names); };
  });
}

Result<napi_value> database_open_table(Call& call) {
  auto database = TRY(call.database());
  std::string name = TRY(call.text(0));
  return call.start(database->calls(),
                    [database, name]() -> Result<Answer> { return handle(TRY(database->open_table(name))); });
}

Result<napi_value> database_drop_table(Call& call) {
  auto database = TRY(call.database());
  std::string name = TRY(call.text(0));
  return call.start(database->calls(), [database, name]() -> Result<Answer> {
    TRY(database->drop_table(name));
    return null_value();
  });
}

Result<napi_value> table_create(Call& call) {
  auto database = TRY(call.database());
  std::string name = TRY(call.text(0));
  IpcFile rows = TRY(call.rows(1));
  std::string mode = TRY(call.text(2));
  // Compared exactly, including case.
  constexpr std::pair<std::string_view, db::CreateMode> modes[] = {{"create", db::CreateMode::FailIfExists},
                                                                   {"overwrite", db::CreateMode::Overwrite},
                                                                   {"append", db::CreateMode::Append}};
  auto chosen = std::ranges::find(modes, mode, &std::pair<std::string_view, db::CreateMode>::first);
  // Must come before the closure, which reads `chosen->second`. As the rows are read earlier, an
  // invalid file is reported before an unknown mode.
  if (chosen == std::end(modes)) return fail(kError, "Table::create only supports 'overwrite' and 'create' modes");
  // The batches are moved out of the closure, hence `mutable`; it can do its work only once.
  return call.start(database->calls(),
                    [database, name, rows = std::move(rows), mode = chosen->second]() mutable -> Result<Answer> {
                      Rows given = Rows::trusted(rows.schema, std::move(rows.batches));
                      return handle(TRY(database->create_table(name, std::move(given), {.mode = mode})));
                    });
}

}  // namespace tamber::node
