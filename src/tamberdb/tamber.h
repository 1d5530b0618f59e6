// Tamber, an embedded vector database. Include this header and link `tamber::db`:
//
//   using namespace tamber::db;
//
//   Result<> example() {
//     auto database = TRY(Database::connect("data"));  // a folder
//     auto columns = schema({field("name", utf8()), field("at", fixed_size_list(item_field(float32()), 2))});
//     auto rows = TRY(parse_batch(columns, R"([{"name": "home", "at": [0, 0]}, {"name": "sea", "at": [3, 4]}])"));
//     auto table = TRY(database->create_table("places", std::move(rows)));
//     auto found = TRY(table->find({.filter = "name <> 'home'", .limit = 1, .query_vectors = {{1, 1}}}));
//     for (const RecordBatch& batch : found.batches) std::puts(to_json(batch).c_str());
//     return {};
//   }
//
// Functions that can fail return a Result (std::expected) and never throw; what your own functions and streams throw
// becomes an Error. TRY unwraps the value, or returns the Error from the calling function. Databases and tables are
// thread-safe.
//
// The public API is the headers below and the names at the end. Everything else may change.
#pragma once

#include "platform/arrow/text.h"
#include "platform/runtime/stop.h"  // cancelling calls
#include "tamberdb/database.h"      // databases: creating, opening, listing and dropping tables
#include "tamberdb/embeddings.h"    // functions that compute vectors from other columns
#include "tamberdb/error.h"         // error kinds
#include "tamberdb/hybrid.h"        // hybrid search: rerankers
#include "tamberdb/index.h"         // index types and their parameters
#include "tamberdb/search.h"        // search requests
#include "tamberdb/table.h"         // tables: searching, changing, indexes, versions

namespace tamber::db {

using platform::Error;
using platform::ErrorKind;
using platform::fail;
using platform::Result;

// Types, columns and batches, as in Apache Arrow.
using platform::Array;
using platform::ArrayPtr;
using platform::ArrowField;
using platform::ArrowFieldPtr;
using platform::ArrowSchema;
using platform::ArrowSchemaPtr;
using platform::BatchStream;
using platform::BatchStreamPtr;
using platform::Bitmap;
using platform::BitmapBuilder;
using platform::DataType;
using platform::Metadata;
using platform::RecordBatch;
using platform::TimeUnit;
using platform::TypeId;
using platform::TypePtr;

using platform::field;
using platform::item_field;
using platform::schema;

using platform::binary;
using platform::boolean;
using platform::date32;
using platform::date64;
using platform::decimal128;
using platform::decimal256;
using platform::dictionary;
using platform::duration;
using platform::fixed_size_binary;
using platform::fixed_size_list;
using platform::float16;
using platform::float32;
using platform::float64;
using platform::int16;
using platform::int32;
using platform::int64;
using platform::int8;
using platform::large_binary;
using platform::large_list;
using platform::large_utf8;
using platform::list;
using platform::struct_type;
using platform::time32;
using platform::time64;
using platform::timestamp;
using platform::uint16;
using platform::uint32;
using platform::uint64;
using platform::uint8;
using platform::utf8;

// Columns from values in memory. A Buffer holds the offsets of lists and the keys of dictionaries. Nulls are the zeros
// of a Bitmap, one bit a row; BitmapBuilder makes one.
using platform::Buffer;
using platform::make_boolean;
using platform::make_dictionary;
using platform::make_fixed;
using platform::make_fixed_list;
using platform::make_list;
using platform::make_nulls;
using platform::make_struct;
using platform::make_text;
using platform::with_validity;

// Rows from JSON and to JSON, for small amounts.
using platform::parse_array;
using platform::parse_batch;
using platform::to_json;

// Streams from batches and to batches.
using platform::collect;
using platform::stream_of;

// Cancellation: calls in a CancellationScope end early, with an error, when its stop token is triggered by another
// thread: `CancellationScope scope({source.get_token()});`
using platform::CancellationScope;
using platform::Stop;

// Parts of requests.
using platform::AwsCredentials;
using platform::StoreClient;
using tamber::AutoCleanup;
using tamber::BooleanQuery;
using tamber::BoostQuery;
using tamber::CleanupOptions;
using tamber::ColumnChange;
using tamber::ColumnFunction;
using tamber::CompactionOptions;
using tamber::DistanceType;
using tamber::ExternalManifestStore;
using tamber::FtsQuery;
using tamber::Language;
using tamber::MatchQuery;
using tamber::MergeInsertOptions;
using tamber::MultiMatchQuery;
using tamber::OptimizeOptions;
using tamber::PhraseQuery;
using tamber::Rows;
using tamber::StoreOptions;
using tamber::VersionInfo;
using tamber::WriteMode;

}  // namespace tamber::db
