/*
 * Cuts a stream of batches into data files, each of which becomes a fragment of its own. A file is
 * opened only when there is a row for it, so an empty stream gives no fragments.
 */
#include "tamber/dataset/write/fragments.h"

#include "tamber/dataset/data_file.h"

namespace tamber {

Result<std::vector<Fragment>> write_fragments(const ObjectStore& store, const StorePath& base, const Schema& schema,
                                              BatchStream& rows, FileVersion version, const FragmentLimits& limits) {
  if (limits.max_rows < 1 || limits.max_rows > UINT32_MAX)
    return fail(kInvalidInput, "a data file must be allowed 1 to 4294967295 rows");
  TRY(check_storable(schema));  // also where there are no rows: nobody could add any
  std::vector<Fragment> fragments;
  std::optional<DataFileWriter> writer;
  auto close = [&]() -> Result<> {
    // Taken before finish(), as the writer is given up afterwards.
    uint64_t written = writer->num_rows();
    fragments.push_back({.files = {TRY(writer->finish())}, .physical_rows = written});
    writer.reset();
    return {};
  };
  while (auto next = TRY(rows.next())) {
    RecordBatch batch = *std::move(next);
    while (batch.num_rows > 0) {
      if (!writer) writer.emplace(TRY(DataFileWriter::create(store, base, schema, version)));
      // With max_rows = 100, a batch of 250 rows becomes 100, 100 and 50, and the last file stays
      // open for the next batch.
      size_t count = std::min<uint64_t>(batch.num_rows, limits.max_rows - writer->num_rows());
      TRY(writer->write(batch.slice(0, count)));
      batch = batch.slice(count, batch.num_rows - count);
      // Bytes are tested after the write, so a file may exceed max_bytes by its last slice.
      if (writer->num_rows() >= limits.max_rows || writer->position() >= limits.max_bytes) TRY(close());
    }
  }
  if (writer) TRY(close());
  return fragments;
}

}  // namespace tamber
