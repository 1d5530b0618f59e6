// AWS credentials.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>

#include "platform/base/error.h"

namespace tamber::platform {

struct AwsCredential {
  std::string key_id;
  std::string secret;
  std::string token = {};  // session token; empty: none
  std::optional<std::chrono::system_clock::time_point> expires = {};
};

// Returns the credential to sign the next request with. Thread-safe; may wait for a service.
using AwsCredentials = std::function<Result<AwsCredential>()>;

}  // namespace tamber::platform
