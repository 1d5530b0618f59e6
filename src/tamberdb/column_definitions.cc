/*
 * Keeps the definitions of a table's columns as JSON text in the schema's metadata, under one key.
 * Reading parses that text strictly and turns exceptions into errors; writing builds the same form
 * and returns a new schema. The list is matched to columns by position, and an empty entry means a
 * physical column. Renaming works on the parsed list alone, so the caller must store the result.
 */
#include "tamberdb/column_definitions.h"

#include <set>

#include "platform/base/json.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

using Json = nlohmann::json;

constexpr std::string_view kKey = "tamberdb::column_definitions";

// Throws, as Json does, if a member is missing or has another type.
Result<ColumnDefinitions> parse(const std::string& text) {
  // Must come before the parser, which gets the whole text at once.
  if (is_too_deep_json(text)) return fail(kRuntime, "recursion limit exceeded");
  std::vector<std::set<std::string>> keys;  // of the objects around what is read
  std::optional<std::string> repeated;
  // The parser by itself would accept a repeated key and keep one value. Each open object has its
  // own set, so {"a":1,"a":2} fails but [{"a":1},{"a":2}] passes.
  Json list = Json::parse(text, [&](int, Json::parse_event_t event, Json& value) {
    if (event == Json::parse_event_t::object_start) keys.emplace_back();
    if (event == Json::parse_event_t::object_end) keys.pop_back();
    if (event == Json::parse_event_t::key && !keys.back().insert(value.get<std::string>()).second)
      repeated = value.get<std::string>();
    return true;
  });
  // Checked only after parsing, so malformed text throws first even if a key was repeated before
  // the bad place.
  if (repeated) return fail(kRuntime, "duplicate field `" + *repeated + "`");
  if (!list.is_array()) return fail(kRuntime, "expected a list");
  ColumnDefinitions definitions;
  for (const Json& entry : list) {
    const Json& kind = entry.at("kind");
    auto& definition = definitions.emplace_back();
    if (kind == "Physical") continue;
    const Json& embedding = kind.at("Embedding");
    if (kind.size() != 1) return fail(kRuntime, "a column is of one kind");
    // An object, or an array with the values in this order.
    bool named = embedding.is_object();
    if (!named && embedding.size() != 3) return fail(kRuntime, "an embedding has three members");
    Json none;
    // A missing "dest_column" counts as null, and both leave the destination unset. In an array
    // the null must be written out: ["text",null,"f"] has source "text" and function "f".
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

Result<ColumnDefinitions> column_definitions(const ArrowSchema& schema) {
  auto stored = schema.metadata.find(kKey);
  // Without the key, every field gets an empty entry and so counts as physical.
  if (stored == schema.metadata.end()) return ColumnDefinitions(schema.fields.size());
  auto definitions = catching([&] { return parse(stored->second); });
  if (!definitions) return fail(kRuntime, "Failed to deserialize column definitions: " + definitions.error().message());
  return definitions;
}

Result<ArrowSchemaPtr> with_column_definitions(const ArrowSchema& schema, const ColumnDefinitions& definitions) {
  using nlohmann::ordered_json;  // keeps members in the order in which they are written here
  ordered_json list = ordered_json::array();
  for (const auto& embedding : definitions) {
    ordered_json kind = "Physical";
    if (embedding)
      kind = {{"Embedding",
               {{"source_column", embedding->source},
                {"dest_column", embedding->destination ? ordered_json(*embedding->destination) : ordered_json()},
                {"embedding_name", embedding->function}}}};
    list.push_back({{"kind", std::move(kind)}});
  }
  Metadata metadata = schema.metadata;
  // dump() throws if a name isn't valid UTF-8, hence catching().
  metadata[std::string(kKey)] = TRY(reported(catching([&]() -> Result<std::string> { return list.dump(); })));
  return schema.with_metadata(std::move(metadata));
}

ColumnDefinitions renamed(ColumnDefinitions definitions, const std::map<std::string, std::string>& new_names) {
  auto rename = [&](const std::string& name) {
    auto found = new_names.find(name);
    return found == new_names.end() ? name : found->second;
  };
  for (auto& embedding : definitions) {
    if (!embedding) continue;
    // Must be taken before the source changes, since column() may derive from it. If "text"
    // becomes "body" and no destination is set, the old default name is kept as an explicit
    // destination.
    std::string column = rename(embedding->column());
    embedding->source = rename(embedding->source);
    // The default name depends on the source.
    if (column != embedding->column()) embedding->destination = std::move(column);
  }
  return definitions;
}

}  // namespace tamber::db
