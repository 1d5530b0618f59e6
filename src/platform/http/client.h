// HTTP client with connection pool and retries, on libcurl and GnuTLS.
#pragma once

#include <chrono>
#include <compare>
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

// No response: the connection failed, was lost or timed out. The subject is the host. A retry may succeed.
inline constexpr ErrorKind kHttpError{"Http", "{subject}: {message}", ErrorDomain::System};

// No response, and a retry would fail the same way: untrusted certificate, invalid URL, or a proxy that refuses the
// password.
inline constexpr ErrorKind kHttpImpossible{"Http", "{subject}: {message}", ErrorDomain::System};

struct HttpOptions {
  bool allow_http = false;  // without it, only encrypted connections, and those that stay on this machine
  bool allow_invalid_certificates = false;
  std::chrono::milliseconds connect_timeout{5'000};
  // Of a whole request. By default there is only a minimum speed (100 bytes per second, over 30 seconds), because the
  // time depends on how many requests run at once.
  std::optional<std::chrono::milliseconds> timeout = {};
  std::chrono::milliseconds pool_idle_timeout{90'000};
  size_t pool_max_idle = SIZE_MAX;  // connections kept for the next request
  std::string user_agent = "tamber";
  std::string proxy_url;             // empty: none, whatever the environment says
  std::string proxy_excludes;        // hosts reached without it, with commas between
  std::string proxy_ca_certificate;  // PEM; replaces the system's certificates, for proxies that intercept TLS

  auto operator<=>(const HttpOptions&) const = default;
};

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpRequest {
  std::string method = "GET";
  std::string url;
  HttpHeaders headers = {};
  std::span<const uint8_t> body = {};  // not copied
  // The body of a 2xx response is written here if it has exactly this length. Otherwise it goes to HttpResponse::body.
  std::span<uint8_t> into = {};
};

struct HttpResponse {
  int status = 0;
  std::map<std::string, std::string, std::less<>> headers;  // names in lower case
  std::string body;
  bool filled = false;  // the body is in HttpRequest::into

  bool ok() const { return status >= 200 && status < 300; }
  std::string_view header(std::string_view name) const {
    auto found = headers.find(name);
    return found == headers.end() ? std::string_view() : found->second;
  }
};

// Retry policy for requests without a response, or with a status that means "try later" (408, 429, most 5xx).
struct HttpRetries {
  size_t max_retries = 10;
  std::chrono::seconds timeout{180};
};

// Thread-safe. Calls block, and return at once on cancellation. Errors and logs name only the host of a request, since
// URLs and headers may contain secrets. Clients with the same options share their connections, because programs may
// open a bucket anew for each request; but not if they have a proxy_ca_certificate.
class HttpClient {
 public:
  explicit HttpClient(HttpOptions options);
  ~HttpClient();

  // A single attempt. Redirects are not followed.
  Result<HttpResponse> send(const HttpRequest& request);

  // With retries: exponential backoff and jitter. `make` creates a new request for each attempt, since signatures
  // contain a date. If the last attempt still gets a "try later" status, that response is returned.
  Result<HttpResponse> send(const std::function<Result<HttpRequest>()>& make, const HttpRetries& retries);

 private:
  class Connection;
  class Pool;

  std::shared_ptr<Pool> pool_for(const std::string& host);

  const HttpOptions options_;
  int certificates_ = -1;  // descriptor of an in-memory file with the proxy's certificate; -1: none
  std::string trusted_;    // path of that file
  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Pool>> pools_;  // by host
};

// Encodes all characters except letters, digits and "-._~"; "/" too, unless it is kept.
std::string percent_encode(std::string_view text, bool keep_slashes = false);

}  // namespace tamber::platform
