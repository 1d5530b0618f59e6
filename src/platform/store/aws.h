// AWS request signing ("Signature Version 4"), and the default credential chain.
#pragma once

#include <chrono>
#include <optional>

#include "platform/http/client.h"
#include "platform/store/aws_credential.h"

namespace tamber::platform {

// Adds the headers of the signature. `payload` is the hexadecimal SHA-256 of the body, or "UNSIGNED-PAYLOAD". The
// query's names and values must be percent-encoded.
void sign_aws(HttpRequest& request, const AwsCredential& credential, std::string_view region, std::string_view service,
              const std::string& payload, std::chrono::system_clock::time_point now);

// Whether it has only letters, digits and "-". Check regions that come from outside: a region becomes part of the host
// name to which credentials are sent.
bool is_aws_region(std::string_view region);
// From the environment, the profile or the instance metadata service.
std::optional<std::string> default_aws_region();

// Default credential chain: environment, profile files, web identity token, container credentials service, instance
// metadata service. The token service (STS) is called in `region`, otherwise in the default region. `http` is for
// services outside this machine; the others are reached directly.
AwsCredentials default_aws_credentials(std::optional<std::string> region, HttpOptions http);

}  // namespace tamber::platform
