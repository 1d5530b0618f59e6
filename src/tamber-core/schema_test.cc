#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamber-core/schema_messages.h"

namespace tamber {
namespace {

Schema example() {
  auto s = struct_type({field("x", int32()), field("y", utf8())});
  return *Schema::from_arrow(*schema({field("s", s, false), field("b", float32()), field("l", list(item_field(s)))}));
}

std::string names(const Schema& schema) {
  std::string text;
  for (const auto* field : schema.all_fields()) text += field->name + std::to_string(field->id) + " ";
  return text;
}

TEST(LogicalType, ReadsBackWhatItWrites) {
  std::pair<TypePtr, std::string> cases[] = {
      {int32(), "int32"},
      {float16(), "halffloat"},
      {large_utf8(), "large_string"},
      {date32(), "date32:day"},
      {time64(TimeUnit::Nanosecond), "time64:ns"},
      {timestamp(TimeUnit::Microsecond), "timestamp:us:-"},
      {timestamp(TimeUnit::Microsecond, "+05:30"), "timestamp:us:+0530"},
      {decimal128(10, -2), "decimal:128:10:-2"},
      {fixed_size_binary(3), "fixed_size_binary:3"},
      {fixed_size_list(item_field(float32()), 128), "fixed_size_list:float:128"},
      {fixed_size_list(bfloat16_item(), 768), "fixed_size_list:tamber.bfloat16:768"},
      {fixed_size_list(item_field(timestamp(TimeUnit::Millisecond, "UTC")), 4), "fixed_size_list:timestamp:ms:UTC:4"},
      {dictionary(int16(), large_utf8()), "dict:large_string:int16:false"},
      {dictionary(uint8(), timestamp(TimeUnit::Second, "+01:00")), "dict:timestamp:s:+0100:uint8:false"},
  };
  for (const auto& [type, text] : cases) {
    EXPECT_EQ(logical_type(*type).value_or("error"), text);
    auto parsed = parse_logical_type(text);
    ASSERT_TRUE(parsed) << text;
    EXPECT_EQ(**parsed, *type) << text;
  }
  EXPECT_EQ(**parse_logical_type("timestamp:us:+05:30"), *timestamp(TimeUnit::Microsecond, "+05:30"));
  EXPECT_EQ(**parse_logical_type("dict:string:int32:true"), *dictionary(int32(), utf8()));
}

TEST(LogicalType, NewTablesHaveOnlyTypesThatOthersRead) {
  auto check = [](TypePtr type) {
    return check_readable_by_others(*Schema::from_arrow(*platform::schema({field("x", std::move(type))}))).has_value();
  };
  for (const char* zone : {"UTC", "Europe/Berlin", "+05:30", "-0330"}) {
    auto type = timestamp(TimeUnit::Second, zone);
    EXPECT_TRUE(check(type)) << zone;
    EXPECT_TRUE(check(fixed_size_list(item_field(type), 2))) << zone;
    EXPECT_FALSE(check(dictionary(int8(), type))) << zone;
  }
  for (const char* zone : {"a:b", "+ab:cd", "+05:300"}) {
    auto type = timestamp(TimeUnit::Second, zone);
    EXPECT_FALSE(check(type)) << zone;
    EXPECT_FALSE(check(fixed_size_list(item_field(type), 2))) << zone;
  }
}

TEST(LogicalType, RefusesWhatItCannotRead) {
  std::pair<std::string, std::string> cases[] = {
      {"Int32", "Unsupported logical type: Int32"},
      {"", "Unsupported logical type: "},
      {"list", "Unsupported logical type: list"},
      {"time32:us", "Unsupported logical type: time32:us"},
      {"timestamp:us", "Unsupported timestamp type: timestamp:us"},
      {"timestamp:sec:-", "Unsupported TimeUnit: sec"},
      {"dict:string:int32", "Unsupported dictionary type: dict:string:int32"},
      {"dict:string:float:false", "Unsupported dictionary type: dict:string:float:false"},
      {"decimal:64:10:2", "Only Decimal128 and Decimal256 is supported. Found 64"},
      {"decimal:128:300:2", "number too large to fit in target type"},
      {"decimal:128:10:-200", "number too small to fit in target type"},
      {"fixed_size_list:float", "Unsupported logical type: fixed_size_list:float"},
      {"fixed_size_list:float:x", "invalid digit found in string"},
      {"fixed_size_list:float:+-1", "invalid digit found in string"},
      {"fixed_size_list:struct:4", "Unsupported logical type: struct"},
      {"fixed_size_binary:-1", "Unsupported logical type: fixed_size_binary:-1"},
      {"fixed_size_binary:", "cannot parse integer from empty string"},
  };
  for (const auto& [text, message] : cases) {
    auto parsed = parse_logical_type(text);
    ASSERT_FALSE(parsed) << text;
    EXPECT_EQ(parsed.error().message(), message);
  }
  std::string deep, ends;
  for (int i = 0; i < 100'000; ++i) {
    deep += "fixed_size_list:";
    ends += ":1";
  }
  EXPECT_FALSE(parse_logical_type(deep + "int8" + ends));
}

TEST(Field, RefusesTypesThatCouldNotBeReadBack) {
  for (const auto& type : {fixed_size_list(item_field(list(item_field(int8()))), 2), simple_type(TypeId::Utf8View),
                           struct_type({field("x", simple_type(TypeId::IntervalDayTime))})})
    EXPECT_FALSE(Field::from_arrow(*field("f", type))) << type->display();
  // The item's name is not stored.
  auto vectors = *Field::from_arrow(*field("v", fixed_size_list(field("element", float32(), false), 2)));
  EXPECT_EQ(*vectors.type(), *fixed_size_list(item_field(float32()), 2));
}

TEST(Field, MergesPartsInTheOrderOfTheWhole) {
  Schema schema = example();
  Field x = schema.project({"s.x"})->fields[0], y = schema.project({"s.y"})->fields[0];
  EXPECT_EQ(names({{y.merge_in_order(x, schema.fields[0])}, {}}), "s0 x1 y2 ");
}

TEST(Field, TakesTheDictionariesOfAColumn) {
  auto type = struct_type({field("n", int32()), field("d", list(item_field(dictionary(int8(), utf8()))))});
  Field column = *Field::from_arrow(*field("s", type));
  column.set_dictionaries(**parse_array(type, R"([{"n":1,"d":["a","b"]}])"));
  EXPECT_EQ(to_json(*column.child("d")->children[0].dictionary->values), R"(["a","b"])");
}

TEST(Schema, NumbersFieldsFromTheTop) {
  Schema schema = example();
  EXPECT_EQ(names(schema), "s0 x1 y2 b3 l4 item5 x6 y7 ");
  EXPECT_EQ(schema.field("l.item.y")->parent_id, 5);
  schema.fields[0].reset_ids();
  schema.assign_missing_ids(10);
  EXPECT_EQ(names(schema), "s11 x12 y13 b3 l4 item5 x6 y7 ");
  EXPECT_EQ(schema.path_to(13).front()->name, "s");
  EXPECT_TRUE(schema.validate());
  schema.fields[1].name = "s";
  EXPECT_FALSE(schema.validate());
}

TEST(Schema, ChoosesColumns) {
  Schema schema = example();
  EXPECT_EQ(names(*schema.project({"b", "s.y", "s.x"})), "b3 s0 y2 x1 ");
  EXPECT_EQ(schema.project({"zz.k"}).error().message(), "Column zz.k does not exist");
  EXPECT_FALSE(schema.project({"s.zz"}));
  EXPECT_EQ(names(schema.project({3, 0})), "s0 x1 y2 b3 ");
  EXPECT_EQ(names(schema.project({0, 2})), "s0 y2 ");
  EXPECT_EQ(names(schema.project({7})), "l4 item5 y7 ");
  EXPECT_EQ(names(schema.project({0, 2}, true)), "s0 x1 y2 ");

  auto other = *platform::schema({field("c", int8()), field("b", float32())});
  EXPECT_EQ(schema.project(other).error().message(), "Field c not found");
  EXPECT_EQ(names(*schema.project(other, OnMissing::Ignore)), "b3 ");
  EXPECT_EQ(names(*schema.merge(other)), "s0 x1 y2 b3 l4 item5 x6 y7 c-1 ");
  EXPECT_EQ(names(*schema.intersection(*Schema::from_arrow(other))), "b3 ");
  EXPECT_EQ(names(schema.exclude(*schema.project({"s.x", "b"}))), "s0 y2 l4 item5 x6 y7 ");

  // Another width is always an error; another kind of type may be allowed.
  auto wide = *platform::schema({field("b", float64())}), text = *platform::schema({field("b", utf8())});
  EXPECT_FALSE(schema.project(wide, OnMissing::Error, OnTypeMismatch::TakeSelf));
  EXPECT_FALSE(schema.project(text));
  EXPECT_EQ(names(*schema.project(text, OnMissing::Error, OnTypeMismatch::TakeSelf)), "b3 ");
}

TEST(Schema, SaysWhatDoesNotFit) {
  auto of = [](std::vector<ArrowFieldPtr> fields) { return *Schema::from_arrow(*schema(std::move(fields))); };
  auto a = field("a", int32()), b = field("b", int32()), must = field("a", int32(), false);
  struct Case {
    Schema actual, expected;
    SchemaCompareOptions options;
    std::string message;
  } cases[] = {
      {of({a, b}), of({a, b}), {}, ""},
      {of({a, b}), of({b, a}), {}, "fields in different order, expected: [b, a], actual: [a, b]"},
      {of({a, b}), of({b, a}), {.ignore_field_order = true}, ""},
      {of({a}), of({a, b}), {}, "fields did not match, missing=[b], unexpected=[]"},
      {of({a}), of({a, b}), {.allow_missing_if_nullable = true}, ""},
      {of({b}), of({must, b}), {.allow_missing_if_nullable = true}, "fields did not match, missing=[a], unexpected=[]"},
      // A null struct is stored only as null members.
      {of({b}),
       of({b, field("p", struct_type({must}))}),
       {.allow_missing_if_nullable = true},
       "fields did not match, missing=[p], unexpected=[]"},
      {of({must}), of({a}), {}, "`a` should have nullable=true but nullable=false"},
      {of({must}), of({a}), {.nullability = SchemaCompareOptions::Nullability::OneWay}, ""},
      {of({field("p", struct_type({a}))}),
       of({field("p", struct_type({field("a", int64())}))}),
       {},
       "`p` had mismatched children: `p.a` should have type int64 but type was int32"},
  };
  for (const auto& [actual, expected, options, message] : cases) {
    auto result = actual.check_compatible(expected, options);
    EXPECT_EQ(result ? "" : result.error().message(), message);
  }
}

TEST(Schema, PrimaryKeysAreRequiredLeaves) {
  Metadata key = {{std::string(kPrimaryKeyKey), "Yes"}};
  auto refuses = [&](ArrowFieldPtr top) { return !Schema::from_arrow(*schema({std::move(top)})); };
  EXPECT_FALSE(refuses(field("k", int32(), false, key)));
  EXPECT_TRUE(refuses(field("k", int32(), true, key)));
  EXPECT_TRUE(refuses(field("s", struct_type({field("k", int32(), false, key)}))));
  EXPECT_TRUE(refuses(field("l", list(field("item", int32(), false, key)), false)));
  EXPECT_TRUE(refuses(field("s", struct_type({field("k", int32())}), false, key)));
}

TEST(SchemaMessages, AreStoredLikeThis) {
  auto inner = field("l", list(item_field(int32())), false);
  Schema schema = *Schema::from_arrow(*platform::schema({field("s", struct_type({inner}))}, {{"k", "v"}}));
  MutableBuffer bytes;
  ASSERT_TRUE(encode(to_message(schema), bytes));
  std::string start(
      "\x0A\x21\x12\x01s\x20\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\x01\x2A\x06struct\x30\x01\x5A\x07"
      "default\x0A\x16\x12\x01l\x18\x01\x2A\x04list\x38\x01\x5A\x07"
      "default");
  std::string stored(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  EXPECT_EQ(stored.substr(0, start.size()), start);
  EXPECT_TRUE(stored.ends_with("\x2A\x06\x0A\x01k\x12\x01v"));

  auto read = from_message(*decode<pb::Schema>({bytes.data(), bytes.size()}));
  ASSERT_TRUE(read) << read.error().display();
  EXPECT_EQ(*read->to_arrow(), *schema.to_arrow());
  EXPECT_EQ(read->field_ids(), schema.field_ids());
  EXPECT_EQ(decode<pb::Schema>(Buffer::copy_of("\x0A\x05x").bytes()).error().message(),
            "failed to decode Protobuf message: tamber.pb.Schema");
}

TEST(SchemaMessages, AreNotTrusted) {
  struct Record {
    int id, parent;
    std::string type;
  };
  std::vector<Record> chain;
  for (int i = 0; i < 100'000; ++i) chain.push_back({i, i - 1, "struct"});
  std::vector<Record> cases[] = {
      {{1, 0, "int32"}, {0, -1, "struct"}},               // child before parent
      {{0, -1, "list"}},                                  // a list of nothing
      {{0, -1, "int32"}, {1, 0, "int32"}},                // a number with members
      {{0, -1, "list"}, {1, 0, "int8"}, {2, 0, "int8"}},  // a list of two things
      {{0, -1, "int32"}, {0, -1, "int32"}},               // two columns under one id
      {{0, -1, "fixed_size_binary:-4"}},
      {{0, -1, "magic"}},  // types that are none
      chain,
  };
  for (const auto& records : cases) {
    FieldMessages messages;
    for (const auto& record : records) {
      auto& message = *messages.Add();
      message.set_id(record.id);
      message.set_parent_id(record.parent);
      message.set_logical_type(record.type);
    }
    EXPECT_FALSE(fields_from_messages(messages)) << records[0].type;
  }
}

TEST(SchemaMessages, MendTextThatIsNone) {
  std::pair<std::string, std::string> cases[] = {
      {"\xFF\x61", "\uFFFDa"},      {"é\xE2\x82", "é\uFFFD"},
      {"\xE2\x82\x61", "\uFFFDa"},  {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
      {"\xF0\x90\x80x", "\uFFFDx"}, {"\xC0\x80", "\uFFFD\uFFFD"},
  };
  for (const auto& [stored, text] : cases) {
    MetadataMessage message;
    message["k"] = stored;
    EXPECT_EQ(metadata_from_message(message).at("k"), text);
  }
}

}  // namespace
}  // namespace tamber
