// Which characters make words, and which words say nothing: the tables behind the tokenizer.
#pragma once

#include <string>
#include <string_view>

#include "tamber-index/text/params.h"

namespace tamber {

// Letters and digits of all scripts, with the marks that Unicode counts as letters.
bool in_words(char32_t character);

// Character by character, whatever stands beside it.
void lower_case(std::string& text);
// "é" becomes "e", "ß" "ss"; characters without an equivalent stay.
void fold_to_ascii(std::string& text);

// Separated by spaces; empty for a language without a list.
std::string_view stop_words(Language language);

}  // namespace tamber
