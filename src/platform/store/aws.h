// Who one is to AWS services, and how requests prove it ("Signature Version 4").
#pragma once

#include <chrono>
#include <optional>

#include "platform/http/client.h"

namespace tamber::platform {

struct AwsCredential {
  std::string key_id;
  std::string secret;
  std::string token = {};  // of a session; empty: none
  std::optional<std::chrono::system_clock::time_point> expires = {};
};

// Gives the credential to sign the next request with. Any thread may call it, and it may wait for a service.
using AwsCredentials = std::function<Result<AwsCredential>()>;

// Adds the headers that prove it. `payload` is the hexadecimal SHA-256 of the body, or "UNSIGNED-PAYLOAD". The query's
// names and values must be encoded.
void sign_aws(HttpRequest& request, const AwsCredential& credential, std::string_view region, std::string_view service,
              const std::string& payload, std::chrono::system_clock::time_point now);

// The first of these that has one: the environment, the profile files, a web identity token, the container's service
// and the machine's.
AwsCredentials default_aws_credentials();
// From the environment or a profile.
std::optional<std::string> default_aws_region();

}  // namespace tamber::platform
