/*
 * Searches, cuts down, joins and compares table schemas, which are trees of named and numbered
 * fields. Lookups walk down the tree and return pointers into the schema's own vectors.
 * Projections, merges and set operations build a new schema: they match top-level fields by name
 * or id and leave nested members to the methods of Field. Comparison first gets a plain yes or no,
 * and only after a no walks the trees again to word the differences for the error.
 */
#include "tamber-core/schema.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <ranges>
#include <unordered_map>

namespace tamber {
namespace {

// If a name occurs twice, the first field wins. The result points into `fields`, so callers can
// turn it into an index.
const Field* find(const std::vector<Field>& fields, std::string_view name) {
  for (const auto& field : fields)
    if (field.name == name) return &field;
  return nullptr;
}

// Finds fields by name. Starts each search after the last hit, since fields are mostly asked for in order. Tables may
// have thousands.
class Finder {
 public:
  // Keeps only a reference, so the vector must outlive the finder and stay unchanged.
  explicit Finder(const std::vector<Field>& fields) : fields_(fields) {}

  // With fields a, b, c, asking for them in order compares one name each. Asking for a after c
  // finds next_ at the end, searches from the front and leaves next_ at 1. A miss leaves next_ as
  // it was.
  const Field* find(std::string_view name) {
    if (next_ == fields_.size() || fields_[next_].name != name) {
      const Field* found = tamber::find(fields_, name);
      if (!found) return nullptr;
      next_ = found - fields_.data();
    }
    return &fields_[next_++];
  }

 private:
  const std::vector<Field>& fields_;
  size_t next_ = 0;
};

// Follows a dotted path down the nested fields.
bool descend(const std::vector<Field>& fields, std::string_view path, std::vector<const Field*>& fields_on_path) {
  // Tries each dot as the end of the first name. For "a.b.c" that is "a" with "b.c" left, then
  // "a.b" with "c" left, then the whole text.
  for (size_t dot = path.find('.');; dot = path.find('.', dot + 1)) {
    bool last = dot == path.npos;
    if (auto field = find(fields, path.substr(0, dot))) {
      fields_on_path.push_back(field);
      // `last` must be tested first: dot + 1 would wrap to 0 there, and the whole path would be
      // searched again among the children.
      if (last || descend(field->children, path.substr(dot + 1), fields_on_path)) return true;
      // The rest isn't below this field, so drop it and try a longer first name. After a failure
      // the list is as the caller passed it.
      fields_on_path.pop_back();
    }
    if (last) return false;
  }
}

void append_all(const Field& field, std::vector<const Field*>& into) {
  into.push_back(&field);
  for (const auto& child : field.children) append_all(child, into);
}

bool descend(const std::vector<Field>& fields, int32_t id, std::vector<const Field*>& path) {
  for (const auto& field : fields) {
    // Pushed before its children are searched and popped if they lack the id, so on success `path`
    // runs from the top level down to the field.
    path.push_back(&field);
    if (field.id == id || descend(field.children, id, path)) return true;
    path.pop_back();
  }
  return false;
}

std::string display(const Metadata& metadata) {
  std::vector<std::string> entries;
  for (const auto& [key, value] : metadata) entries.push_back(fmt::format("\"{}\": \"{}\"", key, value));
  return fmt::format("{{{}}}", fmt::join(entries, ", "));
}

// -- Comparing fields ----------------------------------------------------------------------------------------------

bool nullability_fits(const Field& field, const Field& expected, const SchemaCompareOptions& options) {
  switch (options.nullability) {
    case SchemaCompareOptions::Nullability::Strict: return field.nullable == expected.nullable;
    case SchemaCompareOptions::Nullability::OneWay: return expected.nullable || !field.nullable;
    default: return true;
  }
}

bool same_dictionary(const Field& field, const Field& expected) {
  // If a dictionary is absent, the fields agree only when both lack one. If both are present,
  // their values must be loaded: two dictionaries without values count as different.
  if (!field.dictionary || !expected.dictionary) return !field.dictionary == !expected.dictionary;
  const auto &left = field.dictionary->values, &right = expected.dictionary->values;
  return left && right && equal(*left, *right);
}

bool same_fields(const std::vector<Field>& fields, const std::vector<Field>& expected,
                 const SchemaCompareOptions& options) {
  // With neither option set, fields are paired by position and their number must be equal.
  // Otherwise they are paired by name. Field::matches() calls this function again for the
  // children, so the whole tree is compared.
  if (!options.allow_missing_if_nullable && !options.ignore_field_order)
    return std::ranges::equal(fields, expected, [&](const Field& a, const Field& b) { return a.matches(b, options); });
  // An unexpected field fails under all options. The loop below wouldn't notice it, as it only
  // goes through `expected`.
  for (const auto& field : fields)
    if (!find(expected, field.name)) return false;
  const Field* last = nullptr;
  for (const auto& wanted : expected) {
    auto field = std::ranges::find(fields | std::views::reverse, wanted.name, &Field::name);
    if (field == fields.rend()) {
      if (!options.allow_missing_if_nullable || !wanted.may_be_missing()) return false;
      continue;
    }
    // Both pointers lead into `fields`, so comparing them compares positions. With fields b, a and
    // expected a, b, the second step finds b in front of a and fails, unless the order is ignored.
    if (!field->matches(wanted, options) || (!options.ignore_field_order && last && &*field < last)) return false;
    last = &*field;
  }
  return true;
}

std::vector<std::string> differences(const std::vector<Field>& fields, const std::vector<Field>& expected,
                                     const SchemaCompareOptions& options, const std::string& path) {
  // `path` is the dotted name of the parent and empty at the top level, so a member b of a is
  // reported as a.b.
  auto qualified = [&](const Field& field) { return path.empty() ? field.name : path + "." + field.name; };
  std::vector<std::string> texts, missing, unexpected;
  for (const auto& wanted : expected)
    if (!find(fields, wanted.name) && !(options.allow_missing_if_nullable && wanted.may_be_missing()))
      missing.push_back(qualified(wanted));
  for (const auto& field : fields)
    if (!find(expected, field.name)) unexpected.push_back(qualified(field));
  if (!missing.empty() || !unexpected.empty())
    texts.push_back(fmt::format("fields did not match, missing=[{}], unexpected=[{}]", fmt::join(missing, ", "),
                                fmt::join(unexpected, ", ")));

  std::vector<std::pair<const Field*, const Field*>> pairs;
  for (const auto& wanted : expected)
    if (auto found = find(fields, wanted.name)) pairs.emplace_back(found, &wanted);
  // The pairs are in the order of `expected`, so the order is right if the positions of the found
  // fields ascend. Fields without a partner don't take part.
  if (!options.ignore_field_order && !std::ranges::is_sorted(pairs, {}, [](const auto& pair) { return pair.first; })) {
    auto names = std::views::transform(&Field::name);
    texts.push_back(fmt::format("fields in different order, expected: [{}], actual: [{}]",
                                fmt::join(expected | names, ", "), fmt::join(fields | names, ", ")));
  }

  for (auto [field, wanted] : pairs) {
    std::string name = qualified(*wanted);
    std::vector<std::string> mismatches;
    if (options.compare_field_ids && field->id != wanted->id)
      mismatches.push_back(fmt::format("`{}` should have id {} but id was {}", name, wanted->id, field->id));
    if (field->logical_type() != wanted->logical_type())
      mismatches.push_back(
          fmt::format("`{}` should have type {} but type was {}", name, wanted->logical_type(), field->logical_type()));
    if (!nullability_fits(*field, *wanted, options))
      mismatches.push_back(
          fmt::format("`{}` should have nullable={} but nullable={}", name, wanted->nullable, field->nullable));
    if (options.compare_dictionary && !same_dictionary(*field, *wanted))
      mismatches.push_back(fmt::format("dictionary for `{}` did not match expected dictionary", name));
    if (options.compare_metadata && field->metadata != wanted->metadata)
      mismatches.push_back(fmt::format("metadata for `{}` did not match expected metadata", name));
    if (auto below = differences(field->children, wanted->children, options, name); !below.empty())
      mismatches.push_back(fmt::format("`{}` had mismatched children: {}", name, fmt::join(below, ", ")));
    if (!mismatches.empty()) texts.push_back(fmt::format("{}", fmt::join(mismatches, ", ")));
  }
  return texts;
}

}  // namespace

bool Field::matches(const Field& expected, const SchemaCompareOptions& options) const {
  return name == expected.name && logical_type() == expected.logical_type() &&
         nullability_fits(*this, expected, options) && same_fields(children, expected.children, options) &&
         (!options.compare_field_ids || id == expected.id) &&
         (!options.compare_dictionary || same_dictionary(*this, expected)) &&
         (!options.compare_metadata || metadata == expected.metadata);
}

Result<Schema> Schema::from_arrow(const ArrowSchema& arrow) {
  Schema schema;
  schema.metadata = arrow.metadata;
  for (const auto& field : arrow.fields) schema.fields.push_back(TRY(Field::from_arrow(*field)));
  // Must come before the key check, which finds the ancestors of a key by its id. A struct a with
  // member b, followed by a column c, gets the ids 0, 1 and 2.
  schema.assign_missing_ids();
  for (const auto* key : schema.all_fields()) {
    if (!key->unenforced_primary_key) continue;
    if (!key->children.empty())
      return fail(kSchemaError, fmt::format("Primary key column must be a leaf: {}", key->display()));
    for (const auto* field : schema.path_to(key->id)) {
      if (field->nullable)
        return fail(kSchemaError,
                    fmt::format("Primary key column and all its ancestors must not be nullable: {}", field->display()));
      if (field->type_id() == TypeId::List || field->type_id() == TypeId::LargeList)
        return fail(kSchemaError, fmt::format("Primary key column must not be in a list type: {}", field->display()));
    }
  }
  return schema;
}

ArrowSchemaPtr Schema::to_arrow() const {
  std::vector<ArrowFieldPtr> arrow;
  for (const auto& field : fields) arrow.push_back(field.to_arrow());
  return platform::schema(std::move(arrow), metadata);
}

std::string Schema::display() const {
  std::vector<std::string> texts;
  for (const auto& field : fields) texts.push_back(field.display());
  return fmt::format("Schema {{ fields: [{}], metadata: {} }}", fmt::join(texts, ", "), tamber::display(metadata));
}

std::vector<const Field*> Schema::all_fields() const {
  std::vector<const Field*> all;
  for (const auto& field : fields) append_all(field, all);
  return all;
}

std::vector<int32_t> Schema::field_ids() const {
  std::vector<int32_t> ids;
  for (const auto* field : all_fields()) ids.push_back(field->id);
  return ids;
}

int32_t Schema::max_field_id() const {
  int32_t max = -1;
  for (const auto& field : fields) max = std::max(max, field.max_id());
  return max;
}

const Field* Schema::field(std::string_view path) const {
  auto found = path_to(path);
  return found.empty() ? nullptr : found.back();
}

const Field* Schema::field(int32_t id) const {
  for (const auto& field : fields)
    if (auto found = field.find(id)) return found;
  return nullptr;
}

ColumnPath Schema::exact_path(std::string_view path) const {
  ColumnPath names;
  for (const Field* field : path_to(path)) names.push_back(field->name);
  // An unknown path stays one name with its dots, so the error from project() shows it as the
  // caller wrote it.
  return names.empty() ? ColumnPath{std::string(path)} : names;
}

std::vector<const Field*> Schema::path_to(std::string_view path) const {
  std::vector<const Field*> fields_on_path;
  descend(fields, path, fields_on_path);
  return fields_on_path;
}

std::vector<const Field*> Schema::path_to(const ColumnPath& path) const {
  std::vector<const Field*> fields_on_path;
  const std::vector<Field>* level = &fields;
  for (auto& name : path) {
    auto next = find(*level, name);
    // Drops the part found so far, because callers read an empty result as "no such field".
    if (!next) return {};
    fields_on_path.push_back(next);
    level = &next->children;
  }
  return fields_on_path;
}

std::vector<const Field*> Schema::path_to(int32_t id) const {
  std::vector<const Field*> path;
  descend(fields, id, path);
  return path;
}

void Schema::assign_missing_ids(int32_t base) {
  // Nested ids count, too. With a greatest id of 4 and a base of 9, new ids start at 10.
  // assign_ids() advances `next`, so counting goes on from column to column.
  int32_t next = std::max(max_field_id(), base) + 1;
  for (auto& field : fields) field.assign_ids(-1, next);
}

Result<> Schema::validate() const {
  std::unordered_set<std::string_view> names;
  for (const auto& field : fields) {
    if (field.name.contains('.'))
      return fail(
          kSchemaError,
          fmt::format("Top level field {} cannot contain `.`. Maybe you meant to create a struct field?", field.name));
    if (!names.insert(field.name).second)
      return fail(kSchemaError, fmt::format("Duplicate field name \"{}\" in schema:\n {}", field.name, display()));
  }
  std::unordered_set<int32_t> ids;
  for (const auto* field : all_fields()) {
    // Columns are found by name, so two members with one name would both get the values of one.
    std::unordered_set<std::string_view> members;
    for (const auto& member : field->children)
      if (!members.insert(member.name).second)
        return fail(kSchemaError, fmt::format("Duplicate field name \"{}\" in {}", member.name, field->display()));
    // Comes before the uniqueness test, so that several unassigned fields, all with id -1, aren't
    // reported as duplicates.
    if (field->id < 0) return fail(kSchemaError, fmt::format("Field {} has a negative id {}", field->name, field->id));
    if (!ids.insert(field->id).second)
      return fail(kSchemaError, fmt::format("Duplicate field id {} in schema {}", field->id, display()));
  }
  return {};
}

Result<Schema> Schema::project(std::span<const std::string> columns) const {
  std::vector<ColumnPath> paths;
  for (const auto& column : columns) paths.push_back(exact_path(column));
  return project(paths);
}

Result<Schema> Schema::project(std::span<const ColumnPath> columns) const {
  Schema result{{}, metadata};
  // Maps a top-level name to its index in result.fields, which stays valid when push_back() moves
  // the fields. Columns a.x, b, a.y give a with x and y, then b.
  std::unordered_map<std::string_view, size_t> taken;
  Finder mine(fields);
  for (const auto& path : columns) {
    const Field* field = path.empty() ? nullptr : mine.find(path[0]);
    // Field::project() keeps no children for an unknown nested path and reports nothing, so the
    // path is checked here.
    if (!field || (path.size() > 1 && path_to(path).empty()))
      return fail(kSchemaError, fmt::format("Column {} does not exist", fmt::join(path, ".")));
    Field projected = field->project(std::span(path).subspan(1));
    auto [at, is_new] = taken.emplace(path[0], result.fields.size());
    if (is_new)
      result.fields.push_back(std::move(projected));
    else
      TRY(result.fields[at->second].merge(projected));
  }
  return result;
}

Schema Schema::project(const std::unordered_set<int32_t>& ids, bool include_all_children) const {
  Schema result{{}, metadata};
  // Goes over the fields, not the ids, so an id that no field has is ignored without an error.
  for (const auto& field : fields)
    if (auto projected = field.project(ids, include_all_children)) result.fields.push_back(*std::move(projected));
  return result;
}

Result<Schema> Schema::project(const Schema& other, OnMissing on_missing, OnTypeMismatch on_mismatch) const {
  Schema result{{}, metadata};
  Finder mine(fields);
  for (const auto& wanted : other.fields) {
    if (auto found = mine.find(wanted.name))
      result.fields.push_back(TRY(found->project(wanted, on_mismatch)));
    else if (on_missing == OnMissing::Error)
      return fail(kSchemaError, fmt::format("Field {} not found", wanted.name));
  }
  return result;
}

Result<Schema> Schema::project(const ArrowSchema& other, OnMissing on_missing, OnTypeMismatch on_mismatch) const {
  // The conversion can fail on a type or a primary key in `other` before any field is looked up.
  // The ids it assigns don't matter here.
  return project(TRY(from_arrow(other)), on_missing, on_mismatch);
}

Result<Schema> Schema::merge(const ArrowSchema& arrow) const {
  Schema other = TRY(from_arrow(arrow));
  Schema result = *this;
  for (auto& field : other.fields) {
    // from_arrow() numbered these fields from 0, which would clash with the ids in this schema.
    // New fields stay without ids until assign_missing_ids() is called on the result.
    field.reset_ids();
    // `result` starts as a copy and only grows at its end, so an index into `fields` fits it as
    // well.
    if (auto mine = find(fields, field.name))
      TRY(result.fields[mine - fields.data()].merge(field));
    else if (!find(result.fields, field.name))
      result.fields.push_back(std::move(field));
  }
  // If both have a key, the value of `other` wins.
  for (auto& [key, value] : other.metadata) result.metadata.insert_or_assign(key, value);
  return result;
}

Result<Schema> Schema::intersection(const Schema& other, bool ignore_types) const {
  Schema result{{}, metadata};
  Finder mine(fields);
  // A field that only one side has is left out without an error.
  for (const auto& theirs : other.fields)
    if (auto found = mine.find(theirs.name)) result.fields.push_back(TRY(found->intersection(theirs, ignore_types)));
  return result;
}

Schema Schema::exclude(const Schema& other) const {
  Schema result{{}, metadata};
  for (const auto& mine : fields) {
    auto theirs = find(other.fields, mine.name);
    if (!theirs) {
      result.fields.push_back(mine);
    } else if (mine.type_id() == TypeId::Struct) {
      // Without a rest the struct goes, too. A field of another type goes as soon as its name
      // matches, whatever type `other` gives it.
      if (auto rest = mine.exclude(*theirs)) result.fields.push_back(*std::move(rest));
    }
  }
  return result;
}

Schema Schema::of_class(StorageClass storage_class) const {
  Schema result{{}, metadata};
  std::ranges::copy_if(fields, std::back_inserter(result.fields),
                       [&](const Field& field) { return field.storage_class == storage_class; });
  return result;
}

Result<> Schema::check_compatible(const Schema& expected, const SchemaCompareOptions& options) const {
  bool other_metadata = options.compare_metadata && metadata != expected.metadata;
  // Messages are built only after a mismatch.
  if (!other_metadata && same_fields(fields, expected.fields, options)) return {};
  auto texts = differences(fields, expected.fields, options, "");
  if (other_metadata)
    texts.push_back(fmt::format("metadata did not match, expected: {}, actual: {}", tamber::display(expected.metadata),
                                tamber::display(metadata)));
  // The list can be empty although the comparison failed: fields a, a against a differ in number
  // under the default options, but each name has a partner.
  return fail(kSchemaMismatch, texts.empty() ? "unknown reason" : fmt::format("{}", fmt::join(texts, ", ")));
}

size_t memory_size(const Schema& schema) {
  size_t size = sizeof schema;
  for (const auto& field : schema.fields) size += memory_size(field);
  // Capacity counts the bytes that a string holds, used or not. A key and a value with capacities
  // of 20 and 30 add 64 + 20 + 30 = 114.
  for (const auto& [key, value] : schema.metadata) size += 64 + key.capacity() + value.capacity();
  return size;
}

}  // namespace tamber
