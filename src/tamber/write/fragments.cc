#include "tamber/write/fragments.h"

#include <fmt/format.h>

#include <unordered_set>

#include "platform/arrow/appender.h"
#include "tamber/write/data_file.h"

namespace tamber {
namespace {

// Counts the values that dictionary columns have in one file. Each batch's fit the keys, but those of many batches may
// not, and no reader could hand such rows out in the column's type.
class DictionaryValues {
 public:
  // Takes a batch's values in, or says that the keys don't reach for all; then only a new file can have the batch.
  bool add(const RecordBatch& batch) {
    size_t next = 0;
    bool fits = true;
    for (const auto& column : batch.columns) fits &= add(*column, next);
    return fits;
  }

 private:
  struct Column {
    ArrayPtr last;  // mostly the same comes again
    std::unordered_set<std::string> values;
  };

  bool add(const Array& array, size_t& next) {
    bool fits = true;
    for (const auto& child : array.children) fits &= add(*child, next);
    // Nobody runs out of wider keys.
    if (!array.dictionary || *byte_width(*array.type->key) > 2) return fits;
    if (next == columns_.size()) columns_.emplace_back();
    Column& column = columns_[next++];
    if (column.last == array.dictionary) return fits;
    column.last = array.dictionary;
    std::string value;
    for (size_t i = 0; i < array.dictionary->length; ++i) {
      if (array.dictionary->is_null(i)) continue;
      value.clear();
      append_row_key(*array.dictionary, i, value);
      column.values.insert(value);
    }
    size_t bits = *byte_width(*array.type->key) * 8 - is_signed_integer(array.type->key->id);
    return fits && column.values.size() <= size_t(1) << bits;
  }

  std::vector<Column> columns_;
};

Result<> write_all(const ObjectStore& store, const StorePath& base, const Schema& schema, BatchStream& rows,
                   FileVersion version, const FragmentLimits& limits, std::vector<Fragment>& fragments) {
  std::optional<DataFileWriter> writer;
  DictionaryValues values;
  Schema columns = schema;
  auto close = [&]() -> Result<> {
    uint64_t written = writer->num_rows();
    fragments.push_back({.files = {TRY(writer->finish())}, .physical_rows = written});
    columns = writer->schema();
    writer.reset();
    return {};
  };
  while (auto next = TRY(rows.next())) {
    RecordBatch batch = *std::move(next);
    if (!values.add(batch)) {
      if (writer) TRY(close());
      values = {};
      values.add(batch);
    }
    while (batch.num_rows > 0) {
      if (!writer) writer.emplace(TRY(DataFileWriter::create(store, base, columns, version)));
      size_t count = std::min<uint64_t>(batch.num_rows, limits.max_rows - writer->num_rows());
      TRY(writer->write(batch.slice(0, count)));
      batch = batch.slice(count, batch.num_rows - count);
      if (writer->num_rows() >= limits.max_rows || writer->position() >= limits.max_bytes) TRY(close());
    }
  }
  if (writer) TRY(close());
  return {};
}

}  // namespace

Result<std::vector<Fragment>> write_fragments(const ObjectStore& store, const StorePath& base, const Schema& schema,
                                              BatchStream& rows, FileVersion version, const FragmentLimits& limits) {
  if (limits.max_rows < 1 || limits.max_rows > UINT32_MAX)
    return fail(kInvalidInput, "a data file must be allowed 1 to 4294967295 rows");
  for (const Field& field : schema.fields)
    if (field.storage_class == StorageClass::Blob)
      return fail(kNotSupported, fmt::format("column \"{}\": blob columns cannot be stored yet", field.name));
  TRY(TRY(find_format(version))->check_storable(schema));  // also where there are no rows: nobody could add any
  std::vector<Fragment> fragments;
  auto written = write_all(store, base, schema, rows, version, limits, fragments);
  if (written) return fragments;
  remove_files(store, base, fragments);
  return std::unexpected(std::move(written).error());
}

void remove_files(const ObjectStore& store, const StorePath& base, const std::vector<Fragment>& fragments) {
  for (const Fragment& fragment : fragments)
    for (const DataFile& file : fragment.files) (void)store.remove(base.child("data").child(file.path));
}

}  // namespace tamber
