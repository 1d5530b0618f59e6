#include "tamber/read/joined_rows.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "platform/arrow/batch.h"
#include "platform/arrow/dictionaries.h"
#include "platform/base/hash.h"
#include "platform/store/file.h"
#include "tamber-core/projection.h"

namespace tamber {
namespace {

using std::chrono::seconds;

struct JoinedFragment {
  Fragment record;
  uint64_t files;  // stamp_of() them
  // When the files were read, or last found to be the same. Shared with copies in newer entries.
  std::shared_ptr<std::atomic<seconds>> checked;
  RowRange rows = {};
};
uint64_t id_of(const JoinedFragment& fragment) { return fragment.record.id; }

// All small fragments of a group, whatever lies between them.
struct JoinedRows {
  std::vector<JoinedFragment> fragments = {};  // sorted by id
  RecordBatch batch = {};                      // without a schema if the rows are too large to be joined
};

size_t memory_size(const JoinedRows& rows) {
  size_t bytes = sizeof rows + sliced_size(rows.batch);
  for (const JoinedFragment& fragment : rows.fragments) bytes += sizeof fragment + memory_size(fragment.record);
  return bytes;
}

// Differs after data files were changed, for example because a damaged one was restored; 0 if one is missing, and for
// other stores than disks.
uint64_t stamp_of(const FileFragment& fragment) {
  uint64_t stamp = 0;
  if (!fragment.dataset().store()->traits().on_disk()) return stamp;
  for (const DataFile& file : fragment.record().files) {
    auto one = platform::file_stamp(fragment.path_of(file));
    if (!one) return 0;
    stamp = platform::Hasher().combine(stamp, *one);
  }
  return stamp;
}

// Whether the rows of this fragment are still right. `trusted`: for how long files aren't looked at again.
bool is_same(const JoinedFragment& one, const FileFragment& fragment, seconds now, seconds trusted) {
  if (one.record != fragment.record()) return false;
  if (now - one.checked->load() < trusted) return true;
  // To look at an object in a bucket would cost a request.
  if (fragment.dataset().store()->traits().remote || one.files != stamp_of(fragment)) return false;
  *one.checked = now;
  return true;
}

}  // namespace

JoinedReader::JoinedReader(const Dataset& dataset, Schema projection, FragmentReadOptions options, uint64_t batch_rows)
    : projection_(std::move(projection)),
      options_(std::move(options)),
      now_(std::chrono::floor<seconds>(std::chrono::steady_clock::now().time_since_epoch())),
      // Looking at all files takes longer than the rest of a scan.
      trusted_(dataset.store()->traits().remote ? seconds(kKeepObjects) : seconds(dataset.is_for_queries())) {
  ArrowSchemaPtr stored = projection_.to_arrow();
  auto fields = stored->fields;
  if (options_.with_row_id) fields.push_back(row_id_field());
  if (options_.with_row_address) fields.push_back(row_address_field());
  columns_ = schema(std::move(fields), stored->metadata);
  key_ = fmt::format("{}{}{}{}", options_.with_row_id, options_.with_row_address, options_.keep_deleted,
                     projection_.field_ids());
  std::string kind = "joined/" + key_;
  repeats_ = dataset.cache().get<JoinedRows>(kind) != nullptr;
  if (!repeats_) dataset.cache().put(kind, std::make_shared<const JoinedRows>(), kShareOfFiles);

  // All columns of joined rows are read. A program may search once and end, so at first only the smallest are joined.
  uint64_t bytes = repeats_ ? 128 << 10 : 32 << 10;
  max_bytes_ = std::min(bytes, small_file_size(dataset));
  if (dataset.store()->traits().remote) max_bytes_ = std::min(max_bytes_, kept_file_size(dataset));
  // Columns that are in no file take up memory, too: they were added later, or the rows came without. Nulls need only
  // the offsets of texts and lists.
  uint64_t width = 0;
  for (const Field* field : projection_.all_fields()) width += byte_width(*field->type()).value_or(sizeof(int32_t));
  max_rows_ = std::min(batch_rows / kJoinedFragments, bytes / std::max<uint64_t>(width, 1));
  // Vectors are most of many files. On disks, they cost nothing if they aren't read. But a first scan is faster if it
  // reads such files side by side, and so is a filter that tests the entries of their dictionaries.
  auto is_dictionary = [](const Field* field) { return field->type_id() == TypeId::Dictionary; };
  if (dataset.store()->traits().remote || !repeats_) return;
  if (std::ranges::any_of(projection_.all_fields(), is_dictionary)) return;
  for (const Field& field : dataset.schema()->fields)
    if (field.type_id() == TypeId::FixedSizeList && !projection_.field(field.name))
      unread_ += byte_width(*field.type()).value_or(0);
}

bool JoinedReader::is_small(const FileFragment& fragment) const {
  const Fragment& record = fragment.record();
  if (!fragment.recorded_rows() || *record.physical_rows > max_rows_) return false;
  uint64_t bytes = 0;
  for (const DataFile& file : record.files) {
    if (!file.size.get()) return false;
    bytes += *file.size.get();
  }
  // Null vectors take up no space. So a smaller file may have long texts instead.
  const uint64_t vectors = *record.physical_rows * unread_;
  return bytes - (bytes < vectors ? 0 : vectors) <= max_bytes_;
}

size_t JoinedReader::count_joinable(std::span<const FileFragment> fragments) const {
  const Dataset& dataset = fragments[0].dataset();
  auto known = dataset.cache().get<JoinedRows>(joined_key(fragments[0].id()) + key_);
  if (known && !known->batch.schema) return 0;
  if (!dataset.store()->traits().remote) return fragments.size();
  auto missing = std::ranges::find_if_not(fragments, [&](const FileFragment& fragment) {
    auto is_known = [&](const JoinedFragment& one) { return is_same(one, fragment, now_, trusted_); };
    return (known && std::ranges::any_of(known->fragments, is_known)) || fragment.is_in_memory(projection_);
  });
  return missing - fragments.begin();
}

Result<RecordBatch> JoinedReader::read(std::span<const FileFragment> fragments) const {
  const Dataset& dataset = fragments[0].dataset();
  std::string key = joined_key(fragments[0].id()) + key_;
  auto fits = [&](auto& known) { return known && known->batch.schema && *known->batch.schema == *columns_; };
  auto known = dataset.cache().get<JoinedRows>(key);
  if (!fits(known)) known = std::make_shared<const JoinedRows>();
  auto is_known = [&](const JoinedFragment& one, const FileFragment& fragment) {
    return is_same(one, fragment, now_, trusted_);
  };
  auto first = std::ranges::find(known->fragments, fragments[0].id(), id_of);
  if (std::span rest(first, known->fragments.end());
      rest.size() >= fragments.size() && std::ranges::equal(rest.first(fragments.size()), fragments, is_known))
    return known->batch.slice(first->rows.begin, rest[fragments.size() - 1].rows.end - first->rows.begin);

  auto joined = std::make_shared<JoinedRows>();
  std::vector<RecordBatch> parts(fragments.size());
  std::vector<size_t> missing;
  for (size_t i = 0; i < fragments.size(); ++i) {
    auto old = std::ranges::find_if(known->fragments, [&](auto& one) { return is_known(one, fragments[i]); });
    if (old == known->fragments.end()) {
      joined->fragments.push_back(
          {fragments[i].record(), stamp_of(fragments[i]), std::make_shared<std::atomic<seconds>>(now_)});
      missing.push_back(i);
    } else {
      joined->fragments.push_back(*old);
      parts[i] = known->batch.slice(old->rows.begin, old->rows.size());
    }
  }
  // Repeated texts take up little space in a file, and much in memory.
  const uint64_t most_bytes =
      std::min(2 * kJoinedFragments * small_file_size(dataset), dataset.cache().store().capacity() / kShareOfFiles / 2);
  auto join = [&]() -> Result<RecordBatch> {
    RecordBatch all = TRY(concat(columns_, parts));
    // Parts that were known bring entries of rows that are gone, and would pass them on for ever.
    for (ArrayPtr& column : all.columns) column = TRY(compact_dictionaries({column}))[0];
    if (sliced_size(all) > most_bytes) return platform::batch_too_large();
    return all;
  };
  auto read_missing = [&]() -> Result<RecordBatch> {
    uint64_t bytes = 0;
    for (size_t i : missing) {  // waking a thread takes as long as reading a small file
      FragmentReader reader = TRY(fragments[i].open(projection_, options_));
      if ((bytes += reader.physical_rows() * reader.row_bytes()) > most_bytes) return platform::batch_too_large();
      parts[i] = TRY(reader.read_all({}));
    }
    return join();
  };
  auto rows = read_missing();
  auto exists = [&](const JoinedFragment& one) {
    auto fragment = dataset.fragment(one.record.id);
    return fragment && fragment->record() == one.record;
  };
  if (missing.empty() && std::ranges::all_of(known->fragments, exists)) return rows;
  auto all = rows;
  if (rows) {
    // Keep what other reads have found: larger fragments divide a group, and a limit leaves some of it out. But a first
    // scan may be the only one, and copying takes as long as reading.
    auto latest = dataset.cache().get<JoinedRows>(key);
    if (latest && (!repeats_ || !latest->batch.schema)) return rows;
    for (const JoinedFragment& one : fits(latest) ? latest->fragments : std::vector<JoinedFragment>()) {
      if (!exists(one) || std::ranges::count(joined->fragments, one.record.id, id_of)) continue;
      auto next = std::ranges::lower_bound(joined->fragments, one.record.id, {}, id_of);
      parts.insert(parts.begin() + (next - joined->fragments.begin()),
                   latest->batch.slice(one.rows.begin, one.rows.size()));
      joined->fragments.insert(next, one);
    }
    if (parts.size() > fragments.size()) all = join();
  }
  if (all) {
    joined->batch = *all;
    for (uint64_t row = 0, i = 0; i < parts.size(); row = joined->fragments[i++].rows.end)
      joined->fragments[i].rows = {row, row + parts[i].num_rows};
  } else if (all.error().is(platform::kBatchTooLarge) || all.error().is(platform::kKeyOverflow)) {
    joined->fragments.clear();
  } else {
    return rows;
  }
  dataset.cache().put<JoinedRows>(key, std::move(joined), kShareOfFiles);
  return rows;
}

}  // namespace tamber
