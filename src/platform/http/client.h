// HTTP requests, through libcurl and GnuTLS.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/error.h"

namespace tamber::platform {

// No answer: the connection failed, broke off or took too long. The subject is the host. A later attempt may succeed.
inline constexpr ErrorKind kHttpError{"Http", "{subject}: {message}", ErrorDomain::System};

// No answer either, but a later attempt would end the same way: the certificate is not trusted, the URL is none.
inline constexpr ErrorKind kHttpImpossible{"Http", "{subject}: {message}", ErrorDomain::System};

struct HttpOptions {
  bool allow_http = false;  // without it, only encrypted connections, and those that stay on this machine
  bool allow_invalid_certificates = false;
  std::chrono::milliseconds connect_timeout{5'000};
  // Of a whole request. By default it may last as long as bytes move, but for half a minute with less than a hundred a
  // second: how long many requests at once take, nobody knows.
  std::optional<std::chrono::milliseconds> timeout = {};
  std::chrono::milliseconds pool_idle_timeout{90'000};
  size_t pool_max_idle = SIZE_MAX;  // connections kept for the next request
  std::string user_agent = "tamber";
  std::string proxy_url;             // empty: none, whatever the environment says
  std::string proxy_excludes;        // hosts reached without it, with commas between
  std::string proxy_ca_certificate;  // PEM: trusted in place of the system's, for proxies that look inside
};

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpRequest {
  std::string method = "GET";
  std::string url;
  HttpHeaders headers = {};
  std::span<const uint8_t> body = {};  // not copied
  // Where the body of a successful answer goes, if it has just this length. Otherwise it goes to the response.
  std::span<uint8_t> into = {};
};

struct HttpResponse {
  int status = 0;
  std::map<std::string, std::string, std::less<>> headers;  // names in lower case
  std::string body;
  bool filled = false;  // the request's memory has the body

  bool ok() const { return status >= 200 && status < 300; }
  std::string_view header(std::string_view name) const {
    auto found = headers.find(name);
    return found == headers.end() ? std::string_view() : found->second;
  }
};

// How often and how long a request is tried again that got no answer, or one that says "not now".
struct HttpRetries {
  size_t most = 10;
  std::chrono::seconds within{180};
};

// Keeps connections for the next requests. Calls block, end at once when the work is to stop, and may come from any
// thread. Of a request, only the host is ever logged or told in an error: URLs and headers may hold secrets.
class HttpClient {
 public:
  explicit HttpClient(HttpOptions options);
  ~HttpClient();

  // One attempt. Redirects are answers like others.
  Result<HttpResponse> send(const HttpRequest& request);

  // As many attempts as it takes, each with a request of its own, since signatures have a date. What is still "not now"
  // after the last one is returned as it came.
  Result<HttpResponse> send(const std::function<Result<HttpRequest>()>& make, const HttpRetries& retries);

 private:
  class Connection;

  const HttpOptions options_;
  int certificates_ = -1;
  std::string trusted_;  // the name of that file
  std::mutex mutex_;
  std::deque<std::unique_ptr<Connection>> idle_;  // the last one used at the end
};

// Everything but letters, digits and "-._~" as "%" and two digits; "/" too unless it is kept.
std::string percent_encode(std::string_view text, bool keep_slashes = false);

}  // namespace tamber::platform
