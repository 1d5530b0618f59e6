#include "tamber-index/text/tokenizer.h"

#include <gtest/gtest.h>

namespace tamber {
namespace {

std::string tokens_of(const TextParams& params, std::string_view text) {
  auto tokenizer = Tokenizer::make(params);
  if (!tokenizer) return tokenizer.error().message();
  std::string result;
  for (const auto& token : tokenizer->tokens(text)) result += std::to_string(token.position) + token.text + " ";
  return result;
}

TEST(Tokenizer, follows_its_settings) {
  TextParams plain{"simple", Language::English, false, {}, false, false, false, false};
  auto with = [&](auto&& change) {
    TextParams params = plain;
    change(params);
    return params;
  };
  std::string long_word(40, 'x');
  struct {
    TextParams params;
    std::string text, tokens;
  } cases[] = {
      {{}, "The cats, running!", "1cat 2run "},
      {{}, "Ünïcode Straße x", "0unicode 1strasse 2x "},
      {{}, long_word + " " + long_word.substr(1), "1" + long_word.substr(1) + " "},
      {plain, "Hello, wörld-42 日本語٣", "0Hello 1wörld 242 3日本語٣ "},
      {plain, "e\u0301a", "0e 1a "},    // an accent on its own is no letter,
      {plain, "क\u093F", "0क\u093F "},  // but a vowel sign is
      {plain, "", ""},
      {with([](auto& p) { p.base_tokenizer = "whitespace"; }), " hello,\tworld\n", "0hello, 1world "},
      {with([](auto& p) { p.base_tokenizer = "raw"; }), "", "0 "},
      {with([](auto& p) { p.base_tokenizer = "raw"; }), "a b", "0a b "},
      {with([](auto& p) { p.lower_case = true; }), "ÀΣİ", "0àσi\u0307 "},
      {with([](auto& p) { p.ascii_folding = true; }), "Æøß\xEF\xAC\x81", "0AEossfi "},
      {with([](auto& p) { p.stem = true, p.language = Language::Greek; }), "γάτες", "0γατ "},
      {with([](auto& p) { p.remove_stop_words = true, p.language = Language::German; }), "der Hund und", "1Hund "},
      {with([](auto& p) { p.remove_stop_words = true, p.language = Language::Greek; }), "",
       "removing stop words for language Greek is not supported yet"},
      {with([](auto& p) { p.base_tokenizer = "Simple"; }), "", "unknown base tokenizer Simple"},
  };
  for (const auto& test : cases) EXPECT_EQ(tokens_of(test.params, test.text), test.tokens) << test.text;
}

TEST(TextParams, survive_as_json) {
  EXPECT_EQ(to_json({}),
            R"({"base_tokenizer":"simple","language":"English","with_position":false,"max_token_length":40,)"
            R"("lower_case":true,"stem":true,"remove_stop_words":true,"ascii_folding":true})");
  TextParams odd{"a\"\\b", Language::Tamil, true, {}, false, true, false, true};
  EXPECT_EQ(*parse_text_params(to_json(odd)), odd);

  TextParams unlimited;
  unlimited.max_token_length.reset();
  for (auto json : {R"( {"x":[{"stem":1}],"language":"English","base_tokenizer":"simple"} )",
                    R"({"base_tokenizer":"simple","language":{"English":null}})", R"(["simple","English",false,null])"})
    EXPECT_EQ(parse_text_params(json).value(), unlimited) << json;

  std::pair<std::string_view, std::string_view> wrong[] = {
      {R"({"stem":true})", "missing field `base_tokenizer` at line 1 column 13"},
      {"{\"stem\":true,\n\"stem\":true}", "duplicate field `stem` at line 2 column 12"},
      {R"({"base_tokenizer":"simple","language":"english"})", "unknown variant `english`, expected one of `Arabic`, "},
      {R"(["simple","English"])", "invalid length 3, expected struct InvertedIndexParams with 8 elements"},
      {R"(["simple","English",false,40,true,true,true,true,1])", "invalid length 9"},
      {R"({"base_tokenizer":"simple","language":"English","max_token_length":-1})", "invalid type: number `-1`"},
      {"7", "invalid type: number `7`, expected struct InvertedIndexParams"},
      {"{} x", "invalid JSON at line 1 column"},
  };
  for (auto [json, message] : wrong) {
    auto params = parse_text_params(json);
    ASSERT_FALSE(params) << json;
    EXPECT_TRUE(params.error().is(kArrowError));
    EXPECT_TRUE(params.error().message().starts_with(message)) << params.error().message();
  }
}

}  // namespace
}  // namespace tamber
