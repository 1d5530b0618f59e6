// JSON from outside: from files, services and other programs.
#pragma once

#include <nlohmann/json.hpp>
#include <string_view>

namespace tamber::platform {

// Whether values lie in each other more than 100 levels deep. To read such JSON is safe, but to copy or print it takes
// a level of the stack for each.
bool is_too_deep_json(std::string_view text);

// Discarded when the text is damaged or too deep.
template <class Json = nlohmann::json>
Json parse_untrusted_json(std::string_view text) {
  return is_too_deep_json(text) ? Json(Json::value_t::discarded) : Json::parse(text, nullptr, false);
}

}  // namespace tamber::platform
