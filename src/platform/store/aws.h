// How requests prove who one is to AWS services ("Signature Version 4"), and where that is found.
#pragma once

#include <chrono>
#include <optional>

#include "platform/http/client.h"
#include "platform/store/aws_credential.h"

namespace tamber::platform {

// Adds the headers that prove it. `payload` is the hexadecimal SHA-256 of the body, or "UNSIGNED-PAYLOAD". The query's
// names and values must be encoded.
void sign_aws(HttpRequest& request, const AwsCredential& credential, std::string_view region, std::string_view service,
              const std::string& payload, std::chrono::system_clock::time_point now);

// Whether it has only letters, digits and "-". A region becomes part of the names of hosts that are sent secrets, and
// some of those who name it can be anybody.
bool is_aws_region(std::string_view region);
// From the environment, a profile or the machine's service.
std::optional<std::string> default_aws_region();

// The first of these that has one: the environment, the profile files, a web identity token, the container's service
// and the machine's. The token service is that of `region`, else of the default one.
AwsCredentials default_aws_credentials(std::optional<std::string> region = {});

}  // namespace tamber::platform
