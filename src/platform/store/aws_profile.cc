// AWS profiles (~/.aws/config and ~/.aws/credentials). A profile has keys, or says where to get them: single sign-on, a
// program (credential_process), or a role that is assumed with another profile's credential.
#include <fcntl.h>
#include <time.h>
#include <unistd.h>

#include <map>
#include <set>
#include <sstream>

#include "platform/http/crypto.h"
#include "platform/runtime/program.h"
#include "platform/store/aws_sources.h"
#include "platform/store/cloud.h"
#include "platform/store/json_text.h"

namespace tamber::platform {
namespace {

using Clock = std::chrono::system_clock;
using Json = nlohmann::json;

using Settings = std::map<std::string, std::string>;

// The variable replaces the whole path, not just the directory.
std::string place_of(std::string_view variable_name, std::string_view file) {
  std::string set = variable(variable_name);
  return set.empty() ? variable("HOME") + "/.aws/" + std::string(file) : set;
}

// Adds the settings of "[section]".
void read_section(const std::string& file, const std::string& section, Settings& settings) {
  // A missing file reads as an empty one, so it adds no settings.
  std::istringstream lines(read_file(file).value_or(""));
  bool inside = false;
  for (std::string line; std::getline(lines, line);) {
    std::string text = trimmed(line);
    if (text.empty() || text[0] == '#' || text[0] == ';') continue;
    // A header switches reading on or off until the next one: in "[profile dev]" the bracket is at
    // 12, so the 11 characters from 1 are compared. Other lines split at their first =, so a value
    // may contain more of them. emplace() keeps a setting that is already there, so whatever is
    // read first wins.
    if (text[0] == '[')
      inside = trimmed(std::string_view(text).substr(1, text.find(']') - 1)) == section;
    else if (auto equals = text.find('='); inside && equals != text.npos)
      settings.emplace(trimmed(text.substr(0, equals)), trimmed(text.substr(equals + 1)));
  }
}

// The credentials file is read first and so wins over the config file. It names a section by the
// bare profile name, while the config file writes "profile dev" for all but the default one. If
// neither file has settings for it, the result is empty.
Settings read_profile(const std::string& name) {
  Settings profile;
  std::string config = place_of("AWS_CONFIG_FILE", "config");
  read_section(place_of("AWS_SHARED_CREDENTIALS_FILE", "credentials"), name, profile);
  read_section(config, name == "default" ? name : "profile " + name, profile);
  // Login settings that several profiles share.
  if (auto session = profile.find("sso_session"); session != profile.end())
    read_section(config, "sso-session " + std::string(session->second), profile);
  return profile;
}

std::string profile_name() {
  std::string name = variable("AWS_PROFILE");
  return name.empty() ? "default" : name;
}

// -- Single sign-on --------------------------------------------------------------------------------------------------

std::string sso_service(const char* variable_name, std::string_view host, const std::string& region) {
  // The region becomes part of the host name, so it must have passed is_aws_region(); from_login()
  // sees to that.
  std::string set = variable(variable_name);
  return set.empty() ? "https://" + std::string(host) + "." + region + ".amazonaws.com" : set;
}

Result<Json> ask(const HttpRequest& request, const HttpOptions& http) {
  HttpClient client(http);
  auto response = TRY(client.send([&]() -> Result<HttpRequest> { return request; },
                                  {.max_retries = 3, .timeout = std::chrono::seconds(20)}));
  Json answer = parse_untrusted_json(response.body);
  // Callers get an object or an error, so they can look up members without checking the type.
  if (response.ok() && answer.is_object()) return answer;
  return unusable("single sign-on answered " + std::to_string(response.status) + " " + text_in(answer, "error") +
                  "; log in again with `aws sso login`");
}

// Always in UTC, as the Z says. login_token() stores it as expiresAt and reads it back at a later
// call.
std::string iso_time_text(Clock::time_point moment) {
  time_t seconds = Clock::to_time_t(moment);
  tm utc{};
  gmtime_r(&seconds, &utc);
  char text[32];
  strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &utc);
  return text;
}

// Replaces a file atomically. Only the owner may read it.
void replace_file(const std::string& name, const std::string& contents) {
  // In the same directory as the target, because rename() replaces a file atomically only within
  // one file system. mkostemp() fills in the X's and creates the file for its owner alone.
  std::string temporary_name = name + ".XXXXXX";
  int file = ::mkostemp(temporary_name.data(), O_CLOEXEC);
  if (file < 0) return;
  // A short write counts as a failure. The temporary file is then deleted and the old one stays as
  // it was; the caller isn't told.
  bool whole = ::write(file, contents.data(), contents.size()) == static_cast<ssize_t>(contents.size());
  ::close(file);
  if (!whole || ::rename(temporary_name.c_str(), name.c_str()) != 0) ::unlink(temporary_name.c_str());
}

// The access token of `aws sso login`, refreshed if it is about to expire. The new one is written back to the login's
// file, because the service no longer accepts the old one.
Result<std::string> login_token(const std::string& login, const std::string& region, const HttpOptions& http) {
  // The AWS command line names the file of a login by the SHA-1 of its session name or start URL,
  // so login must be exactly the text in the profile.
  std::string file = variable("HOME") + "/.aws/sso/cache/" + to_hex(sha1(bytes_of(login))) + ".json";
  Json stored_login = parse_untrusted_json(read_file(file).value_or(""));
  std::string token = text_in(stored_login, "accessToken");
  if (token.empty()) return unusable("nobody is logged in; use `aws sso login`");
  // The five minutes leave time to use the token. At 12:00, one that ends at 12:06 is returned and
  // one that ends at 12:04 is refreshed.
  if (parse_http_time(text_in(stored_login, "expiresAt")) > Clock::now() + std::chrono::minutes(5)) return token;
  std::string refresh = text_in(stored_login, "refreshToken");
  if (refresh.empty()) return unusable("the login has ended; use `aws sso login`");
  std::string body = Json{
      {"clientId", text_in(stored_login, "clientId")},
      {"clientSecret", text_in(stored_login, "clientSecret")},
      {"grantType", "refresh_token"},
      {"refreshToken",
       refresh}}.dump();
  Json renewed = TRY(ask({.method = "POST",
                          .url = sso_service("AWS_ENDPOINT_URL_SSO_OIDC", "oidc", region) + "/token",
                          .headers = {{"Content-Type", "application/json"}},
                          .body = bytes_of(body)},
                         http));
  token = text_in(renewed, "accessToken");
  if (token.empty()) return unusable("single sign-on gave no token; use `aws sso login`");
  auto lifetime = renewed.find("expiresIn");
  // Without a lifetime the token counts as expired at once: it is still returned now, but the next
  // call refreshes it.
  int64_t seconds = lifetime != renewed.end() && lifetime->is_number() ? lifetime->get<int64_t>() : 0;
  // Changes the stored login in place, so that the other members, such as clientId and
  // clientSecret, stay in the file for the next refresh.
  stored_login["accessToken"] = token;
  // The limits, zero and one day, keep an absurd lifetime from overflowing the time: 3600 stays,
  // 100000 becomes 86400.
  stored_login["expiresAt"] =
      iso_time_text(Clock::now() + std::chrono::seconds(std::clamp<int64_t>(seconds, 0, 86'400)));
  // The answer may leave out a new refresh token; the stored one is then kept.
  if (std::string next = text_in(renewed, "refreshToken"); !next.empty()) stored_login["refreshToken"] = next;
  replace_file(file, stored_login.dump());
  return token;
}

// The profile isn't const because [] adds an empty entry for a missing setting. References to
// other entries stay valid, as std::map doesn't move them.
FoundCredential from_login(Settings& profile, const HttpOptions& http) {
  const std::string& region = profile["sso_region"];
  if (!is_aws_region(region)) return unusable("the profile's sso_region is no region");
  // A session name, if there is one, identifies the login; profiles without one use the start URL.
  const std::string& login = profile[profile["sso_session"].empty() ? "sso_start_url" : "sso_session"];
  std::string token = TRY(login_token(login, region, http));
  Json answer = TRY(ask({.url = sso_service("AWS_ENDPOINT_URL_SSO", "portal.sso", region) +
                                "/federation/credentials?role_name=" + percent_encode(profile["sso_role_name"]) +
                                "&account_id=" + percent_encode(profile["sso_account_id"]),
                         .headers = {{"x-amz-sso_bearer_token", token}}},
                        http));
  // If the member is missing, the default is a null value, in which nothing is found, so the check
  // below reports it.
  Json role = answer.value("roleCredentials", Json());
  auto credential =
      TRY(credential_of(text_in(role, "accessKeyId"), text_in(role, "secretAccessKey"), text_in(role, "sessionToken")));
  if (!credential) return unusable("single sign-on gave no credentials");
  auto expires = role.find("expiration");  // in milliseconds
  if (expires != role.end() && expires->is_number())
    credential->expires = Clock::time_point(std::chrono::milliseconds(expires->get<int64_t>()));
  return credential;
}

// -- Profiles --------------------------------------------------------------------------------------------------------

FoundCredential from_program(const std::string& command) {
  // The shell splits the command, so that it may have arguments and quotes. The program gets 60
  // seconds.
  auto output = run_program({"/bin/sh", "-c", command}, std::chrono::seconds(60));
  // Cancelling is passed on unchanged, so that callers can tell it from a program that failed.
  if (!output && output.error().is(kCancelled)) return std::unexpected(std::move(output).error());
  if (!output) return unusable("the profile's credential_process failed: " + output.error().message());
  return credential_of_json(*output, "the profile's credential_process");
}

// An unknown or empty name is an error: the profile has a role but no usable way to get a
// credential for it.
FoundCredential from_named_source(const std::string& name) {
  if (name == "Environment") return credential_from_environment();
  if (name == "EcsContainer") return credential_from_container();
  if (name == "Ec2InstanceMetadata") return credential_from_machine();
  return unusable("the profile's credential_source is not known");
}

// `visited` detects cycles: the profiles that led here through source_profile.
FoundCredential from_profile(const std::string& name, std::set<std::string> visited, const TokenServices& services) {
  Settings profile = read_profile(name);
  auto keys = [&] {
    return credential_of(profile["aws_access_key_id"], profile["aws_secret_access_key"], profile["aws_session_token"]);
  };
  // A profile may be its own source_profile, and assume a role with its own keys.
  if (!visited.insert(name).second) return keys();
  const std::string& role = profile["role_arn"];
  // A role comes before everything else in the profile. Keys next to it are used only if
  // source_profile leads back here.
  if (!role.empty()) {
    const std::string& session = profile["role_session_name"];
    // A web identity needs no other credential, so it is tried before source_profile and
    // credential_source.
    if (const std::string& file = profile["web_identity_token_file"]; !file.empty())
      return credential_from_web_identity(file, role, session, services);
    const std::string& source = profile["source_profile"];
    // visited is copied into the call, with this profile already in it. A source_profile wins over
    // a credential_source.
    auto as =
        TRY(source.empty() ? from_named_source(profile["credential_source"]) : from_profile(source, visited, services));
    // The source may be fine and yet have nothing, which is nullopt. For a role that is an error,
    // because the profile clearly asks for one.
    if (!as) return unusable("the profile that is to take a role has no credentials for it");
    const std::string& id = profile["external_id"];
    return assume_role("AssumeRole", role, session, id.empty() ? "" : "&ExternalId=" + percent_encode(id), as,
                       services);
  }
  // Single sign-on comes before a program, and a program before plain keys. If there are no keys
  // either, the result is nullopt and the chain goes on.
  if (!profile["sso_account_id"].empty()) return from_login(profile, services.http);
  if (const std::string& command = profile["credential_process"]; !command.empty()) return from_program(command);
  return keys();
}

}  // namespace

FoundCredential credential_from_profile(const TokenServices& services) {
  return from_profile(profile_name(), {}, services);
}
// Reads the files again at each call. The result is empty if the profile has no region, which
// default_aws_region() takes as a sign to look further.
std::string region_of_profile() { return read_profile(profile_name())["region"]; }
// True only for a profile that was asked for by name. A missing default profile is normal and not
// worth a mention in the error.
bool is_profile_missing() { return !variable("AWS_PROFILE").empty() && read_profile(profile_name()).empty(); }

}  // namespace tamber::platform
