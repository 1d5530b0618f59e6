/*
 * Signs an HTTP request for AWS in place. The URL is taken apart, the date, payload hash and
 * session token are added as headers, and a canonical text of the whole request is hashed and
 * signed with a key derived from the secret. Headers that are already there are signed too, so the
 * caller must set them first and change nothing afterwards. Start each attempt from an unsigned
 * request, as headers are appended and never replaced.
 */
#include "platform/store/aws.h"

#include <time.h>

#include <algorithm>

#include "platform/base/ascii.h"
#include "platform/http/crypto.h"

namespace tamber::platform {

void sign_aws(HttpRequest& request, const AwsCredential& credential, std::string_view region, std::string_view service,
              const std::string& payload, std::chrono::system_clock::time_point now) {
  time_t seconds = std::chrono::system_clock::to_time_t(now);
  tm utc{};
  gmtime_r(&seconds, &utc);
  char moment[32];
  strftime(moment, sizeof moment, "%Y%m%dT%H%M%SZ", &utc);
  // The first eight characters are the date: 20240131 of 20240131T120000Z.
  std::string day(moment, 8);

  std::string_view url = request.url;
  // Needs a URL with a scheme. The host then ends at the first / or ?, so a URL without a path
  // works too.
  url.remove_prefix(url.find("://") + 3);
  std::string_view host = url.substr(0, url.find_first_of("/?"));
  url.remove_prefix(host.size());
  std::string_view path = url.substr(0, url.find('?'));
  std::string_view query = url.substr(std::min(path.size() + 1, url.size()));
  // The Host header omits the default port.
  if (request.url.starts_with("https:") && host.ends_with(":443")) host.remove_suffix(4);
  if (request.url.starts_with("http:") && host.ends_with(":80")) host.remove_suffix(3);

  request.headers.emplace_back("x-amz-date", moment);
  request.headers.emplace_back("x-amz-content-sha256", payload);
  if (!credential.token.empty()) request.headers.emplace_back("x-amz-security-token", credential.token);

  std::vector<std::string> parameters;
  while (!query.empty()) {
    std::string parameter(query.substr(0, query.find('&')));
    query.remove_prefix(std::min(parameter.size() + 1, query.size()));
    // A parameter without a value is signed with an empty one: acl becomes acl=.
    if (!parameter.contains('=')) parameter += '=';
    parameters.push_back(std::move(parameter));
  }
  std::ranges::sort(parameters);
  std::string sorted_query;
  for (const auto& parameter : parameters) sorted_query += (sorted_query.empty() ? "" : "&") + parameter;

  HttpHeaders headers{{"host", std::string(host)}};
  // Names go in lower case, and sorted below, into both the header lines and the list of signed
  // names; the two must agree.
  for (const auto& [name, value] : request.headers) headers.emplace_back(ascii_lower(name), value);
  std::ranges::sort(headers);
  std::string header_lines, names;
  for (const auto& [name, value] : headers) {
    header_lines += name + ":" + value + "\n";
    names += (names.empty() ? "" : ";") + name;
  }

  std::string canonical = request.method + "\n" + std::string(path.empty() ? "/" : path) + "\n" + sorted_query + "\n" +
                          header_lines + "\n" + names + "\n" + payload;
  std::string scope = day + "/" + std::string(region) + "/" + std::string(service) + "/aws4_request";
  std::string text =
      std::string("AWS4-HMAC-SHA256\n") + moment + "\n" + scope + "\n" + to_hex(sha256(bytes_of(canonical)));
  // Each step's result is the key of the next, so the final key holds for one day, region and
  // service.
  Digest key = hmac_sha256(bytes_of("AWS4" + credential.secret), day);
  for (std::string_view part : {region, service, std::string_view("aws4_request")}) key = hmac_sha256(key, part);
  request.headers.emplace_back("Authorization", "AWS4-HMAC-SHA256 Credential=" + credential.key_id + "/" + scope +
                                                    ", SignedHeaders=" + names +
                                                    ", Signature=" + to_hex(hmac_sha256(key, text)));
}

}  // namespace tamber::platform
