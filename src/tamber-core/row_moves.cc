#include "tamber-core/row_moves.h"

namespace tamber {

class RowMoves::Step {
 public:
  explicit Step(Compaction compaction);

  uint64_t now(uint64_t row) const;
  // Replaces old addresses by new ones.
  void to_new(RowIdTreeMap& rows) const;
  // Adds the old addresses of rows. New ones stay, since an index may have been written after the compaction.
  void add_old(RowIdTreeMap& rows) const;
  size_t memory() const;

 private:
  // The rows kept of one fragment, as a bitmap with rank counts: every row of an index is looked up here, so a lookup
  // must cost no more than one 64-bit word.
  struct Kept {
    uint32_t fragment;
    uint64_t begin, end;                // their range in the sequence of all kept rows
    bool gapless = false;               // the kept rows are a prefix of the fragment
    std::vector<uint64_t> rows = {};    // bitmap of kept offsets; empty if they are very sparse
    std::vector<uint32_t> before = {};  // for each word of `rows`, the number of kept rows before it
  };

  const Kept* find(uint32_t fragment) const;
  uint64_t written_at(uint64_t place) const;
  void insert_written(uint64_t begin, uint64_t end, RowIdTreeMap& into) const;

  Compaction compaction_;
  std::vector<Kept> kept_;              // sorted by fragment
  std::vector<uint64_t> written_from_;  // prefix sums of the new fragments' sizes
};

RowMoves::Step::Step(Compaction compaction) : compaction_(std::move(compaction)) {
  uint64_t place = 0;
  for (auto& [fragment, kept_rows] : compaction_.kept.fragments()) {
    uint64_t count = kept_rows.rows.size();
    Kept& entry = kept_.emplace_back(fragment, place, place + count);
    place += count;
    entry.gapless = kept_rows.rows.contains_range(0, count);
    // Offsets come from files and may be huge: don't allocate a bitmap for sparse ones.
    if (entry.gapless ||
        kept_rows.rows.rank(static_cast<uint32_t>(std::min<uint64_t>(256 * count, UINT32_MAX))) < count)
      continue;
    kept_rows.rows.for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
      if (offset / 64 >= entry.rows.size()) entry.rows.resize(offset / 64 + 1);
      entry.rows[offset / 64] |= uint64_t(1) << offset % 64;
    });
    uint32_t before = 0;
    for (uint64_t word : entry.rows) {
      entry.before.push_back(before);
      before += std::popcount(word);
    }
  }
  place = 0;
  for (auto& fragment : compaction_.written) {
    written_from_.push_back(place);
    place += fragment.num_rows;
  }
  written_from_.push_back(place);
}

const RowMoves::Step::Kept* RowMoves::Step::find(uint32_t fragment) const {
  auto found = std::ranges::lower_bound(kept_, fragment, {}, &Kept::fragment);
  return found != kept_.end() && found->fragment == fragment ? &*found : nullptr;
}

uint64_t RowMoves::Step::now(uint64_t row) const {
  const Kept* entry = find(fragment_of(row));
  if (!entry) return row;
  uint32_t offset = offset_of(row), word = offset / 64;
  if (entry->gapless) return offset < entry->end - entry->begin ? written_at(entry->begin + offset) : kNoRow;
  if (entry->rows.empty()) {
    const RoaringBitmap& rows = compaction_.kept.find(entry->fragment)->rows;
    return rows.contains(offset) ? written_at(entry->begin + rows.rank(offset) - 1) : kNoRow;
  }
  if (word >= entry->rows.size() || !(entry->rows[word] >> offset % 64 & 1)) return kNoRow;
  uint64_t below = entry->rows[word] & ((uint64_t(1) << offset % 64) - 1);
  return written_at(entry->begin + entry->before[word] + std::popcount(below));
}

uint64_t RowMoves::Step::written_at(uint64_t place) const {
  if (place >= written_from_.back()) return kNoRow;
  size_t i = std::ranges::upper_bound(written_from_, place) - written_from_.begin() - 1;
  return row_address(compaction_.written[i].id, static_cast<uint32_t>(place - written_from_[i]));
}

void RowMoves::Step::insert_written(uint64_t begin, uint64_t end, RowIdTreeMap& into) const {
  for (size_t i = 0; i < compaction_.written.size(); ++i) {
    uint64_t from = std::max(begin, written_from_[i]), to = std::min(end, written_from_[i + 1]);
    uint64_t first = row_address(compaction_.written[i].id, 0) - written_from_[i];
    if (from < to) into.insert_range(first + from, first + to);
  }
}

void RowMoves::Step::to_new(RowIdTreeMap& rows) const {
  RowIdTreeMap moved;
  std::vector<uint64_t> single;
  std::vector<uint32_t> replaced_fragments;
  // Bitmap indexes call this for each value, so the cost must depend only on the size of the set.
  for (const auto& [fragment, fragment_rows] : rows.fragments()) {
    const Kept* place = find(fragment);
    if (!place) continue;
    replaced_fragments.push_back(fragment);
    const FragmentRows& kept_rows = *compaction_.kept.find(fragment);
    if (fragment_rows.is_all() || fragment_rows == kept_rows) {
      insert_written(place->begin, place->end, moved);
      continue;
    }
    auto add = [&, fragment = fragment](uint32_t offset) {
      if (uint64_t row = now(row_address(fragment, offset)); row != kNoRow) single.push_back(row);
    };
    if (fragment_rows.inverted) {
      RoaringBitmap rest = kept_rows.rows;
      rest -= fragment_rows.rows;
      rest.for_each(0, uint64_t(1) << 32, add);
    } else {
      fragment_rows.rows.for_each(0, uint64_t(1) << 32, add);
    }
  }
  for (uint32_t fragment : replaced_fragments) rows.remove_fragment(fragment);
  moved |= RowIdTreeMap(single);
  rows |= moved;
}

void RowMoves::Step::add_old(RowIdTreeMap& rows) const {
  RowIdTreeMap old;
  for (const Kept& place : kept_) {
    bool any = false, all = place.end <= written_from_.back();
    for (size_t i = 0; i < compaction_.written.size(); ++i) {
      if (std::max(place.begin, written_from_[i]) >= std::min(place.end, written_from_[i + 1])) continue;
      auto found = rows.find(compaction_.written[i].id);
      any |= found != nullptr;
      all &= found && found->is_all();
    }
    if (!any) continue;
    const FragmentRows& kept_rows = *compaction_.kept.find(place.fragment);
    if (all) {
      old.insert(place.fragment, kept_rows);
      continue;
    }
    std::vector<uint32_t> offsets;
    uint64_t at = place.begin;
    kept_rows.rows.for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
      if (rows.contains(written_at(at++))) offsets.push_back(offset);
    });
    old.insert(place.fragment, {RoaringBitmap(offsets), false});
  }
  rows |= old;
}

size_t RowMoves::Step::memory() const {
  size_t size = sizeof *this + memory_size(compaction_.kept) + 16 * written_from_.capacity();
  for (const Kept& kept : kept_) size += sizeof kept + 8 * kept.rows.capacity() + 4 * kept.before.capacity();
  return size;
}

RowMoves::RowMoves(std::vector<Compaction> compactions, RowSet live)
    : live_(std::move(live)), live_names_(compactions.empty() ? live_ : nullptr) {
  for (Compaction& compaction : compactions) steps_.push_back(std::make_shared<const Step>(std::move(compaction)));
}

RowMoves RowMoves::then(const RowMoves& next) const {
  RowMoves both = next;
  both.steps_.insert(both.steps_.begin(), steps_.begin(), steps_.end());
  if (!steps_.empty()) both.live_names_ = nullptr;
  return both;
}

uint64_t RowMoves::now(uint64_t row) const {
  if (ids_) row = ids_->address_of(row);
  for (auto& step : steps_) row = step->now(row);
  return live_->contains(row) ? row : kNoRow;
}

RowIdTreeMap RowMoves::now(const RowIdTreeMap& rows) const {
  RowIdTreeMap result = ids_ ? ids_->addresses_of(rows) : rows;
  for (auto& step : steps_) step->to_new(result);
  return result &= *live_;
}

RowSet RowMoves::before(const RowSet& rows) const {
  if (!rows && live_names_) return live_names_;
  auto result = std::make_shared<RowIdTreeMap>(*live_);
  if (rows) *result &= *rows;
  for (size_t i = steps_.size(); i-- > 0;) steps_[i]->add_old(*result);
  if (ids_) *result = ids_->ids_of(*result);
  return result;
}

size_t memory_size(const RowMoves& moves) {
  size_t size = sizeof moves;
  for (auto& step : moves.steps_) size += step->memory();
  return size;
}

}  // namespace tamber
