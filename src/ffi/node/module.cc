/*
 * Exports the functions of the addon and runs all of them through one callback. On loading, each
 * entry of the table becomes a JavaScript function that carries a pointer to its entry. When it is
 * called, run() gets that pointer back, reads the arguments into a Call and passes it to the
 * entry's C++ function. Whatever fails there is thrown in JavaScript.
 */
#include "ffi/node/functions.h"
#include "platform/base/environment.h"

namespace tamber::node {
namespace {

// JavaScript functions keep pointers to these entries, so they must live as long as the process.
struct Function {
  const char* key;
  const char* name;  // the property `name` of the function
  Result<napi_value> (*call)(Call&);
};

// A function is visible to JavaScript only if it has an entry here.
constexpr Function kFunctions[] = {
    {"databaseNew", "tamberdb_node::database_new", database_new},
    {"databaseTableNames", "tamberdb_node::database_table_names", database_table_names},
    {"databaseOpenTable", "tamberdb_node::database_open_table", database_open_table},
    {"databaseDropTable", "tamberdb_node::database_drop_table", database_drop_table},
    {"tableSearch", "tamberdb_node::query::JsQuery::js_search", table_search},
    {"tableCreate", "tamberdb_node::table::JsTable::js_create", table_create},
    {"tableAdd", "tamberdb_node::table::JsTable::js_add", table_add},
    {"tableCountRows", "tamberdb_node::table::JsTable::js_count_rows", table_count_rows},
    {"tableDelete", "tamberdb_node::table::JsTable::js_delete", table_delete},
    {"tableUpdate", "tamberdb_node::table::JsTable::js_update", table_update},
    {"tableMergeInsert", "tamberdb_node::table::JsTable::js_merge_insert", table_merge_insert},
    {"tableCleanupOldVersions", "tamberdb_node::table::JsTable::js_cleanup", table_cleanup_old_versions},
    {"tableCompactFiles", "tamberdb_node::table::JsTable::js_compact", table_compact_files},
    {"tableListIndices", "tamberdb_node::table::JsTable::js_list_indices", table_list_indices},
    {"tableIndexStats", "tamberdb_node::table::JsTable::js_index_stats", table_index_stats},
    {"tableCreateScalarIndex", "tamberdb_node::index::scalar::table_create_scalar_index", table_create_scalar_index},
    {"tableCreateVectorIndex", "tamberdb_node::index::vector::table_create_vector_index", table_create_vector_index},
    {"tableSchema", "tamberdb_node::table::JsTable::js_schema", table_schema},
    {"tableAddColumns", "tamberdb_node::table::JsTable::js_add_columns", table_add_columns},
    {"tableAlterColumns", "tamberdb_node::table::JsTable::js_alter_columns", table_alter_columns},
    {"tableDropColumns", "tamberdb_node::table::JsTable::js_drop_columns", table_drop_columns},
    {"tableDropIndex", "tamberdb_node::table::JsTable::js_drop_index", table_drop_index},
};

napi_value run(napi_env env, napi_callback_info info) {
  void* data = nullptr;
  // Fetches only the pointer to the entry; Call::read asks for the arguments separately.
  napi_get_cb_info(env, info, nullptr, nullptr, nullptr, &data);
  // Node-API is a C interface, which C++ exceptions must not cross, so they become errors here.
  auto result = catching([&]() -> Result<napi_value> {
    // Safe on the JavaScript thread: process.env can't change meanwhile.
    snapshot_environment();
    auto call = Call::read(env, info);
    if (!call) return fail(kInternalFailure, "the arguments cannot be read");
    // The Call is a local variable that ends with this callback. Work that is still queued must
    // own what it needs and not refer to it.
    return static_cast<const Function*>(data)->call(*call);
  });
  if (result) return *result;
  throw_error(env, result.error());
  // Node.js ignores the returned value while an exception is pending.
  return nullptr;
}

}  // namespace
}  // namespace tamber::node

// The entry point of the addon.
NAPI_MODULE_INIT() {
  using namespace tamber::node;
  // By reference, since the address of the entry is stored below; that of a copy would dangle
  // after the round.
  for (const Function& function : kFunctions) {
    napi_value value = nullptr;
    if (napi_create_function(env, function.name, NAPI_AUTO_LENGTH, run, const_cast<Function*>(&function), &value) !=
            napi_ok ||
        napi_set_named_property(env, exports, function.key, value) != napi_ok)
      break;  // require() throws the pending exception
  }
  return exports;
}
