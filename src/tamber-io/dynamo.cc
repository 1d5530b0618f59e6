#include "tamber-io/dynamo.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "platform/http/crypto.h"
#include "platform/runtime/stop.h"
#include "platform/store/client.h"
#include "platform/store/json_text.h"
#include "tamber-core/error.h"
#include "tamber-core/number.h"

namespace tamber {
namespace {

using Json = nlohmann::json;

constexpr std::string_view kCommitter = "tamberdb";
constexpr std::string_view kConditionFailed = "ConditionalCheckFailedException";

// Raised when a put's condition does not hold.
constexpr ErrorKind kConditionError{"Condition", "{message}", ErrorDomain::Store};

// The value of an attribute, which is stored as {type: value}.
std::optional<std::string> value_of(const Json& item, const char* name, const char* type) {
  auto attribute = item.find(name);
  if (attribute == item.end() || !attribute->is_object()) return std::nullopt;
  auto value = attribute->find(type);
  return value != attribute->end() && value->is_string() ? std::optional(value->get<std::string>()) : std::nullopt;
}

std::optional<uint64_t> number_of(const std::optional<std::string>& text) {
  auto number = parse_number<uint64_t>(text.value_or(""));
  return number ? std::optional(*number) : std::nullopt;
}

class DynamoManifestStore final : public ExternalManifestStore {
 public:
  explicit DynamoManifestStore(DynamoOptions options) : options_(std::move(options)), http_(options_.http) {}

  Result<std::optional<VersionEntry>> latest(const std::string& table) override {
    Json query = all_of(table);
    query["ScanIndexForward"] = false;
    query["Limit"] = 1;
    Json answer = TRY(ask("Query", std::move(query)));
    Json items = answer.value("Items", Json::array());
    if (items.empty()) return std::nullopt;
    const Json& item = items[0];
    auto lacks = [&](std::string_view what) {
      return fail(kIo, fmt::format("dynamodb error: found entries for {} but the returned data {}", table, what));
    };
    if (!item.contains("version")) return lacks("does not contain version column");
    if (!item.contains("path")) return lacks("does not contain path column");
    auto version = value_of(item, "version", "N");
    if (!version || !value_of(item, "path", "S")) return lacks("is not number type");
    auto number = parse_number<uint64_t>(*version);
    if (!number)
      return fail(kIo, fmt::format("dynamodb error: could not parse the version number returned {}, error: {}",
                                   *version, number.error().message()));
    return entry_of(item, *number);
  }

  Result<std::optional<VersionEntry>> find(const std::string& table, uint64_t version) override {
    Json answer = TRY(ask("GetItem", {{"Key", key(table, std::to_string(version))}, {"ConsistentRead", true}}));
    auto item = answer.find("Item");
    if (item == answer.end()) return std::nullopt;
    if (!item->contains("path")) return fail(kIo, "key path is not present");
    if (!value_of(*item, "path", "S")) return fail(kIo, "key path is not a string");
    return entry_of(*item, version);
  }

  Result<bool> insert(const std::string& table, const VersionEntry& entry) override {
    auto put = put_if(table, entry, "attribute_not_exists(base_uri) AND attribute_not_exists(version)");
    if (!put && put.error().is(kConditionError)) return false;
    TRY(std::move(put));
    return true;
  }

  Result<> replace(const std::string& table, const VersionEntry& entry) override {
    auto put = put_if(table, entry, "attribute_exists(base_uri) AND attribute_exists(version)");
    if (!put && put.error().is(kConditionError)) return fail(kIo, put.error().message());
    return put;
  }

  Result<> remove(const std::string& table, const VersionEntry& entry) override {
    Json removal = {{"Key", key(table, std::to_string(entry.version))},
                    {"ConditionExpression", "#path = :path"},
                    {"ExpressionAttributeNames", {{"#path", "path"}}},  // "path" is a reserved word
                    {"ExpressionAttributeValues", {{":path", {{"S", entry.path.text()}}}}}};
    if (!entry.etag.empty()) {
      removal["ConditionExpression"] = "#path = :path AND e_tag = :e_tag";
      removal["ExpressionAttributeValues"][":e_tag"] = {{"S", entry.etag}};
    }
    auto removed = ask("DeleteItem", std::move(removal));
    if (!removed && !removed.error().is(kConditionError)) return std::unexpected(std::move(removed).error());
    return {};
  }

  Result<> remove_all(const std::string& table) override {
    Json query = all_of(table);
    std::set<Json> places;
    while (true) {
      Json answer = TRY(ask("Query", query));
      for (const Json& item : answer.value("Items", Json::array()))
        if (auto version = value_of(item, "version", "N")) TRY(ask("DeleteItem", {{"Key", key(table, *version)}}));
      auto rest = answer.find("LastEvaluatedKey");
      if (rest == answer.end() || rest->empty()) return {};
      if (!places.insert(*rest).second) return fail(kIo, "dynamodb Query goes on where it was before");
      query["ExclusiveStartKey"] = *rest;
    }
  }

  // With other keys, two writers could create the same version.
  Result<> check_keys() {
    const std::string& name = options_.table;
    auto wrong = [&](const std::string& what) { return fail(kIo, fmt::format("dynamodb table: {} {}", name, what)); };
    Json answer = TRY(ask("DescribeTable", Json::object()));
    auto table = answer.find("Table");
    if (table == answer.end()) return wrong("does not exist");
    auto keys = table->find("KeySchema");
    if (keys == table->end()) return wrong("does not have a key schema");
    bool hash = false, range = false;
    for (size_t i = 0; i < 2; ++i) {
      if (i >= keys->size()) return wrong("must have HASH and RANGE keys");
      const Json& one = (*keys)[keys->size() - 1 - i];
      std::string attribute = text_in(one, "AttributeName"), type = text_in(one, "KeyType");
      if (type == "HASH" && attribute == "base_uri")
        hash = true;
      else if (type == "RANGE" && attribute == "version")
        range = true;
      else
        return wrong("unknown key type encountered name:" + attribute);
    }
    if (hash && range) return {};
    return wrong("must have HASH and RANGE keys, named `base_uri` and `version` respectively");
  }

 private:
  static Json key(const std::string& table, const std::string& version) {
    return {{"base_uri", {{"S", table}}}, {"version", {{"N", version}}}};
  }

  static Json all_of(const std::string& table) {
    return {{"KeyConditionExpression", "base_uri = :base_uri"},
            {"ExpressionAttributeValues", {{":base_uri", {{"S", table}}}}},
            {"ConsistentRead", true}};
  }

  static Result<VersionEntry> entry_of(const Json& item, uint64_t version) {
    std::string text = *value_of(item, "path", "S");
    auto path = StorePath::parse(text);
    if (!path || path->is_root())
      return fail(kCorruptFile, text, "Path does not follow known manifest naming convention.");
    return VersionEntry{version, *std::move(path), number_of(value_of(item, "size", "N")),
                        value_of(item, "e_tag", "S").value_or("")};
  }

  Result<> put_if(const std::string& table, const VersionEntry& entry, std::string_view condition) {
    Json item = key(table, std::to_string(entry.version));
    item["path"] = {{"S", entry.path.text()}};
    item["committer"] = {{"S", kCommitter}};
    if (entry.size) item["size"] = {{"N", std::to_string(*entry.size)}};
    if (!entry.etag.empty()) item["e_tag"] = {{"S", entry.etag}};
    TRY(ask("PutItem", {{"Item", std::move(item)}, {"ConditionExpression", condition}}));
    return {};
  }

  Result<Json> ask(std::string_view operation, Json question) {
    question["TableName"] = options_.table;
    std::string body = question.dump();
    auto request = [&]() -> Result<HttpRequest> {
      HttpRequest post{.method = "POST",
                       .url = options_.endpoint + "/",
                       .headers = {{"Content-Type", "application/x-amz-json-1.0"},
                                   {"X-Amz-Target", fmt::format("DynamoDB_20120810.{}", operation)}},
                       .body = bytes_of(body)};
      sign_aws(post, TRY(options_.credentials()), options_.region, "dynamodb", to_hex(sha256(post.body)),
               std::chrono::system_clock::now());
      return post;
    };
    constexpr std::chrono::milliseconds kFirstWait(100), kLongestWait(10'000);
    auto last = std::chrono::steady_clock::now() + options_.retries.timeout;
    auto wait = kFirstWait;
    for (size_t attempt = 0;; ++attempt) {
      auto response = http_.send(request, options_.retries);
      if (!response && !response.error().is(kHttpError)) return std::unexpected(std::move(response).error());
      if (!response)
        return fail(kStoreBusy, options_.table, fmt::format("dynamodb {}: {}", operation, response.error().display()));
      Json answer = parse_untrusted_json(response->body);
      if (response->ok() && answer.is_object()) return answer;
      std::string type = text_in(answer, "__type");
      type = type.substr(type.find('#') + 1);
      // Throttling: reported with status 400, which the HTTP client does not retry.
      bool not_now = type.contains("Throttling") || type == "ProvisionedThroughputExceededException";
      if (not_now && attempt < options_.retries.max_retries && std::chrono::steady_clock::now() + wait < last) {
        TRY(pause(wait));
        wait = std::min(2 * wait, kLongestWait);
        continue;
      }
      std::string said = fmt::format("dynamodb {} was answered with {}{}{}", operation, response->status,
                                     type.empty() ? "" : " ", type);
      return fail(type == kConditionFailed ? kConditionError : kIo, std::move(said));
    }
  }

  const DynamoOptions options_;
  HttpClient http_;
};

}  // namespace

Result<std::shared_ptr<ExternalManifestStore>> open_dynamo_manifest_store(DynamoOptions options) {
  static std::mutex mutex;
  static auto* checked = new std::set<std::string>;
  std::string table = options.endpoint + "/" + options.table;
  auto manifest_store = std::make_shared<DynamoManifestStore>(std::move(options));
  {
    std::lock_guard lock(mutex);
    if (checked->contains(table)) return manifest_store;
  }
  TRY(manifest_store->check_keys());
  std::lock_guard lock(mutex);
  checked->insert(std::move(table));
  return manifest_store;
}

}  // namespace tamber
