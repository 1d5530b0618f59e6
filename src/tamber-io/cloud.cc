#include "tamber-io/cloud.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/base/environment.h"
#include "tamber-core/duration.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

constexpr CloudStore kStores[] = {
    {"s3", connect_s3}, {"s3+ddb", connect_s3_with_manifest_store}, {"az", connect_azure}, {"gs", connect_google}};

}  // namespace

std::span<const CloudStore> cloud_stores() { return kStores; }

Result<std::string> bucket_of(const Url& place) {
  if (!place.host.empty()) return place.host;
  return fail(kInvalidInput, "Could not parse bucket from url: " + without_secrets(place.text()));
}

Result<std::string> endpoint_of(std::string url, bool allow_http) {
  auto parsed = Url::parse(url);
  if (!parsed || (parsed->scheme != "https" && parsed->scheme != "http"))
    return fail(kIo, fmt::format("the endpoint {} must begin with https:// or http://", without_secrets(url)));
  if (parsed->scheme == "http" && !allow_http)
    return fail(kIo, "the endpoint is reached without encryption; set allow_http to \"true\" to allow that");
  while (url.ends_with('/')) url.pop_back();
  return url;
}

std::optional<std::string> CloudSettings::given(std::string_view name,
                                                std::initializer_list<std::string_view> others) const {
  std::vector<std::string_view> names(others);
  names.insert(names.begin(), name);
  for (std::string_view one : names)
    for (const std::string& full : {prefix_ + std::string(one), std::string(one)})
      for (const auto& [key, value] : options_.storage_options)
        if (equal_ignoring_case(key, full)) return value;
  return std::nullopt;
}

std::optional<std::string> CloudSettings::from_environment(std::string_view name,
                                                           std::initializer_list<std::string_view> others) const {
  std::vector<std::string_view> names(others);
  names.insert(names.begin(), name);
  for (std::string_view one : names) {
    if (auto value = environment(ascii_upper(prefix_ + std::string(one)))) return std::string(*value);
  }
  return std::nullopt;
}

std::optional<std::string> CloudSettings::get(std::string_view name,
                                              std::initializer_list<std::string_view> others) const {
  auto value = given(name, others);
  return value ? value : from_environment(name, others);
}

Result<bool> CloudSettings::flag(std::string_view name, std::initializer_list<std::string_view> others) const {
  auto found = given(name, others);
  if (!found) found = from_environment(name);
  std::string value = ascii_lower(found.value_or("false"));
  for (std::string_view yes : {"1", "true", "on", "yes", "y"})
    if (value == yes) return true;
  for (std::string_view no : {"0", "false", "off", "no", "n"})
    if (value == no) return false;
  return fail(kIo, fmt::format("the value of {}{} is neither true nor false", prefix_, name));
}

Result<CloudOptions> CloudSettings::connection() const {
  CloudOptions options;
  HttpOptions& http = options.http;
  http.allow_http = TRY(flag("allow_http"));
  http.allow_invalid_certificates = TRY(flag("allow_invalid_certificates"));
  auto time = [&](std::string_view name) -> Result<std::optional<std::chrono::milliseconds>> {
    auto text = get(name);
    if (!text) return std::nullopt;
    auto parsed = parse_duration(*text);
    if (!parsed) return fail(kIo, fmt::format("the value of {}{} is no duration like \"30s\"", prefix_, name));
    return std::chrono::ceil<std::chrono::milliseconds>(
        std::min<std::chrono::nanoseconds>(*parsed, std::chrono::hours(24 * 365)));
  };
  http.timeout = TRY(time("timeout"));
  http.connect_timeout = TRY(time("connect_timeout")).value_or(http.connect_timeout);
  http.pool_idle_timeout = TRY(time("pool_idle_timeout")).value_or(http.pool_idle_timeout);
  if (auto idle = get("pool_max_idle_per_host")) {
    if (idle->empty() || !std::ranges::all_of(*idle, is_digit))
      return fail(kIo, fmt::format("the value of {}pool_max_idle_per_host is no number", prefix_));
    http.pool_max_idle = std::strtoull(idle->c_str(), nullptr, 10);
  }
  http.user_agent = get("user_agent").value_or(http.user_agent);
  http.proxy_url = get("proxy_url").value_or("");
  http.proxy_excludes = get("proxy_excludes").value_or("");
  http.proxy_ca_certificate = get("proxy_ca_certificate").value_or("");
  options.retries = {.max_retries = options_.number("client_max_retries", 10),
                     .timeout = std::chrono::seconds(
                         std::min<uint64_t>(options_.number("client_retry_timeout", 180), 365 * 24 * 3600))};
  return options;
}

}  // namespace tamber
