#include "tamber/write/fragments.h"

#include <exception>
#include <set>
#include <unordered_set>

#include "platform/arrow/appender.h"
#include "platform/base/log.h"
#include "tamber-encoding/format.h"
#include "tamber-io/dictionaries.h"
#include "tamber-linalg/vector_column.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/write/data_file.h"

namespace tamber {
namespace {

// Counts the distinct values of dictionary columns in one file. Those of each batch fit the key type, but all together
// may not, and then no reader could return these rows in the column's type.
class DictionaryValues {
 public:
  // Adds the values of a batch. False if there are too many for the key type: then the batch needs a new file.
  bool add(const RecordBatch& batch) {
    size_t next = 0;
    bool fits = true;
    for (const auto& column : batch.columns) fits &= add(*column, next);
    return fits;
  }

 private:
  struct Column {
    ArrayPtr last;  // mostly the same comes again
    std::unordered_set<std::string, Hasher> values;
  };

  bool add(const Array& array, size_t& next) {
    bool fits = true;
    for (const auto& child : array.children) fits &= add(*child, next);
    // Wider keys never run out.
    if (!array.dictionary || *byte_width(*array.type->key) > 2) return fits;
    if (next == columns_.size()) columns_.emplace_back();
    Column& column = columns_[next++];
    if (column.last == array.dictionary) return fits;
    column.last = array.dictionary;
    std::string value;
    for (size_t i = 0; i < array.dictionary->length; ++i) {
      if (array.dictionary->is_null(i)) continue;
      value.clear();
      append_row_key(*array.dictionary, i, value, FloatKey::Bits);
      column.values.insert(value);
    }
    size_t bits = *byte_width(*array.type->key) * 8 - is_signed_integer(array.type->key->id);
    return fits && column.values.size() <= size_t(1) << bits;
  }

  std::vector<Column> columns_;
};

// Writes batches to data files and makes a fragment of each. The destructor deletes the files unless take() was called.
class FragmentWriter {
 public:
  static Result<FragmentWriter> create(const ObjectStore& store, StorePath base, Schema schema, FileVersion version,
                                       const FragmentLimits& limits, OnProgress on_progress = {}) {
    if (limits.max_rows < 1 || limits.max_rows > UINT32_MAX)
      return fail(kInvalidInput, "a data file must be allowed 1 to 4294967295 rows");
    TRY(TRY(find_format(version))->check_storable(schema));  // also where there are no rows: nobody could add any
    return FragmentWriter(store, std::move(base), std::move(schema), version, limits, std::move(on_progress));
  }

  Result<> write(RecordBatch batch) {
    if (!values_.add(batch)) {
      if (file_) TRY(close());
      values_ = {};
      values_.add(batch);
    }
    while (batch.num_rows > 0) {
      if (!file_) file_.emplace(TRY(DataFileWriter::create(store_, base_, schema_, version_, {limits_.batch_rows})));
      size_t count = std::min<uint64_t>(batch.num_rows, limits_.max_rows - file_->num_rows());
      TRY(file_->write(batch.slice(0, count)));
      batch = batch.slice(count, batch.num_rows - count);
      progress_.rows += count;
      TRY(report());
      if (file_->num_rows() >= limits_.max_rows || file_->position() >= limits_.max_bytes) TRY(close());
    }
    return {};
  }

  Result<> finish() { return file_ ? close() : Result<>(); }
  std::vector<Fragment> take() { return std::exchange(fragments_, {}); }
  const Schema& schema() const { return schema_; }

  FragmentWriter(FragmentWriter&&) = default;
  ~FragmentWriter() { remove_files(store_, base_, fragments_); }

 private:
  FragmentWriter(const ObjectStore& store, StorePath base, Schema schema, FileVersion version,
                 const FragmentLimits& limits, OnProgress on_progress)
      : store_(store),
        base_(std::move(base)),
        schema_(std::move(schema)),
        version_(version),
        limits_(limits),
        on_progress_(std::move(on_progress)) {}

  Result<> report() {
    if (!on_progress_) return {};
    WriteProgress now = progress_;
    if (file_) now.bytes += file_->position();
    return on_progress_(now);
  }

  Result<> close() {
    uint64_t rows = file_->num_rows();
    fragments_.push_back({.files = {TRY(file_->finish())}, .physical_rows = rows});
    schema_ = file_->schema();
    file_.reset();
    progress_.bytes += fragments_.back().files[0].size.get().value_or(0);
    ++progress_.files;
    return report();
  }

  const ObjectStore& store_;
  StorePath base_;
  Schema schema_;
  FileVersion version_;
  FragmentLimits limits_;
  std::vector<Fragment> fragments_;
  std::optional<DataFileWriter> file_;
  OnProgress on_progress_;
  WriteProgress progress_;  // without the bytes of file_
  DictionaryValues values_;
};

// Warns, once per write and column, of vectors with a null or NaN inside. Some clients pad short vectors with these.
class VectorCheck final : public BatchStream {
 public:
  explicit VectorCheck(BatchStream& rows) : rows_(rows) {}
  const ArrowSchemaPtr& schema() const override { return rows_.schema(); }

  Result<std::optional<RecordBatch>> next() override {
    auto batch = TRY(rows_.next());
    for (size_t i = 0; batch && i < batch->columns.size(); ++i) {
      if (warned_.contains(i)) continue;
      size_t count = count_vectors_with_null_or_nan(*batch->columns[i]);
      if (count == 0) continue;
      warned_.insert(i);
      log_warning(log_target::kInsert,
                  "Column {}: {} of {} vectors have a null or NaN inside. Searches take a null for 0, and find vectors "
                  "with NaN last; indexes leave out both",
                  batch->schema->fields[i]->name, count, batch->num_rows);
    }
    return batch;
  }

 private:
  BatchStream& rows_;
  std::unordered_set<size_t> warned_;  // columns
};

}  // namespace

NewFiles::~NewFiles() {
  // After an exception the version may exist, so the files stay. A later cleanup deletes them if they are not needed.
  if (std::uncaught_exceptions() > 0) return;
  (void)catching([&] {
    remove_files(*table_->store, table_->base, fragments_);
    remove_files(*table_->store, blobs_folder(table_->base), blobs_);
    return Result<>();
  });
}

void NewFiles::add(const std::vector<Fragment>& fragments) {
  std::lock_guard lock(mutex_);
  fragments_.insert(fragments_.end(), fragments.begin(), fragments.end());
}

void NewFiles::add(const NewRows& rows) {
  add(rows.fragments);
  std::lock_guard lock(mutex_);
  blobs_.insert(blobs_.end(), rows.blobs.begin(), rows.blobs.end());
}

void NewFiles::add_deletions(const Fragment& fragment) {
  add({{.id = fragment.id, .deletion_file = fragment.deletion_file}});
}

// Whether the newest version has one of the files: the commit may have succeeded although its answer was lost. True if
// in doubt.
bool NewFiles::are_used() const {
  if (empty()) return false;
  auto latest = table_->versions.latest();
  if (!latest) return !latest.error().is(kNotFound);  // else the table was dropped
  auto newest = Dataset::load(table_, *latest);
  if (!newest) return true;
  std::unordered_set<std::string_view> names;
  std::set<std::pair<uint64_t, uint64_t>> deletions;
  for (const Fragment& fragment : fragments_) {
    for (const DataFile& file : fragment.files) names.insert(file.path);
    if (fragment.deletion_file) deletions.emplace(fragment.id, fragment.deletion_file->id);
  }
  return std::ranges::any_of(*newest->manifest()->fragments, [&](const Fragment& fragment) {
    return std::ranges::any_of(fragment.files, [&](const DataFile& file) { return names.contains(file.path); }) ||
           (fragment.deletion_file && deletions.contains(std::pair(fragment.id, fragment.deletion_file->id)));
  });
}

Result<Dataset> NewFiles::keep_if_committed(Result<Dataset> made) {
  // Both guards are needed. After kUnknownOutcome the version may still arrive, so looking for it proves nothing. After
  // other errors it may exist already, if only a later step failed.
  if (!made && !made.error().is(kUnknownOutcome) && !are_used()) return made;  // the destructor removes them
  blobs_.clear();
  std::erase_if(fragments_, [&](const Fragment& one) {
    if (!made || !one.deletion_file) return true;
    auto fragment = made->fragment(one.id);
    return fragment && fragment->record().deletion_file == one.deletion_file;
  });
  return made;
}

std::string spill_directory(const ObjectStore& store, const StorePath& folder) {
  return store.traits().on_disk() ? file_name(folder) : "";
}

Result<std::vector<Fragment>> write_fragments(const ObjectStore& store, const StorePath& base, const Schema& schema,
                                              BatchStream& rows, FileVersion version, const FragmentLimits& limits,
                                              Schema* written, const OnProgress& progress) {
  auto writer = TRY(FragmentWriter::create(store, base, schema, version, limits, progress));
  while (auto batch = TRY(rows.next())) {
    TRY(Stop::current().check());
    TRY(writer.write(*std::move(batch)));
  }
  TRY(writer.finish());
  if (written) *written = writer.schema();
  return writer.take();
}

Result<std::vector<int32_t>> missing_columns(const Dataset& dataset, const Fragment& fragment) {
  std::vector<int32_t> missing;
  const FileFormat& format = *TRY(dataset.file_format());
  for (const Field& field : dataset.schema()->fields) {
    if (field.nullable ? format.can_hold_nulls(field) : format.can_omit_columns) continue;
    auto ids = Schema{{field}}.field_ids();
    bool stored = std::ranges::any_of(fragment.files, [&](const DataFile& file) {
      return std::ranges::find_first_of(file.fields, ids) != file.fields.end();
    });
    if (!stored) missing.push_back(field.id);
  }
  return missing;
}

Result<NewRows> write_rows(const Dataset::Place& table, const Schema& schema, BatchStream& given, FileVersion version,
                           const FragmentLimits& limits, const OnProgress& progress) {
  VectorCheck rows(given);
  // Rows without columns take no bytes, so a small input could claim billions of them.
  if (rows.schema()->fields.empty())
    while (auto batch = TRY(rows.next()))
      if (batch->num_rows > 0) return fail(kInvalidInput, "rows without any column cannot be added");
  Schema blobs = schema.of_class(StorageClass::Blob);
  if (blobs.fields.empty())
    return NewRows{TRY(write_fragments(*table.store, table.base, schema, rows, version, limits, nullptr, progress)),
                   {}};
  Schema others = schema.of_class(StorageClass::Default);
  if (others.fields.empty()) return fail(kNotSupported, "a table needs a column beside those of storage class blob");
  if (TRY(find_format(version))->shares_dictionaries && has_dictionaries(blobs))
    return fail(kNotSupported, "dictionaries of storage class blob cannot be stored in files of version 0.x");
  auto writer = TRY(FragmentWriter::create(*table.store, table.base, others, version, limits, progress));
  auto side = TRY(FragmentWriter::create(*table.store, table.blobs()->base, blobs, version, limits));
  // Each writer takes its own columns, by name.
  while (auto batch = TRY(rows.next())) {
    TRY(writer.write(*batch));
    TRY(side.write(*std::move(batch)));
  }
  TRY(writer.finish());
  TRY(side.finish());
  return NewRows{writer.take(), side.take()};
}

void remove_files(const ObjectStore& store, const StorePath& base, const std::vector<Fragment>& fragments) {
  for (const Fragment& fragment : fragments) {
    for (const DataFile& file : fragment.files) (void)store.remove(data_file_path(base, file.path));
    if (fragment.deletion_file) (void)store.remove(deletion_file_path(base, fragment.id, *fragment.deletion_file));
  }
}

}  // namespace tamber
