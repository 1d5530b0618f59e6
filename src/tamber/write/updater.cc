#include "tamber/write/updater.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/base/settings.h"
#include "tamber-core/projection.h"

namespace tamber {
namespace {

// One row without its texts and lists.
ArrayPtr emptied(const ArrayPtr& row) {
  const TypeId type = row->type->id;
  if (is_text(type) || is_bytes(type) || is_variable_list(type)) return with_validity(*make_nulls(row->type, 1), {});
  if (type != TypeId::Struct) return row;
  std::vector<ArrayPtr> members;
  for (const ArrayPtr& member : row->children) members.push_back(emptied(member));
  return make_struct(row->type, 1, std::move(members), row->validity);
}

}  // namespace

Result<Updater> Updater::open(const FileFragment& fragment, const UpdaterOptions& options) {
  const Schema& table = *fragment.dataset().schema();
  FragmentReadOptions read;
  Schema schema = table;
  if (options.columns) {
    std::vector<std::string> names;
    for (auto& name : *options.columns) {
      if (name == kRowId)
        read.with_row_id = true;
      else if (name == kRowAddress)
        read.with_row_address = true;
      else
        names.push_back(name);
    }
    schema = TRY(table.project(names));
  }
  if (std::ranges::any_of(schema.fields, [](auto& field) { return field.storage_class != StorageClass::Default; }))
    return fail(kNotSupported, "adding columns whose value depends on scanning non-default storage");
  // A batch needs a column to have a row count.
  if (schema.fields.empty() && !read.with_row_id) read.with_row_address = true;

  FragmentReader reader = TRY(fragment.open(schema, read));
  // Limits the bytes of a batch, since several are in memory at the same time and texts may be long.
  constexpr uint64_t kMaxBytes = 8 << 20;
  BatchLimit limit;
  if (!options.batch_size) limit = {kMaxBytes, std::make_shared<const RowSizes>(reader.row_sizes())};
  uint32_t batch_size = options.batch_size.value_or(static_cast<uint32_t>(kScanBatchRows.value()));
  auto rows = std::make_shared<FragmentRead>(TRY(reader.read({}, batch_size, std::move(limit))));
  LookAhead<Input> inputs(compute_width(), [rows, end = uint64_t(0)]() mutable -> Result<std::optional<Task<Input>>> {
    auto batch = rows->next();
    if (!batch) return std::nullopt;
    end += batch->num_rows;
    return Task<Input>(jobs(), [batch = std::move(*batch), end]() mutable -> Result<Input> {
      return Input{TRY(batch.read()), end};
    });
  });
  return Updater(fragment, std::move(reader), std::move(inputs), options.write_schema);
}

Result<std::optional<RecordBatch>> Updater::next() {
  if (given_) return fail(kInternal, "Fragment Updater: the last batch has got no values yet");
  do {
    given_ = TRY(inputs_.next());
    // Skips batches where all rows are deleted. The next update() fills the gap.
  } while (given_ && given_->batch.num_rows == 0);
  if (!given_) return std::nullopt;
  return given_->batch;
}

Result<> Updater::update(const RecordBatch& values) {
  if (!given_) return fail(kIo, "Fragment Updater: no input data is available before update");
  if (values.num_rows != given_->batch.num_rows)
    return fail(kIo, fmt::format("Fragment Updater: new batch has different size with the source batch: {} != {}",
                                 given_->batch.num_rows, values.num_rows));
  if (!writer_) TRY(start_file(*values.schema));
  TRY(write_up_to(given_->end, values));
  last_row_ = values.slice(values.num_rows - 1, 1);
  given_.reset();
  return {};
}

Result<> Updater::start_file(const ArrowSchema& values) {
  const Manifest& manifest = *fragment_.dataset().manifest();
  if (!write_schema_) {
    Schema all = TRY(manifest.schema->merge(values));
    all.assign_missing_ids(manifest.max_field_id());
    TRY(all.validate());
    write_schema_ = std::make_shared<const Schema>(TRY(all.project(values)));
  }
  FileVersion version = TRY(manifest.data_format.file_version());
  std::vector<uint32_t> batch_rows;
  if (TRY(find_format(version))->has_batches) batch_rows = TRY(fragment_.batch_rows());
  writer_.emplace(TRY(DataFileWriter::create(*fragment_.dataset().store(), fragment_.dataset().base(), *write_schema_,
                                             version, std::move(batch_rows))));
  return {};
}

// Writes the rows from written_ up to `end`: the values for live rows, copies of a neighbour for deleted ones. After
// most rows were deleted, these may be thousands of copies of a long text, more than the disk can hold. So from some
// MiB on, texts and lists of deleted rows are empty, and the rows are written in parts.
Result<> Updater::write_up_to(uint64_t end, const RecordBatch& values) {
  constexpr uint64_t kMaxCopied = 8 << 20, kStep = 64;  // measuring each copy would take longer than to make it
  uint64_t begin = std::exchange(written_, end);
  if (end - begin == values.num_rows) return writer_->write(values);
  std::vector<uint32_t> rows;
  rows.reserve(end - begin);
  uint32_t next = 0;
  uint64_t copies = 0, copied = 0;  // since the last part: their number, and their bytes
  RecordBatch all = values;
  std::optional<uint32_t> empty;  // then `all` has this row without texts and lists, too
  for (uint64_t offset = begin; offset < end; ++offset) {
    bool deleted = reader_.deletions()->contains(static_cast<uint32_t>(offset));
    rows.push_back(deleted ? empty.value_or(next ? next - 1 : 0) : next++);
    if (!deleted || copies++ % kStep != 0) continue;
    copied += kStep * least_size(all.slice(rows.back(), 1));
    if (copied < kMaxCopied) continue;
    TRY(writer_->write(TRY(take(all, rows))));
    rows.clear();
    copies = copied = 0;
    if (empty) continue;
    empty = values.num_rows;
    RecordBatch last = values.slice(0, 1);
    for (ArrayPtr& column : last.columns) column = emptied(column);
    all = TRY(concat(values.schema, std::array{values, last}));
  }
  return rows.empty() ? Result<>() : writer_->write(TRY(take(all, rows)));
}

Result<Fragment> Updater::finish() {
  Fragment record = fragment_.record();
  if (!writer_) return record;
  if (given_ || TRY(next())) return fail(kInternal, "Fragment Updater: rows are left without values");
  if (written_ < reader_.physical_rows()) TRY(write_up_to(reader_.physical_rows(), *last_row_));
  record.files.push_back(TRY(writer_->finish()));
  write_schema_ = std::make_shared<const Schema>(writer_->schema());
  return record;
}

}  // namespace tamber
