#include "tamber/read/joined_rows.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "platform/arrow/batch.h"
#include "platform/base/hash.h"
#include "platform/runtime/concurrent.h"
#include "platform/store/file.h"
#include "tamber-core/projection.h"

namespace tamber {
namespace {

using Clock = std::chrono::steady_clock;

struct JoinedFragment {
  Fragment record;
  uint64_t files;  // stamp_of() them
  Clock::time_point read = Clock::now();
  RowRange rows = {};
};

struct JoinedRows {
  std::vector<JoinedFragment> fragments = {};
  RecordBatch batch = {};                     // without a schema if the rows are too large to be joined
  mutable std::atomic<uint64_t> checked = 0;  // moment() when the files were last found to be the same; 0: long ago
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

// Differs after files were added, replaced or removed, and every tenth of a second. Looking at all files takes longer
// than the rest of a scan.
uint64_t moment(const Dataset& dataset) {
  using Tenths = std::chrono::duration<int64_t, std::deci>;
  auto time = std::chrono::floor<Tenths>(Clock::now().time_since_epoch());
  return platform::Hasher().combine(platform::file_stamp(data_folder(dataset.base())).value_or(0), time.count());
}

}  // namespace

JoinedReader::JoinedReader(const Dataset& dataset, Schema projection, FragmentReadOptions options, bool looks_seldom,
                           size_t at_once)
    : projection_(std::move(projection)),
      options_(std::move(options)),
      at_once_(at_once),
      now_(looks_seldom && dataset.store()->traits().on_disk() ? moment(dataset) : 0) {
  ArrowSchemaPtr stored = projection_.to_arrow();
  auto fields = stored->fields;
  if (options_.with_row_id) fields.push_back(row_id_field());
  if (options_.with_row_address) fields.push_back(row_address_field());
  columns_ = schema(std::move(fields), stored->metadata);
  key_ = fmt::format("{}{}{}{}", options_.with_row_id, options_.with_row_address, options_.keep_deleted,
                     projection_.field_ids());
}

bool JoinedReader::can_join(const FileFragment& first) const {
  auto known = first.dataset().cache().get<JoinedRows>(joined_key(first.id()) + key_);
  return !known || known->batch.schema;
}

Result<RecordBatch> JoinedReader::read(std::span<const FileFragment> fragments) const {
  const Dataset& dataset = fragments[0].dataset();
  std::string key = joined_key(fragments[0].id()) + key_;
  auto known = dataset.cache().get<JoinedRows>(key);
  if (!known || !known->batch.schema || *known->batch.schema != *columns_) known = std::make_shared<const JoinedRows>();
  bool checked = now_ != 0 && known->checked == now_, remote = dataset.store()->traits().remote;
  auto is_same = [&](const JoinedFragment& one, const FileFragment& fragment) {
    if (one.record != fragment.record()) return false;
    // To look at an object in a bucket would cost a request.
    return remote ? Clock::now() - one.read < kKeepObjects : checked || one.files == stamp_of(fragment);
  };
  if (std::ranges::equal(known->fragments, fragments, is_same)) {
    known->checked = now_;
    return known->batch;
  }

  auto joined = std::make_shared<JoinedRows>();
  std::vector<RecordBatch> parts(fragments.size());
  std::vector<size_t> missing;
  for (size_t i = 0; i < fragments.size(); ++i) {
    auto old = std::ranges::find_if(known->fragments, [&](auto& one) { return is_same(one, fragments[i]); });
    if (old == known->fragments.end()) {
      joined->fragments.push_back({fragments[i].record(), stamp_of(fragments[i])});
      missing.push_back(i);
    } else {
      joined->fragments.push_back(*old);
      parts[i] = known->batch.slice(old->rows.begin, old->rows.size());
    }
  }
  std::atomic<uint64_t> bytes = 0;
  auto read_part = [&](size_t i) -> Result<size_t> {
    FragmentReader reader = TRY(fragments[missing[i]].open(projection_, options_));
    // Repeated texts take up little space in a file, and much in memory.
    if ((bytes += reader.physical_rows() * reader.row_bytes()) > 2 * kJoinedFragments * small_file_size(dataset))
      return platform::batch_too_large();
    parts[missing[i]] = TRY(reader.read_all({}));
    return i;
  };
  auto join = [&]() -> Result<RecordBatch> {
    if (dataset.store()->traits().remote)
      TRY(load_all(missing.size(), at_once_, read_part));
    else  // waking a thread takes as long as reading a small file
      for (size_t i = 0; i < missing.size(); ++i) TRY(read_part(i));
    uint64_t row = 0;
    for (size_t i = 0; i < parts.size(); row = joined->fragments[i++].rows.end)
      joined->fragments[i].rows = {row, row + parts[i].num_rows};
    return concat(columns_, parts);
  };
  auto rows = join();
  // A scan with a limit reads only some of the fragments. The others stay known.
  auto exists = [&](const JoinedFragment& one) {
    auto fragment = dataset.fragment(one.record.id);
    return fragment && fragment->record() == one.record;
  };
  if (missing.empty() && std::ranges::all_of(known->fragments, exists)) return rows;
  if (rows) {
    joined->batch = *rows;
    joined->checked = now_;
  } else if (rows.error().is(platform::kBatchTooLarge) || rows.error().is(platform::kKeyOverflow)) {
    joined->fragments.clear();
  } else {
    return rows;
  }
  dataset.cache().put<JoinedRows>(key, std::move(joined));
  return rows;
}

}  // namespace tamber
