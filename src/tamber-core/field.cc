#include <fmt/format.h>

#include <algorithm>

#include "platform/base/ascii.h"
#include "tamber-core/schema.h"

namespace tamber {
namespace {

constexpr int kMaxNesting = 100;

FieldEncoding encoding_of(TypeId id) {
  if (is_text(id) || is_bytes(id)) return FieldEncoding::VarBinary;
  if (id == TypeId::Dictionary) return FieldEncoding::Dictionary;
  if (id == TypeId::Null || id == TypeId::Struct) return FieldEncoding::None;
  return FieldEncoding::Plain;
}

// Types that differ only in width, unit or precision. Requesting one as another is an error, not a different column.
bool same_family(TypeId left, TypeId right) {
  auto fixed = [](TypeId id) { return is_numeric(id) || is_temporal(id); };
  auto bytes = [](TypeId id) { return is_text(id) || is_bytes(id); };
  return (fixed(left) && fixed(right)) || (bytes(left) && bytes(right));
}

Result<Field> convert(const ArrowField& arrow, int nesting) {
  if (nesting > kMaxNesting) return fail(kSchemaError, fmt::format("Field {} is nested too deeply", arrow.name));
  Field field;
  TypeId id = arrow.type->id;
  if (is_variable_list(id) || id == TypeId::Struct) {
    for (const auto& child : arrow.type->fields) field.children.push_back(TRY(convert(*child, nesting + 1)));
    field.set_type(arrow.type);
  }
  if (auto found = arrow.metadata.find(kStorageClassKey); found != arrow.metadata.end())
    field.storage_class = TRY(parse_storage_class(found->second));
  if (auto found = arrow.metadata.find(kPrimaryKeyKey); found != arrow.metadata.end()) {
    std::string value = ascii_lower(found->second);
    field.unenforced_primary_key = value == "1" || value == "yes" || value == "true";
  }
  std::string text = TRY(logical_type(*arrow.type));
  // Refuse types that could not be read back.
  if (!is_variable_list(id) && id != TypeId::Struct) field.set_type(TRY(parse_logical_type(text)));
  field.name = arrow.name;
  field.nullable = arrow.nullable;
  field.metadata = arrow.metadata;
  field.encoding = encoding_of(id);
  return field;
}

}  // namespace

Result<Field> Field::from_arrow(const ArrowField& field) { return convert(field, 0); }

TypePtr Field::type() const {
  switch (type_->id) {
    case TypeId::List: return list(children[0].to_arrow());
    case TypeId::LargeList: return large_list(children[0].to_arrow());
    case TypeId::Struct: {
      std::vector<ArrowFieldPtr> members;
      for (const auto& child : children) members.push_back(child.to_arrow());
      return struct_type(std::move(members));
    }
    default: return type_;
  }
}

ArrowFieldPtr Field::to_arrow() const {
  Metadata with_class = metadata;
  if (storage_class == StorageClass::Blob) with_class.insert_or_assign(std::string(kStorageClassKey), "blob");
  return platform::field(name, type(), nullable, std::move(with_class));
}

std::string Field::logical_type() const {
  bool of_structs = is_variable_list(type_->id) && children[0].type_id() == TypeId::Struct;
  switch (type_->id) {
    case TypeId::List: return of_structs ? "list.struct" : "list";
    case TypeId::LargeList: return of_structs ? "large_list.struct" : "large_list";
    case TypeId::Struct: return "struct";
    default: return tamber::logical_type(*type_).value_or("");  // every type that gets here has a text
  }
}

std::string Field::display() const {
  std::string text = fmt::format("Field(id={}, name={}, type={}", id, name, logical_type());
  if (dictionary) text += fmt::format(", dictionary=(offset={}, length={})", dictionary->offset, dictionary->length);
  if (!children.empty()) {
    text += ", children=[";
    for (const auto& child : children) text += child.display() + ", ";
    text += "]";
  }
  return text + ")";
}

const Field* Field::child(std::string_view name) const {
  for (const auto& child : children)
    if (child.name == name) return &child;
  return nullptr;
}

const Field* Field::find(int32_t id) const {
  if (this->id == id) return this;
  for (const auto& child : children)
    if (auto found = child.find(id)) return found;
  return nullptr;
}

int32_t Field::max_id() const {
  int32_t max = id;
  for (const auto& child : children) max = std::max(max, child.max_id());
  return max;
}

bool Field::may_be_missing() const {
  return nullable && (type_id() != TypeId::Struct || std::ranges::all_of(children, &Field::may_be_missing));
}

void Field::reset_ids() {
  id = -1;
  for (auto& child : children) child.reset_ids();
}

void Field::assign_ids(int32_t parent, int32_t& next) {
  parent_id = parent;
  if (id < 0) id = next++;
  for (auto& child : children) child.assign_ids(id, next);
}

Field Field::project(std::span<const std::string> path) const {
  if (path.empty()) return *this;
  Field result = *this;
  result.children.clear();
  if (auto next = child(path[0])) result.children.push_back(next->project(path.subspan(1)));
  return result;
}

Result<Field> Field::project(const Field& other, OnTypeMismatch on_mismatch) const {
  if (name != other.name)
    return fail(kSchemaError, fmt::format("Attempt to project field by different names: {} and {}", name, other.name));
  TypeId mine = type_id(), theirs = other.type_id();
  if (mine == theirs && (mine == TypeId::Struct || is_variable_list(mine))) {
    std::vector<Field> projected_children;
    for (const auto& wanted : other.children) {
      const Field* own_child = is_variable_list(mine) ? &children[0] : child(wanted.name);
      if (!own_child)
        return fail(kSchemaError,
                    fmt::format("Attempt to project non-existed field: {} on {}", wanted.name, display()));
      projected_children.push_back(TRY(own_child->project(wanted, on_mismatch)));
    }
    Field result = *this;
    result.children = std::move(projected_children);
    return result;
  }
  if (mine == theirs && *type_ == *other.type_) return *this;
  if (same_family(mine, theirs))
    return fail(kSchemaError, fmt::format("Attempt to project field by different types: {} and {}", type()->display(),
                                          other.type()->display()));
  if (on_mismatch == OnTypeMismatch::TakeSelf) return *this;
  return fail(kSchemaError,
              fmt::format("Attempt to project incompatible fields: {} and {}", display(), other.display()));
}

std::optional<Field> Field::project(const std::unordered_set<int32_t>& ids, bool include_all_children) const {
  bool selected = ids.contains(id);
  if (selected && include_all_children) return *this;
  std::vector<Field> selected_children;
  for (const auto& child : children)
    if (auto projected = child.project(ids, include_all_children)) selected_children.push_back(*std::move(projected));
  if (selected_children.empty()) return selected ? std::optional(*this) : std::nullopt;
  Field result = *this;
  result.children = std::move(selected_children);
  return result;
}

std::optional<Field> Field::exclude(const Field& other) const {
  std::vector<Field> remaining_children;
  for (const auto& mine : children) {
    if (auto theirs = other.child(mine.name)) {
      if (auto rest = mine.exclude(*theirs)) remaining_children.push_back(*std::move(rest));
    } else {
      remaining_children.push_back(mine);
    }
  }
  if (remaining_children.empty()) return std::nullopt;
  Field result = *this;
  result.children = std::move(remaining_children);
  return result;
}

Result<Field> Field::intersection(const Field& other, bool ignore_types) const {
  if (name != other.name)
    return fail(kArrowError, fmt::format("Attempt to intersect different fields: {} and {}", name, other.name));
  TypeId mine = type_id();
  if (mine == other.type_id() && (is_variable_list(mine) || mine == TypeId::Struct)) {
    Field result = *this;
    result.children.clear();
    if (id < 0) result.id = other.id;
    for (const auto& child : children)
      if (auto theirs = other.child(child.name))
        if (auto both = child.intersection(*theirs, false)) result.children.push_back(*std::move(both));
    // A list must keep its item.
    if (mine == TypeId::Struct || !result.children.empty()) return result;
  } else if (ignore_types || *type() == *other.type()) {
    return id >= 0 ? *this : other;
  }
  return fail(kArrowError, fmt::format("Attempt to intersect different fields: ({}, {}) and ({}, {})", name,
                                       type()->display(), other.name, other.type()->display()));
}

Result<> Field::merge(const Field& other) {
  TypeId mine = type_id();
  if (mine == other.type_id()) {
    if (mine == TypeId::FixedSizeList && type_->size == other.type_->size) return {};
    if (is_variable_list(mine)) return children[0].merge(other.children[0]);
    if (mine == TypeId::Struct) {
      for (const auto& theirs : other.children) {
        auto mine = std::ranges::find(children, theirs.name, &Field::name);
        if (mine != children.end())
          TRY(mine->merge(theirs));
        else
          children.push_back(theirs);
      }
      return {};
    }
    if (*type_ == *other.type_) return {};
  }
  return fail(kSchemaError, fmt::format("Attempt to merge incompatible fields: {} and {}", display(), other.display()));
}

Field Field::merge_in_order(const Field& other, const Field& reference) const {
  Field result = *this;
  result.children.clear();
  auto mine = children.begin();
  auto theirs = other.children.begin();
  for (const auto& next : reference.children) {
    bool in_mine = mine != children.end() && mine->name == next.name;
    bool in_theirs = theirs != other.children.end() && theirs->name == next.name;
    if (in_mine && in_theirs)
      result.children.push_back(mine->merge_in_order(*theirs, next));
    else if (in_mine || in_theirs)
      result.children.push_back(in_mine ? *mine : *theirs);
    mine += in_mine;
    theirs += in_theirs;
  }
  return result;
}

void Field::set_dictionaries(const Array& column) {
  switch (type_id()) {
    case TypeId::List:
    case TypeId::LargeList: return children[0].set_dictionaries(*column.children[0]);
    case TypeId::Struct:
      for (size_t i = 0; i < children.size() && i < column.children.size(); ++i)
        children[i].set_dictionaries(*column.children[i]);
      return;
    case TypeId::Dictionary: dictionary = FieldDictionary{0, 0, column.dictionary}; return;
    default: return;
  }
}

const Field& blob_description_field() {
  static const auto* made = new Field(
      *Field::from_arrow(*field("description", struct_type({field("position", uint64()), field("size", uint64())}))));
  return *made;
}

Result<StorageClass> parse_storage_class(std::string_view text) {
  if (text.empty() || text == "default") return StorageClass::Default;
  if (text == "blob") return StorageClass::Blob;
  return fail(kSchemaError, fmt::format("Unknown storage class: {}", text));
}

std::string_view to_text(StorageClass storage_class) {
  return storage_class == StorageClass::Blob ? "blob" : "default";
}

size_t memory_size(const Field& field) {
  size_t size = sizeof field + field.name.capacity();
  for (const auto& [key, value] : field.metadata) size += 64 + key.capacity() + value.capacity();
  for (const auto& child : field.children) size += memory_size(child);
  if (field.dictionary && field.dictionary->values) size += sliced_size(*field.dictionary->values);
  return size;
}

}  // namespace tamber
