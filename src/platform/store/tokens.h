// Bearer tokens of services that speak OAuth 2.
#pragma once

#include <chrono>
#include <optional>

#include "platform/store/cloud.h"

namespace tamber::platform {

struct Token {
  std::string text;
  std::optional<std::chrono::system_clock::time_point> expires;
};

// Gives the token to send. Any thread may call it, and it may wait for a service.
using Tokens = std::function<Result<std::string>()>;

inline Tokens fixed_token(std::string text) {
  return [text = std::move(text)] { return text; };
}

// Asks `source` for a new one some minutes before the old one expires. One asks, others wait for him.
Tokens cached(std::function<Result<Token>()> source);

// The token that a service answers with. `whose` names it in errors, which never have more of the answer.
Result<Token> ask_for_token(const HttpRequest& request, std::string_view whose, bool allow_http = false);

// "Authorization: Bearer …".
SignRequest bearer(Tokens tokens);

}  // namespace tamber::platform
