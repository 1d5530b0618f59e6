// Each connection is a "multi" handle of libcurl's with one transfer, because only those can be woken from another
// thread. HTTP/1.1 without compression: Node.js exports its own nghttp2, zlib and brotli into the process, and libcurl
// would call those.
#include "platform/http/client.h"

#include <curl/curl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/random.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

constexpr size_t kMaxResponseBytes = 256 << 20;  // what is larger is read into the caller's memory

using Clock = std::chrono::steady_clock;

std::string host_of(std::string_view url) {
  auto begin = url.find("://");
  url.remove_prefix(begin == url.npos ? 0 : begin + 3);
  url = url.substr(0, url.find_first_of("/?#"));
  auto user = url.rfind('@');
  return std::string(user == url.npos ? url : url.substr(user + 1));
}

bool is_loopback(const std::string& url) {
  std::string host = host_of(url);
  return host.starts_with("127.0.0.1:") || host.starts_with("localhost:") || host.starts_with("[::1]:");
}

// DNS and TLS session caches, shared by all connections.
class Shared {
 public:
  Shared() {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    share_ = curl_share_init();
    curl_share_setopt(share_, CURLSHOPT_USERDATA, this);
    curl_share_setopt(
        share_, CURLSHOPT_LOCKFUNC, +[](CURL*, curl_lock_data data, curl_lock_access, void* self) {
          static_cast<Shared*>(self)->mutexes_[data].lock();
        });
    curl_share_setopt(
        share_, CURLSHOPT_UNLOCKFUNC,
        +[](CURL*, curl_lock_data data, void* self) { static_cast<Shared*>(self)->mutexes_[data].unlock(); });
    curl_share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_DNS);
    curl_share_setopt(share_, CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
  }
  static CURLSH* get() {
    static auto* shared = new Shared;  // never destroyed: threads may still run at the exit
    return shared->share_;
  }

 private:
  CURLSH* share_;
  std::mutex mutexes_[CURL_LOCK_DATA_LAST];
};

// Receives a response in libcurl's callbacks, which must not throw.
struct Incoming {
  const HttpRequest& request;
  HttpResponse response = {};
  size_t filled = 0;

  void header(std::string_view line) {
    if (line.starts_with("HTTP/")) {  // "100 Continue" may come before the answer itself
      response = {};
      auto status = line.substr(std::min(line.find(' '), line.size()));
      for (char c : status.substr(0, 4))
        if (is_digit(c)) response.status = response.status * 10 + (c - '0');
    } else if (auto colon = line.find(':'); colon != line.npos) {
      std::string name = ascii_lower(line.substr(0, colon));
      auto value = line.substr(colon + 1);
      value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
      response.headers[std::move(name)] = value.substr(0, value.find_last_not_of(" \t\r\n") + 1);
    } else {  // the empty line at the end
      size_t size = request.into.size();
      response.filled = size > 0 && response.ok() && response.header("content-length") == std::to_string(size);
    }
  }

  bool body(const char* data, size_t size) {
    if (response.filled) {
      if (size > request.into.size() - filled) return false;
      std::memcpy(request.into.data() + filled, data, size);
      filled += size;
      return true;
    }
    if (response.body.size() + size > kMaxResponseBytes) return false;
    response.body.append(data, size);
    return true;
  }
};

size_t take_header(char* data, size_t, size_t size, void* in) {
  auto taken = catching([&]() -> Result<> { return static_cast<Incoming*>(in)->header({data, size}), Result<>(); });
  return taken ? size : 0;
}
size_t take_body(char* data, size_t, size_t size, void* in) {
  auto taken = catching([&]() -> Result<bool> { return static_cast<Incoming*>(in)->body(data, size); });
  return taken.value_or(false) ? size : 0;
}

bool is_permanent(CURLcode code) {
  return code == CURLE_UNSUPPORTED_PROTOCOL || code == CURLE_URL_MALFORMAT || code == CURLE_PEER_FAILED_VERIFICATION ||
         code == CURLE_SSL_CACERT_BADFILE || code == CURLE_FILESIZE_EXCEEDED;
}

// Rate limit: one warning a minute, since a bad network breaks many requests.
bool is_time_to_warn() {
  static std::atomic<int64_t> last = INT64_MIN;
  int64_t now = std::chrono::floor<std::chrono::minutes>(Clock::now().time_since_epoch()).count();
  return last.exchange(now) != now;
}

bool is_retryable(int status) { return status == 408 || status == 429 || (status >= 500 && status != 501); }

}  // namespace

class HttpClient::Connection {
 public:
  Connection() : multi_(curl_multi_init()), easy_(curl_easy_init()) {
    if (multi_ && easy_) return;
    close();
    throw std::bad_alloc();
  }
  ~Connection() { close(); }
  Connection(const Connection&) = delete;

  // `trusted` is a file of certificates to trust in place of the system's; empty: none.
  Result<HttpResponse> send(const HttpOptions& options, const std::string& trusted, const HttpRequest& request) {
    const Stop& stop = Stop::current();
    TRY(stop.check());
    for (const auto& [name, value] : request.headers)
      if ((name + value).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
        return fail(kBadSetting, "the value for the header " + percent_encode(name) + " has a line break");
    Incoming in{request};
    char detail[CURL_ERROR_SIZE] = "";
    prepare(options, trusted, request);
    set(CURLOPT_ERRORBUFFER, detail);
    set(CURLOPT_HEADERFUNCTION, &take_header);
    set(CURLOPT_HEADERDATA, &in);
    set(CURLOPT_WRITEFUNCTION, &take_body);
    set(CURLOPT_WRITEDATA, &in);

    auto sent = run(options.timeout ? std::min(stop.deadline, Clock::now() + *options.timeout) : stop.deadline);
    long tunnel = 0;  // status of the proxy's response to CONNECT
    curl_easy_getinfo(easy_, CURLINFO_HTTP_CONNECTCODE, &tunnel);
    curl_easy_reset(easy_);  // drops pointers to local variables; the connection stays open
    headers_.reset();
    TRY(stop.check());
    if (sent && (!in.response.filled || in.filled == request.into.size())) return std::move(in.response);
    if (sent) return fail(kHttpError, host_of(request.url), "the answer broke off");
    if (tunnel == 407)
      return fail(kHttpImpossible, host_of(request.url), "the proxy refused the user or the password in proxy_url");
    // libcurl's message may contain the URL of the proxy, which may hold a password.
    bool may_tell = *detail && !options.proxy_url.contains('@');
    return fail(is_permanent(sent.error()) ? kHttpImpossible : kHttpError, host_of(request.url),
                may_tell ? detail : curl_easy_strerror(sent.error()));
  }

  Clock::time_point idle_since;

 private:
  struct FreeList {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
  };

  template <class T>
  void set(CURLoption option, T value) {
    if (curl_easy_setopt(easy_, option, value) == CURLE_OUT_OF_MEMORY) throw std::bad_alloc();
  }

  void add_header(const std::string& line) {
    curl_slist* more = curl_slist_append(headers_.get(), line.c_str());
    if (!more) throw std::bad_alloc();
    (void)headers_.release();
    headers_.reset(more);
  }

  void prepare(const HttpOptions& options, const std::string& trusted, const HttpRequest& request) {
    add_header("Expect:");  // no "Expect: 100-continue" round trip
    if (std::ranges::find(request.headers, "Content-Type", &HttpHeaders::value_type::first) == request.headers.end())
      add_header("Content-Type:");
    for (const auto& [name, value] : request.headers) add_header(name + (value.empty() ? ";" : ": " + value));
    set(CURLOPT_HTTPHEADER, headers_.get());
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PATH_AS_IS, 1L);
    set(CURLOPT_PROTOCOLS_STR, options.allow_http || is_loopback(request.url) ? "http,https" : "https");
    set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
    set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
    set(CURLOPT_PROXY_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_SHARE, Shared::get());
    set(CURLOPT_USERAGENT, options.user_agent.c_str());
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(options.connect_timeout.count()));
    if (!options.timeout) {
      set(CURLOPT_LOW_SPEED_LIMIT, 100L);
      set(CURLOPT_LOW_SPEED_TIME, 30L);
    }
    set(CURLOPT_MAXAGE_CONN, static_cast<long>(options.pool_idle_timeout / std::chrono::seconds(1)));
    set(CURLOPT_PROXY, options.proxy_url.c_str());
    set(CURLOPT_NOPROXY, options.proxy_excludes.c_str());
    if (!trusted.empty()) {
      set(CURLOPT_CAINFO, trusted.c_str());
      set(CURLOPT_PROXY_CAINFO, trusted.c_str());
    }
    set(CURLOPT_SSL_VERIFYPEER, options.allow_invalid_certificates ? 0L : 1L);
    set(CURLOPT_SSL_VERIFYHOST, options.allow_invalid_certificates ? 0L : 2L);
    if (request.method == "HEAD") {
      set(CURLOPT_NOBODY, 1L);
    } else if (request.method != "GET") {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
      set(CURLOPT_POSTFIELDS, request.body.empty() ? "" : reinterpret_cast<const char*>(request.body.data()));
      set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    } else if (request.into.empty()) {
      set(CURLOPT_MAXFILESIZE_LARGE, static_cast<curl_off_t>(kMaxResponseBytes));
    }
  }

  std::expected<void, CURLcode> run(Clock::time_point deadline) {
    if (curl_multi_add_handle(multi_, easy_) != CURLM_OK) return std::unexpected(CURLE_OUT_OF_MEMORY);
    const Stop& stop = Stop::current();
    CURLcode code = CURLE_OK;
    {
      std::stop_callback wake(stop.asked, [this] { curl_multi_wakeup(multi_); });
      while (true) {
        int running = 0;
        if (curl_multi_perform(multi_, &running) != CURLM_OK) code = CURLE_FAILED_INIT;
        if (running == 0 || code != CURLE_OK) break;
        auto remaining_ms = deadline == Clock::time_point::max()
                                ? 60'000
                                : std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
        if (remaining_ms <= 0) code = CURLE_OPERATION_TIMEDOUT;
        if (remaining_ms <= 0 || stop.asked.stop_requested()) break;
        curl_multi_poll(multi_, nullptr, 0, static_cast<int>(std::min<int64_t>(remaining_ms, 60'000)), nullptr);
      }
    }
    int left = 0;
    if (auto* message = curl_multi_info_read(multi_, &left); message && code == CURLE_OK) code = message->data.result;
    curl_multi_remove_handle(multi_, easy_);  // closes the connection when the transfer had not ended
    return code == CURLE_OK ? std::expected<void, CURLcode>() : std::unexpected(code);
  }

  void close() {
    if (easy_) curl_easy_cleanup(easy_);
    if (multi_) curl_multi_cleanup(multi_);
  }

  CURLM* multi_;
  CURL* easy_;
  std::unique_ptr<curl_slist, FreeList> headers_;
};

// The idle connections to one host, of all clients with the same options. They are closed with the last client that has
// used them.
class HttpClient::Pool {
 public:
  ~Pool() {
    if (is_ours()) return;
    for (auto& connection : idle) (void)connection.release();  // closing it would end the other process's TLS session
  }
  static std::shared_ptr<Pool> find(const std::string& host, const HttpOptions& options);

  // Not in a process that was forked since: it must not speak on the same connections.
  bool is_ours() const { return process_ == ::getpid(); }

  std::mutex mutex;
  std::deque<std::unique_ptr<Connection>> idle;  // most recently used last

 private:
  const pid_t process_ = ::getpid();
};

std::shared_ptr<HttpClient::Pool> HttpClient::Pool::find(const std::string& host, const HttpOptions& options) {
  struct Pools {
    const pid_t process = ::getpid();
    std::mutex mutex;
    std::map<std::pair<std::string, HttpOptions>, std::weak_ptr<Pool>> known;
  };
  // Never destroyed: threads may still run at the exit. A forked process begins anew, since the lock may be held.
  static std::atomic<Pools*> current = new Pools;
  Pools* pools = current;
  if (pools->process != ::getpid())
    if (auto* fresh = new Pools; current.compare_exchange_strong(pools, fresh)) pools = fresh;
  std::lock_guard lock(pools->mutex);
  std::erase_if(pools->known, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<Pool>& known = pools->known[{host, options}];
  auto pool = known.lock();
  if (!pool) known = pool = std::make_shared<Pool>();
  return pool;
}

HttpClient::HttpClient(HttpOptions options) : options_(std::move(options)) {
  Shared::get();
  if (options_.proxy_ca_certificate.empty()) return;
  // With GnuTLS, libcurl reads certificates only from files, so use an in-memory file (memfd).
  certificates_ = ::memfd_create("certificates", MFD_CLOEXEC);
  const std::string& pem = options_.proxy_ca_certificate;
  // If writing fails, no certificate is trusted.
  (void)!::write(certificates_, pem.data(), pem.size());
  trusted_ = "/proc/self/fd/" + std::to_string(certificates_);
}
HttpClient::~HttpClient() {
  if (certificates_ >= 0) ::close(certificates_);
}

std::shared_ptr<HttpClient::Pool> HttpClient::pool_for(const std::string& host) {
  std::lock_guard lock(mutex_);
  std::shared_ptr<Pool>& pool = pools_[host];
  // libcurl takes no connection that was opened with another file of certificates.
  if (!pool || !pool->is_ours()) pool = trusted_.empty() ? Pool::find(host, options_) : std::make_shared<Pool>();
  return pool;
}

Result<HttpResponse> HttpClient::send(const HttpRequest& request) {
  const std::shared_ptr<Pool> pool = pool_for(host_of(request.url));
  std::deque<std::unique_ptr<Connection>>& idle = pool->idle;
  std::unique_ptr<Connection> connection;
  {
    std::lock_guard lock(pool->mutex);
    // The most recently used connection is the most likely to be still open.
    if (!idle.empty()) {
      connection = std::move(idle.back());
      idle.pop_back();
    }
  }
  if (!connection) connection = std::make_unique<Connection>();
  auto response = connection->send(options_, trusted_, request);

  std::vector<std::unique_ptr<Connection>> old;  // closed once the lock is free
  auto now = connection->idle_since = Clock::now();
  std::lock_guard lock(pool->mutex);
  idle.push_back(std::move(connection));
  while (!idle.empty() &&
         (idle.size() > options_.pool_max_idle || now - idle.front()->idle_since > options_.pool_idle_timeout)) {
    old.push_back(std::move(idle.front()));
    idle.pop_front();
  }
  return response;
}

Result<HttpResponse> HttpClient::send(const std::function<Result<HttpRequest>()>& make, const HttpRetries& retries) {
  constexpr std::chrono::milliseconds kFirstPause(100), kLongestPause(15'000);
  auto last = Clock::now() + retries.timeout;
  auto longest = kFirstPause;
  for (size_t attempt = 0;; ++attempt) {
    auto response = send(TRY(make()));
    bool retryable = response ? is_retryable(response->status) : response.error().is(kHttpError);
    if (!retryable || attempt >= retries.max_retries || Clock::now() >= last) return response;
    // Tell users why they wait, for example that the connection is refused.
    if (attempt == 0 && !response && is_time_to_warn())
      log_warning(log_target::kHttp, "{}; trying again for up to {} s", response.error().display(),
                  retries.timeout.count());
    // Jitter, so that clients that failed together don't retry together.
    TRY(pause(longest / 2 + std::chrono::milliseconds(random_below(longest.count() / 2 + 1))));
    longest = std::min(2 * longest, kLongestPause);
  }
}

std::string percent_encode(std::string_view text, bool keep_slashes) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  for (char c : text) {
    bool plain =
        is_ascii_letter(c) || is_digit(c) || c == '-' || c == '.' || c == '_' || c == '~' || (keep_slashes && c == '/');
    if (plain) {
      encoded += c;
    } else {
      auto byte = static_cast<uint8_t>(c);
      encoded += '%';
      encoded += kDigits[byte >> 4];
      encoded += kDigits[byte & 15];
    }
  }
  return encoded;
}

}  // namespace tamber::platform
