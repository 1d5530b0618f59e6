#include "platform/store/path.h"

#include <gtest/gtest.h>

#include "platform/store/url.h"

using namespace std::literals;

namespace tamber::platform {
namespace {

TEST(StorePath, TakesTextAsItStands) {
  for (auto [text, expected] : {std::pair("", ""), {"/", ""}, {"a", "a"}, {"/a/b/", "a/b"}, {"50% #1/~ü", "50% #1/~ü"}})
    EXPECT_EQ(StorePath::parse(text)->text(), expected);
  for (auto text : {"a//b"sv, "a/./b"sv, "../a"sv, "a/.."sv, "a\0b"sv}) EXPECT_FALSE(StorePath::parse(text)) << text;
}

TEST(StorePath, ChildIsOnePartWhateverItsName) {
  auto base = *StorePath::parse("db");
  for (auto name : {"t.tamber", "..", ".", "../x", "/etc", "", "a b%20#"}) {
    auto child = base.child(name);
    EXPECT_TRUE(child.is_below(base)) << name;
    EXPECT_EQ(child.parent(), base) << name;
    EXPECT_EQ(StorePath::parse(child.text()), child) << name;
  }
  EXPECT_EQ(base.child("a b%20#").name(), "a b%20#");
  EXPECT_FALSE(StorePath::parse("dbx/t")->is_below(base));
  for (auto& directory : {base, StorePath()}) EXPECT_EQ(directory.child("t").child("x").relative_to(directory), "t/x");
}

TEST(StorePath, FilesComeBackUnderTheirName) {
  for (auto [name, path] : {std::pair("/data/a b%20#ü", "data/a b%20#ü"), {"/a/./b//../c/", "a/c"}, {"/../..", ""}})
    EXPECT_EQ(path_of_file(name)->text(), path);
  EXPECT_EQ(file_name(*path_of_file("/data/50%")), "/data/50%");
  auto here = *path_of_file("");
  EXPECT_FALSE(here.is_root());
  EXPECT_EQ(path_of_file("x/../y"), here.child("y"));
}

TEST(Url, IsSplitAndNormalised) {
  struct Case {
    const char *text, *scheme, *host, *path, *query;
  };
  for (auto [text, scheme, host, path, query] : {
           Case{"S3://bucket/a/../b?x=1#f", "s3", "bucket", "/b", "x=1"},
           Case{"file:///C:/a%20b/", "file", "", "/C:/a%20b/", ""},
           Case{"memory://user@Host:80/a b", "memory", "Host", "/a%20b", ""},
           Case{"memory:", "memory", "", "", ""},
           Case{"az://[::1]:5/x/%2e%2E/%2e", "az", "[::1]", "/", ""},
           Case{" s3+ddb://b?ddbTableName=t\n", "s3+ddb", "b", "", "ddbTableName=t"},
       }) {
    auto url = Url::parse(text);
    ASSERT_TRUE(url) << text;
    EXPECT_EQ(std::tie(url->scheme, url->host, url->path, url->query), std::tuple(scheme, host, path, query)) << text;
    EXPECT_EQ(Url::parse(url->text())->text(), url->text());
  }
  for (auto text : {"", "data/x", "/tmp/a:b", "./a:b", ":x", "1a:x", "s3://h:port/"})
    EXPECT_FALSE(Url::parse(text)) << text;
  EXPECT_EQ(percent_decode("%41%2fb%zz%4"), "A/b%zz%4");
}

TEST(Url, IsShownWithoutSecrets) {
  for (auto [text, shown] : {
           std::pair("s3://ID:SECRET@bucket/x?sig=SECRET#SECRET", "s3://bucket/x"),
           {"s3://ID:SEC/RET@bucket/x", "s3://bucket/x"},
           {"az://bucket/a@b", "az://bucket/a@b"},
           {"/home/me@work/x?y", "/home/me@work/x?y"},
       })
    EXPECT_EQ(without_secrets(text), shown);
}

}  // namespace
}  // namespace tamber::platform
