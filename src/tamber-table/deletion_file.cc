#include "tamber-table/deletion_file.h"

#include <fmt/format.h>

#include <cstring>

#include "platform/arrow/ipc.h"
#include "platform/base/random.h"
#include "tamber-table/paths.h"

namespace tamber {
namespace {

std::string_view extension(DeletionFile::Type type) { return type == DeletionFile::Type::Array ? "arrow" : "bin"; }

const ArrowSchemaPtr& list_schema() {
  static const auto* schema = new ArrowSchemaPtr(platform::schema({field("row_id", uint32(), false)}));
  return *schema;
}

Result<Buffer> encode_list(const RoaringBitmap& rows) {
  auto offsets = make_fixed(uint32(), rows.to_vector());
  RecordBatch batch = TRY(RecordBatch::make(list_schema(), {offsets}));
  return write_ipc_file(list_schema(), {std::move(batch)}, {.zstd = true});
}

Result<RoaringBitmap> decode_list(const StorePath& path, const Buffer& bytes) {
  auto corrupt = [&](std::string message) { return fail(kCorruptFile, path.text(), std::move(message)); };
  auto file = read_ipc_file(bytes);
  if (!file && file.error().is(kIpc)) return corrupt(file.error().display());
  if (!file) return std::unexpected(file.error().as(kArrowError));
  if (file->batches.size() != 1)
    return corrupt(fmt::format("Expected exactly one batch in deletion file, got {}", file->batches.size()));
  if (*file->schema != *list_schema())
    return corrupt(
        fmt::format("Expected schema {} in deletion file, got {}", list_schema()->display(), file->schema->display()));
  const Array& offsets = *file->batches[0].columns[0];
  if (offsets.null_count()) return corrupt("Null values are not allowed in deletion files");
  return RoaringBitmap(offsets.as<uint32_t>());
}

// From the system, like all parts of file names: processes forked from one another share the state of thread_random().
uint64_t make_id() {
  const Uuid uuid = make_uuid();
  uint64_t id;
  std::memcpy(&id, uuid.data(), sizeof id);
  return id;
}

}  // namespace

StorePath deletion_file_path(const StorePath& base, uint64_t fragment_id, const DeletionFile& file) {
  return deletions_folder(base).child(
      fmt::format("{}-{}-{}.{}", fragment_id, file.read_version, file.id, extension(file.type)));
}

Result<std::optional<DeletionFile>> write_deletions(const ObjectStore& store, const StorePath& base,
                                                    uint64_t fragment_id, uint64_t read_version,
                                                    const DeletionVector& deletions) {
  if (deletions.form() == DeletionVector::Form::None) return std::nullopt;
  bool list = deletions.form() == DeletionVector::Form::List;
  DeletionFile file{.read_version = read_version,
                    .id = make_id(),
                    .type = list ? DeletionFile::Type::Array : DeletionFile::Type::Bitmap,
                    .num_deleted_rows = deletions.size()};
  Buffer bytes;
  if (list) {
    bytes = TRY(encode_list(deletions.rows()));
  } else {
    MutableBuffer bitmap;
    deletions.rows().serialize(bitmap);
    bytes = std::move(bitmap).freeze();
  }
  StorePath path = deletion_file_path(base, fragment_id, file);
  if (auto put = store.put(path, bytes); !put) {
    (void)store.remove(path);  // only the answer may have been lost
    return std::unexpected(std::move(put).error());
  }
  return file;
}

Result<DeletionVector> read_deletions(const ObjectStore& store, const StorePath& base, uint64_t fragment_id,
                                      const DeletionFile& file) {
  StorePath path = deletion_file_path(base, fragment_id, file);
  Buffer bytes = TRY(store.read(path));
  if (file.type == DeletionFile::Type::Array)
    return DeletionVector(TRY(decode_list(path, bytes)), DeletionVector::Form::List);
  auto rows = RoaringBitmap::deserialize(bytes.bytes());
  if (!rows) return fail(kCorruptFile, path.text(), rows.error().message());
  return DeletionVector(*std::move(rows), DeletionVector::Form::Bitmap);
}

}  // namespace tamber
