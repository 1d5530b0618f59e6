// Helpers for untrusted JSON responses.
#pragma once

#include <string>

#include "platform/base/json.h"

namespace tamber::platform {

// The string member `name` of a JSON object; empty if it is missing or not a string.
inline std::string text_in(const nlohmann::json& json, const char* name) {
  if (!json.is_object()) return "";
  auto found = json.find(name);
  return found != json.end() && found->is_string() ? found->get<std::string>() : "";
}

}  // namespace tamber::platform
