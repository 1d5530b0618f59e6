#include "tamber-core/row_id_sequence.h"

#include <gtest/gtest.h>

#include <random>

#include "tamber-core/protobuf.h"
#include "tamber-core/row_id_index.h"
#include "tamber-core/row_ids.pb.h"

namespace tamber {
namespace {

std::vector<uint64_t> ids_of(const RowIdSequence& sequence) {
  std::vector<uint64_t> ids;
  sequence.for_each_run([&](uint64_t id, uint32_t row, uint64_t count) {
    EXPECT_EQ(row, ids.size());
    for (uint64_t i = 0; i < count; ++i) ids.push_back(id + i);
  });
  EXPECT_EQ(ids.size(), sequence.size());
  return ids;
}

std::string bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

// All stored forms that other programs write.
TEST(RowIdSequence, ReadsEveryStoredForm) {
  struct Case {
    std::string stored;
    std::vector<uint64_t> ids;
    bool same = true;  // whether writing gives the same bytes
  } cases[] = {
      {"", {}},
      {bytes({0x0a, 0x06, 0x0a, 0x04, 0x08, 0x64, 0x10, 0x67}), {100, 101, 102}},
      {bytes({0x0a, 0x0a, 0x1a, 0x08, 0x08, 0x08, 0x10, 0x13, 0x1a, 0x02, 0x13, 0x04}), {8, 9, 12, 18}},
      {bytes({0x0a, 0x10, 0x12, 0x0e, 0x10, 0x0a, 0x1a, 0x0a, 0x0a, 0x08, 0x08, 0x03, 0x12, 0x04, 0, 0, 4, 0}),
       {0, 1, 2, 4, 5, 6, 8, 9},
       false},
      {bytes({0x0a, 0x16, 0x2a, 0x14, 0x1a, 0x12, 0x12, 0x10, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0}),
       {1, uint64_t(1) << 40},
       false},
      // Not ascending.
      {bytes({0x0a, 0x0e, 0x2a, 0x0c, 0x0a, 0x0a, 0x08, 0x03, 0x12, 0x06, 6, 0, 0, 0, 4, 0}), {9, 3, 7}},
  };
  for (const Case& one : cases) {
    auto read = read_row_ids(one.stored);
    ASSERT_TRUE(read) << read.error().display();
    EXPECT_EQ(ids_of(*read), one.ids);
    EXPECT_EQ(write_row_ids(*read) == one.stored, one.same);
  }
}

// Other programs refuse tables in which segments overlap.
TEST(RowIdSequence, CutsUnorderedStretchesIntoPartsThatDoNotOverlap) {
  auto ids = read_row_ids(bytes({0x0a, 0x10, 0x2a, 0x0e, 0x0a, 0x0c, 0x08, 0x03, 0x12, 0x08, 6, 0, 0, 0, 4, 0, 1, 0}));
  ASSERT_EQ(ids_of(ids.value()), (std::vector<uint64_t>{9, 3, 7, 4}));
  for (auto [begin, end, segments] : {std::tuple(0, 4, 1), {0, 2, 2}, {2, 4, 2}}) {
    RowIdSequence part;
    part.append(*ids, begin, end);
    EXPECT_EQ(decode<ids::RowIdSequence>(write_row_ids(part)).value().segments_size(), segments);
    EXPECT_EQ(part.size(), static_cast<uint64_t>(end - begin));
  }
}

TEST(RowIdSequence, KeepsIdsThatJustFitTheirWidth) {
  for (uint64_t span : {65'535, 65'536}) {
    RoaringBitmap gone;
    gone.insert_range(1, span);
    RowIdSequence ids = RowIdSequence(7, 7 + span + 1).without(gone);
    EXPECT_EQ(ids_of(read_row_ids(write_row_ids(ids)).value()), (std::vector<uint64_t>{7, 7 + span}));
  }
}

TEST(RowIdSequence, RefusesWhatIsDamaged) {
  constexpr auto kDamaged = "the stable row ids of a fragment are damaged";
  std::pair<std::string, std::string> cases[] = {
      {bytes({0x0a, 0x00}), "missing segment type"},
      {bytes({0x0a, 0x04, 0x12, 0x02, 0x10, 0x0a}), "missing hole"},
      {bytes({0x0a, 0x06, 0x12, 0x04, 0x10, 0x0a, 0x1a, 0x00}), "missing array type"},
      {bytes({0x0a, 0x07, 0x2a, 0x05, 0x0a, 0x03, 0x12, 0x01, 7}), "Must have even number of bytes to store u16 array"},
      {bytes({0x0a, 0x06, 0x0a, 0x04, 0x08, 0x67, 0x10, 0x64}), kDamaged},  // ends before it begins
      {bytes({0x0a, 0x0a, 0x0a, 0x08, 0x10, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0x7f}), kDamaged},  // too many rows
      {bytes({0x0a, 0x07, 0x1a, 0x05, 0x10, 0x13, 0x1a, 0x01, 0x13}), kDamaged},  // too short a bitmap
      {bytes({0x0a, 0x10, 0x12, 0x0e, 0x10, 0x0a, 0x1a, 0x0a, 0x0a, 0x08, 0x08, 0x03, 0x12, 0x04, 4, 0, 0, 0}),
       kDamaged},
      {bytes({0x0a, 0x0c, 0x22, 0x0a, 0x0a, 0x08, 0x08, 0x03, 0x12, 0x04, 4, 0, 0, 0}), kDamaged},  // not sorted
      {bytes({0x0a, 0x07, 0x0a}), "failed to decode Protobuf message: tamber.ids.RowIdSequence"},
  };
  for (const auto& [stored, message] : cases) {
    auto read = read_row_ids(stored);
    ASSERT_FALSE(read) << message;
    EXPECT_EQ(read.error().message(), message);
  }
}

// The first and the last id of each stored segment.
std::vector<std::pair<uint64_t, uint64_t>> segments(const std::string& stored) {
  std::vector<std::pair<uint64_t, uint64_t>> result;
  auto message = decode<ids::RowIdSequence>(stored).value();
  for (const auto& segment : message.segments()) {
    ids::RowIdSequence one;
    *one.add_segments() = segment;
    auto [least, most] = std::ranges::minmax(ids_of(read_row_ids(one.SerializeAsString()).value()));
    result.emplace_back(least, most);
  }
  return result;
}

TEST(RowIdSequence, KeepsStretchesApartThatBeginWithAHole) {
  ids::RowIdSequence message;
  message.add_segments()->mutable_range()->set_end(3);
  auto& range = *message.add_segments()->mutable_range_with_holes();
  range.set_start(10);
  range.set_end(14);
  range.mutable_holes()->mutable_u16_array()->set_base(10);
  range.mutable_holes()->mutable_u16_array()->set_offsets(bytes({0, 0}));
  RowIdSequence ids = read_row_ids(message.SerializeAsString()).value();
  EXPECT_EQ(ids_of(ids), (std::vector<uint64_t>{0, 1, 2, 11, 12, 13}));
  EXPECT_EQ(segments(write_row_ids(ids)), (std::vector<std::pair<uint64_t, uint64_t>>{{0, 2}, {11, 13}}));
}

// Random deletions and compactions, compared with a model that lists every id.
TEST(RowIdSequence, FollowsRowsIntoOtherFragments) {
  struct Rows {
    RowIdSequence sequence;
    std::vector<uint64_t> ids;
  };
  std::mt19937 random(5);
  for (int round = 0; round < 200; ++round) {
    std::vector<Rows> fragments(5);
    uint64_t next = random() % 3 ? 0 : (uint64_t(1) << 32) - 50;
    for (Rows& rows : fragments) {
      uint64_t first = next;
      next += 1 + random() % (round % 20 ? 40 : 9000);
      rows.sequence = RowIdSequence(first, next);
      for (uint64_t id = first; id < next; ++id) rows.ids.push_back(id);
    }
    for (int step = 0; step < 6; ++step) {
      // Two fragments, not always adjacent, are merged and split elsewhere.
      Rows joined;
      for (size_t at : {random() % 5, random() % 4}) {
        const Rows old = std::move(fragments[at]);
        fragments.erase(fragments.begin() + static_cast<ptrdiff_t>(at));
        RoaringBitmap gone;
        uint32_t often = 1 + random() % 30;
        for (uint32_t row = 0; row < old.ids.size(); ++row)
          if (random() % often == 0)
            gone.insert(row);
          else
            joined.ids.push_back(old.ids[row]);
        RowIdSequence left = old.sequence.without(gone);
        joined.sequence.append(left, 0, left.size());
      }
      size_t cut = random() % (joined.ids.size() + 1);
      for (auto [begin, end] : {std::pair(size_t(0), cut), {cut, joined.ids.size()}}) {
        Rows& rows = fragments.emplace_back();
        rows.sequence.append(joined.sequence, begin, end);
        rows.ids.assign(joined.ids.begin() + static_cast<ptrdiff_t>(begin),
                        joined.ids.begin() + static_cast<ptrdiff_t>(end));
      }
    }

    RowIdIndex::Fragments by_number;
    std::vector<std::pair<uint64_t, uint64_t>> stored;
    std::map<uint64_t, uint64_t> addresses;
    for (uint32_t fragment = 0; fragment < fragments.size(); ++fragment) {
      const auto& [sequence, ids] = fragments[fragment];
      ASSERT_EQ(ids_of(sequence), ids);
      std::string bytes = write_row_ids(sequence);
      EXPECT_EQ(ids_of(read_row_ids(bytes).value()), ids);
      std::ranges::copy(segments(bytes), std::back_inserter(stored));
      by_number[fragment] = std::make_shared<const RowIdSequence>(sequence);
      for (uint32_t row = 0; row < ids.size(); ++row) addresses[ids[row]] = row_address(fragment, row);
    }
    // Other programs refuse the table otherwise.
    std::ranges::sort(stored);
    for (size_t i = 1; i < stored.size(); ++i) EXPECT_LT(stored[i - 1].second, stored[i].first);

    auto index = RowIdIndex::make(std::move(by_number)).value();
    RowIdTreeMap some_ids, some_addresses;
    for (auto [id, address] : addresses) {
      ASSERT_EQ(index.address_of(id), address);
      ASSERT_EQ(index.id_of(address), id);
      if (random() % 2) continue;
      some_ids.insert(id);
      some_addresses.insert(address);
    }
    EXPECT_EQ(index.address_of(next), kNoRow);
    EXPECT_EQ(index.id_of(row_address(7, 0)), kNoRow);
    EXPECT_EQ(index.addresses_of(some_ids), some_addresses);
    EXPECT_EQ(index.ids_of(some_addresses), some_ids);
    // A complement set, as a version has its live rows.
    RowIdTreeMap others;
    for (uint32_t fragment = 0; fragment < fragments.size(); ++fragment) others.insert_fragment(fragment);
    others -= some_addresses;
    RowIdTreeMap other_ids;
    for (auto [id, address] : addresses)
      if (!some_ids.contains(id)) other_ids.insert(id);
    EXPECT_EQ(index.ids_of(others), other_ids);
  }
}

TEST(RowIdIndex, RefusesTwoRowsWithOneId) {
  auto ids = [](uint64_t begin, uint64_t end) { return std::make_shared<const RowIdSequence>(begin, end); };
  EXPECT_TRUE(RowIdIndex::make({{0, ids(0, 10)}, {1, ids(10, 20)}, {2, ids(20, 20)}}));
  auto refused = RowIdIndex::make({{0, ids(0, 10)}, {1, ids(5, 20)}});
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().is(kNotSupported));
}

}  // namespace
}  // namespace tamber
