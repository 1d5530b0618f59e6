/*
 * Decodes, classifies and maps UTF-8 text one code point at a time. ASCII is answered directly,
 * and the rest goes to utf8proc. The string versions of the case mappings loop through
 * next_character, the mapping and append_character, while counting and finding only look for the
 * bytes that start a character and so never decode.
 */
#include "platform/base/unicode.h"

#include <utf8proc.h>

#include <algorithm>

namespace tamber::platform {
namespace {

template <class Map>
std::string mapped(std::string_view text, Map&& map) {
  std::string result;
  result.reserve(text.size());
  for (size_t at = 0; at < text.size();) append_character(result, map(next_character(text, at)));
  return result;
}

// Continuation bytes have the form 10xxxxxx: of the two bytes of "é", C3 and A9, only C3 counts.
bool starts_character(char byte) { return (byte & 0xC0) != 0x80; }

}  // namespace

char32_t next_character(std::string_view text, size_t& at) {
  // Where char is signed, bytes from 0x80 on would be negative and pass for ASCII.
  auto first = static_cast<unsigned char>(text[at]);
  if (first < 0x80) return text[at++];
  utf8proc_int32_t character;
  auto size = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()) + at,
                               static_cast<utf8proc_ssize_t>(text.size() - at), &character);
  // On an error the size is negative, and a step of one byte keeps the loop in mapped moving.
  at += size > 0 ? size : 1;
  return size > 0 ? character : U'\uFFFD';
}

void append_character(std::string& text, char32_t character) {
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  utf8proc_uint8_t bytes[4];
  auto size = utf8proc_encode_char(static_cast<utf8proc_int32_t>(character), bytes);
  text.append(reinterpret_cast<const char*>(bytes), size);
}

size_t count_characters(std::string_view text) { return std::ranges::count_if(text, starts_character); }

size_t find_character(std::string_view text, size_t index) {
  size_t at = 0;
  // The index drops only at starting bytes: in "aéb", index 2 gives offset 3.
  for (; at < text.size(); ++at)
    if (starts_character(text[at]) && index-- == 0) break;
  return at;
}

bool is_white_space(char32_t c) {
  if (c < 0x80) return c == ' ' || (c >= '\t' && c <= '\r');
  // U+0085 is a control character by category, so the test below would miss it.
  if (c == 0x85) return true;
  auto category = utf8proc_category(static_cast<utf8proc_int32_t>(c));
  return category == UTF8PROC_CATEGORY_ZS || category == UTF8PROC_CATEGORY_ZL || category == UTF8PROC_CATEGORY_ZP;
}

bool is_letter(char32_t c) {
  if (c < 0x80) return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
  switch (utf8proc_category(static_cast<utf8proc_int32_t>(c))) {
    case UTF8PROC_CATEGORY_LU:
    case UTF8PROC_CATEGORY_LL:
    case UTF8PROC_CATEGORY_LT:
    case UTF8PROC_CATEGORY_LM:
    case UTF8PROC_CATEGORY_LO:
    // Roman numerals such as U+2160 are in this class, so they are letters and numerals both.
    case UTF8PROC_CATEGORY_NL:
    case UTF8PROC_CATEGORY_MN:
    case UTF8PROC_CATEGORY_MC: return true;
    default: return false;
  }
}

bool is_numeral(char32_t c) {
  if (c < 0x80) return c >= '0' && c <= '9';
  auto category = utf8proc_category(static_cast<utf8proc_int32_t>(c));
  return category == UTF8PROC_CATEGORY_ND || category == UTF8PROC_CATEGORY_NL || category == UTF8PROC_CATEGORY_NO;
}

char32_t to_lower(char32_t c) {
  if (c < 0x80) return ascii_lower(static_cast<char>(c));
  return utf8proc_tolower(static_cast<utf8proc_int32_t>(c));
}

char32_t to_upper(char32_t c) {
  if (c < 0x80) return c >= 'a' && c <= 'z' ? c - 32 : c;
  return utf8proc_toupper(static_cast<utf8proc_int32_t>(c));
}

std::string to_lower(std::string_view text) {
  return mapped(text, [](char32_t c) { return to_lower(c); });
}

std::string to_upper(std::string_view text) {
  return mapped(text, [](char32_t c) { return to_upper(c); });
}

}  // namespace tamber::platform
