#include "tamber/write/key_table.h"

#include <gtest/gtest.h>

#include <ctime>
#include <functional>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/engine/value_set.h"
#include "tamber-encoding/format.h"

namespace tamber {
namespace {

uint64_t inverse_of(uint64_t odd) {
  uint64_t inverse = odd;
  for (int i = 0; i < 5; ++i) inverse *= 2 - odd * inverse;
  return inverse;
}

// Numbers whose products with 2^64 / golden ratio, the usual factor, are 0, 1, 2, …
ArrayPtr colliding_numbers(size_t count) {
  std::vector<int64_t> numbers(count);
  for (size_t i = 0; i < count; ++i) numbers[i] = static_cast<int64_t>(inverse_of(0x9E3779B97F4A7C15) * i);
  return make_fixed(int64(), std::move(numbers));
}

// Texts with the same std::hash: the second half of each makes up for what the first one does.
ArrayPtr colliding_texts(size_t count) {
  constexpr uint64_t kFactor = 0xC6A4A7935BD1E995;
  std::vector<std::string> texts(count, std::string(16, '\0'));
  for (uint64_t i = 0; i < count; ++i) {
    uint64_t first = i * kFactor;
    first = (first ^ first >> 47) * kFactor;
    uint64_t second = (0xC70F6907 ^ 16 * kFactor ^ first) * kFactor * inverse_of(kFactor);
    second = (second ^ second >> 47) * inverse_of(kFactor);
    std::memcpy(texts[i].data(), &i, 8);
    std::memcpy(texts[i].data() + 8, &second, 8);
  }
  EXPECT_EQ(std::hash<std::string>()(texts[0]), std::hash<std::string>()(texts[count - 1]));
  return make_text(texts);
}

// Whoever sends rows or filters must not be able to keep a core busy for minutes.
TEST(HashTables, TakeChosenValuesAsFastAsOthers) {
  auto as_key = [](const ArrayPtr& values) {
    return RecordBatch{schema({field("k", values->type)}), values->length, {values}};
  };
  auto merge = [&](const ArrayPtr& values) { return KeyTable({as_key(values)}).find(as_key(values)).size(); };
  auto in_list = [](const ArrayPtr& values) { return platform::ValueSet(values).contains(*values).count(); };
  // A dictionary column, then one dictionary for all batches, then that of a table in storage version 0.x.
  auto dictionaries = [](const ArrayPtr& values) {
    ArrayPtr keys = cast(values, dictionary(int32(), values->type)).value();
    ArrayPtr more = concat(std::vector{cast(make_text({"x"}), keys->type).value(), keys}).value();
    auto columns = schema({field("k", keys->type)});
    Schema table =
        with_dictionaries(Schema::from_arrow(*columns).value(), std::vector{RecordBatch{columns, more->length, {more}}})
            .value();
    return table.fields[0].dictionary->values->length - 1;
  };
  auto numbers = colliding_numbers(100'000), texts = colliding_texts(40'000);
  struct Case {
    const char* name;
    const ArrayPtr& values;
    std::function<size_t(const ArrayPtr&)> work;
  } cases[] = {{"merge by numbers", numbers, merge},
               {"merge by texts", texts, merge},
               {"IN with numbers", numbers, in_list},
               {"IN with texts", texts, in_list},
               {"dictionary", texts, dictionaries}};
  for (const Case& one : cases) {
    std::clock_t begin = std::clock();
    EXPECT_EQ(one.work(one.values), one.values->length) << one.name;
    EXPECT_LT(double(std::clock() - begin) / CLOCKS_PER_SEC, 3) << one.name;
  }
}

// A batch can have few rows of a large dictionary.
TEST(KeyTable, FindsTextsOfAnyDictionary) {
  std::vector<std::string> more;
  for (int i = 0; i < 60; ++i) more.push_back(std::to_string(i));
  auto texts =
      concat(std::vector{parse_array(utf8(), R"(["a", "b", null, "c", "d", "e"])").value(), make_text(more)}).value();
  auto type = dictionary(int32(), utf8());
  auto as_key = [](const ArrayPtr& values) {
    return RecordBatch{schema({field("k", values->type)}), values->length, {values}};
  };
  auto few = make_dictionary(type, 3, Buffer::adopt(std::vector<int32_t>{4, 2, 0}), texts);
  auto many = make_dictionary(type, 7, Buffer::adopt(std::vector<int32_t>{4, 2, 0, 1, 1, 3, 5}), texts);
  EXPECT_EQ(KeyTable({as_key(few)}).find(as_key(many)).size(), 2u);
  EXPECT_EQ(KeyTable({as_key(many)}).find(as_key(few)).size(), 2u);
}

}  // namespace
}  // namespace tamber
