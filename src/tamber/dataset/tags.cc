/*
 * Keeps each tag as one small JSON file and turns every call into reads, puts and removals in the
 * object store. Names go through check_name before they become part of a path, in most calls by
 * way of check_there. create and update both end in write, which looks up the version under a
 * shared lock, puts the file and takes it back if the manifest has gone. On the way in, read
 * limits the size and leaves the text to parse. Nothing is kept between calls, so each sees the
 * store as it is then.
 */
#include "tamber/dataset/tags.h"

#include <fmt/format.h>

#include <set>

#include "platform/base/json.h"
#include "platform/base/unicode.h"
#include "platform/runtime/concurrent.h"

namespace tamber {
namespace {

using Json = nlohmann::json;

constexpr std::string_view kSuffix = ".json";

// The order of the tests decides the message: "a..lock" breaks two rules and is refused for its
// end. A slash isn't among the allowed characters, so a name that passes can't lead into another
// folder.
Result<> check_name(std::string_view name) {
  if (name.empty()) return fail(kInvalidRef, "Ref cannot be empty");
  // next_character moves `at` past the character it returns, so the loop has no step of its own.
  // Going by characters instead of bytes lets names like "版本_2" pass.
  for (size_t at = 0; at < name.size();) {
    char32_t c = next_character(name, at);
    if (!is_letter(c) && !is_numeral(c) && c != '.' && c != '-' && c != '_')
      return fail(kInvalidRef, "Ref characters must be either alphanumeric, '.', '-' or '_'");
  }
  if (name.starts_with('.')) return fail(kInvalidRef, "Ref cannot begin with a dot");
  if (name.ends_with('.')) return fail(kInvalidRef, "Ref cannot end with a dot");
  if (name.ends_with(".lock")) return fail(kInvalidRef, "Ref cannot end with .lock");
  if (name.contains("..")) return fail(kInvalidRef, "Ref cannot have two consecutive dots");
  return {};
}

// A parse error with line and column.
std::unexpected<Error> refused(std::string_view text, size_t at, std::string_view message) {
  std::string_view before = text.substr(0, at);
  size_t column = before.size() - (before.contains('\n') ? before.rfind('\n') + 1 : 0);
  return fail(kArrowError,
              fmt::format("{} at line {} column {}", message, std::ranges::count(before, '\n') + 1, column));
}

// Takes an object with both fields, in any order and among unknown ones, or an array of exactly
// two numbers.
Result<Tag> parse(std::string_view text) {
  constexpr std::string_view kSpace = " \t\r\n";
  // For blank text, find_last_not_of returns npos, and adding 1 wraps around to 0.
  size_t end = text.find_last_not_of(kSpace) + 1;
  if (end == 0) return refused(text, text.size(), "EOF while parsing a value");
  if (is_too_deep_json(text)) return refused(text, 0, "recursion limit exceeded");
  std::set<std::string> keys;
  std::optional<std::string> repeated;
  Json json;
  try {
    // The parsed object has one entry per key, so a repeated key can only be noticed here, during
    // the parse. Depth 1 means the keys of the outermost object; a "version" further inside
    // doesn't count.
    json = Json::parse(text, [&](int depth, Json::parse_event_t event, Json& value) {
      if (event == Json::parse_event_t::key && depth == 1 && !keys.insert(value.get<std::string>()).second)
        repeated = value.get<std::string>();
      return true;
    });
  } catch (const Json::parse_error& error) {
    // The library counts bytes from 1, and 0 means no position. If the text before the error is
    // complete JSON by itself, the rest is surplus: "[1,2] x" fails at byte 7, and its first 6
    // bytes parse.
    size_t at = error.byte ? error.byte - 1 : 0;
    return refused(text, at, Json::accept(text.substr(0, at)) ? "trailing characters" : error.what());
  }
  if (repeated && (repeated == "version" || repeated == "manifestSize"))
    return refused(text, end, "duplicate field `" + *repeated + "`");

  auto number = [&](const Json& value) -> Result<uint64_t> {
    // The library reads -0 as a signed number, hence the second test. Numbers above the range of
    // uint64_t become floating point and are refused, as 1.5 is.
    if (value.is_number_unsigned() || (value.is_number_integer() && value == 0)) return value.get<uint64_t>();  // -0
    return refused(text, end, fmt::format("invalid value: {}, expected u64", value.dump()));
  };
  if (json.is_array()) {
    if (json.size() < 2)
      return refused(text, end,
                     fmt::format("invalid length {}, expected struct TagContents with 2 elements", json.size()));
    if (json.size() > 2) return refused(text, end, "trailing characters");
    return Tag{TRY(number(json[0])), TRY(number(json[1]))};
  }
  if (!json.is_object())
    return refused(text, end, fmt::format("invalid type: {}, expected struct TagContents", json.type_name()));
  // Must come before the access by key below, since that would insert a null for a missing one.
  for (const char* key : {"version", "manifestSize"})
    if (!json.contains(key)) return refused(text, end, fmt::format("missing field `{}`", key));
  return Tag{TRY(number(json["version"])), TRY(number(json["manifestSize"]))};
}

std::unexpected<Error> no_such_version(uint64_t version) {
  return fail(kVersionNotFound, fmt::format("version {} does not exist", version));
}

}  // namespace

Result<std::map<std::string, Tag>> Tags::list() const {
  constexpr size_t kReads = 10;
  std::vector<std::string> files = TRY(place_->store->read_directory(folder()));
  // Case matters here, so "x.JSON" is ignored like any foreign file.
  std::erase_if(files, [](const std::string& name) { return !name.ends_with(kSuffix); });
  auto tags = TRY(load_all(files.size(), kReads, [&](size_t i) -> Result<std::optional<Tag>> {
    auto tag = read(folder().child(files[i]));
    // It may have been removed just now.
    if (!tag && !TRY(place_->store->exists(folder().child(files[i])))) return std::nullopt;
    return tag;
  }));
  std::map<std::string, Tag> named;
  // Results are in the order of `files`. Cutting the 5 characters of the suffix turns
  // "nightly.json" into "nightly".
  for (size_t i = 0; i < files.size(); ++i)
    if (tags[i]) named.emplace(files[i].substr(0, files[i].size() - kSuffix.size()), *tags[i]);
  return named;
}

// The size is tested before any content is loaded, so a huge foreign file costs no memory. The
// limit is 1,048,576 bytes.
Result<Tag> Tags::read(const StorePath& path) const {
  constexpr uint64_t kLongest = 1 << 20;
  auto file = place_->store->open(path);
  if (file && (*file)->size() > kLongest)
    return fail(kIo, fmt::format("the tag {} has {} bytes, which is no tag", path.text(), (*file)->size()));
  // A failed open is passed on as if the read had failed, so that both are turned into kIo in one
  // place.
  auto bytes = file ? (*file)->read_all() : std::unexpected(file.error());
  if (!bytes) return std::unexpected(bytes.error().as(kIo));
  return catching([&] { return parse(bytes->text()); });
}

Result<> Tags::check_there(std::string_view name) const {
  TRY(check_name(name));
  if (TRY(place_->store->exists(path_of(name)))) return {};
  return fail(kRefNotFound, fmt::format("tag {} does not exist", name));
}

Result<uint64_t> Tags::version(std::string_view name) const {
  TRY(check_there(name));
  return TRY(read(path_of(name))).version;
}

Result<> Tags::create(std::string_view name, uint64_t version) const {
  TRY(check_name(name));
  if (TRY(place_->store->exists(path_of(name)))) return fail(kRefConflict, fmt::format("tag {} already exists", name));
  return write(name, version);
}

// Takes the old content as raw bytes without parsing it. So write can put it back unchanged, and
// even a tag that can't be parsed can be moved.
Result<> Tags::update(std::string_view name, uint64_t version) const {
  TRY(check_there(name));
  return write(name, version, TRY(place_->store->read(path_of(name))));
}

Result<> Tags::remove(std::string_view name) const {
  TRY(check_there(name));
  return place_->store->remove(path_of(name));
}

Result<> Tags::write(std::string_view name, uint64_t version, const std::optional<Buffer>& before) const {
  // Keeps cleanups from removing the version between the check and the put of the tag.
  auto held = TRY(place_->versions.lock_shared(Versions::WhenStalled::Fail));
  auto found = place_->versions.find(version);
  // Just kNotFound means that there is no such version. Other errors, such as a failing store, are
  // returned as they are by the next line.
  if (!found && found.error().is(kNotFound)) return no_such_version(version);
  auto location = TRY(std::move(found));
  uint64_t size = location.size ? *location.size : TRY(place_->store->size(location.path));
  std::string text = fmt::format("{{\n  \"version\": {},\n  \"manifestSize\": {}\n}}", version, size);
  TRY(place_->store->put(path_of(name), Buffer::copy_of(text)));
  // Without locks, a cleanup may still have removed it.
  if (TRY(place_->store->exists(location.path))) return {};
  // Undoes the put: an update gets its former content back, while a new tag is removed.
  if (before)
    TRY(place_->store->put(path_of(name), *before));
  else
    TRY(place_->store->remove(path_of(name)));
  return no_such_version(version);
}

}  // namespace tamber
