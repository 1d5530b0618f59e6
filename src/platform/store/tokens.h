// OAuth 2 bearer tokens.
#pragma once

#include <chrono>
#include <optional>

#include "platform/store/cloud.h"

namespace tamber::platform {

struct AccessToken {
  std::string text;
  std::optional<std::chrono::system_clock::time_point> expires;
};

// Returns the token to send. Thread-safe; may wait for a service.
using TokenSource = std::function<Result<std::string>()>;

inline TokenSource fixed_token(std::string text) {
  return [text = std::move(text)] { return text; };
}

// Caches the token of `source`. Refreshes it some minutes before it expires; other threads wait for that.
TokenSource cached_token(std::function<Result<AccessToken>()> source);

// Requests a token from an OAuth 2 service. Errors name the service by `whose`, and never quote its response in full.
// `http`: nullopt for services of this machine, which are reached directly and without encryption.
Result<AccessToken> ask_for_token(const HttpRequest& request, std::string_view whose, std::optional<HttpOptions> http);

// Adds the header "Authorization: Bearer …".
SignRequest bearer(TokenSource tokens);

}  // namespace tamber::platform
