#include "tamber/write/written_columns.h"

#include "tamber-encoding/format.h"
#include "tamber-io/dictionaries.h"

namespace tamber {

bool WrittenColumns::begin(const Dataset& dataset, Schema inputs) {
  const bool same = !inputs_ || inputs_->check_compatible(inputs, {.compare_field_ids = true});
  for (auto entry = fragments_.begin(); entry != fragments_.end();)
    entry = same && dataset.fragment(entry->first) ? std::next(entry) : remove(dataset, entry);
  same_inputs_ &= same;
  inputs_ = std::move(inputs);
  return same_inputs_;
}

void WrittenColumns::add(const FileFragment& before, const Fragment& now) {
  if (now.files.size() == before.record().files.size()) return;
  files_.add({{.files = {now.files.back()}}});
  auto deletions = before.deletions();  // others may have cleaned up this version
  std::lock_guard lock(mutex_);
  fragments_.insert_or_assign(now.id, Written{now, deletions.value_or(nullptr)});
}

Result<std::optional<Fragment>> WrittenColumns::find(const FileFragment& fragment, const Schema& written) {
  std::unique_lock lock(mutex_);
  auto entry = fragments_.find(fragment.id());
  if (entry == fragments_.end()) return std::nullopt;
  lock.unlock();
  auto usable = TRY(use_again(fragment, entry->second, written));
  if (!usable) remove(fragment.dataset(), entry);
  return usable;
}

Result<std::optional<Fragment>> WrittenColumns::with_saved_file(const FileFragment& fragment, const Fragment& saved,
                                                                const Schema& written) const {
  if (saved.files.empty()) return std::nullopt;
  auto usable = TRY(use_again(fragment, {saved, nullptr}, written));
  return usable && usable->files == saved.files ? usable : std::nullopt;
}

Result<std::optional<Fragment>> WrittenColumns::use_again(const FileFragment& fragment, const Written& saved,
                                                          const Schema& written) const {
  // The next file would begin another dictionary than this one.
  if (TRY(fragment.dataset().file_format())->shares_dictionaries && has_dictionaries(written)) return std::nullopt;
  Fragment now = fragment.record();
  now.files.push_back(saved.fragment.files.back());
  // Others may have changed other columns. The first file shows that these are the same rows.
  auto sources = [ids = inputs_->field_ids()](const Fragment& one) {
    std::vector<std::string_view> paths{one.files[0].path};
    for (const DataFile& file : one.files)
      if (std::ranges::find_first_of(file.fields, ids) != file.fields.end()) paths.push_back(file.path);
    return paths;
  };
  // New field ids follow the highest one in the table. That may have changed: up when others added columns, and down
  // when the last file with a dropped column went.
  if (sources(now) != sources(saved.fragment) || std::ranges::max(now.files.back().fields) != written.max_field_id())
    return std::nullopt;
  // The file has no values for rows that were deleted then, and a restored version may have these rows again.
  if (saved.fragment.deletion_file && saved.fragment.deletion_file != now.deletion_file) {
    auto deleted = TRY(fragment.deletions());
    if (!saved.deletions || !deleted) return std::nullopt;
    RoaringBitmap back = saved.deletions->rows();
    back -= deleted->rows();
    if (!back.empty()) return std::nullopt;
  }
  if (!TRY(fragment.dataset().store()->exists(fragment.path_of(now.files.back())))) return std::nullopt;
  return now;
}

Result<Dataset> WrittenColumns::keep_if_committed(Result<Dataset> made) {
  for (auto entry = fragments_.begin(); made && entry != fragments_.end();) {
    auto fragment = made->fragment(entry->first);
    const std::string& path = entry->second.fragment.files.back().path;
    bool used = fragment && std::ranges::count(fragment->record().files, path, &DataFile::path);
    entry = used ? std::next(entry) : remove(*made, entry);
  }
  made = files_.keep_if_committed(std::move(made));
  if (files_.empty()) fragments_.clear();  // a version may have them: the next attempt must not delete any
  return made;
}

WrittenColumns::Fragments::iterator WrittenColumns::remove(const Dataset& dataset, Fragments::iterator stale) {
  remove_files(*dataset.store(), dataset.base(), {{.files = {stale->second.fragment.files.back()}}});
  std::lock_guard lock(mutex_);
  return fragments_.erase(stale);
}

}  // namespace tamber
