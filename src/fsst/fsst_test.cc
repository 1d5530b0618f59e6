#include "fsst/fsst.h"

#include <gtest/gtest.h>

#include <random>

namespace tamber {
namespace {

struct Column {
  std::vector<uint32_t> offsets = {0};
  std::string bytes;

  void add(std::string_view text) {
    bytes += text;
    offsets.push_back(static_cast<uint32_t>(bytes.size()));
  }
  CompressedStrings pack() const { return compress_strings(offsets, bytes_of(bytes)).value(); }
  static std::span<const uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
  }
};

std::string unpack(const SymbolTable& table, std::span<const uint8_t> codes) {
  MutableBuffer text;
  uint32_t end = static_cast<uint32_t>(codes.size());
  auto done = table.unpack(codes, {&end, 1}, text);
  EXPECT_TRUE(!done || end == text.size());
  return done ? std::string(std::move(text).freeze().text()) : done.error().message();
}

// Decompresses all strings at once, and each alone.
void expect_same(const Column& column, const CompressedStrings& packed) {
  SymbolTable table = SymbolTable::parse(Column::bytes_of(packed.table)).value();
  ASSERT_EQ(packed.offsets.size(), column.offsets.size());
  std::vector<uint32_t> ends = packed.offsets;
  MutableBuffer all;
  ASSERT_TRUE(table.unpack(packed.bytes.bytes(), ends, all));
  ASSERT_EQ(ends, column.offsets);
  ASSERT_EQ(std::move(all).freeze().text(), column.bytes);
  for (size_t i = 0; i + 1 < column.offsets.size(); ++i) {
    auto codes = packed.bytes.bytes().subspan(packed.offsets[i], packed.offsets[i + 1] - packed.offsets[i]);
    ASSERT_EQ(unpack(table, codes),
              std::string_view(column.bytes).substr(column.offsets[i], column.offsets[i + 1] - column.offsets[i]));
  }
}

TEST(Fsst, EveryTextComesBackAlone) {
  std::mt19937 random(1);
  Column mails, noise;
  for (int i = 0; i < 3000; ++i) {
    mails.add("https://www.example.org/users/" + std::to_string(random() % 1000) + "/profile?lang=en");
    if (i % 7 == 0) mails.add("");
    std::string bytes(random() % 12, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    noise.add(bytes);
  }
  std::string longest(100'000, 'a');
  longest += '\xFF';
  longest.resize(150'000);
  mails.add(longest);
  CompressedStrings packed = mails.pack();
  expect_same(mails, packed);
  EXPECT_LT(packed.bytes.size(), mails.bytes.size() / 4);
  expect_same(noise, noise.pack());
  expect_same(Column(), Column().pack());
}

TEST(Fsst, ReadsTextsThatWereNotPacked) {
  std::string table("\0\0\0\0TSSF", 8);
  table.resize(SymbolTable::kStoredSize);
  EXPECT_EQ(unpack(SymbolTable::parse(Column::bytes_of(table)).value(), Column::bytes_of("\xFF plain")), "\xFF plain");
}

// A table with "ab" for code 0 and "xyz" for code 1.
TEST(Fsst, RefusesDamage) {
  std::string stored("\x02\0\0\1TSSFab\0\0\0\0\0\0xyz\0\0\0\0\0\x02\x03", 26);
  stored.resize(SymbolTable::kStoredSize);
  auto table = SymbolTable::parse(Column::bytes_of(stored)).value();
  std::string invalid = "the input buffer is not a valid FSST compressed data";
  EXPECT_EQ(unpack(table, Column::bytes_of(std::string_view("\0\1\xFF\xFF\1\xFF!", 7))), "abxyz\xFFxyz!");
  EXPECT_EQ(unpack(table, Column::bytes_of(std::string_view("\0\1\xFF", 3))), invalid);  // the end of an escape
  EXPECT_EQ(unpack(table, Column::bytes_of(std::string_view("\0\2", 2))), invalid);      // a code without a symbol

  auto refusal = [](std::string bytes) { return SymbolTable::parse(Column::bytes_of(bytes)).error().message(); };
  EXPECT_EQ(refusal(""), invalid);
  EXPECT_EQ(refusal(stored.substr(0, 4) + std::string(stored.size() - 4, '\0')), invalid);
  EXPECT_EQ(refusal(stored + "!"), "the symbol table buffer for FSST decoder must have size 2312");
  for (char length : {0, 9}) {
    std::string other = stored;
    other[25] = length;
    EXPECT_EQ(refusal(other), invalid);
  }
}

// Also within a group of eight codes, which are checked together.
TEST(Fsst, KnowsWhichCodesHaveSymbols) {
  for (int symbols : {1, 2, 127, 128, 129, 200, 254, 255}) {
    std::string stored("\0\0\0\1TSSF", 8);
    stored[0] = static_cast<char>(symbols);
    for (int code = 0; code < symbols; ++code) stored += static_cast<char>(255 - code) + std::string(7, '\0');
    stored += std::string(symbols, '\1');
    stored.resize(SymbolTable::kStoredSize);
    auto table = SymbolTable::parse(Column::bytes_of(stored)).value();
    for (int code = 0; code < 255; ++code) {
      for (int place = 0; place < 8; ++place) {
        std::string codes(8, '\0'), text(8, '\xFF');
        codes[place] = static_cast<char>(code);
        text[place] = static_cast<char>(255 - code);
        EXPECT_EQ(unpack(table, Column::bytes_of(codes)),
                  code < symbols ? text : "the input buffer is not a valid FSST compressed data")
            << symbols << " symbols, code " << code;
      }
    }
  }
}

}  // namespace
}  // namespace tamber
