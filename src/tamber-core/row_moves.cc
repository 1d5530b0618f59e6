#include "tamber-core/row_moves.h"

namespace tamber {

RowMoves::RowMoves(std::vector<Compaction> compactions, RowSet live)
    : live_(std::move(live)), live_names_(compactions.empty() ? live_ : nullptr) {
  for (Compaction& compaction : compactions) {
    Step& step = steps_.emplace_back();
    uint64_t place = 0;
    for (auto& [fragment, kept] : compaction.kept.fragments()) {
      step.kept_from[fragment] = place;
      place += kept.rows.size();
    }
    place = 0;
    for (auto& fragment : compaction.written) {
      step.written_from.push_back(place);
      place += fragment.num_rows;
    }
    step.written_from.push_back(place);
    step.compaction = std::move(compaction);
  }
}

uint64_t RowMoves::now(uint64_t row) const {
  if (ids_) row = ids_->address_of(row);
  for (const Step& step : steps_) {
    auto kept = step.compaction.kept.find(fragment_of(row));
    if (!kept) continue;
    if (!kept->contains(offset_of(row))) return kNoRow;
    row = step.written_at(step.kept_from.at(fragment_of(row)) + kept->rows.rank(offset_of(row)) - 1);
  }
  return live_->contains(row) ? row : kNoRow;
}

RowIdTreeMap RowMoves::now(const RowIdTreeMap& rows) const {
  RowIdTreeMap result = ids_ ? ids_->addresses_of(rows) : rows;
  for (const Step& step : steps_) step.forth(result);
  return result &= *live_;
}

RowSet RowMoves::before(const RowSet& rows) const {
  if (!rows && live_names_) return live_names_;
  auto result = std::make_shared<RowIdTreeMap>(*live_);
  if (rows) *result &= *rows;
  for (size_t i = steps_.size(); i-- > 0;) steps_[i].back(*result);
  if (ids_) *result = ids_->ids_of(*result);
  return result;
}

uint64_t RowMoves::Step::written_at(uint64_t place) const {
  if (place >= written_from.back()) return kNoRow;
  size_t i = std::ranges::upper_bound(written_from, place) - written_from.begin() - 1;
  return row_address(compaction.written[i].id, static_cast<uint32_t>(place - written_from[i]));
}

void RowMoves::Step::insert_written(uint64_t begin, uint64_t end, RowIdTreeMap& into) const {
  for (size_t i = 0; i < compaction.written.size(); ++i) {
    uint64_t from = std::max(begin, written_from[i]), to = std::min(end, written_from[i + 1]);
    uint64_t first = row_address(compaction.written[i].id, 0) - written_from[i];
    if (from < to) into.insert_range(first + from, first + to);
  }
}

// Replaces the rows that the compaction moved by what they became.
void RowMoves::Step::forth(RowIdTreeMap& rows) const {
  RowIdTreeMap moved;
  std::vector<uint64_t> single;
  for (auto& [fragment, kept] : compaction.kept.fragments()) {
    auto found = rows.find(fragment);
    if (!found) continue;
    uint64_t place = kept_from.at(fragment);
    if (found->is_all() || *found == kept)
      insert_written(place, place + kept.rows.size(), moved);
    else
      kept.rows.for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
        if (found->contains(offset)) single.push_back(written_at(place));
        ++place;
      });
    rows.remove_fragment(fragment);
  }
  moved |= RowIdTreeMap(single);
  moved.remove_fragment(fragment_of(kNoRow));
  rows |= moved;
}

// Adds what the rows were called before the compaction. Their new names stay: the index may be younger.
void RowMoves::Step::back(RowIdTreeMap& rows) const {
  RowIdTreeMap old;
  for (auto& [fragment, kept] : compaction.kept.fragments()) {
    uint64_t begin = kept_from.at(fragment), end = begin + kept.rows.size();
    bool any = false, all = end <= written_from.back();
    for (size_t i = 0; i < compaction.written.size(); ++i) {
      if (std::max(begin, written_from[i]) >= std::min(end, written_from[i + 1])) continue;
      auto found = rows.find(compaction.written[i].id);
      any |= found != nullptr;
      all &= found && found->is_all();
    }
    if (!any) continue;
    if (all) {
      old.insert(fragment, kept);
      continue;
    }
    std::vector<uint32_t> offsets;
    uint64_t place = begin;
    kept.rows.for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
      if (rows.contains(written_at(place++))) offsets.push_back(offset);
    });
    old.insert(fragment, {RoaringBitmap(offsets), false});
  }
  rows |= old;
}

}  // namespace tamber
