/*
 * Runs drop_deleted_rows on one batch of four rows under different selections and options. Column
 * x holds each row's position in the batch, so the JSON shows which rows are left and which offset
 * each was given. Two calls after the table check a batch without columns and a selection of the
 * wrong length.
 */
#include "tamber-table/row_columns.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"

namespace tamber {
namespace {

TEST(RowColumns, SayWhichRowsAreLeft) {
  auto deleted = std::make_shared<DeletionVector>();
  uint32_t gone[] = {11, 13, 200};
  deleted->extend(gone);
  auto batch = *parse_batch(schema({field("x", int32())}), R"([{"x":0},{"x":1},{"x":2},{"x":3}])");
  // Ranges exclude their end, so `ranges` stands for the offsets 5, 11, 12 and 13. In `scattered`,
  // both rows with offset 12 survive.
  auto run = RowSelection::range(10, 14), scattered = RowSelection::offsets(std::vector<uint32_t>{13, 12, 12, 11}),
       ranges = RowSelection::ranges({{5, 6}, {11, 14}});
  // Row 10 has id 110, and row 12 is the first of the second run, with id 500. The cases thus
  // cross the border between the runs.
  auto ids = std::make_shared<RowIdSequence>(100, 112);  // rows 0 to 11, and then others
  ids->append(RowIdSequence(500, 510), 0, 10);
  // An address is the fragment id times 2^32 plus the offset: row 10 of fragment 1 is 4294967306.
  // In fragment 0 it equals the offset.
  struct Case {
    RowSelection rows;
    RowColumns columns;
    std::string result;
  } cases[] = {
      {run, {}, R"([{"x":0},{"x":1},{"x":2},{"x":3}])"},
      {run, {.deletions = deleted}, R"([{"x":0},{"x":2}])"},
      {run,
       {.fragment_id = 1, .with_row_id = true, .with_row_address = true, .deletions = deleted},
       R"([{"x":0,"_rowid":4294967306,"_rowaddr":4294967306},{"x":2,"_rowid":4294967308,"_rowaddr":4294967308}])"},
      {run,
       {.with_row_address = true, .deletions = deleted, .keep_deleted = true},
       R"([{"x":0,"_rowaddr":10},{"x":1,"_rowaddr":null},{"x":2,"_rowaddr":12},{"x":3,"_rowaddr":null}])"},
      {scattered, {.with_row_id = true, .deletions = deleted}, R"([{"x":1,"_rowid":12},{"x":2,"_rowid":12}])"},
      {ranges, {.with_row_id = true, .deletions = deleted}, R"([{"x":0,"_rowid":5},{"x":2,"_rowid":12}])"},
      {run,
       {.with_row_id = true, .with_row_address = true, .ids = ids, .deletions = deleted},
       R"([{"x":0,"_rowid":110,"_rowaddr":10},{"x":2,"_rowid":500,"_rowaddr":12}])"},
      {scattered,
       {.with_row_id = true, .ids = ids, .deletions = deleted, .keep_deleted = true},
       R"([{"x":0,"_rowid":null},{"x":1,"_rowid":500},{"x":2,"_rowid":500},{"x":3,"_rowid":null}])"},
      {RowSelection(),
       {.with_row_id = true},
       R"([{"x":0,"_rowid":0},{"x":1,"_rowid":1},{"x":2,"_rowid":2},{"x":3,"_rowid":3}])"},
  };
  for (const auto& [rows, columns, expected] : cases) {
    auto result = drop_deleted_rows(batch, rows, columns);
    ASSERT_TRUE(result) << result.error().display();
    EXPECT_EQ(to_json(*result), expected);
  }
  // A read of no columns still counts its rows.
  RecordBatch empty{schema({}), 4, {}};
  EXPECT_EQ(drop_deleted_rows(empty, run, {.deletions = deleted})->num_rows, 2u);
  // One offset for four rows is an error. The deletions are needed here, as without them or a
  // requested column the batch is returned before the check.
  EXPECT_FALSE(drop_deleted_rows(batch, RowSelection::offsets(std::vector<uint32_t>{1}), {.deletions = deleted}));
}

}  // namespace
}  // namespace tamber
