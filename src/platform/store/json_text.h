// Answers of services, which are not to be trusted.
#pragma once

#include <string>

#include "platform/base/json.h"

namespace tamber::platform {

// The text of that name in a JSON object; empty when there is none, whatever the value is.
inline std::string text_in(const nlohmann::json& json, const char* name) {
  if (!json.is_object()) return "";
  auto found = json.find(name);
  return found != json.end() && found->is_string() ? found->get<std::string>() : "";
}

}  // namespace tamber::platform
