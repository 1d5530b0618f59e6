/*
 * Checks RowMoves against a model that keeps the address of every row in plain maps. The random
 * test plays deletions and compactions on the model, hands the same compactions to RowMoves, and
 * then asks about each address of each recorded moment, forwards with now() and backwards with
 * before(). The second test uses fixed addresses whose results can be worked out by hand.
 */
#include "tamber-core/row_moves.h"

#include <gtest/gtest.h>

#include <random>

namespace tamber {
namespace {

std::vector<uint64_t> every_row(uint32_t fragment, uint32_t count) {
  std::vector<uint64_t> rows;
  for (uint32_t offset = 0; offset < count; ++offset) rows.push_back(row_address(fragment, offset));
  return rows;
}

// Two compactions, with deletions before, between and after them, compared with a model that lists every row. Indexes
// written at any of these moments must be remapped correctly.
TEST(RowMoves, FollowsRowsThroughCompactions) {
  std::mt19937 random(3);
  for (int round = 0; round < 50; ++round) {
    // For each moment, the address of each row, by its first address.
    std::vector<std::map<uint64_t, uint64_t>> moments(1);
    // The counts include deleted rows, since a deletion leaves the offsets of the other rows
    // alone.
    std::map<uint32_t, uint32_t> fragments;
    for (uint32_t fragment = 0; fragment < 4; ++fragment) {
      fragments[fragment] = random() % 300;
      for (uint64_t row : every_row(fragment, fragments[fragment])) moments[0][row] = row;
    }
    std::vector<Compaction> compactions;
    auto delete_some = [&](auto& rows) {
      // Of the four values, two delete nothing, one about every 50th row and one about every
      // third.
      int often = random() % 4;
      std::erase_if(rows, [&](auto&) { return often == 3 ? random() % 3 == 0 : often == 2 && random() % 50 == 0; });
    };
    delete_some(moments[0]);
    // At most 4 * 299 = 1196 rows exist, so the first compaction writes at most fragments 1000 to
    // 2195, below the 5000 where the second starts. No fragment id is used twice, hence an old
    // address never names another row later.
    for (uint32_t next : {1000, 5000}) {
      std::vector<uint32_t> picked;
      for (auto& [fragment, rows] : fragments)
        if (random() % 3) picked.push_back(fragment);
      Compaction compaction;
      auto rows = moments.back();
      // Sorted by present address, because a compaction writes the rows in their old order. The
      // pointers lead into `rows`, so the loop below moves each row in place.
      std::map<uint64_t, uint64_t*> kept;
      for (auto& [first, row] : rows)
        if (std::ranges::count(picked, fragment_of(row))) kept[row] = &row;
      uint32_t per_fragment = 1 + random() % 400, written = 0;
      for (auto& [old, row] : kept) {
        compaction.kept.insert(old);
        if (written % per_fragment == 0) compaction.written.push_back({next + written / per_fragment, 0});
        *row = row_address(compaction.written.back().id, compaction.written.back().num_rows++);
        ++written;
      }
      for (uint32_t fragment : picked) fragments.erase(fragment);
      for (auto& fragment : compaction.written) fragments[fragment.id] = fragment.num_rows;
      compactions.push_back(std::move(compaction));
      delete_some(rows);
      moments.push_back(std::move(rows));
    }

    RowIdTreeMap live;
    for (auto& [fragment, rows] : fragments) live.insert_fragment(fragment);
    for (auto& [fragment, rows] : fragments)
      for (uint64_t row : every_row(fragment, rows))
        if (std::ranges::none_of(moments.back(), [&](auto& entry) { return entry.second == row; })) live.remove(row);
    RowMoves moves(std::move(compactions), std::make_shared<const RowIdTreeMap>(std::move(live)));

    RowIdTreeMap wanted;
    for (auto& [first, row] : moments.back())
      if (random() % 2) wanted.insert(row);
    RowSet before = moves.before(std::make_shared<const RowIdTreeMap>(wanted)), all_before = moves.before(nullptr);
    for (auto& names : moments) {
      RowIdTreeMap all, some, all_now, some_now;
      for (auto& [first, name] : names) {
        // The first address identifies a row at all moments. If the last moment lacks it, the row
        // was deleted on the way.
        auto today = moments.back().find(first);
        uint64_t now = today == moments.back().end() ? kNoRow : today->second;
        ASSERT_EQ(moves.now(name), now);
        ASSERT_EQ(all_before->contains(name), now != kNoRow);
        ASSERT_EQ(before->contains(name), now != kNoRow && wanted.contains(now));
        bool picked = random() % 2;
        all.insert(name);
        if (picked) some.insert(name);
        if (now != kNoRow) all_now.insert(now);
        if (now != kNoRow && picked) some_now.insert(now);
      }
      EXPECT_EQ(moves.now(all), all_now);
      EXPECT_EQ(moves.now(some), some_now);
    }
  }
}

TEST(RowMoves, KnowsFewRowsFarApart) {
  Compaction compaction{.written = {{2, 2}}};
  // Only offsets 7 and 4,000,000,000 are kept, so they become rows 0 and 1 of fragment 2. Offset 8
  // lies between them but is gone.
  for (uint32_t offset : {7u, 4'000'000'000u}) compaction.kept.insert(row_address(1, offset));
  auto live = std::make_shared<RowIdTreeMap>();
  live->insert_fragment(2);
  RowMoves moves({compaction}, live);
  EXPECT_EQ(moves.now(row_address(1, 7)), row_address(2, 0));
  EXPECT_EQ(moves.now(row_address(1, 8)), kNoRow);
  EXPECT_EQ(moves.now(row_address(1, 4'000'000'000)), row_address(2, 1));
}

}  // namespace
}  // namespace tamber
