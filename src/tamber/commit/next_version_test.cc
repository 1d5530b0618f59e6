#include "tamber/commit/next_version.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "tamber-core/row_id_sequence.h"
#include "tamber/commit/testing.h"

namespace tamber {
namespace {

std::vector<uint64_t> ids(const Manifest& manifest) {
  std::vector<uint64_t> ids;
  for (auto& fragment : *manifest.fragments) ids.push_back(fragment.id);
  return ids;
}

TEST(NextVersion, FragmentsOfEveryOperation) {
  using namespace op;
  struct Case {
    int line;
    std::vector<Fragment> current;
    uint32_t max_id;
    Operation operation;
    std::vector<uint64_t> expected;
    uint32_t expected_max;
  };
  std::vector<Fragment> three = {fragment(1), fragment(2), fragment(3)};
  const Case cases[] = {
      {__LINE__, {fragment(1)}, 7, Append{{fragment(0), fragment(0)}}, {1, 8, 9}, 9},
      {__LINE__, {fragment(3)}, 0, Append{{fragment(0), fragment(0)}}, {3, 4, 5}, 5},
      {__LINE__, {}, 0, Append{{fragment(0), fragment(0)}}, {0, 1}, 1},
      {__LINE__, three, 3, Append{{fragment(9), fragment(0)}}, {1, 2, 3, 4, 9}, 9},
      {__LINE__, three, 3, Delete{{fragment(1, {0}, 5)}, {2}, ""}, {1, 3}, 3},
      {__LINE__, three, 9, Overwrite{{fragment(0), fragment(0)}, schema_of({0})}, {0, 1}, 9},
      {__LINE__, three, 3, Update{{1}, {fragment(2, {0}, 5)}, {fragment(0)}}, {2, 3, 4}, 4},
      {__LINE__, three, 3, Rewrite{{{{fragment(1), fragment(3)}, {fragment(8)}}}}, {2, 8}, 8},
      {__LINE__, three, 3, Merge{{fragment(1), fragment(2)}, schema_of({0})}, {1, 2}, 3},
      {__LINE__, three, 3, ReserveFragments{5}, {1, 2, 3}, 8},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(fmt::format("line {}: {}", c.line, name_of(c.operation)));
    Manifest current = version_of(c.current);
    current.version = 4;
    current.max_fragment_id = c.max_id;
    auto next = next_version({4, c.operation}, &current, {}, {});
    ASSERT_TRUE(next) << next.error().display();
    EXPECT_EQ(ids(next->manifest), c.expected);
    EXPECT_EQ(next->manifest.max_fragment_id, c.expected_max);
    EXPECT_EQ(next->manifest.version, 5u);
    bool deletes = std::ranges::any_of(*next->manifest.fragments, [](auto& f) { return f.deletion_file.has_value(); });
    EXPECT_EQ(next->manifest.flags.reader, deletes ? FeatureFlags::kDeletionFiles : 0);
  }
}

TEST(NextVersion, IndicesFollowTheirRowsAndColumns) {
  using namespace op;
  IndexMetadata index = index_on(1, RoaringBitmap{1, 2}), other = index_on(0, RoaringBitmap{3}, "other");
  Uuid renewed = make_uuid();
  std::vector<Rewrite::Group> compaction = {{{fragment(1), fragment(2)}, {fragment(7)}}};
  struct Case {
    int line;
    Operation operation;
    std::string expected;  // name and fragments of each
  };
  const Case cases[] = {
      {__LINE__, Append{{fragment(0)}}, "i[1, 2] other[3]"},
      {__LINE__, Delete{{}, {1, 2}, ""}, "other[3]"},
      {__LINE__, Overwrite{{}, schema_of({0, 1})}, ""},
      {__LINE__, CreateIndex{{index_on(0, RoaringBitmap{2})}}, "other[3] i[2]"},
      {__LINE__, CreateIndex{{}, {other}}, "i[1, 2]"},
      {__LINE__, Rewrite{compaction, {{index.uuid, renewed}}}, "i[7] other[3]"},
      {__LINE__, Update{{}, {fragment(1)}, {}, {1}}, "i[2] other[3]"},
      {__LINE__, Update{{}, {fragment(1)}, {}, {2}}, "i[2] other[3]"},  // the items of list 1
      {__LINE__, DataReplacement{{{1, {.path = "n", .fields = {0, 1}, .version = {2, 0}}}}}, "i[2] other[3]"},
      {__LINE__, Project{schema_of({0})}, "other[3]"},
  };
  Manifest current = version_of({fragment(1), fragment(2), fragment(3)});
  current.schema = std::make_shared<const Schema>(
      Schema::from_arrow(*schema({field("a", int32()), field("b", list(item_field(int32())))})).value());
  for (auto& c : cases) {
    SCOPED_TRACE(fmt::format("line {}: {}", c.line, name_of(c.operation)));
    auto next = next_version({1, c.operation}, &current, {index, other}, {});
    ASSERT_TRUE(next) << next.error().display();
    std::string seen;
    for (auto& one : next->indices)
      seen += fmt::format("{}{}{}", seen.empty() ? "" : " ", one.name, one.fragment_bitmap->to_vector());
    EXPECT_EQ(seen, c.expected);
  }
  auto split = next_version({1, Rewrite{{{{fragment(2), fragment(3)}, {fragment(7)}}}, {{index.uuid, renewed}}}},
                            &current, {index, other}, {});
  EXPECT_TRUE(split.error().is(kRetryableCommitConflict));
  IndexMetadata unknown = index;
  unknown.fragment_bitmap.reset();
  for (const IndexMetadata& changed : {other, unknown}) {
    auto gone = next_version({1, Rewrite{compaction, {{index.uuid, renewed}}}}, &current, {changed}, {});
    EXPECT_TRUE(gone.error().is(kRetryableCommitConflict));
  }
}

TEST(NextVersion, DroppedColumnsTakeTheirFilesAlong) {
  Fragment two_files = fragment(1, {0});
  two_files.files.push_back({.path = "second", .fields = {1}});
  Manifest current = version_of({two_files});
  auto next = next_version({1, op::Project{schema_of({1})}}, &current, {}, {});
  ASSERT_TRUE(next);
  ASSERT_EQ((*next->manifest.fragments)[0].files.size(), 1u);
  EXPECT_EQ((*next->manifest.fragments)[0].files[0].path, "second");
  // Who had read the fragment before does not bring them back.
  for (const Operation& late : {Operation(op::Delete{{two_files}, {}, ""}), Operation(op::Update{{}, {two_files}, {}})})
    EXPECT_EQ(next_version({1, late}, &next->manifest, {}, {})->manifest.fragments->at(0).files.size(), 1u);
}

TEST(NextVersion, SettingsAndMetadata) {
  Manifest current = version_of({});
  current.config = {{"a", "1"}, {"b", "2"}};
  op::UpdateConfig update{.upserts = Metadata{{"a", "3"}},
                          .deletes = std::vector<std::string>{"a", "b"},
                          .schema_metadata = Metadata{{"s", "t"}},
                          .field_metadata = std::map<uint32_t, Metadata>{{1, {{"f", "g"}}}, {9, {{"x", "y"}}}}};
  auto next = next_version({1, update}, &current, {}, {});
  ASSERT_TRUE(next);
  EXPECT_EQ(next->manifest.config, (Metadata{{"a", "3"}}));
  auto overwritten = next_version({1, op::Overwrite{{}, schema_of({0}), Metadata{{"b", "4"}}}}, &current, {}, {});
  EXPECT_EQ(overwritten->manifest.config, (Metadata{{"a", "1"}, {"b", "4"}}));
  EXPECT_EQ(next->manifest.schema->metadata, (Metadata{{"s", "t"}}));
  EXPECT_EQ(next->manifest.schema->field(1)->metadata, (Metadata{{"f", "g"}}));
  EXPECT_EQ(next->manifest.flags.writer, FeatureFlags::kConfig);
}

TEST(NextVersion, TheFirstOneTakesItsFormatFromTheFiles) {
  Fragment newer = fragment(0);
  newer.files[0].version = {2, 1};
  Transaction transaction{0, op::Overwrite{{newer}, schema_of({0, 1}), Metadata{{"k", "v"}}}};
  auto first = next_version(transaction, nullptr, {}, {});
  ASSERT_TRUE(first);
  EXPECT_EQ(first->manifest.version, 1u);
  EXPECT_EQ(first->manifest.data_format.version, "2.1");
  EXPECT_EQ(first->manifest.config, (Metadata{{"k", "v"}}));
  EXPECT_TRUE(next_version(transaction, nullptr, {}, {.storage_version = FileVersion::V2_0}).error().is(kInvalidInput));
  EXPECT_EQ(next_version({0, op::Append{}}, nullptr, {}, {}).error().message(),
            "Cannot create a new dataset without a schema");
}

// Which ids the rows of each fragment have.
std::string row_ids(const Manifest& version) {
  std::string text;
  for (const Fragment& fragment : *version.fragments)
    read_row_ids(std::get<std::string>(fragment.row_id_meta.value()))
        ->for_each_run(
            [&](uint64_t id, uint32_t, uint64_t n) { text += fmt::format("{}:{}-{} ", fragment.id, id, id + n); });
  return text;
}

TEST(NextVersion, NewRowsGetIdsThatNoRowEverHad) {
  auto rows = [](uint64_t count) {
    Fragment fragment = new_rows("x");
    fragment.physical_rows = count;
    return fragment;
  };
  auto version =
      next_version({0, op::Overwrite{{rows(10), rows(5)}, schema_of({0, 1})}}, nullptr, {}, {.stable_row_ids = true})
          ->manifest;
  EXPECT_EQ(row_ids(version), "0:0-10 1:10-15 ");
  auto make = [&](Operation operation) {
    auto next = next_version({1, std::move(operation)}, &version, {}, {});
    ASSERT_TRUE(next) << next.error().display();
    version = std::move(next->manifest);
    EXPECT_TRUE(version.has_stable_row_ids());
  };
  make(op::Append{{rows(4)}});
  make(op::Update{{0}, {}, {rows(3)}});
  EXPECT_EQ(row_ids(version), "1:10-15 2:15-19 3:19-22 ");
  make(op::Delete{{}, {1, 2, 3}, "true"});
  make(op::Append{{rows(1)}});
  EXPECT_EQ(row_ids(version), "4:22-23 ");
  make(op::Overwrite{{rows(2)}, schema_of({0, 1})});
  EXPECT_EQ(row_ids(version), "0:23-25 ");
  EXPECT_EQ(version.next_row_id, 25u);

  Fragment unknown = rows(1);
  unknown.physical_rows.reset();
  EXPECT_EQ(next_version({1, op::Append{{unknown}}}, &version, {}, {}).error().message(),
            "Fragment does not have physical rows");
  Manifest plain = version_of({fragment(1)});
  EXPECT_TRUE(next_version({1, op::Append{}}, &plain, {}, {.stable_row_ids = true}).error().is(kNotSupported));
}

TEST(NextVersion, ARewriteOfAFragmentThatIsGoneIsAConflict) {
  Manifest current = version_of({fragment(1)});
  auto next = next_version({1, op::Rewrite{{{{fragment(4)}, {fragment(7)}}}}}, &current, {}, {});
  ASSERT_FALSE(next);
  EXPECT_TRUE(next.error().is(kCommitConflict));
  EXPECT_TRUE(next.error().message().ends_with("id=4"));
}

}  // namespace
}  // namespace tamber
