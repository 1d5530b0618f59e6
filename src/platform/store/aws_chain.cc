// Where AWS credentials are found when nobody names them: each source in its order, until one has some.
#include <fstream>
#include <map>
#include <nlohmann/json.hpp>
#include <sstream>

#include "platform/base/environment.h"
#include "platform/http/crypto.h"
#include "platform/runtime/stop.h"
#include "platform/store/aws.h"
#include "platform/store/cloud.h"

namespace tamber::platform {
namespace {

using Found = Result<std::optional<AwsCredential>>;  // nothing: ask the next source
using Profile = std::map<std::string, std::string>;

// Services of the machine itself answer at once or not at all.
HttpClient& near_services() {
  static auto* client = new HttpClient({.allow_http = true,
                                        .connect_timeout = std::chrono::milliseconds(1000),
                                        .timeout = std::chrono::milliseconds(5000)});
  return *client;
}

std::string variable(std::string_view name) { return std::string(environment(name).value_or("")); }

std::optional<std::string> read_file(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) return std::nullopt;
  std::ostringstream text;
  text << file.rdbuf();
  return std::move(text).str();
}

std::string trimmed(std::string_view text) {
  auto first = text.find_first_not_of(" \t\r\n");
  return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1));
}

// Adds the settings that stand under "[section]".
void read_section(const std::string& file, const std::string& section, Profile& profile) {
  std::istringstream lines(read_file(file).value_or(""));
  bool inside = false;
  for (std::string line; std::getline(lines, line);) {
    std::string text = trimmed(line);
    if (text.empty() || text[0] == '#' || text[0] == ';') continue;
    if (text[0] == '[')
      inside = trimmed(std::string_view(text).substr(1, text.find(']') - 1)) == section;
    else if (auto equals = text.find('='); inside && equals != text.npos)
      profile.emplace(trimmed(text.substr(0, equals)), trimmed(text.substr(equals + 1)));
  }
}

Profile read_profile(const std::string& name) {
  auto place = [](std::string_view setting, std::string_view file) {
    std::string set = variable(setting);
    return set.empty() ? variable("HOME") + "/.aws/" + std::string(file) : set;
  };
  Profile profile;
  read_section(place("AWS_SHARED_CREDENTIALS_FILE", "credentials"), name, profile);
  read_section(place("AWS_CONFIG_FILE", "config"), name == "default" ? name : "profile " + name, profile);
  return profile;
}

std::string profile_name() {
  std::string name = variable("AWS_PROFILE");
  return name.empty() ? "default" : name;
}

std::unexpected<Error> unusable(std::string why) { return fail(kUnauthenticated, "AWS", std::move(why)); }

Found credential_of(std::string id, std::string secret, std::string token) {
  if (id.empty() || secret.empty()) return std::nullopt;
  return AwsCredential{std::move(id), std::move(secret), std::move(token)};
}

// What the services of containers and machines answer.
Found credential_of_json(const std::string& text) {
  auto json = nlohmann::json::parse(text, nullptr, false);
  if (!json.is_object()) return unusable("a credentials service gave an answer that cannot be read");
  auto credential =
      TRY(credential_of(json.value("AccessKeyId", ""), json.value("SecretAccessKey", ""), json.value("Token", "")));
  if (!credential) return unusable("a credentials service gave no credentials");
  if (auto expires = json.value("Expiration", ""); !expires.empty()) credential->expires = parse_moment(expires);
  return credential;
}

// A role's credentials, from the token service. The form is the body, where no log of URLs finds it.
Found assume_role(const std::string& form, const std::optional<AwsCredential>& as) {
  std::string region = default_aws_region().value_or("us-east-1");
  std::string endpoint = variable("AWS_ENDPOINT_URL_STS");
  if (endpoint.empty()) endpoint = "https://sts." + region + ".amazonaws.com";
  HttpClient client({});
  auto request = [&]() -> Result<HttpRequest> {
    HttpRequest made{.method = "POST",
                     .url = endpoint + "/",
                     .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                     .body = bytes_of(form)};
    if (as) sign_aws(made, *as, region, "sts", to_hex(sha256(made.body)), std::chrono::system_clock::now());
    return made;
  };
  auto response = TRY(client.send(request, {.most = 3, .within = std::chrono::seconds(20)}));
  XmlAnswer answer(response.body);
  if (!response.ok()) return unusable("the token service refused the role: " + answer.text("Error/Code"));
  std::string result = form.contains("WebIdentity") ? "AssumeRoleWithWebIdentityResult" : "AssumeRoleResult";
  auto text = [&](const char* name) { return answer.text((result + "/Credentials/" + name).c_str()); };
  auto credential = TRY(credential_of(text("AccessKeyId"), text("SecretAccessKey"), text("SessionToken")));
  if (credential) credential->expires = parse_moment(text("Expiration"));
  return credential;
}

std::string role_form(const std::string& action, const std::string& role, std::string session) {
  if (session.empty()) session = "tamber";
  return "Action=" + action + "&Version=2011-06-15&RoleArn=" + percent_encode(role) +
         "&RoleSessionName=" + percent_encode(session);
}

Found from_environment() {
  return credential_of(variable("AWS_ACCESS_KEY_ID"), variable("AWS_SECRET_ACCESS_KEY"), variable("AWS_SESSION_TOKEN"));
}

Found from_web_identity(const std::string& file, const std::string& role, const std::string& session) {
  if (file.empty() || role.empty()) return std::nullopt;
  auto token = read_file(file);
  if (!token) return unusable("the web identity token cannot be read from " + file);
  return assume_role(
      role_form("AssumeRoleWithWebIdentity", role, session) + "&WebIdentityToken=" + percent_encode(trimmed(*token)),
      {});
}

Found from_profile() {
  Profile profile = read_profile(profile_name());
  auto keys = [](Profile& of) {
    return credential_of(of["aws_access_key_id"], of["aws_secret_access_key"], of["aws_session_token"]);
  };
  if (profile["role_arn"].empty()) return keys(profile);
  if (!profile["web_identity_token_file"].empty())
    return from_web_identity(profile["web_identity_token_file"], profile["role_arn"], profile["role_session_name"]);
  Profile source = read_profile(profile["source_profile"]);
  auto as = TRY(keys(source));
  if (!as) return unusable("the profile's source_profile has no keys");
  std::string form = role_form("AssumeRole", profile["role_arn"], profile["role_session_name"]);
  if (!profile["external_id"].empty()) form += "&ExternalId=" + percent_encode(profile["external_id"]);
  return assume_role(form, as);
}

Found from_container() {
  std::string url = variable("AWS_CONTAINER_CREDENTIALS_FULL_URI");
  if (std::string path = variable("AWS_CONTAINER_CREDENTIALS_RELATIVE_URI"); !path.empty())
    url = "http://169.254.170.2" + path;
  if (url.empty()) return std::nullopt;
  // In the clear only to the machine itself.
  bool near = false;
  for (std::string_view host : {"127.0.0.1", "localhost", "[::1]", "169.254.170.2", "169.254.170.23", "[fd00:ec2::23]"})
    for (char end : {'/', ':'}) near |= url.starts_with("http://" + std::string(host) + end);
  if (!near && !url.starts_with("https://"))
    return unusable("the container's credentials service is not on this machine");
  HttpRequest request{.url = url};
  std::string token = variable("AWS_CONTAINER_AUTHORIZATION_TOKEN");
  if (std::string file = variable("AWS_CONTAINER_AUTHORIZATION_TOKEN_FILE"); !file.empty())
    token = trimmed(read_file(file).value_or(""));
  if (!token.empty()) request.headers.emplace_back("Authorization", token);
  auto response = TRY(near_services().send([&]() -> Result<HttpRequest> { return request; }, {.most = 3}));
  if (!response.ok())
    return unusable("the container's credentials service answered " + std::to_string(response.status));
  return credential_of_json(response.body);
}

// What the machine's metadata service has at a path; nothing where there is no such service.
std::optional<std::string> machine_metadata(const std::string& path) {
  if (variable("AWS_EC2_METADATA_DISABLED") == "true") return std::nullopt;
  std::string place = variable("AWS_EC2_METADATA_SERVICE_ENDPOINT");
  if (place.empty()) place = "http://169.254.169.254";
  auto token = near_services().send({.method = "PUT",
                                     .url = place + "/latest/api/token",
                                     .headers = {{"X-aws-ec2-metadata-token-ttl-seconds", "60"}}});
  if (!token || !token->ok()) return std::nullopt;
  auto found = near_services().send(
      {.url = place + "/latest/meta-data/" + path, .headers = {{"X-aws-ec2-metadata-token", token->body}}});
  if (!found || !found->ok()) return std::nullopt;
  return std::move(found->body);
}

Found from_machine() {
  auto role = machine_metadata("iam/security-credentials/");
  if (!role) return std::nullopt;
  auto found = machine_metadata("iam/security-credentials/" + trimmed(*role));
  return found ? credential_of_json(*found) : std::nullopt;
}

}  // namespace

AwsCredentials default_aws_credentials() {
  return []() -> Result<AwsCredential> {
    auto web_identity = [] {
      return from_web_identity(variable("AWS_WEB_IDENTITY_TOKEN_FILE"), variable("AWS_ROLE_ARN"),
                               variable("AWS_ROLE_SESSION_NAME"));
    };
    for (const std::function<Found()>& source : std::initializer_list<std::function<Found()>>{
             from_environment, from_profile, web_identity, from_container, from_machine})
      if (auto found = TRY(source())) return *std::move(found);
    return unusable("no source has any");
  };
}

std::optional<std::string> default_aws_region() {
  for (std::string_view name : {"AWS_REGION", "AWS_DEFAULT_REGION"})
    if (std::string region = variable(name); !region.empty()) return region;
  if (std::string region = read_profile(profile_name())["region"]; !region.empty()) return region;
  return machine_metadata("placement/region");
}

}  // namespace tamber::platform
