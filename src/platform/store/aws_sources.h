// What the sources of AWS credentials share. Only they include this.
#pragma once

#include "platform/store/aws.h"

namespace tamber::platform {

// Nothing: ask the next source. An error: this one should have some, and has not.
using FoundCredential = Result<std::optional<AwsCredential>>;

std::string variable(std::string_view name);  // empty when it is not set
std::optional<std::string> read_file(const std::string& name);
std::string trimmed(std::string_view text);
std::unexpected<Error> unusable(std::string why);

FoundCredential credential_of(std::string id, std::string secret, std::string token);
// What services and programs answer: an object with "AccessKeyId" and so on. `whose` stands in errors.
FoundCredential credential_of_json(const std::string& text, const std::string& whose);

FoundCredential credential_from_environment();
FoundCredential credential_from_container();
FoundCredential credential_from_machine();
// Where the token service is asked; nothing: in the default region.
using TokenRegion = std::optional<std::string>;

// By a token in a file. Nothing when there is no file or no role.
FoundCredential credential_from_web_identity(const std::string& file, const std::string& role,
                                             const std::string& session, const TokenRegion& region);

// aws_profile.cc: the files that the command line keeps, for the profile that the environment names.
FoundCredential credential_from_profile(const TokenRegion& region);
std::string region_of_profile();  // empty when it says none

// Another role's credential, from the token service, for who has one or a web identity's token.
FoundCredential assume_role(const std::string& action, const std::string& role, const std::string& session,
                            const std::string& proof, const std::optional<AwsCredential>& as,
                            const TokenRegion& region);

}  // namespace tamber::platform
