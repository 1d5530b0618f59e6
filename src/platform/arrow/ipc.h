// Arrow IPC formats: serialization of batches for JavaScript, other programs and our own spill files.
#pragma once

#include <functional>

#include "platform/arrow/array.h"

namespace tamber::platform {

// Contents of an IPC file.
struct IpcFile {
  ArrowSchemaPtr schema;
  std::vector<RecordBatch> batches;
};

struct IpcReadOptions {
  bool check_text = true;              // also check that text is UTF-8
  uint64_t max_unpacked = UINT64_MAX;  // of a file: how many bytes its compressed buffers may take together
};

// Reads the file format. Columns share the given bytes (zero-copy) where alignment allows; bodies may be compressed
// with zstd or LZ4, dictionaries may be replaced or extended between batches. Safe for untrusted input: damaged bytes
// give an error, never a crash, nor memory out of proportion to the input.
Result<IpcFile> read_ipc_file(const Buffer& bytes, IpcReadOptions options = {});

struct IpcWriteOptions {
  bool zstd = false;  // compress the buffers
};

// Writes the file format: metadata version 5, everything aligned to 64 bytes. Dictionaries that differ between batches
// are merged first, since the file format allows one per column; its keys become Int32 if they are too narrow for that.
// Without batches the file has only the schema. Batches that nobody else keeps are freed as they are copied, so a large
// file needs little more memory than its own size.
Result<Buffer> write_ipc_file(const ArrowSchemaPtr& schema, std::vector<RecordBatch> batches,
                              IpcWriteOptions options = {});

// The stream format, batch by batch, where dictionaries may be replaced as they change.
class IpcStreamWriter {
 public:
  explicit IpcStreamWriter(ArrowSchemaPtr schema);
  IpcStreamWriter(IpcStreamWriter&&) noexcept;
  ~IpcStreamWriter();
  // The bytes to write next. The first call's begin with the schema.
  Result<Buffer> write(const RecordBatch& batch);
  Result<Buffer> finish();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Reads a stream through `read`, which gives exactly the bytes asked for, or fewer at the end.
using ReadBytes = std::function<Result<Buffer>(size_t size)>;
Result<BatchStreamPtr> read_ipc_stream(ReadBytes read, IpcReadOptions options = {});

}  // namespace tamber::platform
