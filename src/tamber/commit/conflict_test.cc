#include "tamber/commit/conflict.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "tamber/commit/testing.h"

namespace tamber {
namespace {

const Manifest& read_version() {
  static const Manifest manifest = version_of({fragment(1), fragment(2), fragment(3)});
  return manifest;
}

// "ok", "retry" or "never", and which fragments' deletions are to be joined.
std::string outcome(const Operation& own, const Operation& other, bool rows_known) {
  Rebase rebase = begin_rebase({1, own}, read_version(), rows_known);
  auto result = check_conflict(rebase, {1, other}, 5);
  if (result) return rebase.deletions_to_join.empty() ? "ok" : fmt::format("join {}", rebase.deletions_to_join);
  EXPECT_EQ(result.error().subject(), "5");
  return result.error().is(kRetryableCommitConflict) ? "retry" : "never";
}

TEST(Conflict, EveryPairOfWrites) {
  using namespace op;
  Operation append = Append{{fragment(0)}};
  Operation delete_in_1 = Delete{{fragment(1, {0, 1}, 7)}, {}, "x"};
  Operation delete_all_of_1 = Delete{{}, {1}, "x"};
  Operation delete_in_2 = Delete{{fragment(2, {0, 1}, 8)}, {}, "x"};
  Operation update_in_1 = Update{{}, {fragment(1, {0, 1}, 9)}, {fragment(0)}};
  Operation update_all_of_1 = Update{{1}, {}, {fragment(0)}};
  Operation rewrite_column_in_1 = Update{{}, {fragment(1, {0, 5})}, {}, {1}};
  Operation overwrite = Overwrite{{fragment(0)}, schema_of({0})};
  Operation overwrite_with_k = Overwrite{{}, schema_of({0}), Metadata{{"k", "1"}}};
  Operation create_index = CreateIndex{{index_on(1, RoaringBitmap{1, 2})}};
  Operation compact_1 = Rewrite{{{{fragment(1)}, {fragment(9)}}}};
  Operation compact_3 = Rewrite{{{{fragment(3)}, {fragment(9)}}}};
  Operation replace_1 = DataReplacement{{{1, {.path = "n", .fields = {1}}}}};
  Operation add_column = Merge{{fragment(1, {0, 1, 2})}, schema_of({0, 1, 2})};
  Operation change_type = Merge{{fragment(1, {0, 5})}, schema_of({0, 5})};
  Schema with_required = *schema_of({0, 1, 2}), with_other = *schema_of({0, 1});
  with_required.fields[2].nullable = false;
  with_other.fields[1].name = "other";
  Operation add_required = Merge{{fragment(1, {0, 1, 2})}, std::make_shared<const Schema>(with_required)};
  Operation reuse_id_1 = Merge{{fragment(1, {0, 1})}, std::make_shared<const Schema>(with_other)};
  Operation drop_1 = Project{schema_of({0})};
  Operation restore = Restore{1};
  Operation reserve = ReserveFragments{3};
  Operation set_k = UpdateConfig{.upserts = Metadata{{"k", "2"}}};
  Operation drop_k = UpdateConfig{.deletes = std::vector<std::string>{"k"}};
  Operation set_metadata = UpdateConfig{.schema_metadata = Metadata{{"a", "b"}}};

  struct Case {
    int line;
    const Operation &own, &other;
    std::string_view expected;
    bool rows_known = true;
  };
  const Case cases[] = {
      {__LINE__, append, append, "ok"},
      {__LINE__, append, delete_in_1, "ok"},
      {__LINE__, append, overwrite, "never"},
      {__LINE__, append, add_column, "ok"},
      {__LINE__, append, change_type, "retry"},   // the new rows' values would be under a field that is gone
      {__LINE__, append, add_required, "retry"},  // the new rows would lack a value
      {__LINE__, append, reuse_id_1, "retry"},    // they would show the values of a column that was dropped
      {__LINE__, append, drop_1, "ok"},
      {__LINE__, append, restore, "never"},

      {__LINE__, delete_in_1, delete_in_2, "ok"},
      {__LINE__, delete_in_1, delete_in_1, "join {1}"},
      {__LINE__, delete_in_1, update_in_1, "join {1}"},
      {__LINE__, delete_in_1, update_in_1, "retry", false},
      {__LINE__, delete_in_1, delete_all_of_1, "retry"},
      {__LINE__, delete_in_1, rewrite_column_in_1, "retry"},
      {__LINE__, delete_in_1, compact_1, "retry"},
      {__LINE__, delete_in_1, compact_3, "ok"},
      {__LINE__, delete_in_1, add_column, "retry"},
      {__LINE__, delete_in_1, replace_1, "retry"},
      {__LINE__, delete_in_2, replace_1, "ok"},

      // Both replace all rows of fragment 1: one of them has to see the other's.
      {__LINE__, update_all_of_1, update_all_of_1, "retry"},
      {__LINE__, update_all_of_1, update_in_1, "join {1}"},
      {__LINE__, update_in_1, update_all_of_1, "retry"},

      {__LINE__, overwrite, append, "ok"},
      {__LINE__, overwrite, overwrite, "ok"},
      {__LINE__, overwrite_with_k, overwrite_with_k, "never"},
      {__LINE__, overwrite_with_k, drop_k, "never"},

      {__LINE__, create_index, append, "ok"},
      {__LINE__, create_index, compact_1, "retry"},
      {__LINE__, create_index, compact_3, "ok"},
      {__LINE__, create_index, drop_1, "retry"},
      {__LINE__, create_index, change_type, "retry"},
      {__LINE__, create_index, add_column, "ok"},
      {__LINE__, create_index, replace_1, "retry"},
      {__LINE__, compact_1, create_index, "retry"},
      {__LINE__, compact_3, create_index, "ok"},
      // Rows that are being copied may go, but not change where they are.
      {__LINE__, compact_1, delete_in_1, "ok"},
      {__LINE__, compact_1, delete_in_1, "retry", false},
      {__LINE__, compact_1, update_all_of_1, "ok"},
      {__LINE__, compact_1, rewrite_column_in_1, "retry"},
      {__LINE__, compact_1, add_column, "retry"},
      {__LINE__, compact_1, replace_1, "retry"},
      {__LINE__, compact_3, replace_1, "ok"},
      {__LINE__, compact_1, delete_in_2, "ok"},
      {__LINE__, compact_1, compact_1, "retry"},
      {__LINE__, compact_1, append, "ok"},
      {__LINE__, compact_1, overwrite, "retry"},

      {__LINE__, replace_1, delete_in_1, "ok"},
      {__LINE__, replace_1, compact_3, "never"},
      {__LINE__, add_column, append, "retry"},
      {__LINE__, add_column, create_index, "ok"},
      {__LINE__, add_column, drop_1, "never"},
      {__LINE__, add_column, set_k, "ok"},
      {__LINE__, add_column, set_metadata, "retry"},
      {__LINE__, drop_1, drop_1, "retry"},
      {__LINE__, drop_1, set_metadata, "retry"},
      {__LINE__, drop_1, update_in_1, "ok"},
      {__LINE__, reserve, overwrite, "ok"},
      {__LINE__, reserve, reserve, "ok"},
      {__LINE__, restore, overwrite, "ok"},

      {__LINE__, set_k, set_k, "never"},
      {__LINE__, set_k, drop_k, "never"},
      {__LINE__, drop_k, drop_k, "ok"},
      {__LINE__, set_k, set_metadata, "ok"},
      {__LINE__, set_metadata, set_metadata, "never"},
      {__LINE__, set_metadata, overwrite, "never"},
      {__LINE__, set_k, overwrite, "ok"},
      {__LINE__, set_k, overwrite_with_k, "never"},
  };
  for (auto& c : cases)
    EXPECT_EQ(outcome(c.own, c.other, c.rows_known), c.expected)
        << "line " << c.line << ": " << name_of(c.own) << " after " << name_of(c.other);
}

TEST(Conflict, ANewIndexDoesNotSpeakForValuesRewrittenMeanwhile) {
  Operation update = op::Update{{}, {fragment(1)}, {}, {1}};
  Rebase rebase =
      begin_rebase({1, op::CreateIndex{{index_on(1, RoaringBitmap{1, 2}), index_on(0, RoaringBitmap{1, 2})}}},
                   read_version(), false);
  ASSERT_TRUE(check_conflict(rebase, {1, update}, 2));
  auto& indices = std::get<op::CreateIndex>(rebase.transaction.operation).new_indices;
  EXPECT_EQ(*indices[0].fragment_bitmap, RoaringBitmap{2});
  EXPECT_EQ(*indices[1].fragment_bitmap, (RoaringBitmap{1, 2}));

  Rebase blind = begin_rebase({1, op::CreateIndex{{index_on(1, std::nullopt)}}}, read_version(), false);
  EXPECT_FALSE(check_conflict(blind, {1, update}, 2));

  // Nor after a compaction that left the indexes as they were. Versions may be checked in any order.
  op::Rewrite compaction{{{{fragment(2), fragment(3)}, {fragment(9)}}}};
  compaction.frag_reuse_index = index_on(0, RoaringBitmap{9});
  Operation update_moved = op::Update{{}, {fragment(9)}, {}, {1}};
  for (int32_t field : {0, 1})
    for (auto [one, other] : {std::pair<Operation, Operation>(compaction, update_moved), {update_moved, compaction}}) {
      Rebase moved = begin_rebase({1, op::CreateIndex{{index_on(field, RoaringBitmap{2, 3})}}}, read_version(), false);
      ASSERT_TRUE(check_conflict(moved, {1, one}, 2));
      EXPECT_EQ(check_conflict(moved, {1, other}, 3).has_value(), field == 0);
    }
}

}  // namespace
}  // namespace tamber
