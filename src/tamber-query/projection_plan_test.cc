#include "tamber-query/projection_plan.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamber-query/error.h"

namespace tamber {
namespace {

using Columns = std::vector<std::pair<std::string, std::string>>;

Schema columns() {
  return *Schema::from_arrow(*schema(
      {field("x", int32()), field("y", utf8()), field("s", struct_type({field("A", int32()), field("b", int32())})),
       field("photo", large_binary(), true, {{"tamber-encoding:blob", "true"}}),
       field("video", large_binary(), true, {{std::string(kStorageClassKey), "blob"}})}));
}

std::string names(const Schema& schema) {
  std::string text;
  for (const Field* field : schema.all_fields()) text += (text.empty() ? "" : " ") + field->name;
  return text;
}

TEST(ProjectionPlan, ComputesFromWhatItReads) {
  auto plan = *ProjectionPlan::parse(columns(), Columns{{"a", "y || '!'"}, {"b", "x + 1"}, {"c", "s.`A`"}, {"x", "x"}});
  EXPECT_EQ(names(*plan.physical_schema), "y x s A");
  EXPECT_EQ(plan.sibling_schema, nullptr);
  auto batch = *parse_batch(plan.physical_schema->to_arrow(), R"([{"y":"u","x":1,"s":{"A":7}},{"x":2}])");
  auto result = plan.project(batch);
  ASSERT_TRUE(result) << result.error().display();
  EXPECT_EQ(to_json(*result), R"([{"a":"u!","b":2,"c":7,"x":1},{"a":null,"b":3,"c":null,"x":2}])");
  EXPECT_EQ(*(*plan.output_schema())->fields[2], *field("c", int32()));

  auto none = *ProjectionPlan::parse(columns(), Columns{});
  EXPECT_TRUE((*none.output_schema())->fields.empty());
  EXPECT_EQ((*none.project({schema({}), 5, {}})).num_rows, 5);
}

TEST(ProjectionPlan, TurnsVectorsIntoHalves) {
  auto vectors = [](const TypePtr& item) { return fixed_size_list(item_field(item), 2); };
  auto schema = *Schema::from_arrow(*platform::schema({field("v", vectors(float32())), field("d", float64())}));
  auto plan = *ProjectionPlan::parse(schema, Columns{{"h", "_cast_list_f16(v)"}});
  auto batch = *parse_batch(plan.physical_schema->to_arrow(), R"([{"v":[1, 2049]}, {"v":null}])");
  auto expected = *parse_batch(platform::schema({field("h", vectors(float16()))}), R"([{"h":[1, 2048]}, {"h":null}])");
  auto result = plan.project(batch);
  ASSERT_TRUE(result) << result.error().display();
  EXPECT_EQ(to_json(*result), to_json(expected));
  EXPECT_EQ(*(*plan.output_schema())->fields[0], *expected.schema->fields[0]);
  EXPECT_FALSE(ProjectionPlan::parse(schema, Columns{{"h", "_cast_list_f16(d)"}})->bind());
}

TEST(ProjectionPlan, KeepsBlobsApart) {
  auto plan = ProjectionPlan::stored(columns());
  EXPECT_EQ(names(*plan.physical_schema), "x y s A b photo position size");
  EXPECT_EQ(names(*plan.sibling_schema), "video");
  EXPECT_EQ(plan.physical_schema->field("photo")->id, columns().field("photo")->id);
  EXPECT_EQ((*plan.output_schema())->fields.size(), 4);

  auto video = *ProjectionPlan::parse(columns(), Columns{{"v", "video"}});
  EXPECT_EQ(names(*video.sibling_schema), "video");
  EXPECT_TRUE(video.bind().error().is(kUnknownColumn));
}

TEST(ProjectionPlan, Refuses) {
  auto error = [](const Columns& columns) {
    return library_error(ProjectionPlan::parse(tamber::columns(), columns).error()).display();
  };
  EXPECT_TRUE(error({{"a", "x"}, {"a", "("}}).starts_with("TamberError(IO): Duplicate column name: a"));
  EXPECT_TRUE(error({{"a", "nix"}}).starts_with("TamberError(Schema): Column nix does not exist"));
}

}  // namespace
}  // namespace tamber
