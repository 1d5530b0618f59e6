#include "tamber-core/row_id_index.h"

namespace tamber {

Result<RowIdIndex> RowIdIndex::make(Fragments fragments) {
  RowIdIndex index;
  for (const auto& [fragment, ids] : fragments)
    ids->for_each_run([&, fragment = fragment](uint64_t id, uint32_t row, uint64_t count) {
      index.runs_.push_back({id, row_address(fragment, row), count});
    });
  // Usually sorted already, and there may be millions of runs.
  if (!std::ranges::is_sorted(index.runs_, {}, &Run::id)) std::ranges::sort(index.runs_, {}, &Run::id);
  auto overlap = [](const Run& left, const Run& right) { return right.id - left.id < left.count; };
  if (std::ranges::adjacent_find(index.runs_, overlap) != index.runs_.end())
    return fail(kNotSupported, "Overlapping ranges are not yet supported");
  index.fragments_ = std::move(fragments);
  return index;
}

uint64_t RowIdIndex::address_of(uint64_t id) const {
  auto run = std::ranges::upper_bound(runs_, id, {}, &Run::id);
  if (run == runs_.begin() || id - (--run)->id >= run->count) return kNoRow;
  return run->address + (id - run->id);
}

uint64_t RowIdIndex::id_of(uint64_t address) const {
  auto fragment = fragments_.find(fragment_of(address));
  if (fragment == fragments_.end() || offset_of(address) >= fragment->second->size()) return kNoRow;
  return RowIdSequence::Reader(*fragment->second)[offset_of(address)];
}

RowIdTreeMap RowIdIndex::addresses_of(const RowIdTreeMap& ids) const {
  std::vector<uint64_t> addresses;
  if (auto listed = ids.addresses()) {
    for (uint64_t id : *listed)
      if (uint64_t address = address_of(id); address != kNoRow) addresses.push_back(address);
  } else {
    for (const Run& run : runs_)
      for (uint64_t i = 0; i < run.count; ++i)
        if (ids.contains(run.id + i)) addresses.push_back(run.address + i);
  }
  return RowIdTreeMap(addresses);
}

RowIdTreeMap RowIdIndex::ids_of(const RowIdTreeMap& addresses) const {
  constexpr uint64_t kLong = 1024;  // from this length on, adding a range is faster than adding single ids
  RowIdTreeMap ids;
  std::vector<uint64_t> single;
  auto add = [&](uint64_t id, uint32_t, uint64_t count) {
    if (count >= kLong)
      ids.insert_range(id, id + count);
    else
      for (uint64_t i = 0; i < count; ++i) single.push_back(id + i);
  };
  for (const auto& [fragment, rows] : addresses.fragments()) {
    auto known = fragments_.find(fragment);
    if (known == fragments_.end()) continue;
    const RowIdSequence& sequence = *known->second;
    if (rows.is_all()) {
      sequence.for_each_run(add);
    } else if (rows.inverted) {
      sequence.without(rows.rows).for_each_run(add);
    } else {
      RowIdSequence::Reader reader(sequence);
      rows.rows.for_each(0, sequence.size(), [&](uint32_t row) { single.push_back(reader[row]); });
    }
  }
  std::ranges::sort(single);
  return ids |= RowIdTreeMap(single);
}

}  // namespace tamber
