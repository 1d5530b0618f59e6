// Everything that users can set in the environment, in one table. README.md says what each is for.
#pragma once

#include "platform/base/environment.h"

namespace tamber::platform {

// A whole number. What does not parse or lies out of bounds is warned of, and `otherwise` holds.
struct Setting {
  const char* name;
  uint64_t otherwise = 0;
  uint64_t least = 0;
  uint64_t most = UINT64_MAX;

  // Where the value without a setting depends on the machine or the caller, he gives it.
  uint64_t value_or(uint64_t given) const { return environment_number(name, given, least, most); }
  uint64_t value() const { return value_or(otherwise); }
};

// Rules that say what is logged.
inline constexpr const char* kLogRules = "TAMBER_LOG";

// Threads and memory.
inline constexpr Setting kCpuThreads{"TAMBER_CPU_THREADS", 0, 1, 1024};  // as many as there are cores
inline constexpr Setting kReservedCores{"TAMBER_IO_CORE_RESERVATION"};
inline constexpr Setting kMaxIoThreads{"TAMBER_PROCESS_IO_THREADS_LIMIT", 128};
inline constexpr Setting kQueryMemory{"TAMBER_MEM_POOL_SIZE", 0, 1};  // kSortLimit, see memory_limits.h
inline constexpr Setting kCacheBytes{"TAMBER_CACHE_SIZE"};            // kCacheLimit
inline constexpr const char* kNoSpilling = "TAMBER_BYPASS_SPILLING";  // set to anything: queries may use any memory

// Reads and writes of objects.
inline constexpr Setting kStoreRequests{"TAMBER_IO_THREADS", 0, 1};  // as the store says
inline constexpr Setting kLargestRead{"TAMBER_MAX_IOP_SIZE", 16 << 20, 1};
inline constexpr Setting kFirstUploadPart{"TAMBER_INITIAL_UPLOAD_SIZE", 5 << 20};
inline constexpr Setting kUploadsAtOnce{"TAMBER_UPLOAD_CONCURRENCY", 10, 1};

// Scans.
inline constexpr Setting kScanBatchRows{"TAMBER_DEFAULT_BATCH_SIZE", 8192, 1, UINT32_MAX};
inline constexpr Setting kScanBufferBytes{"TAMBER_DEFAULT_IO_BUFFER_SIZE", 256 << 20, 1};
inline constexpr Setting kFragmentsAhead{"TAMBER_DEFAULT_FRAGMENT_READAHEAD"};
inline constexpr Setting kMultivectorOverfetch{"TAMBER_XTR_OVERFETCH", 10, 1, UINT32_MAX};

// Data files.
inline constexpr Setting kPageBytes{"TAMBER_FILE_WRITER_MAX_PAGE_BYTES", 32 << 20, 1};
inline constexpr Setting kDictionaryRows{"TAMBER_DICT_ENCODING_THRESHOLD", 100};
inline constexpr Setting kDictionaryLeastRows{"TAMBER_ENCODING_DICT_TOO_SMALL", 100};
inline constexpr Setting kDictionaryDivisor{"TAMBER_ENCODING_DICT_DIVISOR", 2, 1};
inline constexpr Setting kDictionaryMostValues{"TAMBER_ENCODING_DICT_MAX_CARDINALITY", 100'000};

// Text indexes, in MiB: what a partition may grow to, and what each worker gathers before it writes one.
inline constexpr Setting kTextPartitionMib{"TAMBER_FTS_TARGET_SIZE", 4096, 1, 1 << 20};
inline constexpr Setting kTextWorkerMib{"TAMBER_FTS_PARTITION_SIZE", 256, 0, 1 << 20};

}  // namespace tamber::platform
