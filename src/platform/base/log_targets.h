// Log targets: the places that TAMBER_LOG can name, and what is logged there. Lines are warnings, if nothing else is
// said. Lines of the levels info and debug appear when they are asked for: "warn,tamber::query=debug". A name also
// stands for all targets that begin with it.
#pragma once

#include <string_view>

namespace tamber::platform {

struct LogTarget {
  std::string_view name;
};

namespace log_target {

// Settings, threads and stores
inline constexpr LogTarget kEnvironment{"tamber::environment"};  // environment variables with unusable values
inline constexpr LogTarget kRuntime{"tamber::runtime"};          // settings that leave no core for computing
inline constexpr LogTarget kHttp{"tamber::http"};                // requests that are retried
inline constexpr LogTarget kStore{"tamber::store"};              // options without effect; problems of the local disk
inline constexpr LogTarget kObjectReader{"tamber_io::object_reader"};  // failed reads; retried ones (debug)

// Queries
inline constexpr LogTarget kQuery{"tamber::query"};  // each query's plan, what it read and how long it took (debug)
inline constexpr LogTarget kQueryPlanner{"tamber::query::planner"};       // filters that may not mean what was intended
inline constexpr LogTarget kScan{"tamber::io::exec::scan"};               // ranges of rows that end after the last row
inline constexpr LogTarget kZoneMaps{"tamber::io::exec::pushdown_scan"};  // unreadable statistics: all rows are read

// Data files
inline constexpr LogTarget kDecoder{"tamber_encoding::decoder"};    // very large batches (debug)
inline constexpr LogTarget kFileWriter{"tamber_file::v2::writer"};  // unstable versions of the file format

// Writes
inline constexpr LogTarget kInsert{"tamber::dataset::write::insert"};             // new tables; vectors with NaN
inline constexpr LogTarget kMergeInsert{"tamber::dataset::write::merge_insert"};  // repeated keys; full scans (info)
inline constexpr LogTarget kCompaction{"tamber::dataset::optimize"};              // progress of compactions (info)
inline constexpr LogTarget kRetry{"tamber::dataset::write::retry"};  // writes that gave up after too many conflicts

// Versions
inline constexpr LogTarget kTransaction{"tamber::dataset::transaction"};  // unstable operations
inline constexpr LogTarget kCommit{"tamber::commit"};             // stores that can't decide between concurrent writers
inline constexpr LogTarget kCommitRepairs{"tamber::io::commit"};  // repaired manifests; automatic cleanups (info)
inline constexpr LogTarget kVersions{"tamber_table::io::commit"};  // folders with two naming schemes of manifests
inline constexpr LogTarget kManifestStore{"tamber_table::io::commit::external_manifest"};  // half-published versions
inline constexpr LogTarget kCleanup{"tamber::cleanup"};  // unfinished uploads that could not be removed (debug)

// Indexes
inline constexpr LogTarget kIndex{"tamber::index"};                // damaged indexes; index updates that failed
inline constexpr LogTarget kScalarIndex{"tamber::index::scalar"};  // progress of builds (info)
inline constexpr LogTarget kIvf{"tamber::index::vector::ivf"};     // training of the partitions (info)
inline constexpr LogTarget kVectorBuilder{"tamber::index::vector::builder"};     // quantizer training; writing (info)
inline constexpr LogTarget kVectorSample{"tamber::index::vector::utils"};        // size of the training sample (info)
inline constexpr LogTarget kHnsw{"tamber_index::vector::hnsw::builder"};         // graphs that are built (info)
inline constexpr LogTarget kKMeans{"tamber::linalg::kmeans"};                    // empty clusters; iterations (info)
inline constexpr LogTarget kTextIndex{"tamber_index::scalar::inverted::index"};  // full-text indexes in an old format
inline constexpr LogTarget kTextBuilder{"tamber_index::scalar::inverted::builder"};  // progress of builds (info)
inline constexpr LogTarget kTextMerger{"tamber_index::scalar::inverted::merger"};    // merges of partitions (info)

// Databases and tables
inline constexpr LogTarget kDatabase{"tamberdb::database::listing"};   // URLs that name an engine
inline constexpr LogTarget kTable{"tamberdb::table"};                  // missing index statistics; optimizing (info)
inline constexpr LogTarget kIndexDefaults{"tamberdb::index::vector"};  // dimensions that make PQ slow
inline constexpr LogTarget kIndexWaiter{"tamberdb::index::waiter"};    // waiting for indexes (debug)

}  // namespace log_target
}  // namespace tamber::platform
