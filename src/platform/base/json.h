// Parses untrusted JSON: from files, services and other programs.
#pragma once

#include <nlohmann/json.hpp>
#include <string_view>

namespace tamber::platform {

// Whether values are nested more than 100 levels deep. Copying or printing such JSON recurses, and could overflow the
// stack.
bool is_too_deep_json(std::string_view text);

// Returns a discarded value (is_discarded()) if the text is invalid or nested too deeply.
template <class Json = nlohmann::json>
Json parse_untrusted_json(std::string_view text) {
  return is_too_deep_json(text) ? Json(Json::value_t::discarded) : Json::parse(text, nullptr, false);
}

}  // namespace tamber::platform
