#include <fmt/format.h>

#include "platform/arrow/batch.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber-io/open_files.h"
#include "tamber-table/row_columns.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/row_ids.h"

namespace tamber {
namespace {

// An open data file, and the columns to read from it.
struct OpenFile {
  FileReader reader;
  FileProjection projection;
};

// A file of a bucket, of which stays in memory what was read.
struct KeptFile {
  ReaderPtr reader;
  std::chrono::steady_clock::time_point fetched = std::chrono::steady_clock::now();

  explicit KeptFile(ReaderPtr reader) : reader(std::move(reader)) {}
  ~KeptFile() { reader->forget(); }  // a search may still use the reader, and the cache no longer counts its memory
};
size_t memory_size(const KeptFile& file) { return sizeof file + file.reader->size(); }

// One above kept_file_size(). These have a type of their own, which the cache evicts first: each would take the place
// of many small files.
struct LargeFile : KeptFile {
  using KeptFile::KeptFile;
};

// Null if the file must be fetched.
std::shared_ptr<const KeptFile> kept_file(const Dataset& dataset, const StorePath& path) {
  auto is_usable = [&](const std::shared_ptr<const KeptFile>& kept) {
    return kept && (kept->reader->size() <= kept_file_size(dataset) || dataset.fits_into_cache()) &&
           std::chrono::steady_clock::now() - kept->fetched <= kKeepObjects;
  };
  std::shared_ptr<const KeptFile> kept = dataset.cache().get<KeptFile>(path.text());
  if (!is_usable(kept)) kept = dataset.cache().get<LargeFile>(path.text());
  return is_usable(kept) ? kept : nullptr;
}

// Whether these columns take up more than half of a file. How long each text is isn't known yet: they share evenly what
// the numbers and vectors leave.
bool are_most(const Schema& columns, const Schema& stored, const DataFile& file, uint64_t rows) {
  auto bytes_of = [&](const Schema& schema, uint64_t text) {
    uint64_t bytes = 0;
    for (const Field& field : schema.fields) {
      auto width = byte_width(*field.type());
      bytes += width ? *width * rows : text;
    }
    return bytes;
  };
  uint64_t size = file.size.get().value_or(0), numbers = bytes_of(stored, 0);
  uint64_t texts = bytes_of(stored, 1) - numbers;  // their count
  uint64_t text = texts && size > numbers ? (size - numbers) / texts : 1;
  return 2 * bytes_of(columns, text) > size;
}

// Files of a bucket up to this size are fetched as a whole, since requests for their parts, one after the other, take
// longer. If a query wants little of them, that is true only of small tables.
uint64_t whole_file_size(const FileFragment& fragment, const DataFile& file, const Schema& columns,
                         const Schema& stored) {
  constexpr uint64_t kMost = 2 << 20;
  const Dataset& dataset = fragment.dataset();
  uint64_t rows = fragment.record().physical_rows.value_or(0);
  uint64_t table = are_most(columns, stored, file, rows) ? 16 << 20 : 4 << 20;
  uint64_t size = std::min(kMost, table / (dataset.manifest()->fragments->size() + 1));
  return std::min(std::max(size, small_file_size(dataset)), kept_file_size(dataset));
}

// The subset of the fields that is in a data file. A struct may have no member left, if others were dropped. Packed
// structs are stored as a whole, without entries for their members.
std::vector<Field> stored_fields(const std::vector<Field>& fields, const std::unordered_set<int32_t>& ids,
                                 const FileFormat& format) {
  std::vector<Field> stored;
  for (const Field& field : fields) {
    std::vector<Field> children =
        format.is_packed(field) && ids.contains(field.id) ? field.children : stored_fields(field.children, ids, format);
    bool complete = field.children.empty() || field.type_id() == TypeId::Struct;
    if (children.empty() && !(complete && ids.contains(field.id))) continue;
    stored.push_back(field);
    stored.back().children = std::move(children);
  }
  return stored;
}

// The column in the file for each field of its record. For files of version 0.x the record doesn't say: their columns
// are the file's own fields sorted by id. The table may have given some of them other ids since, or have them in other
// files.
Result<std::vector<int32_t>> columns_of(const DataFile& file, const FileMetadata& metadata) {
  if (metadata.format->records_columns) return file.column_indices;
  if (file.fields.size() != metadata.column_sizes.size())
    return fail(
        kCorruptFile, file.path,
        fmt::format("it has {} fields, and its table names {}", metadata.column_sizes.size(), file.fields.size()));
  const std::vector<int32_t>& first = file.original_fields();
  std::vector<int32_t> own = metadata.schema.field_ids(), named = first, columns;
  std::ranges::sort(own);
  std::ranges::sort(named);
  bool same = own.empty() ? !named.empty() && named[0] >= 0 : own == named;
  for (size_t i = 0; i < first.size(); ++i)
    columns.push_back(static_cast<int32_t>(same ? std::ranges::lower_bound(named, first[i]) - named.begin() : i));
  return columns;
}

// Whether a column has zone maps for values of this type: null count, minimum and maximum.
bool is_statistics(const Field& column, const DataType& type) {
  const auto& parts = column.children;
  return column.type_id() == TypeId::Struct && parts.size() == 3 && parts[0].type_id() == TypeId::Int64 &&
         *parts[1].type() == type && *parts[2].type() == type;
}

// nullopt, without opening the file, if it has none of the columns.
Result<std::optional<OpenFile>> open_file(const FileFragment& fragment, const DataFile& file, const Schema& projection,
                                          const ScanScheduler& scheduler, uint64_t priority, bool fresh = false) {
  const Dataset& dataset = fragment.dataset();
  const FileFormat& format = *TRY(find_format(TRY(file_version(file.version))));
  Schema stored{stored_fields(dataset.schema()->fields, {file.fields.begin(), file.fields.end()}, format), {}};
  Schema wanted = TRY(projection.intersection(stored, true));
  if (wanted.fields.empty()) return std::nullopt;

  StorePath path = fragment.path_of(file);
  const StoreTraits& store = dataset.store()->traits();
  auto kept = store.remote && !fresh ? kept_file(dataset, path) : nullptr;
  // Columns that were added or replaced one by one are in many files, which can't all stay open.
  bool many = store.on_disk() && fragment.record().files.size() > files_per_fragment(store);
  uint64_t whole = store.remote ? whole_file_size(fragment, file, wanted, stored) : 0;
  ReaderPtr opened = kept   ? kept->reader
                     : many ? TRY(open_for_long(dataset.store(), path))
                            : TRY(dataset.store()->open(path, file.size.get(), whole));
  bool large = opened->size() > kept_file_size(dataset);
  if (store.remote && !kept && (!large || dataset.fits_into_cache())) {
    if (!opened->resident()) opened = platform::remembering(std::move(opened));
    // One that was small when it was first read, and is too old now, is replaced: otherwise it would be kept twice.
    if (large && !dataset.cache().get<KeptFile>(path.text()))
      dataset.cache().put(path.text(), std::make_shared<const LargeFile>(opened), 0);
    else
      dataset.cache().put(path.text(), std::make_shared<const KeptFile>(opened), kShareOfFiles);
  }
  FileScheduler scheduled = scheduler.schedule(opened, priority);
  // Metadata may have been read while the file was damaged. On disks, a restored file has another stamp; in buckets,
  // writes don't use the metadata of queries.
  std::string key = fmt::format("{}/{}", path.text(), opened->stamp());
  auto metadata = dataset.cache().get<FileMetadata>(key);
  if (!metadata && store.remote && dataset.is_for_queries())
    metadata = dataset.cache().get<FileMetadata>(key += "/queries");
  if (!metadata) {
    auto reader = FileReader::open(scheduled, file.original_fields());
    if (!reader) dataset.cache().clear(path.text());  // a damaged file may be restored
    metadata = TRY(std::move(reader)).metadata();
    dataset.cache().put<FileMetadata>(key, metadata);
  }
  if (format.records_columns && !metadata->format->records_columns)
    return fail(kVersionConflict, "Attempt to use the tamber v2 reader to read a legacy file");
  auto columns = TRY(columns_of(file, *metadata));
  return OpenFile{FileReader(std::move(scheduled), std::move(metadata)),
                  FileProjection::of(std::move(wanted), file.fields, columns)};
}

// The columns that are in no file.
std::optional<Schema> missing_columns(const Schema& projection, const std::vector<OpenFile>& files) {
  std::unordered_set<int32_t> missing;
  for (int32_t id : projection.field_ids())
    if (id >= 0) missing.insert(id);
  for (auto& file : files)
    for (int32_t id : file.projection.schema->field_ids()) missing.erase(id);
  if (missing.empty()) return std::nullopt;
  return projection.project(missing);
}

// Nulls, also for a struct that can't be null: then its members are.
ArrayPtr nulls_of(const ArrowField& field, size_t num_rows) {
  if (field.nullable || field.type->id != TypeId::Struct) return make_nulls(field.type, num_rows);
  std::vector<ArrayPtr> members;
  for (const auto& member : field.type->fields) members.push_back(nulls_of(*member, num_rows));
  return make_struct(field.type, num_rows, std::move(members));
}

// Row addresses have 32 bits for the fragment and 32 for the row.
constexpr uint64_t kMost = std::numeric_limits<uint32_t>::max();

uint64_t count_of(const RowSelection& rows, uint64_t physical_rows) {
  if (auto* offsets = rows.get_if<Buffer>()) return offsets->size() / sizeof(uint32_t);
  if (auto* ranges = rows.get_if<RowSelection::Ranges>()) return count_rows(**ranges);
  auto* range = rows.get_if<RowSelection::Range>();
  return RowRange{range->begin.value_or(0), range->end.value_or(physical_rows)}.size();
}

}  // namespace

struct FragmentReader::State {
  std::vector<OpenFile> files;
  ArrowSchemaPtr missing;     // columns that are in no file, read as nulls; may be null
  bool null_structs = false;  // whether the format distinguishes null structs from structs of nulls
  ArrowSchemaPtr stored;      // the projected columns, without row ids and addresses
  bool in_order = false;      // whether a single source has exactly these columns
  ArrowSchemaPtr schema;
  RowColumns row_columns;
  uint64_t physical_rows = 0;
  uint64_t row_bytes = 0;
  uint64_t priority = 0;

  // Reads all files in parallel, and joins their columns.
  Result<RecordBatch> join(std::vector<FileBatch> parts, uint32_t num_rows) const {
    if (parts.empty() && !missing) return RecordBatch{stored, num_rows, {}};
    std::optional<RecordBatch> batch;
    for (auto& part : TRY(load_all(parts.size(), parts.size(), [&](size_t i) { return parts[i].read(); })))
      batch = batch ? TRY(merge(*batch, part)) : std::move(part);
    if (missing) {
      std::vector<ArrayPtr> nulls;
      for (auto& field : missing->fields)
        nulls.push_back(null_structs ? nulls_of(*field, num_rows) : make_missing(field->type, num_rows));
      RecordBatch rest{missing, num_rows, std::move(nulls)};
      batch = batch ? TRY(merge(*batch, rest)) : std::move(rest);
    }
    if (in_order) return RecordBatch{stored, num_rows, std::move(batch->columns)};
    return project(*batch, *stored);
  }
};

struct FragmentRead::Plan {
  std::shared_ptr<const FragmentReader::State> state;
  RowSelection rows;
};

std::optional<FileBatch> FragmentRead::next() {
  if (at_ == num_rows_) return std::nullopt;
  uint32_t count = static_cast<uint32_t>(std::min<uint64_t>(batch_size_, num_rows_ - at_));
  if (limit_.sizes) count = limit_.sizes->rows_within(limit_.bytes, plan_->rows, at_, count);
  std::vector<FileBatch> parts;
  for (auto& file : files_)
    if (auto part = file.next(count)) parts.push_back(std::move(*part));
  auto read = [plan = plan_, at = at_, count, parts = std::move(parts)]() mutable -> Result<RecordBatch> {
    auto& state = *plan->state;
    RecordBatch batch = TRY(state.join(std::move(parts), count));
    if (state.schema == state.stored && !state.row_columns.deletions) return batch;
    RowSelection rows = TRY(plan->rows.slice(at, count));
    batch = TRY(drop_deleted_rows(batch, rows, state.row_columns));
    batch.schema = state.schema;
    return batch;
  };
  at_ += count;
  return FileBatch{count, std::move(read)};
}

const ArrowSchemaPtr& FragmentReader::schema() const { return state_->schema; }
uint64_t FragmentReader::physical_rows() const { return state_->physical_rows; }
uint64_t FragmentReader::row_bytes() const { return state_->row_bytes; }
RowSizes FragmentReader::row_sizes() const {
  RowSizes sizes;
  for (auto& file : state_->files) sizes.add(file.reader.row_sizes(file.projection));
  return sizes;
}
const DeletionVector* FragmentReader::deletions() const { return state_->row_columns.deletions.get(); }
uint64_t FragmentReader::num_rows() const {
  return state_->physical_rows - (state_->row_columns.deletions ? state_->row_columns.deletions->size() : 0);
}

Result<FragmentRead> FragmentReader::read(const RowSelection& rows, uint32_t batch_size, BatchLimit limit) const {
  if (!rows.fits_within(state_->physical_rows))
    return fail(kInvalidInput, fmt::format("Invalid read params {} for fragment with {} addressable rows", rows.text(),
                                           state_->physical_rows));
  if (batch_size == 0) return fail(kInvalidInput, "a batch must have rows");
  FragmentRead read;
  read.plan_ = std::make_shared<const FragmentRead::Plan>(state_, rows);
  for (auto& file : state_->files)
    read.files_.push_back(TRY(file.reader.read(rows, batch_size, file.projection, state_->priority)));
  read.num_rows_ = count_of(rows, state_->physical_rows);
  read.batch_size_ = batch_size;
  read.limit_ = std::move(limit);
  return read;
}

Result<RecordBatch> FragmentReader::read_all(const RowSelection& rows) const {
  auto read = TRY(this->read(rows, std::numeric_limits<uint32_t>::max()));
  auto batch = read.next();
  return batch ? batch->read() : make_empty(schema());
}

RowRange FragmentReader::physical_range(RowRange live) const {
  if (!state_->row_columns.deletions || live.size() == 0) return live;
  LiveRowLocator locator(state_->row_columns.deletions.get());
  uint64_t begin = locator.locate(static_cast<uint32_t>(live.begin));
  return {begin, uint64_t(locator.locate(static_cast<uint32_t>(live.end - 1))) + 1};
}

Result<FragmentReader> FileFragment::open(const Schema& projection, const FragmentReadOptions& options) const {
  // They are in the blob table, so here they would be read as nulls.
  for (const Field& field : projection.fields)
    if (field.storage_class == StorageClass::Blob)
      return fail(kNotSupported, fmt::format("Scanning blob columns such as \"{}\" is not yet supported", field.name));
  FragmentReader::State state;
  state.priority = options.priority;
  // In buckets, the tombstones come while the files are opened.
  std::optional<Task<std::shared_ptr<const DeletionVector>>> tombstones;
  if (dataset_.store()->traits().remote && record_->deletion_file &&
      !dataset_.cache().get<DeletionVector>(deletions_key(*record_)))
    tombstones.emplace(jobs(), [this] { return deletions(); });
  ScanScheduler scheduler = options.scheduler ? *options.scheduler : ScanScheduler(dataset_.store());
  for (auto& file : record_->files)
    if (auto opened = TRY(open_file(*this, file, projection, scheduler, options.priority, options.fresh)))
      state.files.push_back(std::move(*opened));
  if (auto missing = missing_columns(projection, state.files)) state.missing = missing->to_arrow();
  state.null_structs = TRY(dataset_.file_format())->has_null_structs;
  if (state.files.empty() && !state.missing && !options.with_row_id && !options.with_row_address)
    return fail(kIo,
                fmt::format("Did not find any data files for schema: {}\nfragment_id={}", projection.display(), id()));

  auto damaged = [&](std::string what) {
    return fail(kCorruptFile, dataset_.location().path.text(), fmt::format("fragment {} {}", id(), what));
  };
  state.physical_rows = TRY(physical_rows());
  if (id() > kMost || state.physical_rows > kMost) return damaged("has rows without an address");
  for (auto& file : state.files) {
    if (file.reader.num_rows() != state.physical_rows)
      return damaged(fmt::format("has {} rows, and {} in a data file", state.physical_rows, file.reader.num_rows()));
    state.row_bytes += file.reader.row_bytes(file.projection);
  }
  auto deleted = tombstones ? TRY(tombstones->wait()) : TRY(deletions());
  uint64_t inside =
      deleted && state.physical_rows ? deleted->rows().rank(static_cast<uint32_t>(state.physical_rows - 1)) : 0;
  if (deleted && deleted->size() != inside) return damaged("has rows deleted that it does not have");
  RowIdSequencePtr ids = options.with_row_id ? TRY(load_row_ids(*this)) : nullptr;
  if (ids && ids->size() != state.physical_rows)
    return damaged(fmt::format("has {} rows, and {} row ids", state.physical_rows, ids->size()));
  state.row_columns = {.fragment_id = static_cast<uint32_t>(id()),
                       .with_row_id = options.with_row_id,
                       .with_row_address = options.with_row_address,
                       .ids = std::move(ids),
                       .deletions = std::move(deleted),
                       .keep_deleted = options.keep_deleted};
  state.stored = projection.to_arrow();
  if (state.files.size() + (state.missing ? 1 : 0) == 1)
    state.in_order = *(state.missing ? state.missing : state.files[0].projection.arrow) == *state.stored;
  state.schema = state.stored;
  auto append = [&](const ArrowFieldPtr& field) -> Result<> {
    if (state.schema->index_of(field->name))
      return fail(kInvalidInput, fmt::format("Table already has a column named {}", field->name));
    state.schema = TRY(with_column(*state.schema, field));
    return {};
  };
  if (options.with_row_id) TRY(append(row_id_field()));
  if (options.with_row_address) TRY(append(row_address_field()));

  FragmentReader reader;
  reader.state_ = std::make_shared<const FragmentReader::State>(std::move(state));
  return reader;
}

bool FileFragment::is_in_memory(const Schema& projection) const {
  if (!dataset_.store()->traits().remote) return true;
  if (record_->deletion_file && !dataset_.cache().get<DeletionVector>(deletions_key(*record_))) return false;
  std::vector<int32_t> ids = projection.field_ids();
  return std::ranges::all_of(record_->files, [&](const DataFile& file) {
    if (!std::ranges::any_of(ids, [&](int32_t id) { return std::ranges::count(file.fields, id) > 0; })) return true;
    auto kept = kept_file(dataset_, path_of(file));
    return kept && kept->reader->resident();
  });
}

Result<> FileFragment::add_storage_sizes(std::map<int32_t, uint64_t>& sizes) const {
  ScanScheduler scheduler(dataset_.store());
  for (auto& file : record_->files)
    if (auto opened = TRY(open_file(*this, file, *dataset_.schema(), scheduler, 0)))
      opened->reader.add_storage_sizes(opened->projection.columns, sizes);
  return {};
}

Result<uint64_t> FileFragment::physical_rows() const {
  if (dataset_.manifest()->writer_version && record_->physical_rows) return *record_->physical_rows;
  if (record_->files.empty()) return fail(kIo, fmt::format("Fragment {} does not contain any data", id()));
  auto file = TRY(open_file(*this, record_->files[0], *dataset_.schema(), ScanScheduler(dataset_.store()), 0));
  if (!file)
    return fail(kInternal, fmt::format("The data file {} did not have any fields contained in the dataset schema",
                                       record_->files[0].path));
  return file->reader.num_rows();
}

Result<std::vector<uint32_t>> FileFragment::batch_rows() const {
  for (const DataFile& record : record_->files)
    if (auto file = TRY(open_file(*this, record, *dataset_.schema(), ScanScheduler(dataset_.store()), 0)))
      return file->reader.metadata()->batch_rows;
  return std::vector<uint32_t>();
}

Result<FragmentStatistics> FileFragment::statistics(const Schema& fields) const {
  FragmentStatistics result;
  for (const DataFile& record : record_->files) {
    if (!TRY(find_format(TRY(file_version(record.version))))->has_batches) continue;
    auto file = TRY(open_file(*this, record, fields, ScanScheduler(dataset_.store()), 0));
    auto statistics = file ? TRY(file->reader.open_statistics()) : std::nullopt;
    if (!statistics) continue;
    const auto& batches = file->reader.metadata()->batch_rows;
    if (result.columns.empty()) result.batch_rows = batches;
    if (result.batch_rows != batches) return fail(kInternal, "its data files have different batches");
    // The file has the field ids of the time when it was written.
    std::vector<int32_t> ids = file->reader.metadata()->schema.field_ids(), ids_with_statistics;
    std::ranges::sort(ids);
    Schema columns;
    for (const Field* field : file->projection.schema->all_fields()) {
      auto column = file->projection.columns.find(field->id);
      if (column == file->projection.columns.end() || column->second >= ids.size()) continue;
      const Field* statistics_field = statistics->metadata()->schema.field(std::to_string(ids[column->second]));
      if (!statistics_field || !is_statistics(*statistics_field, *field->type())) continue;
      ids_with_statistics.push_back(field->id);
      columns.fields.push_back(*statistics_field);
    }
    if (ids_with_statistics.empty()) continue;
    FileProjection projection = FileProjection::whole(*statistics->metadata());
    projection.arrow = columns.to_arrow();
    projection.schema = std::make_shared<const Schema>(std::move(columns));
    auto batch = TRY(statistics->read_all({}, projection));
    for (size_t i = 0; i < ids_with_statistics.size(); ++i)
      result.columns.emplace(ids_with_statistics[i], batch.columns[i]);
  }
  return result;
}

}  // namespace tamber
