// JSON records in index files: objects, or arrays with the same values in a fixed order.
#pragma once

#include <fmt/format.h>

#include <initializer_list>
#include <utility>

#include "platform/base/json.h"
#include "tamber-core/error.h"

namespace tamber {

using Json = nlohmann::ordered_json;

inline Result<Json> parse_json(std::string_view text) {
  Json json = parse_untrusted_json<Json>(text);
  if (json.is_discarded()) return fail(kIndexError, fmt::format("Failed to parse index metadata: {}", text));
  return json;
}

// Turns an array into an object. `members`: the names of the values in array order.
inline Json as_record(Json json, std::initializer_list<const char*> members) {
  if (!json.is_array() || json.size() != members.size()) return json;
  Json record;
  for (size_t i = 0; const char* member : members) record[member] = json[i++];
  return record;
}

// Fails if the member is missing, has another type or is out of range.
template <class T>
Result<T> get(const Json& record, const char* member) {
  auto found = record.find(member);
  if (found != record.end()) {
    if constexpr (std::is_same_v<T, bool>) {
      if (found->is_boolean()) return found->template get<bool>();
    } else if constexpr (std::is_floating_point_v<T>) {
      if (found->is_number()) return found->template get<T>();
    } else {
      if (found->is_number_unsigned() && std::in_range<T>(found->template get<uint64_t>()))
        return found->template get<T>();
    }
  }
  return fail(kIndexError, fmt::format("Failed to parse index metadata: \"{}\" in {}", member, record.dump()));
}

}  // namespace tamber
