/*
 * Tests the compaction log from three sides: what it says about moved rows, where it is stored,
 * and how two writers' versions merge. The first test turns the log of one_compaction into
 * RowMoves and into remapped fragment bitmaps, then damages copies of that log. The storage test
 * works with an in-memory ObjectStore, and the merge test needs no store.
 */
#include "tamber-table/reuse.h"

#include <gtest/gtest.h>

#include "tamber-table/paths.h"
#include "tamber-table/testing.h"

namespace tamber {
namespace {

// A compaction of fragments 1 and 2 with three rows each, but for row 1 of the first, into fragment 10.
PendingCompactions one_compaction() {
  RowIdTreeMap kept;
  kept.insert(1, {RoaringBitmap{0, 2}, false});
  kept.insert(2, {RoaringBitmap{0, 1, 2}, false});
  std::vector<Fragment> old = {fragment(1, {0}, 7), fragment(2)}, made = {fragment(10)};
  // Must equal the number of kept rows: two of fragment 1 and three of fragment 2. The first test
  // sets 6 instead and expects compactions() to fail.
  made[0].physical_rows = 5;
  PendingCompactions pending;
  pending.add_versions()->set_dataset_version(4);
  *pending.mutable_versions(0)->add_groups() = pending_group(kept, old, made);
  return pending;
}

TEST(FragmentReuse, TellsWhereRowsWent) {
  auto moves = compactions(one_compaction()).value();
  auto all = std::make_shared<RowIdTreeMap>();
  for (uint32_t fragment : {3, 10}) all->insert_fragment(fragment);
  RowMoves now(moves, all);
  // Kept rows are numbered through in the order of the old fragments. Rows 0 and 2 of fragment 1
  // become 0 and 1, so fragment 2 starts at 2 and its row 2 becomes 4. Fragment 3 took no part,
  // and its addresses stay as they are.
  std::pair<uint64_t, uint64_t> rows[] = {
      {row_address(1, 0), row_address(10, 0)}, {row_address(1, 1), kNoRow},
      {row_address(1, 2), row_address(10, 1)}, {row_address(2, 0), row_address(10, 2)},
      {row_address(2, 2), row_address(10, 4)}, {row_address(3, 8), row_address(3, 8)}};
  for (auto [before, after] : rows) EXPECT_EQ(now.now(before), after) << before;

  ObjectStorePtr store = ObjectStore::memory();
  StorePath base = *StorePath::parse("t");
  std::vector<IndexMetadata> indices = {index_on(0, RoaringBitmap{1, 2, 3}), index_on(0, RoaringBitmap{1, 3}),
                                        index_on(0, RoaringBitmap{3}), index_on(0, std::nullopt),
                                        write_pending(*store, base, one_compaction(), {10}, 4, nullptr).value()};
  remap_fragment_bitmaps(*store, base, indices);
  // Both sources of fragment 10 were covered, so 10 takes the place of 1 and 2.
  EXPECT_EQ(indices[0].fragment_bitmap, (RoaringBitmap{3, 10}));
  EXPECT_EQ(indices[1].fragment_bitmap, RoaringBitmap{3});  // the index never covered fragment 2
  EXPECT_EQ(indices[2].fragment_bitmap, RoaringBitmap{3});
  EXPECT_EQ(indices[3].fragment_bitmap, std::nullopt);

  PendingCompactions damaged = one_compaction();
  damaged.mutable_versions(0)->mutable_groups(0)->mutable_new_fragments(0)->set_physical_rows(6);
  EXPECT_FALSE(compactions(damaged));
  damaged.mutable_versions(0)->mutable_groups(0)->set_changed_row_addrs("\1");
  EXPECT_FALSE(compactions(damaged));
}

TEST(FragmentReuse, LiesInTheRecordOrBesideIt) {
  ObjectStorePtr store = ObjectStore::memory();
  StorePath base = *StorePath::parse("t");
  IndexMetadata before{.index_version = 3};
  // A record stores at most 204,800 bytes inline.
  for (size_t size : {0, 204'780, 204'800}) {
    // The string sits in nested messages that each add a few bytes, so 204,780 bytes still fit
    // inline while 204,800 exceed the limit.
    PendingCompactions pending;
    if (size) pending.add_versions()->add_groups()->set_changed_row_addrs(std::string(size, 'x'));
    IndexMetadata record = write_pending(*store, base, pending, {7}, 5, &before).value();
    EXPECT_EQ(record.details->type_url, "/tamber.table.FragmentReuseIndexDetails");
    EXPECT_EQ(record.index_version, 3);
    EXPECT_EQ(store->exists(index_path(base, record.uuid).child("details.binpb")), size > 204'790);
    if (size == 0) {
      // The length is given because the literal contains a zero byte, where a conversion from a
      // plain C string would stop.
      EXPECT_EQ(record.details->value, std::string_view("\x0A\0", 2));
    }
    EXPECT_EQ(read_pending(*store, base, record)->SerializeAsString(), pending.SerializeAsString());
  }
  EXPECT_TRUE(read_pending(*store, base, index_on(0, std::nullopt)).error().is(kIndexError));
}

TEST(FragmentReuse, KeepsWhatTwoWritersRecorded) {
  auto versions = [](std::vector<uint64_t> numbers) {
    PendingCompactions pending;
    for (uint64_t number : numbers) pending.add_versions()->set_dataset_version(number);
    return pending;
  };
  // The result is `theirs`, less what `ours` removed from `before`, plus what `ours` added. In the
  // third case 9 goes, while 12 and 15 stay. The comparison is by bytes, so order counts: in the
  // last case their 5 precedes our 4.
  struct {
    std::vector<uint64_t> before, ours, theirs, joined;
  } cases[] = {
      {{3, 5}, {3, 5, 9}, {5}, {5, 9}},  // they removed an entry that no index needs any more
      {{3, 5}, {3, 5, 9}, {}, {9}},
      {{9, 10, 11}, {10, 11}, {9, 10, 11, 12, 15}, {10, 11, 12, 15}},  // we did, and they added two compactions
      {{}, {4}, {5}, {5, 4}},
  };
  for (auto& [before, ours, theirs, joined] : cases)
    EXPECT_EQ(merge_pending(versions(before), versions(ours), versions(theirs)).SerializeAsString(),
              versions(joined).SerializeAsString());
}

}  // namespace
}  // namespace tamber
