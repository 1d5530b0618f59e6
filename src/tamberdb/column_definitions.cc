#include "tamberdb/column_definitions.h"

#include <nlohmann/json.hpp>
#include <set>

#include "tamberdb/error.h"

namespace tamber::db {
namespace {

using Json = nlohmann::json;
using Definitions = std::vector<std::optional<Embedding>>;

// The functions of Json throw for whatever is missing or of another kind.
Result<Definitions> parse(const std::string& text) {
  std::vector<std::set<std::string>> keys;  // of the objects around what is read
  std::optional<std::string> repeated;
  Json list = Json::parse(text, [&](int, Json::parse_event_t event, Json& value) {
    if (event == Json::parse_event_t::object_start) keys.emplace_back();
    if (event == Json::parse_event_t::object_end) keys.pop_back();
    if (event == Json::parse_event_t::key && !keys.back().insert(value.get<std::string>()).second)
      repeated = value.get<std::string>();
    return true;
  });
  if (repeated) return fail(kRuntime, "duplicate field `" + *repeated + "`");
  if (!list.is_array()) return fail(kRuntime, "expected a list");
  Definitions definitions;
  for (const Json& entry : list) {
    const Json& kind = entry.at("kind");
    auto& definition = definitions.emplace_back();
    if (kind == "Physical") continue;
    const Json& embedding = kind.at("Embedding");
    if (kind.size() != 1) return fail(kRuntime, "a column is of one kind");
    // The members may come by name or in their order.
    bool named = embedding.is_object();
    if (!named && embedding.size() != 3) return fail(kRuntime, "an embedding has three members");
    Json none;
    const Json& destination = !named                              ? embedding.at(1)
                              : embedding.contains("dest_column") ? embedding.at("dest_column")
                                                                  : none;
    definition = Embedding{.source = (named ? embedding.at("source_column") : embedding.at(0)).get<std::string>(),
                           .function = (named ? embedding.at("embedding_name") : embedding.at(2)).get<std::string>()};
    if (!destination.is_null()) definition->destination = destination.get<std::string>();
  }
  return definitions;
}

}  // namespace

Result<Definitions> column_definitions(const ArrowSchema& schema) {
  auto stored = schema.metadata.find("tamberdb::column_definitions");
  if (stored == schema.metadata.end()) return Definitions(schema.fields.size());
  auto definitions = catching([&] { return parse(stored->second); });
  if (!definitions) return fail(kRuntime, "Failed to deserialize column definitions: " + definitions.error().message());
  return definitions;
}

}  // namespace tamber::db
