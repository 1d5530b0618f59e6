// Connects to buckets of Google Cloud Storage, through its S3-compatible protocol.
#include <fmt/format.h>

#include <fstream>
#include <iterator>

#include "platform/base/environment.h"
#include "platform/http/crypto.h"
#include "platform/store/bucket.h"
#include "platform/store/json_text.h"
#include "platform/store/tokens.h"
#include "tamber-core/error.h"
#include "tamber-io/cloud.h"

namespace tamber {
namespace {

constexpr std::string_view kScope = "https://www.googleapis.com/auth/devstorage.full_control";
constexpr std::string_view kTokens = "https://oauth2.googleapis.com/token";

using Json = nlohmann::json;

Result<Json> read_key(const std::string& contents) {
  Json json = parse_untrusted_json(contents);
  if (!json.is_object()) return fail(kIo, "the Google credentials are no JSON object");
  return json;
}

Result<std::string> read_file(const std::string& name) {
  std::ifstream file(name);
  std::string contents(std::istreambuf_iterator<char>(file), {});
  if (!file) return fail(kIo, "the Google credentials cannot be read from " + name);
  return contents;
}

Result<AccessToken> ask(const std::string& url, const std::string& form, const HttpOptions& http) {
  return ask_for_token({.method = "POST",
                        .url = url,
                        .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                        .body = bytes_of(form)},
                       "Google", http);
}

// A service account authenticates with a signed JWT, a user with the refresh token of the login.
TokenSource tokens_of(const Json& key, const HttpOptions& http) {
  std::string url = text_in(key, "token_uri");
  if (url.empty()) url = kTokens;
  if (text_in(key, "type") == "authorized_user")
    return cached_token([=]() -> Result<AccessToken> {
      return ask(url,
                 fmt::format("grant_type=refresh_token&client_id={}&client_secret={}&refresh_token={}",
                             percent_encode(text_in(key, "client_id")), percent_encode(text_in(key, "client_secret")),
                             percent_encode(text_in(key, "refresh_token"))),
                 http);
    });
  return cached_token([=]() -> Result<AccessToken> {
    int64_t now = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
    Json head{{"alg", "RS256"}, {"typ", "JWT"}, {"kid", text_in(key, "private_key_id")}};
    Json claims{
        {"iss", text_in(key, "client_email")}, {"scope", kScope}, {"aud", url}, {"iat", now}, {"exp", now + 3600}};
    std::string signed_text = to_base64(bytes_of(head.dump()), true) + "." + to_base64(bytes_of(claims.dump()), true);
    std::string signature = TRY(sign_rsa_sha256(text_in(key, "private_key"), signed_text));
    return ask(url,
               "grant_type=urn%3Aietf%3Aparams%3Aoauth%3Agrant-type%3Ajwt-bearer&assertion=" + signed_text + "." +
                   to_base64(bytes_of(signature), true),
               http);
  });
}

// Tokens of the machine that this runs on, from its metadata server.
TokenSource machine_tokens() {
  std::string host(environment("GCE_METADATA_HOST").value_or("metadata.google.internal"));
  HttpRequest request{.url = fmt::format("http://{}/computeMetadata/v1/instance/service-accounts/default/token", host),
                      .headers = {{"Metadata-Flavor", "Google"}}};
  return cached_token([request] { return ask_for_token(request, "Google", {}); });
}

}  // namespace

Result<ObjectStorePtr> connect_google(const Url& place, const StoreOptions& options) {
  CloudSettings settings(options, "google_");
  CloudOptions cloud = TRY(settings.connection());
  std::string endpoint = "https://storage.googleapis.com";

  std::optional<Json> key;
  if (auto given = settings.get("service_account_key"))
    key = TRY(read_key(*given));
  else if (auto path = settings.get("service_account", {"service_account_path", "application_credentials"}))
    key = TRY(read_key(TRY(read_file(*path))));
  else if (auto home = environment("HOME"))
    if (auto left = read_file(std::string(*home) + "/.config/gcloud/application_default_credentials.json"))
      key = TRY(read_key(*left));

  // Keys for test servers may have the server's URL, and disable OAuth.
  if (key && !text_in(*key, "gcs_base_url").empty()) endpoint = text_in(*key, "gcs_base_url");
  endpoint = TRY(endpoint_of(std::move(endpoint), cloud.http.allow_http));

  auto token = options.storage_options.find("google_storage_token");
  if (token != options.storage_options.end())
    cloud.sign = bearer(fixed_token(token->second));
  else if (auto from_environment = environment("GOOGLE_STORAGE_TOKEN"))
    cloud.sign = bearer(fixed_token(std::string(*from_environment)));
  else if (key && key->value("disable_oauth", Json(false)) == Json(true))
    cloud.sign = nullptr;
  else
    cloud.sign = bearer(key ? tokens_of(*key, cloud.http) : machine_tokens());

  std::pair<std::string, std::string> only_new{"x-goog-if-generation-match", "0"};
  std::string name = TRY(bucket_of(place));
  BucketOptions bucket{.url = endpoint + "/" + name,
                       .name = name,
                       .create_only = only_new,
                       .copy_only = only_new,
                       .copy_source = "x-goog-copy-source",
                       .removes_many = false};
  if (auto type = settings.get("default_content_type")) bucket.new_object.emplace_back("Content-Type", *type);
  return std::make_shared<const ObjectStore>(make_bucket_store(std::move(bucket), std::move(cloud)), options);
}

}  // namespace tamber
