// Connects to buckets of S3 and of S3-compatible stores.
#include <fmt/format.h>

#include "platform/base/environment.h"
#include "platform/http/crypto.h"
#include "platform/store/aws.h"
#include "platform/store/bucket.h"
#include "platform/store/expiring_cache.h"
#include "tamber-core/error.h"
#include "tamber-io/cloud.h"
#include "tamber-io/dynamo.h"

namespace tamber {
namespace {

constexpr std::string_view kService = "amazonaws.com";
constexpr std::string_view kExpress = "--x-s3";
// This service wants all parts of an upload to have one size.
constexpr std::string_view kEqualParts = "r2.cloudflarestorage.com";

// Sends a request without credentials: the response names the region, whatever its status.
Result<std::string> region_of_bucket(const std::string& bucket, const CloudOptions& cloud) {
  HttpClient client(cloud.http);
  HttpRequest request{.method = "HEAD", .url = fmt::format("https://{}.s3.{}", bucket, kService)};
  auto response = client.send([&]() -> Result<HttpRequest> { return request; }, cloud.retries);
  if (!response) return fail(kIo, "finding the region of the bucket: " + response.error().display());
  if (response->status == 404) return fail(kIo, fmt::format("the bucket {} does not exist", bucket));
  if (auto region = response->header("x-amz-bucket-region"); is_aws_region(region)) return std::string(region);
  return fail(kIo, fmt::format("the region of the bucket {} is not known; set aws_region", bucket));
}

struct Access {
  std::string region;
  AwsCredentials credentials;
};

Result<> check_region(std::string_view region) {
  return is_aws_region(region) ? Result<>() : fail(kIo, "aws_region may have only letters, digits and \"-\"");
}

// `region`, from the settings, is also that of the token service (STS), if AWS can have such a region.
Access find_access(const CloudSettings& settings, const StoreOptions& options, const HttpOptions& http,
                   std::optional<std::string> region, std::optional<std::string> bucket_region) {
  if (!bucket_region) bucket_region = default_aws_region();
  if (region && !is_aws_region(*region)) region.reset();
  // Take all three from one source, since a session token belongs to its keys.
  bool given = settings.given("access_key_id") || settings.given("secret_access_key");
  auto get = [&](std::string_view name, std::initializer_list<std::string_view> others = {}) {
    return given ? settings.given(name, others) : settings.from_environment(name, others);
  };
  auto id = get("access_key_id"), secret = get("secret_access_key");
  AwsCredentials credentials;
  if (options.aws_credentials)
    credentials = *options.aws_credentials;
  else if (id && secret)
    credentials = [one = AwsCredential{*id, *secret, get("session_token", {"token"}).value_or("")}] { return one; };
  else
    credentials = cached_until_expiry(default_aws_credentials(std::move(region), http), options.aws_refresh_offset);
  return {bucket_region.value_or("us-west-2"), std::move(credentials)};
}

// Directory buckets ("name--zone--x-s3") use session credentials: signed requests get them, for some minutes.
AwsCredentials session_credentials(const std::string& bucket_url, const Access& access, const CloudOptions& cloud) {
  auto client = std::make_shared<HttpClient>(cloud.http);
  auto ask = [=, retries = cloud.retries]() -> Result<AwsCredential> {
    auto request = [&]() -> Result<HttpRequest> {
      HttpRequest made{.url = bucket_url + "/?session"};
      sign_aws(made, TRY(access.credentials()), access.region, "s3express", to_hex(sha256({})),
               std::chrono::system_clock::now());
      return made;
    };
    auto response = TRY(client->send(request, retries));
    XmlAnswer answer(response.body);
    AwsCredential session{answer.text("Credentials/AccessKeyId"), answer.text("Credentials/SecretAccessKey"),
                          answer.text("Credentials/SessionToken"),
                          parse_http_time(answer.text("Credentials/Expiration"))};
    if (response.ok() && !session.secret.empty()) return session;
    return fail(kUnauthenticated, "AWS",
                fmt::format("the bucket answered {} to the wish for a session", response.status));
  };
  return cached_until_expiry<AwsCredential>(ask, std::chrono::seconds(60));
}

// Settings of server-side encryption.
Result<> read_encryption(const CloudSettings& settings, BucketOptions& bucket) {
  constexpr std::string_view kPrefix = "x-amz-server-side-encryption";
  auto kind = settings.get("server_side_encryption");
  auto customer_key = settings.get("sse_customer_key_base64");
  if (kind && *kind != "sse-c") bucket.new_object.emplace_back(kPrefix, *kind);
  if (auto key = settings.get("sse_kms_key_id"))
    bucket.new_object.emplace_back(fmt::format("{}-aws-kms-key-id", kPrefix), *key);
  if (TRY(settings.flag("sse_bucket_key_enabled")))
    bucket.new_object.emplace_back(fmt::format("{}-bucket-key-enabled", kPrefix), "true");
  if (!customer_key) return {};
  std::string key = TRY(from_base64(*customer_key));
  for (auto [headers, prefix] : {std::pair(&bucket.every_object, std::string(kPrefix)),
                                 {&bucket.copied_object, "x-amz-copy-source-server-side-encryption"}}) {
    headers->emplace_back(prefix + "-customer-algorithm", "AES256");
    headers->emplace_back(prefix + "-customer-key", *customer_key);
    headers->emplace_back(prefix + "-customer-key-MD5", to_base64(md5(bytes_of(key))));
  }
  return {};
}

using ManifestStoreOf =
    std::function<Result<std::shared_ptr<ExternalManifestStore>>(const CloudOptions&, const Access&)>;

Result<ObjectStorePtr> connect(const Url& place, const StoreOptions& options,
                               const ManifestStoreOf& manifest_store_of) {
  CloudSettings settings(options, "aws_");
  CloudOptions cloud = TRY(settings.connection());
  std::string name = TRY(bucket_of(place));
  auto endpoint = settings.get("endpoint", {"endpoint_url"});
  auto region = settings.get("region");
  if (region && region->empty()) region.reset();
  // Other servers name their regions as they like.
  if (region && (!endpoint || endpoint->empty())) TRY(check_region(*region));
  auto bucket_region = region;
  if (!region && !endpoint) bucket_region = TRY(region_of_bucket(name, cloud));
  Access access = find_access(settings, options, cloud.http, region, std::move(bucket_region));
  std::shared_ptr<ExternalManifestStore> manifest_store;
  if (manifest_store_of) {
    // All writers must ask the same one, so it is in the region of the settings, wherever the bucket is.
    Access its_access = access;
    if (!region && !endpoint) its_access.region = default_aws_region().value_or("us-west-2");
    manifest_store = TRY(manifest_store_of(cloud, its_access));
  }

  BucketOptions bucket{.name = name};
  bool express = settings.get("s3_express") == "true" || name.ends_with(kExpress);
  cloud.traits.lists_in_order = !express;
  bool virtual_host = TRY(settings.flag("virtual_hosted_style_request"));
  if (endpoint && !endpoint->empty()) {
    endpoint = TRY(endpoint_of(*endpoint, cloud.http.allow_http));
    bucket.url = virtual_host ? *endpoint : *endpoint + "/" + name;
    cloud.traits.equal_parts = endpoint->contains(kEqualParts);
    cloud.traits.unreliable_conditional_put = !manifest_store;
  } else {
    // "name--zone--x-s3"
    auto zone = express ? name.substr(0, name.size() - std::min(kExpress.size(), name.size())) : "";
    zone.erase(0, zone.rfind("--") == zone.npos ? zone.size() : zone.rfind("--") + 2);
    bucket.url = express        ? fmt::format("https://{}.s3express-{}.{}.{}", name, zone, access.region, kService)
                 : virtual_host ? fmt::format("https://{}.s3.{}.{}", name, access.region, kService)
                                : fmt::format("https://s3.{}.{}/{}", access.region, kService, name);
  }
  TRY(read_encryption(settings, bucket));
  std::string put = settings.get("conditional_put").value_or("etag");
  if (put == "disabled")
    bucket.create_only.reset();
  else if (put != "etag" && put != "etag-put-if-not-exists")
    return fail(kIo, "aws_conditional_put must be \"etag\" or \"disabled\"");

  if (auto type = settings.get("default_content_type")) bucket.new_object.emplace_back("Content-Type", *type);
  auto checksum = settings.get("checksum_algorithm");
  if (checksum && *checksum != "sha256" && *checksum != "SHA256")
    return fail(kIo, "aws_checksum_algorithm must be \"sha256\"");

  bool is_signed = !TRY(settings.flag("skip_signature")), hashed = !TRY(settings.flag("unsigned_payload"));
  bool payer = TRY(settings.flag("request_payer"));
  if (express && is_signed) access.credentials = session_credentials(bucket.url, access, cloud);
  cloud.sign = [=, access = std::move(access)](HttpRequest& request) -> Result<> {
    if (payer) request.headers.emplace_back("x-amz-request-payer", "requester");
    bool whole = request.method == "PUT" && !request.body.empty() && !request.url.contains('?');
    if (checksum && whole) request.headers.emplace_back("x-amz-checksum-sha256", to_base64(sha256(request.body)));
    if (!is_signed) return {};
    auto credential = access.credentials();
    if (!credential) return fail(kInternal, "Failed to get AWS credentials: " + credential.error().display());
    if (express) request.headers.emplace_back("x-amz-s3session-token", std::exchange(credential->token, {}));
    sign_aws(request, *credential, access.region, express ? "s3express" : "s3",
             hashed ? to_hex(sha256(request.body)) : "UNSIGNED-PAYLOAD", std::chrono::system_clock::now());
    return {};
  };
  return std::make_shared<const ObjectStore>(make_bucket_store(std::move(bucket), std::move(cloud)), options,
                                             std::move(manifest_store));
}

// Parses "ddbTableName=…". Not decoded, since valid table names need no escapes.
Result<std::string> name_of_manifest_store(std::string_view query) {
  std::vector<std::string_view> pairs;
  for (; !query.empty(); query.remove_prefix(std::min(query.find('&'), query.size() - 1) + 1))
    if (auto one = query.substr(0, query.find('&')); !one.empty()) pairs.push_back(one);
  auto name = pairs.size() == 1 ? pairs[0].substr(0, pairs[0].find('=')) : "";
  if (name != "ddbTableName" || pairs[0].find_first_of("%+") != std::string_view::npos)
    return fail(kInvalidInput, "`s3+ddb://` scheme and expects exactly one query `ddbTableName`");
  std::string table(pairs[0].substr(std::min(name.size() + 1, pairs[0].size())));
  if (table.empty()) return fail(kInvalidInput, "`s3+ddb://` scheme requires non empty dynamodb table name");
  return table;
}

}  // namespace

Result<ObjectStorePtr> connect_s3(const Url& place, const StoreOptions& options) { return connect(place, options, {}); }

Result<ObjectStorePtr> connect_s3_with_manifest_store(const Url& place, const StoreOptions& options) {
  std::string table = TRY(name_of_manifest_store(place.query));
  auto manifest_store_of = [&](const CloudOptions& cloud,
                               const Access& access) -> Result<std::shared_ptr<ExternalManifestStore>> {
    auto given = options.storage_options.find("dynamodb_endpoint");
    std::string endpoint = given != options.storage_options.end()
                               ? given->second
                               : std::string(environment("DYNAMODB_ENDPOINT").value_or(""));
    if (endpoint.empty()) {
      TRY(check_region(access.region));
      endpoint = fmt::format("https://dynamodb.{}.{}", access.region, kService);
    }
    // The HTTP client allows plain HTTP only to this machine, unless the settings allow more.
    endpoint = TRY(endpoint_of(std::move(endpoint), true));
    return open_dynamo_manifest_store({table, access.region, endpoint, access.credentials, cloud.http, cloud.retries});
  };
  return connect(place, options, manifest_store_of);
}

}  // namespace tamber
