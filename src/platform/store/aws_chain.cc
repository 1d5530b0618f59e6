// Default AWS credential chain: tries each source in order, until one has a credential.
#include <algorithm>
#include <atomic>
#include <fstream>
#include <sstream>

#include "platform/base/ascii.h"
#include "platform/base/environment.h"
#include "platform/base/log.h"
#include "platform/http/crypto.h"
#include "platform/store/aws_sources.h"
#include "platform/store/cloud.h"
#include "platform/store/json_text.h"

namespace tamber::platform {
namespace {

// Short timeouts: services on this machine answer at once or not at all.
HttpClient& metadata_client() {
  // Never deleted, so that threads still running at exit can use it. Plain HTTP is allowed because
  // the metadata services on the machine are reached that way.
  static auto* client = new HttpClient({.allow_http = true,
                                        .connect_timeout = std::chrono::milliseconds(1000),
                                        .timeout = std::chrono::milliseconds(5000)});
  return *client;
}

}  // namespace

// An unset variable and an empty one are the same to the callers.
std::string variable(std::string_view name) { return std::string(environment(name).value_or("")); }

// nullopt means that the file can't be opened; an empty file gives an empty text.
std::optional<std::string> read_file(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) return std::nullopt;
  std::ostringstream text;
  text << file.rdbuf();
  return std::move(text).str();
}

// In "\tab\n" the first kept character is at 1 and the last at 2, so 2 - 1 + 1 = 2 characters
// stay. Text of white space alone gives "".
std::string trimmed(std::string_view text) {
  auto first = text.find_first_not_of(" \t\r\n");
  return first == text.npos ? "" : std::string(text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1));
}

// For a source that is set up but fails. Such an error ends the chain, while nullopt lets it go on
// to the next source.
std::unexpected<Error> unusable(std::string why) { return fail(kUnauthenticated, "AWS", std::move(why)); }

// Half a key pair counts as none. The session token may be empty, as long-lived keys have none.
FoundCredential credential_of(std::string id, std::string secret, std::string token) {
  if (id.empty() || secret.empty()) return std::nullopt;
  return AwsCredential{std::move(id), std::move(secret), std::move(token)};
}

// Whoever calls this has an answer from a source, so missing keys are an error here and not
// nullopt. The session token is looked up under two names because the services and programs that
// answer don't agree on one.
FoundCredential credential_of_json(const std::string& text, const std::string& whose) {
  auto json = parse_untrusted_json(text);
  std::string token = text_in(json, "Token");
  if (token.empty()) token = text_in(json, "SessionToken");
  auto credential = TRY(credential_of(text_in(json, "AccessKeyId"), text_in(json, "SecretAccessKey"), token));
  if (!credential) return unusable(whose + " gave no credentials");
  if (auto expires = text_in(json, "Expiration"); !expires.empty()) credential->expires = parse_http_time(expires);
  return credential;
}

// The parameters go into the body, so that they don't appear in logs of URLs.
FoundCredential assume_role(const std::string& action, const std::string& role, const std::string& session,
                            const std::string& proof, const std::optional<AwsCredential>& as,
                            const TokenServices& services) {
  // A region given by the caller wins. Finding the default may ask the metadata service, so that
  // is done only without one.
  std::string region = services.region ? *services.region : default_aws_region().value_or("us-east-1");
  std::string endpoint = variable("AWS_ENDPOINT_URL_STS");
  if (endpoint.empty()) endpoint = "https://sts." + region + ".amazonaws.com";
  // proof is appended as it is: it must be empty, or start with & and have its value
  // percent-encoded already.
  std::string form = "Action=" + action + "&Version=2011-06-15&RoleArn=" + percent_encode(role) +
                     "&RoleSessionName=" + percent_encode(session.empty() ? "tamber" : session) + proof;
  HttpClient client(services.http);
  // Builds and signs the request anew at each call, so that the signature has the current time and
  // no headers of an earlier attempt.
  auto request = [&]() -> Result<HttpRequest> {
    HttpRequest post{.method = "POST",
                     .url = endpoint + "/",
                     .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                     .body = bytes_of(form)};
    // Without a credential the request goes out unsigned; for a web identity, the token in proof
    // takes the place of the signature.
    if (as) sign_aws(post, *as, region, "sts", to_hex(sha256(post.body)), std::chrono::system_clock::now());
    return post;
  };
  auto response = TRY(client.send(request, {.max_retries = 3, .timeout = std::chrono::seconds(20)}));
  // Parsed before the status is checked, because the reason for a refusal is in the body as well.
  XmlAnswer answer(response.body);
  if (!response.ok()) return unusable("the token service refused the role: " + answer.text("Error/Code"));
  // The action is part of the element names: AssumeRole gives
  // AssumeRoleResult/Credentials/AccessKeyId.
  auto text = [&](const char* name) { return answer.text((action + "Result/Credentials/" + name).c_str()); };
  auto credential = TRY(credential_of(text("AccessKeyId"), text("SecretAccessKey"), text("SessionToken")));
  if (!credential) return unusable("the token service gave no credentials");
  credential->expires = parse_http_time(text("Expiration"));
  return credential;
}

FoundCredential credential_from_environment() {
  return credential_of(variable("AWS_ACCESS_KEY_ID"), variable("AWS_SECRET_ACCESS_KEY"), variable("AWS_SESSION_TOKEN"));
}

FoundCredential credential_from_web_identity(const std::string& file, const std::string& role,
                                             const std::string& session, const TokenServices& services) {
  // Both settings are needed to use this source; with one missing, the chain goes on. Once both
  // are set, an unreadable file is an error.
  if (file.empty() || role.empty()) return std::nullopt;
  auto token = read_file(file);
  if (!token) return unusable("the web identity token cannot be read from " + file);
  // The file is read at each call, so a token that was replaced meanwhile is picked up. Trimming
  // keeps a line break at its end from being encoded into the token.
  return assume_role("AssumeRoleWithWebIdentity", role, session, "&WebIdentityToken=" + percent_encode(trimmed(*token)),
                     {}, services);
}

namespace {

// Reads a path of the instance metadata service (IMDSv2); nullopt if there is none. An error: it is there, but fails.
Result<std::optional<std::string>> machine_metadata(const std::string& path) {
  // Only the exact text "true" turns the service off.
  if (variable("AWS_EC2_METADATA_DISABLED") == "true") return std::nullopt;
  std::string place = variable("AWS_EC2_METADATA_SERVICE_ENDPOINT");
  if (place.empty()) place = "http://169.254.169.254";
  // Retry only if it has answered before. On other machines, finding out that there is none must be quick.
  static std::atomic<bool> is_there = false;
  auto ask = [](const HttpRequest& request) {
    return metadata_client().send([&]() -> Result<HttpRequest> { return request; },
                                  {.max_retries = is_there ? 5u : 0u});
  };
  // No response at all isn't a failure here: it is what a machine without the service looks like.
  // Only a status of 500 or more says that the service is there and in trouble.
  auto failed = [](const Result<HttpResponse>& response) { return response && response->status >= 500; };
  auto unusable_after = [](const HttpResponse& response) {
    return unusable("the machine's metadata service answered " + std::to_string(response.status));
  };
  // IMDSv2 wants a token from a PUT request first, and that token as a header of the request for
  // the data. It is valid for 60 seconds and fetched anew at each call.
  auto token = ask({.method = "PUT",
                    .url = place + "/latest/api/token",
                    .headers = {{"X-aws-ec2-metadata-token-ttl-seconds", "60"}}});
  if (failed(token)) return unusable_after(*token);
  if (!token || !token->ok()) return std::nullopt;
  // Set before the second request, which may thus already retry up to five times. It stays set for
  // the life of the process, for all threads.
  is_there = true;
  auto response =
      ask({.url = place + "/latest/meta-data/" + path, .headers = {{"X-aws-ec2-metadata-token", token->body}}});
  if (failed(response)) return unusable_after(*response);
  if (!response || !response->ok()) return std::nullopt;
  return std::move(response->body);
}

}  // namespace

// The relative address wins if both variables are set. With neither, there is no such service and
// the chain goes on.
FoundCredential credential_from_container() {
  std::string url = variable("AWS_CONTAINER_CREDENTIALS_FULL_URI");
  if (std::string path = variable("AWS_CONTAINER_CREDENTIALS_RELATIVE_URI"); !path.empty())
    url = "http://169.254.170.2" + path;
  if (url.empty()) return std::nullopt;
  // Allow plain HTTP only to this machine.
  bool near = false;
  for (std::string_view host : {"127.0.0.1", "localhost", "[::1]", "169.254.170.2", "169.254.170.23", "[fd00:ec2::23]"})
    for (char end : {'/', ':'}) near |= url.starts_with("http://" + std::string(host) + end);
  if (!near && !url.starts_with("https://"))
    return unusable("the container's credentials service is not on this machine");
  HttpRequest request{.url = url};
  std::string token = variable("AWS_CONTAINER_AUTHORIZATION_TOKEN");
  // The file wins over the variable and is read at each call, so that a token that changes while
  // the process runs is picked up.
  if (std::string file = variable("AWS_CONTAINER_AUTHORIZATION_TOKEN_FILE"); !file.empty())
    token = trimmed(read_file(file).value_or(""));
  if (!token.empty()) request.headers.emplace_back("Authorization", token);
  // The variables say that the service exists, so it is retried from the start, and no answer is
  // an error, unlike in machine_metadata().
  auto response = TRY(metadata_client().send([&]() -> Result<HttpRequest> { return request; }, {.max_retries = 3}));
  if (!response.ok())
    return unusable("the container's credentials service answered " + std::to_string(response.status));
  return credential_of_json(response.body, "the container's credentials service");
}

// Takes two requests: the directory's path answers with the name of the machine's role, and that
// name, trimmed, completes the path of its credential. nullopt from either means that the machine
// has none to give.
FoundCredential credential_from_machine() {
  auto role = TRY(machine_metadata("iam/security-credentials/"));
  if (!role) return std::nullopt;
  auto found = TRY(machine_metadata("iam/security-credentials/" + trimmed(*role)));
  return found ? credential_of_json(*found, "the machine's metadata service") : std::nullopt;
}

AwsCredentials default_aws_credentials(std::optional<std::string> region, HttpOptions http) {
  http.allow_http = false;  // that is for the bucket; tokens and secrets are always encrypted
  http.allow_invalid_certificates = false;
  // Nothing is looked up until the function is called, and each call goes through the chain again;
  // no credential is kept here. The function owns its settings, so it may outlive the caller's.
  return [services = TokenServices{std::move(region), std::move(http)}]() -> Result<AwsCredential> {
    const std::function<FoundCredential()> sources[] = {
        credential_from_environment,
        [&] { return credential_from_profile(services); },
        [&] {
          return credential_from_web_identity(variable("AWS_WEB_IDENTITY_TOKEN_FILE"), variable("AWS_ROLE_ARN"),
                                              variable("AWS_ROLE_SESSION_NAME"), services);
        },
        credential_from_container,
        credential_from_machine,
    };
    // The first credential wins. TRY returns at the first error, so a source that is set up but
    // broken isn't silently replaced by a later one with other rights.
    for (const auto& source : sources)
      if (auto found = TRY(source())) return *std::move(found);
    return unusable(is_profile_missing() ? "no source has any, and there is no profile with the name in AWS_PROFILE"
                                         : "no source has any");
  };
}

// us-east-1 passes. A dot, slash or colon doesn't, as it could turn the host name built from the
// region into another one. Empty text is no region either.
bool is_aws_region(std::string_view region) {
  return !region.empty() &&
         std::ranges::all_of(region, [](char c) { return is_ascii_letter(c) || is_digit(c) || c == '-'; });
}

std::optional<std::string> default_aws_region() {
  // Warns about a name that is set but malformed, and then lets the next place be tried. An empty
  // one is passed over silently.
  auto is_usable = [](const std::string& region, std::string_view whose) {
    if (!region.empty() && !is_aws_region(region)) log_warning(log_target::kStore, "{} names no region of AWS", whose);
    return is_aws_region(region);
  };
  for (std::string_view name : {"AWS_REGION", "AWS_DEFAULT_REGION"})
    if (std::string region = variable(name); is_usable(region, name)) return region;
  if (std::string region = region_of_profile(); is_usable(region, "the profile")) return region;
  // Comes last because it may have to wait for the network. An error counts as no region here,
  // since a region is optional for the caller.
  auto found = machine_metadata("placement/region");
  std::string region = trimmed(found ? found->value_or("") : "");
  return is_usable(region, "the machine's metadata service") ? std::optional(region) : std::nullopt;
}

}  // namespace tamber::platform
