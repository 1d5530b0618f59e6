/*
 * Runs the tag functions on tables in memory and compares what users would read, values and error
 * messages alike, through seen(). The first test follows tags from creation to removal, the second
 * tries names, and the third puts files into the tag folder past the class to see how reading and
 * listing cope with them.
 */
#include "tamber/dataset/tags.h"

#include <gtest/gtest.h>

#include "tamber/commit/testing.h"

namespace tamber {
namespace {

// What became of a call, as users read it.
template <class T>
std::string seen(const Result<T>& result) {
  if (!result) return result.error().display();
  if constexpr (std::is_void_v<T>)
    return "done";
  else
    return fmt::format("{}", *result);
}

// The table has two versions, 1 from create and 2 from append, so 9 stands for one that doesn't
// exist.
TEST(Tags, NameVersionsAndMove) {
  auto table = append(create("memory:///t").value(), "a").value();
  Tags tags(table);
  EXPECT_TRUE(tags.list().value().empty());
  EXPECT_EQ(seen(tags.create("nightly", 1)), "done");
  EXPECT_EQ(seen(tags.version("nightly")), "1");
  // The name is taken and the version is missing: the name is reported, as it is tested first.
  EXPECT_EQ(seen(tags.create("nightly", 9)), "Ref conflict error: tag nightly already exists");
  EXPECT_EQ(seen(tags.create("other", 9)), "Version not found error: version 9 does not exist");
  EXPECT_EQ(seen(tags.update("other", 1)), "Ref not found error: tag other does not exist");
  EXPECT_EQ(seen(tags.update("nightly", 9)), "Version not found error: version 9 does not exist");
  // The failed update must leave the tag where it was.
  EXPECT_EQ(seen(tags.version("nightly")), "1");

  EXPECT_EQ(seen(tags.update("nightly", 2)), "done");
  uint64_t size = table.store()->size(table.location().path).value();
  // Compares the whole text, so a change of spacing or field order in the file fails here.
  EXPECT_EQ(table.store()->read(tags_folder(table.base()).child("nightly.json")).value().text(),
            fmt::format("{{\n  \"version\": 2,\n  \"manifestSize\": {}\n}}", size));
  EXPECT_EQ(seen(tags.create("版本_2", 1)), "done");
  auto all = tags.list().value();
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all["nightly"].version, 2u);
  EXPECT_EQ(all["nightly"].manifest_size, size);
  EXPECT_EQ(all["版本_2"].version, 1u);

  EXPECT_EQ(seen(tags.remove("nightly")), "done");
  EXPECT_EQ(seen(tags.remove("nightly")), "Ref not found error: tag nightly does not exist");
  EXPECT_EQ(seen(tags.version("nightly")), "Ref not found error: tag nightly does not exist");
}

TEST(Tags, NamesThatCannotLeadAnywhereElse) {
  Tags tags(create("memory:///t").value());
  constexpr std::string_view characters = "Ref characters must be either alphanumeric, '.', '-' or '_'";
  // Several names break more than one rule and pin the order of the tests: "../x" is refused for
  // its slash before its leading dot is looked at.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "Ref cannot be empty"},
      {"a b", characters},
      {"../x", characters},
      {"a+b", characters},
      {"..", "Ref cannot begin with a dot"},
      {"rc.", "Ref cannot end with a dot"},
      {"a..lock", "Ref cannot end with .lock"},
      {"a..b", "Ref cannot have two consecutive dots"},
  };
  for (auto& [name, message] : cases) {
    std::string expected = fmt::format("Ref is invalid: {}", message);
    for (const std::string& result :
         {seen(tags.create(name, 1)), seen(tags.update(name, 1)), seen(tags.version(name)), seen(tags.remove(name))})
      EXPECT_EQ(result, expected) << name;
  }
  // Letters and numerals of any script count, including the vowel signs in the Hindi word and an
  // Arabic-Indic digit.
  for (std::string_view name : {"rel-2.1_final", "Ünïcødé-1", "हिन्दी", "٣"})
    EXPECT_EQ(seen(tags.create(name, 1)), "done");
}

TEST(Tags, FilesOfOthers) {
  auto table = create("memory:///t").value();
  Tags tags(table);
  // ASSERT_TRUE returns without a value, so it needs a lambda that returns nothing.
  auto put = [&](const char* name, std::string_view text) {
    ASSERT_TRUE(table.store()->put(tags_folder(table.base()).child(name), Buffer::copy_of(text)));
  };
  // Neither name ends in ".json". If list() read them, their content would make it fail for each
  // case below, also for the valid ones.
  put("notes.txt", "?");
  put("x.JSON", "?");
  // Expected is a part of the result. The first case has the greatest uint64_t and a nested
  // "version" that must not count as a duplicate; the second is the array form with -0 as its
  // size.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"manifestSize":7,"who":{"version":[1]},"version":18446744073709551615})", "18446744073709551615"},
      {" [5, -0]\n", "5"},
      {"", "EOF while parsing a value at line 1 column 0"},
      {"{\n  \"version\": 1\n}", "missing field `manifestSize` at line 3 column 1"},
      {R"({"manifestSize":1})", "missing field `version` at line 1 column 18"},
      {R"({"version":1,"version":2,"manifestSize":1})", "duplicate field `version` at line 1 column 42"},
      {"[1]", "invalid length 1, expected struct TagContents with 2 elements at line 1 column 3"},
      {"[1,2,3]", "trailing characters at line 1 column 7"},
      {"[1,2] x", "trailing characters at line 1 column 6"},
      {"7", "expected struct TagContents at line 1 column 1"},
      {R"({"version":-1,"manifestSize":1})", "invalid value: -1"},
      {R"({"version":1.5,"manifestSize":1})", "invalid value: 1.5"},
      {R"({"version":"1","manifestSize":1})", "invalid value: \"1\""},
      {"{\"version\": 1", "at line 1 column"},
      {"\xff", "at line 1 column"},
  };
  for (auto& [text, expected] : cases) {
    // Overwrites the same file for each case, which works because tags are read anew each time.
    put("a.json", text);
    std::string result = seen(tags.version("a"));
    EXPECT_TRUE(result.contains(expected)) << text << ": " << result;
    // One that can't be read might name any version.
    EXPECT_EQ(tags.list().has_value(), !result.starts_with("TamberError(Arrow)")) << text;
  }
}

}  // namespace
}  // namespace tamber
