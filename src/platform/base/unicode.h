// Characters of UTF-8 text.
#pragma once

#include <string>
#include <string_view>

namespace tamber::platform {

// The character at a position, which moves behind it. A byte that is no part of a character counts as U+FFFD.
char32_t next_character(std::string_view text, size_t& at);
void append_character(std::string& text, char32_t character);
// Characters of well-formed text.
size_t count_characters(std::string_view text);
// Where character `index` of well-formed text begins; the end when there are fewer.
size_t find_character(std::string_view text, size_t index);

bool is_white_space(char32_t character);
// Letters of all scripts, and the marks that belong to them.
bool is_letter(char32_t character);
// Digits and other numerals of all scripts.
bool is_numeral(char32_t character);

// Character by character, so that "ß" stays one.
char32_t to_lower(char32_t character);
char32_t to_upper(char32_t character);
std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);

// The letters A to Z only.
inline char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
std::string ascii_lower(std::string_view text);
bool equal_ignoring_case(std::string_view left, std::string_view right);  // A to Z only

}  // namespace tamber::platform
