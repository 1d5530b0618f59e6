/*
 * Gets OAuth 2 tokens over HTTP and puts them on requests. A function that fetches a token is
 * wrapped in a cache, and the resulting source is handed to the signer, which asks it again for
 * each request it signs. A failure at any stage is returned up this chain as an error.
 */
#include "platform/store/tokens.h"

#include "platform/store/expiring_cache.h"
#include "platform/store/json_text.h"

namespace tamber::platform {

TokenSource cached_token(std::function<Result<AccessToken>()> source) {
  return [token = cached_until_expiry(std::move(source), std::chrono::minutes(5))]() -> Result<std::string> {
    return TRY(token()).text;
  };
}

Result<AccessToken> ask_for_token(const HttpRequest& request, std::string_view whose, std::optional<HttpOptions> http) {
  auto refused = [&](const std::string& why) { return fail(kUnauthenticated, std::string(whose), why); };
  HttpOptions connection = http.value_or(HttpOptions{.connect_timeout = std::chrono::milliseconds(1000)});
  // Plain HTTP is possible only without `http`, whatever the caller's own options say.
  connection.allow_http = !http;  // that is for the bucket; tokens and secrets are always encrypted
  connection.allow_invalid_certificates = false;
  connection.timeout = std::chrono::seconds(10);
  HttpClient client(std::move(connection));
  auto response = client.send([&]() -> Result<HttpRequest> { return request; }, {.max_retries = 3});
  // Only HTTP errors are reworded to name the service; others pass unchanged.
  if (!response) {
    if (!response.error().is(kHttpError)) return std::unexpected(std::move(response).error());
    return refused(response.error().display());
  }
  auto json = parse_untrusted_json(response->body);
  std::string token = text_in(json, "access_token");
  if (!response->ok() || token.empty())
    return refused("no token, but the answer " + std::to_string(response->status) + " " + text_in(json, "error"));
  // Some services send the number as a string.
  auto given = json.value("expires_in", nlohmann::json(3600));
  // Text without a leading number gives 0, so such a token counts as expired at once.
  int64_t seconds = given.is_string()   ? std::strtoll(given.get<std::string>().c_str(), nullptr, 10)
                    : given.is_number() ? given.get<int64_t>()
                                        : 3600;
  // At most a day: 100000 seconds become 86400, and negative ones 0.
  return AccessToken{std::move(token),
                     std::chrono::system_clock::now() + std::chrono::seconds(std::clamp<int64_t>(seconds, 0, 86'400))};
}

SignRequest bearer(TokenSource tokens) {
  return [tokens = std::move(tokens)](HttpRequest& request) -> Result<> {
    request.headers.emplace_back("Authorization", "Bearer " + TRY(tokens()));
    return {};
  };
}

}  // namespace tamber::platform
