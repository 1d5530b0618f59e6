// UTF-8: code points, their classes and their case.
#pragma once

#include <string>
#include <string_view>

#include "platform/base/ascii.h"

namespace tamber::platform {

// Decodes the code point at `at`, and advances `at`. Returns U+FFFD for an invalid byte.
char32_t next_character(std::string_view text, size_t& at);
void append_character(std::string& text, char32_t character);
// The number of code points. The text must be valid.
size_t count_characters(std::string_view text);
// The offset of code point `index`, or the text's size if there are fewer. The text must be valid.
size_t find_character(std::string_view text, size_t index);

bool is_white_space(char32_t character);
// Letters of all scripts, with combining marks.
bool is_letter(char32_t character);
// Digits and other numerals of all scripts.
bool is_numeral(char32_t character);

// Simple case mapping: one code point to one, so "ß" stays as it is.
char32_t to_lower(char32_t character);
char32_t to_upper(char32_t character);
std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);

}  // namespace tamber::platform
