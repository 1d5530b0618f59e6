// Connects to containers of Azure Blob Storage.
#include <fmt/format.h>

#include <fstream>
#include <iterator>

#include "platform/base/environment.h"
#include "platform/base/log.h"
#include "platform/http/crypto.h"
#include "platform/runtime/program.h"
#include "platform/store/azure.h"
#include "platform/store/json_text.h"
#include "platform/store/tokens.h"
#include "tamber-core/error.h"
#include "tamber-io/cloud.h"

namespace tamber {
namespace {

constexpr std::string_view kScope = "https://storage.azure.com";

// Token of a service principal, which authenticates with a secret or with a federated token in a file.
TokenSource principal(const std::string& authority, const std::string& tenant, const std::string& client,
                      std::optional<std::string> secret, std::string token_file, const HttpOptions& http) {
  return cached_token([=]() -> Result<AccessToken> {
    std::string form = fmt::format("grant_type=client_credentials&client_id={}&scope={}%2F.default",
                                   percent_encode(client), percent_encode(kScope));
    if (secret) {
      form += "&client_secret=" + percent_encode(*secret);
    } else {
      std::ifstream file(token_file);
      std::string token(std::istreambuf_iterator<char>(file), {});
      if (!file) return fail(kUnauthenticated, "Azure", "the federated token cannot be read from " + token_file);
      form +=
          "&client_assertion_type=urn%3Aietf%3Aparams%3Aoauth%3Aclient-assertion-type%3Ajwt-bearer"
          "&client_assertion=" +
          percent_encode(token);
    }
    return ask_for_token({.method = "POST",
                          .url = fmt::format("{}/{}/oauth2/v2.0/token", authority, percent_encode(tenant)),
                          .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                          .body = bytes_of(form)},
                         "Azure", http);
  });
}

// Token of the Azure CLI's login (`az login`).
TokenSource command_line_login(const std::optional<std::string>& tenant) {
  std::vector<std::string> command = {"/usr/bin/env", "az",   "account",    "get-access-token",
                                      "--output",     "json", "--resource", std::string(kScope)};
  if (tenant) command.push_back("--tenant=" + *tenant);
  return cached_token([command]() -> Result<AccessToken> {
    auto output = run_program(command, std::chrono::seconds(60));
    if (!output && output.error().is(kCancelled)) return std::unexpected(std::move(output).error());
    auto json = parse_untrusted_json(output.value_or(""));
    std::string token = text_in(json, "accessToken");
    if (token.empty()) return fail(kUnauthenticated, "Azure", "the command line gave no token; use `az login`");
    // Older versions give the expiry only in local time. Their tokens are valid for some minutes at least.
    auto expires = json.find("expires_on");
    auto now = std::chrono::system_clock::now();
    return AccessToken{std::move(token), expires != json.end() && expires->is_number()
                                             ? std::chrono::system_clock::from_time_t(expires->get<int64_t>())
                                             : now + std::chrono::minutes(10)};
  });
}

// Managed identity: the token of the machine or the app service that this runs on.
TokenSource managed_identity(const CloudSettings& settings) {
  auto endpoint = settings.get("msi_endpoint", {"identity_endpoint"});
  for (std::string_view name : {"IDENTITY_ENDPOINT", "MSI_ENDPOINT"})
    if (auto value = environment(name); value && !endpoint) endpoint = *value;
  HttpRequest request;
  std::string header(environment("IDENTITY_HEADER").value_or(""));
  if (endpoint && !header.empty()) {
    request.url = *endpoint + "?api-version=2019-08-01&resource=" + percent_encode(kScope);
    request.headers.emplace_back("X-IDENTITY-HEADER", header);
  } else {
    request.url = endpoint.value_or("http://169.254.169.254/metadata/identity/oauth2/token") +
                  "?api-version=2018-02-01&resource=" + percent_encode(kScope);
    request.headers.emplace_back("Metadata", "true");
  }
  for (auto [name, parameter] : {std::pair("object_id", "object_id"), {"msi_resource_id", "msi_res_id"}})
    if (auto value = settings.get(name)) request.url += fmt::format("&{}={}", parameter, percent_encode(*value));
  if (auto client = settings.get("storage_client_id", {"client_id"}))
    request.url += "&client_id=" + percent_encode(*client);
  return cached_token([request] { return ask_for_token(request, "Azure", {}); });
}

}  // namespace

Result<ObjectStorePtr> connect_azure(const Url& place, const StoreOptions& options) {
  CloudSettings settings(options, "azure_");
  CloudOptions cloud = TRY(settings.connection());
  auto account = settings.get("storage_account_name", {"account_name"});
  auto key = settings.get("storage_account_key",
                          {"storage_access_key", "storage_master_key", "account_key", "access_key", "master_key"});
  auto endpoint = settings.get("storage_endpoint", {"endpoint"});
  if (TRY(settings.flag("storage_use_emulator", {"use_emulator"}))) {
    // The emulator has one well-known account. Its key is not built in here and must come from the settings.
    account = account.value_or("devstoreaccount1");
    endpoint = endpoint.value_or("http://127.0.0.1:10000/" + *account);
    cloud.http.allow_http = true;
    if (!key) return fail(kIo, "the emulator wants the key that its manual names; set azure_storage_account_key");
  }
  if (!account) return fail(kIo, "the storage account is not known; set azure_storage_account_name");
  bool fabric = TRY(settings.flag("use_fabric_endpoint"));
  std::string url =
      TRY(endpoint_of(endpoint.value_or(fmt::format("https://{}.blob.{}", *account,
                                                    fabric ? "fabric.microsoft.com" : "core.windows.net")),
                      cloud.http.allow_http));
  for (std::string_view name :
       {"fabric_token_service_url", "fabric_workload_host", "fabric_session_token", "fabric_cluster_identifier"})
    if (settings.get(name)) log_warning(log_target::kStore, "azure_{} has no effect", name);
  auto container_name = place.host.empty() ? settings.get("container_name") : std::nullopt;
  url += "/" + (container_name ? *container_name : TRY(bucket_of(place)));

  std::string source_query;
  auto tenant = settings.get("storage_tenant_id", {"storage_authority_id", "tenant_id", "authority_id"});
  auto client = settings.get("storage_client_id", {"client_id"});
  auto secret = settings.get("storage_client_secret", {"client_secret"});
  auto token_file = settings.get("federated_token_file");
  std::string authority =
      settings.get("storage_authority_host", {"authority_host"}).value_or("https://login.microsoftonline.com");
  while (authority.ends_with('/')) authority.pop_back();
  if (TRY(settings.flag("skip_signature"))) {
    cloud.sign = nullptr;
  } else if (auto token = settings.get("storage_token", {"bearer_token", "token"})) {
    cloud.sign = bearer(fixed_token(*token));
  } else if (key) {
    auto sign = azure_shared_key(*account, *key);
    if (!sign) return fail(kIo, "the value of azure_storage_account_key is not in Base64");
    cloud.sign = *std::move(sign);
  } else if (auto shared = settings.get("storage_sas_key", {"storage_sas_token", "sas_key", "sas_token"})) {
    if (shared->starts_with('?')) shared->erase(0, 1);
    source_query = "?" + *shared;
    cloud.sign = azure_shared_access(*shared);
  } else if (client && tenant && (secret || token_file)) {
    cloud.sign = bearer(principal(authority, *tenant, *client, secret, token_file.value_or(""), cloud.http));
  } else if (TRY(settings.flag("use_azure_cli"))) {
    cloud.sign = bearer(command_line_login(tenant));
  } else {
    cloud.sign = bearer(managed_identity(settings));
  }
  AzureOptions container{std::move(url), std::move(source_query), settings.get("default_content_type").value_or("")};
  return std::make_shared<const ObjectStore>(make_azure_store(std::move(container), std::move(cloud)), options);
}

}  // namespace tamber
