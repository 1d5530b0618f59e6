// The functions that JavaScript can call. Each validates its arguments in a fixed order, since the first invalid one
// decides the error.
#pragma once

#include "ffi/node/call.h"

namespace tamber::node {

Result<napi_value> database_new(Call& call);
Result<napi_value> database_table_names(Call& call);
Result<napi_value> database_open_table(Call& call);
Result<napi_value> database_drop_table(Call& call);

Result<napi_value> table_search(Call& call);
Result<napi_value> table_create(Call& call);
Result<napi_value> table_add(Call& call);
Result<napi_value> table_count_rows(Call& call);
Result<napi_value> table_delete(Call& call);
Result<napi_value> table_update(Call& call);
Result<napi_value> table_merge_insert(Call& call);
Result<napi_value> table_cleanup_old_versions(Call& call);
Result<napi_value> table_compact_files(Call& call);
Result<napi_value> table_list_indices(Call& call);
Result<napi_value> table_index_stats(Call& call);
Result<napi_value> table_create_scalar_index(Call& call);
Result<napi_value> table_create_vector_index(Call& call);
Result<napi_value> table_schema(Call& call);
Result<napi_value> table_add_columns(Call& call);
Result<napi_value> table_alter_columns(Call& call);
Result<napi_value> table_drop_columns(Call& call);
Result<napi_value> table_drop_index(Call& call);

}  // namespace tamber::node
