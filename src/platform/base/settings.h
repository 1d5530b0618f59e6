// All settings, which users make through environment variables: name, default value, and limits. docs/settings.md has
// the same list for users.
#pragma once

#include "platform/base/environment.h"

namespace tamber::platform {

// An integer setting. Invalid values are logged, and the default applies.
struct Setting {
  const char* name;
  uint64_t default_value = 0;
  uint64_t min = 0;
  uint64_t max = UINT64_MAX;

  uint64_t value() const { return value_or(default_value); }
  // For defaults that depend on the machine or the caller.
  uint64_t value_or(uint64_t otherwise) const { return environment_number(name, otherwise, min, max); }
};

// What is logged: see log.h and log_targets.h.
inline constexpr const char* kLogRules = "TAMBER_LOG";

// -- Threads and memory ----------------------------------------------------------------------------------------------

// Threads that compute. Default: the number of cores, without the reserved ones.
inline constexpr Setting kCpuThreads{"TAMBER_CPU_THREADS", 0, 1, 1024};
// Cores that are left free for I/O.
inline constexpr Setting kReservedCores{"TAMBER_IO_CORE_RESERVATION"};
// Maximum number of I/O threads. 0 means no limit.
inline constexpr Setting kMaxIoThreads{"TAMBER_PROCESS_IO_THREADS_LIMIT", 128};
// Bytes that a query may sort in memory before it spills to disk. Default: kSortLimit.
inline constexpr Setting kQueryMemory{"TAMBER_MEM_POOL_SIZE", 0, 1};
// If this is set to anything, queries never spill.
inline constexpr const char* kNoSpilling = "TAMBER_BYPASS_SPILLING";
// Bytes of the cache that all tables share. Default: kCacheLimit.
inline constexpr Setting kCacheBytes{"TAMBER_CACHE_SIZE"};

// -- Object stores ---------------------------------------------------------------------------------------------------

// Concurrent requests to one store. Default: StoreTraits::at_once.
inline constexpr Setting kStoreRequests{"TAMBER_IO_THREADS", 0, 1};
// Longer reads are split.
inline constexpr Setting kLargestRead{"TAMBER_MAX_IOP_SIZE", 16 << 20, 1};
// Bytes of the first part of a multipart upload.
inline constexpr Setting kFirstUploadPart{"TAMBER_INITIAL_UPLOAD_SIZE", 5 << 20};
// Parts of one upload that are sent concurrently.
inline constexpr Setting kUploadsAtOnce{"TAMBER_UPLOAD_CONCURRENCY", 10, 1};

// -- Scans -----------------------------------------------------------------------------------------------------------

// Rows of a batch.
inline constexpr Setting kScanBatchRows{"TAMBER_DEFAULT_BATCH_SIZE", 8192, 1, UINT32_MAX};
// Bytes that a scan reads ahead.
inline constexpr Setting kScanBufferBytes{"TAMBER_DEFAULT_IO_BUFFER_SIZE", 256 << 20, 1};
// Fragments that a scan opens ahead. Default: twice the concurrent requests, or fewer if few files may be open.
inline constexpr Setting kFragmentsAhead{"TAMBER_DEFAULT_FRAGMENT_READAHEAD"};
// Candidates of an index search over lists of vectors, as a multiple of the rows wanted.
inline constexpr Setting kMultivectorOverfetch{"TAMBER_XTR_OVERFETCH", 10, 1, UINT32_MAX};

// -- Data files ------------------------------------------------------------------------------------------------------

// Maximum size of a page.
inline constexpr Setting kPageBytes{"TAMBER_FILE_WRITER_MAX_PAGE_BYTES", 32 << 20, 1};
// Files of version 2.0: texts of a page from which on dictionary encoding is tried.
inline constexpr Setting kDictionaryRows{"TAMBER_DICT_ENCODING_THRESHOLD", 100};
// Files of version 2.1 encode a page with a dictionary if it has at least so many values, …
inline constexpr Setting kDictionaryLeastRows{"TAMBER_ENCODING_DICT_TOO_SMALL", 100};
// … at most one distinct value for so many values, …
inline constexpr Setting kDictionaryDivisor{"TAMBER_ENCODING_DICT_DIVISOR", 2, 1};
// … and at most so many distinct values.
inline constexpr Setting kDictionaryMostValues{"TAMBER_ENCODING_DICT_MAX_CARDINALITY", 100'000};

// -- Full-text indexes -----------------------------------------------------------------------------------------------

// Maximum size of a partition, in MiB.
inline constexpr Setting kTextPartitionMib{"TAMBER_FTS_TARGET_SIZE", 4096, 1, 1 << 20};
// Posting lists that a worker collects in memory before it writes them, in MiB.
inline constexpr Setting kTextWorkerMib{"TAMBER_FTS_PARTITION_SIZE", 256, 0, 1 << 20};

}  // namespace tamber::platform
