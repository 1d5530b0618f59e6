// Internal helpers of the AWS credential sources.
#pragma once

#include "platform/store/aws.h"

namespace tamber::platform {

// nullopt: try the next source. An error: this source is configured, but has no usable credential.
using FoundCredential = Result<std::optional<AwsCredential>>;

std::string variable(std::string_view name);  // empty when it is not set
std::optional<std::string> read_file(const std::string& name);
std::string trimmed(std::string_view text);
std::unexpected<Error> unusable(std::string why);

FoundCredential credential_of(std::string id, std::string secret, std::string token);
// Parses the JSON object ("AccessKeyId", …) that services and programs return. `whose` names them in errors.
FoundCredential credential_of_json(const std::string& text, const std::string& whose);

FoundCredential credential_from_environment();
FoundCredential credential_from_container();
FoundCredential credential_from_machine();
// How to reach the services that exchange a credential for another one.
struct TokenServices {
  std::optional<std::string> region;  // nullopt: the default region
  HttpOptions http;
};

// Exchanges the web identity token in `file` for a credential of `role`. nullopt if either is empty.
FoundCredential credential_from_web_identity(const std::string& file, const std::string& role,
                                             const std::string& session, const TokenServices& services);

// aws_profile.cc: the profile in ~/.aws that AWS_PROFILE names.
FoundCredential credential_from_profile(const TokenServices& services);
std::string region_of_profile();  // empty if the profile has none
bool is_profile_missing();        // whether AWS_PROFILE names one that is in no file

// Gets a role's credential from the token service (STS). The request is signed with `as`, or has a web identity token
// in `proof`.
FoundCredential assume_role(const std::string& action, const std::string& role, const std::string& session,
                            const std::string& proof, const std::optional<AwsCredential>& as,
                            const TokenServices& services);

}  // namespace tamber::platform
