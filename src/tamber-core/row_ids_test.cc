/*
 * Checks the row sets against plain models: RoaringBitmap against a vector of flags, RowIdTreeMap
 * against truth tables over twelve addresses, and LiveRowLocator against a list of live offsets.
 * Random inputs come from generators with fixed seeds, so a failure repeats on the next run. Sets
 * pass through stored() to be written and are then read back, while other tests pin exact bytes,
 * error messages and the sizes at which a DeletionVector changes its form.
 */
#include "tamber-core/row_ids.h"

#include <gtest/gtest.h>

#include <random>

#include "tamber-core/deletion_vector.h"

namespace tamber {
namespace {

// Also checks the promised size, so each test that stores a set tests serialized_size along with
// serialize.
Buffer stored(const auto& set) {
  MutableBuffer bytes;
  set.serialize(bytes);
  EXPECT_EQ(bytes.size(), set.serialized_size());
  return std::move(bytes).freeze();
}

// Random sets of single members, ranges and gaps, as a RoaringBitmap and as a reference set.
struct Model {
  RoaringBitmap rows;
  // Large enough for each step below: start is at most 99,999 and end at most 149,998.
  std::vector<bool> members = std::vector<bool>(150'000);

  explicit Model(std::mt19937& random) {
    // Runs one to five steps, each applied to both forms, so a later removal can undo part of an
    // earlier insertion.
    for (int i = random() % 5; i >= 0; --i) {
      // end can equal start, which makes the range empty.
      uint32_t start = random() % 100'000, end = start + random() % 50'000;
      switch (random() % 5) {
        case 0:
          rows.insert(start);
          members[start] = true;
          break;
        case 1:
          rows.insert_range(start, end);
          std::fill(members.begin() + start, members.begin() + end, true);
          break;
        case 2: {
          std::vector<uint32_t> values;
          // Gaps of 1 to 30 keep the values distinct. They are shuffled below so that the bulk
          // insert gets them out of order.
          for (uint32_t value = start; value < end; value += 1 + random() % 30) values.push_back(value);
          for (uint32_t value : values) members[value] = true;
          std::ranges::shuffle(values, random);
          rows.insert(values);
          break;
        }
        case 3:
          for (uint32_t value = start; value < start + 5000; ++value) {
            rows.insert(value);
            members[value] = true;
          }
          break;
        default:
          for (uint32_t value = start; value < start + 2000; ++value) {
            rows.remove(value);
            members[value] = false;
          }
      }
    }
  }
};

std::vector<uint32_t> positions(const std::vector<bool>& members) {
  std::vector<uint32_t> values;
  for (uint32_t i = 0; i < members.size(); ++i)
    if (members[i]) values.push_back(i);
  return values;
}

TEST(RoaringBitmap, IsASet) {
  std::mt19937 random(1);
  for (int round = 0; round < 40; ++round) {
    Model a(random), b(random);
    auto members = positions(a.members);
    ASSERT_EQ(a.rows.to_vector(), members);
    EXPECT_EQ(a.rows.size(), members.size());
    // Equality must depend on the members alone, not on the steps that built the bitmap.
    EXPECT_EQ(a.rows, RoaringBitmap(members));
    uint32_t from = random() % 150'000, to = from + random() % 10'000;
    auto begin = std::ranges::lower_bound(members, from), end = std::ranges::lower_bound(members, to);
    // rank counts the values up to and including its argument, hence upper_bound and not
    // lower_bound.
    EXPECT_EQ(a.rows.rank(to), std::ranges::upper_bound(members, to) - members.begin());
    // The range is half open and is contained if it has as many members as its length; an empty
    // one is contained, as 0 == 0.
    EXPECT_EQ(a.rows.contains_range(from, to), end - begin == to - from);
    std::vector<uint32_t> between;
    a.rows.for_each(from, to, [&](uint32_t value) { between.push_back(value); });
    EXPECT_EQ(between, std::vector(begin, end));
    // 0 is union, 1 intersection and 2 difference; the number is printed if the comparison fails.
    for (int what = 0; what < 3; ++what) {
      RoaringBitmap result = a.rows;
      what == 0 ? result |= b.rows : what == 1 ? result &= b.rows : result -= b.rows;
      std::vector<bool> expected(a.members.size());
      for (size_t i = 0; i < expected.size(); ++i) {
        bool x = a.members[i], y = b.members[i];
        expected[i] = what == 0 ? x || y : what == 1 ? x && y : x && !y;
      }
      ASSERT_EQ(result.to_vector(), positions(expected)) << what;
      EXPECT_EQ(*RoaringBitmap::deserialize(stored(result).bytes()), result);
    }
  }
  RoaringBitmap last;
  // The end of this range does not fit in 32 bits, so it has to be passed as a 64-bit value.
  last.insert_range((uint64_t(1) << 32) - 3, uint64_t(1) << 32);
  EXPECT_EQ(last.size(), 3u);
  EXPECT_TRUE(last.contains(~uint32_t(0)));
}

// Cookie, number of containers and key, as another program would write {1, 2, 3, 10} and all of the next 65536.
TEST(RoaringBitmap, ReadsRuns) {
  std::vector<uint16_t> words = {12347, 1, 0x0003, 0, 3, 1, 65535, 2, 1, 2, 10, 0, 1, 0, 65535};
  // 15 words less one byte make 29 bytes: 5 up to the flags, then the 24 of the last 12 words.
  std::vector<uint8_t> bytes(words.size() * 2 - 1);
  // The flags take one byte, not two, so everything after them moves one byte forward.
  std::memcpy(bytes.data(), words.data(), 5);
  std::memcpy(bytes.data() + 5, words.data() + 3, bytes.size() - 5);
  auto read = RoaringBitmap::deserialize(bytes);
  ASSERT_TRUE(read) << read.error().display();
  RoaringBitmap expected = {1, 2, 3, 10};
  expected.insert_range(65536, 131072);
  EXPECT_EQ(*read, expected);
  // Turns the last word from 65535 into 32767. The length is still right, so the reader has to
  // notice the changed content.
  bytes[bytes.size() - 1] = 0x7F;
  EXPECT_FALSE(RoaringBitmap::deserialize(bytes));
}

TEST(RoaringBitmap, ChecksBytesBeforeItBelievesThem) {
  std::mt19937 random(2);
  int refused = 0;
  for (int round = 0; round < 1000; ++round) {
    auto good = stored(Model(random).rows);
    std::vector<uint8_t> bytes(good.data(), good.data() + good.size());
    // Cuts at least one byte off in 334 of the 1000 rounds; the other rounds flip a single bit.
    if (round % 3 == 0)
      bytes.resize(random() % bytes.size());
    else  // mostly in the headers, where damage does most harm
      bytes[random() % std::min<size_t>(bytes.size(), 64)] ^= 1 << random() % 8;
    auto read = RoaringBitmap::deserialize(bytes);
    if (!read) {
      ++refused;
      continue;
    }
    // A flipped bit may still give a valid bitmap of other values. What is accepted must then
    // behave as a proper set, equal to one built from its own values.
    EXPECT_EQ(RoaringBitmap(read->to_vector()), *read);
  }
  // Even if all 334 shortened inputs are refused, at least 67 of the flipped ones must be refused
  // too.
  EXPECT_GT(refused, 400);

  // The messages are compared word for word. The third to fifth cases differ only at their end: 7,
  // 7 is a duplicate, 7, 5 is out of order, and a lone 7 is too short.
  std::pair<std::vector<uint16_t>, std::string> cases[] = {
      {{1, 0}, "unknown cookie value"},
      {{12346, 0, 1, 2}, "size is greater than supported"},
      {{12346, 0, 1, 0, 0, 1, 16, 0, 7, 7}, "Duplicate element found at index: 1"},
      {{12346, 0, 1, 0, 0, 1, 16, 0, 7, 5}, "An element was out of order at index: 1"},
      {{12346, 0, 1, 0, 0, 1, 16, 0, 7}, "failed to fill whole buffer"},
      {{12346, 0, 2, 0, 5, 0, 5, 0, 24, 0, 26, 0, 7, 7}, "A container was out of order at index: 1"},
  };
  for (const auto& [words, message] : cases) {
    auto bytes = Buffer::adopt(words);
    auto read = RoaringBitmap::deserialize(bytes.bytes());
    ASSERT_FALSE(read) << message;
    EXPECT_EQ(read.error().message(), message);
  }
}

TEST(RowIdTreeMap, IsStoredLikeThis) {
  RowIdTreeMap rows;
  EXPECT_EQ(stored(rows).size(), 4u);
  rows.insert(row_address(7, 2));
  rows.insert(row_address(7, 1));
  auto bytes = stored(rows);
  // One fragment, id 7, and a bitmap of 20 bytes, which are the five words after the length. Rows
  // 2 and 1 were inserted in descending order but are stored ascending.
  std::vector<uint32_t> words = {1, 7, 20, 12346, 1, 0x10000, 16, 0x20001};
  EXPECT_EQ(std::vector(bytes.as<uint32_t>().begin(), bytes.as<uint32_t>().end()), words);
  rows.insert_fragment(9);
  EXPECT_EQ(*RowIdTreeMap::deserialize(stored(rows).bytes()), rows);
  EXPECT_FALSE(rows.size());
  // bytes still holds the 32 bytes from before fragment 9 was added, so this cuts off just the
  // last one.
  EXPECT_FALSE(RowIdTreeMap::deserialize(bytes.slice(0, 31).bytes()));
  // Claims 4,294,967,295 fragments and has none.
  EXPECT_FALSE(RowIdTreeMap::deserialize(Buffer::copy_of("\xFF\xFF\xFF\xFF").bytes()));
}

TEST(RowIdTreeMap, TakesRowsInAnyOrder) {
  std::vector<uint64_t> rows = {row_address(2, 9), row_address(1, 5), row_address(2, 1), row_address(1, 5)};
  EXPECT_EQ(RowIdTreeMap(rows).addresses(),
            (std::vector<uint64_t>{row_address(1, 5), row_address(2, 1), row_address(2, 9)}));
}

TEST(RowIdTreeMap, RangesCrossFragments) {
  RowIdTreeMap rows;
  // Covers the last two rows of fragment 1, all of fragment 2 and the first two rows of fragment
  // 3.
  rows.insert_range(row_address(1, 0xFFFFFFFE), row_address(3, 2));
  EXPECT_FALSE(rows.contains(row_address(1, 0xFFFFFFFD)));
  EXPECT_TRUE(rows.contains(row_address(1, 0xFFFFFFFF)));
  EXPECT_TRUE(rows.find(2)->is_all());
  EXPECT_EQ(rows.find(3)->rows.size(), 2u);
  // Fragment 4 is not in the set, and retaining it must not create an entry.
  uint32_t kept[] = {3, 4};
  rows.retain_fragments(kept);
  EXPECT_EQ(rows.addresses(), (std::vector<uint64_t>{row_address(3, 0), row_address(3, 1)}));
}

// Set algebra on random mixtures of single rows, whole fragments, and fragments without some rows.
TEST(RowIdTreeMap, ObeysLogic) {
  std::mt19937 random(3);
  std::vector<uint64_t> universe;
  // With only twelve addresses, two random sets overlap often.
  for (uint32_t fragment = 0; fragment < 3; ++fragment)
    for (uint32_t offset = 0; offset < 4; ++offset) universe.push_back(row_address(fragment, offset));
  std::vector<std::pair<RowIdTreeMap, std::vector<bool>>> known;
  auto truth = [&](auto&& says) {
    std::vector<bool> bits;
    for (size_t i = 0; i < universe.size(); ++i) bits.push_back(says(i));
    return bits;
  };
  auto holds = [&](const RowIdTreeMap& rows) { return truth([&](size_t k) { return rows.contains(universe[k]); }); };
  for (int i = 0; i < 12; ++i) {
    RowIdTreeMap rows;
    for (int k = random() % 8; k > 0; --k) rows.insert(universe[random() % universe.size()]);
    if (random() % 3 == 0) rows.insert_fragment(random() % 3);
    // The first truth tables come from contains itself; from here on the expected values are
    // computed apart from the set operators.
    known.emplace_back(rows, holds(rows));
  }
  for (int round = 0; round < 2000; ++round) {
    // Copies, so the operators below leave the known sets unchanged.
    auto [a, says_a] = known[random() % known.size()];
    auto [b, says_b] = known[random() % known.size()];
    int what = random() % 3;
    if (what == 0) a &= b;
    if (what == 1) a |= b;
    if (what == 2) a -= b;
    auto says = truth([&](size_t k) {
      return what == 0 ? says_a[k] && says_b[k] : what == 1 ? says_a[k] || says_b[k] : says_a[k] && !says_b[k];
    });
    ASSERT_EQ(holds(a), says);
    // Also shows that no empty entry is left behind: deserialize would drop it, and the two maps
    // would differ.
    ASSERT_EQ(*RowIdTreeMap::deserialize(stored(a).bytes()), a);
    // Feeds results back as operands. Complements arise this way, when single rows are subtracted
    // from a whole fragment.
    known[random() % known.size()] = {a, says};
  }
}

TEST(DeletionVector, RemembersHowItIsStored) {
  auto numbers = [](uint32_t from, uint32_t count) {
    std::vector<uint32_t> offsets(count);
    std::iota(offsets.begin(), offsets.end(), from);
    return offsets;
  };
  using Form = DeletionVector::Form;
  // The form depends on the path as well as the size: 5000 offsets added at once become a bitmap,
  // but 4000 and then 1000 more stay a list until the 5001st.
  struct Case {
    uint32_t first, then;
    Form form;
  } cases[] = {{0, 0, Form::None},       {4999, 0, Form::List},      {5000, 0, Form::Bitmap},
               {4000, 1000, Form::List}, {4000, 1001, Form::Bitmap}, {5000, 1, Form::Bitmap}};
  for (auto [first, then, form] : cases) {
    DeletionVector deletions;
    deletions.extend(numbers(0, first));
    deletions.extend(numbers(first, then));
    EXPECT_EQ(deletions.form(), form) << first << " " << then;
    EXPECT_EQ(deletions.size(), first + then);
    // The offsets run from 0 without a gap, so they cover exactly as many rows as were deleted.
    EXPECT_TRUE(deletions.covers(first + then));
    EXPECT_FALSE(deletions.covers(first + then + 1));
  }
}

TEST(LiveRowLocator, CountsOnlyLiveRows) {
  std::mt19937 random(4);
  for (int round = 0; round < 50; ++round) {
    DeletionVector deletions;
    std::vector<uint32_t> deleted, live;
    for (uint32_t offset = 0; offset < 3000; ++offset) {
      // Round 0 deletes one long run at the start, so position 0 is offset 2000. Later rounds
      // alternate blocks of 100 rows, nearly all deleted and then nearly all live.
      bool gone = round == 0 ? offset < 2000 : offset / 100 % 2 ? random() % 50 == 0 : random() % 50 != 0;
      (gone ? deleted : live).push_back(offset);
    }
    deletions.extend(deleted);
    // One locator is asked for rising positions only, the other for random ones, so going
    // backwards is tested too.
    LiveRowLocator ascending(&deletions), jumping(&deletions);
    for (uint32_t position = 0; position < live.size(); position += 1 + random() % 3)
      ASSERT_EQ(ascending.locate(position), live[position]);
    for (int i = 0; i < 50; ++i) {
      uint32_t position = random() % live.size();
      ASSERT_EQ(jumping.locate(position), live[position]);
    }
  }
}

}  // namespace
}  // namespace tamber
