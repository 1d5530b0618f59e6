#include "tamber-encoding/v2_1/levels.h"

#include <gtest/gtest.h>

namespace tamber::v2_1 {
namespace {

Bitmap bits(std::string_view text) {
  BitmapBuilder bits;
  for (char c : text) bits.append(c == '1');
  return text.empty() ? Bitmap() : std::move(bits).finish();
}

using Levels = std::vector<uint16_t>;
using Layers = std::vector<int>;
constexpr auto kItem = encodings::RepdefAllValidItem, kNullItem = encodings::RepdefNullableItem,
               kList = encodings::RepdefAllValidList, kAnyList = encodings::RepdefNullAndEmptyList;

// Other programs read these numbers.
TEST(Levels, AreStoredAsTheyAlwaysWere) {
  // [[1, null], null, [], [3]]
  std::vector<int64_t> offsets = {0, 2, 2, 2, 3};
  Nesting lists = Nesting(4).in_lists(bits("1011"), offsets).in_items(bits("101"));
  PageLevels levels = Nesting::join({{lists}});
  EXPECT_EQ(levels.repetition, (Levels{1, 0, 1, 1, 1}));
  EXPECT_EQ(levels.definition, (Levels{0, 1, 2, 3, 0}));
  EXPECT_EQ(levels.layers, (Layers{kNullItem, kAnyList}));
  EXPECT_EQ(levels.max_visible, 1);

  // [[{a: [1, 2]}, null, {a: []}], [{a: null}]]
  std::vector<int64_t> outer = {0, 3, 4}, inner = {0, 2, 2, 2, 2};
  Nesting deep = Nesting(2).in_lists({}, outer).in_items(bits("1011")).in_lists(bits("1110"), inner).in_items({});
  levels = Nesting::join({{deep}});
  EXPECT_EQ(levels.repetition, (Levels{2, 0, 1, 1, 2}));
  EXPECT_EQ(levels.definition, (Levels{0, 0, 3, 2, 1}));
  EXPECT_EQ(levels.layers, (Layers{kItem, kAnyList, kNullItem, kList}));
  EXPECT_EQ(levels.max_visible, 0);

  // Nulls in the second part only; and none at all, whatever bitmaps there are.
  levels = Nesting::join({{Nesting(2).in_items({}), Nesting(2).in_items(bits("01"))}});
  EXPECT_EQ(levels.definition, (Levels{0, 0, 1, 0}));
  EXPECT_TRUE(levels.repetition.empty());
  levels = Nesting::join({{Nesting(2).in_items(bits("11"))}});
  EXPECT_TRUE(levels.definition.empty());
  EXPECT_EQ(levels.layers, Layers{kItem});
}

TEST(Levels, OfDamagedPagesAreRefused) {
  LevelReader reader({false, true});
  for (const Layers& layers : {Layers{}, {kItem}, {kList, kItem}, {kItem, 0}, {kItem, 7}, {kItem, kList, kItem}})
    EXPECT_FALSE(reader.numbers_of(layers));
  auto numbers = reader.numbers_of(Layers{kNullItem, kList}).value();
  EXPECT_FALSE(reader.append(1, Levels{1}, Levels{2}, numbers));
}

}  // namespace
}  // namespace tamber::v2_1
