// Character classes, case folding and stop words: the tables behind the tokenizer.
#pragma once

#include <string>
#include <string_view>

#include "tamber-index/text/params.h"

namespace tamber {

// Whether this is a letter or digit of any script, or a mark that Unicode counts as a letter.
bool is_word_character(char32_t character);

// Converts each character on its own, without context rules.
void lower_case(std::string& text);
// ASCII folding: "é" becomes "e", "ß" becomes "ss"; characters without an equivalent stay.
void fold_to_ascii(std::string& text);

// The stop words of a language, separated by spaces; empty if there is no list.
std::string_view stop_words(Language language);

}  // namespace tamber
