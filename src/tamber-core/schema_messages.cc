#include "tamber-core/schema_messages.h"

#include <fmt/format.h>

#include <algorithm>
#include <unordered_map>

#include "platform/arrow/utf8.h"

namespace tamber {
namespace {

constexpr int kMaxNesting = 100;

// Decodes one UTF-8 character at the beginning of the text: the length of its longest valid prefix, and whether it is
// complete.
std::pair<size_t, bool> leading_character(std::string_view text) {
  auto byte = [&](size_t i) { return i < text.size() ? static_cast<uint8_t>(text[i]) : 0; };
  uint8_t first = byte(0);
  size_t length = first < 0x80 ? 1 : first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
  if (length <= 1) return {1, length == 1};
  // The second byte reveals overlong encodings, surrogates and values above U+10FFFF.
  uint8_t low = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  uint8_t high = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  if (byte(1) < low || byte(1) > high) return {1, false};
  for (size_t i = 2; i < length; ++i)
    if ((byte(i) & 0xC0) != 0x80) return {i, false};
  return {length, true};
}

std::string replace_invalid_utf8(const std::string& text) {
  if (is_utf8(text)) return text;
  std::string result;
  for (std::string_view rest = text; !rest.empty();) {
    auto [length, whole] = leading_character(rest);
    result += whole ? rest.substr(0, length) : "\uFFFD";
    rest.remove_prefix(length);
  }
  return result;
}

void append(const Field& field, FieldMessages& into) {
  pb::Field& message = *into.Add();
  message.set_name(field.name);
  message.set_id(field.id);
  message.set_parent_id(field.parent_id);
  message.set_logical_type(field.logical_type());
  message.set_nullable(field.nullable);
  message.set_encoding(static_cast<int32_t>(field.encoding));
  if (field.dictionary) {
    message.mutable_dictionary()->set_offset(field.dictionary->offset);
    message.mutable_dictionary()->set_length(field.dictionary->length);
  }
  if (auto extension = field.metadata.find(kExtensionNameKey); extension != field.metadata.end())
    message.set_extension_name(extension->second);
  metadata_to_message(field.metadata, *message.mutable_metadata());
  message.set_storage_class(std::string(to_text(field.storage_class)));
  message.set_unenforced_primary_key(field.unenforced_primary_key);
  for (const auto& child : field.children) append(child, into);
}

Result<TypePtr> type_from_text(const std::string& text) {
  if (text == "list" || text == "list.struct") return simple_type(TypeId::List);
  if (text == "large_list" || text == "large_list.struct") return simple_type(TypeId::LargeList);
  if (text == "struct") return simple_type(TypeId::Struct);
  return parse_logical_type(text);
}

// Converts one field, without children.
Result<Field> convert(const pb::Field& message) {
  Field field;
  field.name = message.name();
  field.id = message.id();
  field.parent_id = message.parent_id();
  field.nullable = message.nullable();
  field.set_type(TRY(type_from_text(message.logical_type())));
  if (message.encoding() >= 1 && message.encoding() <= 4)
    field.encoding = static_cast<FieldEncoding>(message.encoding());
  if (message.has_dictionary())
    field.dictionary = FieldDictionary{message.dictionary().offset(), message.dictionary().length()};
  field.metadata = metadata_from_message(message.metadata());
  if (!message.extension_name().empty())
    field.metadata.insert_or_assign(std::string(kExtensionNameKey), message.extension_name());
  field.storage_class = TRY(parse_storage_class(message.storage_class()));
  field.unenforced_primary_key = message.unenforced_primary_key();
  return field;
}

// All code relies on lists having exactly one item, and ignores children of other types.
Result<> check_children(const Field& field) {
  bool is_list = field.type_id() == TypeId::List || field.type_id() == TypeId::LargeList;
  bool fits = field.type_id() == TypeId::Struct || field.children.size() == (is_list ? 1 : 0);
  if (fits) return {};
  return fail(kSchemaError, fmt::format("Field {} of type {} has {} children", field.name,
                                        is_list ? "list" : field.logical_type(), field.children.size()));
}

}  // namespace

void metadata_to_message(const Metadata& metadata, MetadataMessage& into) {
  for (const auto& [key, value] : metadata) into[key] = value;
}

Metadata metadata_from_message(const MetadataMessage& message) {
  Metadata metadata;
  for (const auto& [key, value] : message) metadata.emplace(key, replace_invalid_utf8(value));
  return metadata;
}

void fields_to_messages(const Schema& schema, FieldMessages& into) {
  for (const auto& field : schema.fields) append(field, into);
}

Result<Schema> fields_from_messages(const FieldMessages& messages) {
  struct Node {
    Field field;
    int parent = -1;  // position of the parent
    int depth = 0;
  };
  std::vector<Node> nodes;
  std::unordered_map<int32_t, int> position_of;
  for (const auto& message : messages) {
    Node node{TRY(convert(message))};
    if (node.field.parent_id != -1) {
      auto parent = position_of.find(node.field.parent_id);
      if (parent == position_of.end())
        return fail(kSchemaError, fmt::format("Field {} comes before its parent, which has id {}", node.field.name,
                                              node.field.parent_id));
      node.parent = parent->second;
      node.depth = nodes[node.parent].depth + 1;
      if (node.depth > kMaxNesting)
        return fail(kSchemaError, fmt::format("Field {} is nested too deeply", node.field.name));
    }
    // Columns are found by id: with duplicate ids, a write would mix them up for good.
    if (!position_of.emplace(node.field.id, static_cast<int>(nodes.size())).second && node.field.id >= 0)
      return fail(kSchemaError, fmt::format("Duplicate field id {}", node.field.id));
    nodes.push_back(std::move(node));
  }
  // Backwards, so that each field has all its children before it is moved to its parent.
  Schema schema;
  for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
    std::ranges::reverse(node->field.children);
    TRY(check_children(node->field));
    auto& siblings = node->parent < 0 ? schema.fields : nodes[node->parent].field.children;
    siblings.push_back(std::move(node->field));
  }
  std::ranges::reverse(schema.fields);
  return schema;
}

pb::Schema to_message(const Schema& schema) {
  pb::Schema message;
  fields_to_messages(schema, *message.mutable_fields());
  metadata_to_message(schema.metadata, *message.mutable_metadata());
  return message;
}

Result<Schema> from_message(const pb::Schema& message) {
  Schema schema = TRY(fields_from_messages(message.fields()));
  schema.metadata = metadata_from_message(message.metadata());
  return schema;
}

}  // namespace tamber
