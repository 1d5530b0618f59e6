#include "platform/store/azure.h"

#include <time.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/base/random.h"
#include "platform/http/crypto.h"
#include "platform/runtime/stop.h"
#include "platform/store/url.h"

namespace tamber::platform {
namespace {

constexpr ListingNames kNames{.query = "restype=container&comp=list",
                              .after = "",
                              .continue_at = "marker",
                              .root = "EnumerationResults",
                              .next = "NextMarker",
                              .object = "Blobs/Blob",
                              .name = "Name",
                              .size = "Properties/Content-Length",
                              .modified = "Properties/Last-Modified",
                              .etag = "Properties/Etag",
                              .directory = "Blobs/BlobPrefix",
                              .directory_name = "Name"};

class AzureStore final : public CloudClient {
 public:
  AzureStore(AzureOptions options, CloudOptions cloud)
      : CloudClient(std::move(cloud), kNames), options_(std::move(options)) {}

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    HttpRequest put = request("PUT", path);
    put.body = bytes.bytes();
    put.headers.emplace_back("x-ms-blob-type", "BlockBlob");
    add_type(put);
    if (if_exists == IfExists::Fail) put.headers.emplace_back("If-None-Match", "*");
    return plain_etag(TRY(send(path, put)).header("etag"));
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    return std::make_unique<Blocks>(*this, path);
  }

  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    HttpRequest copy = request("PUT", to);
    copy.headers.emplace_back("x-ms-copy-source", request("GET", from).url + options_.source_query);
    if (if_exists == IfExists::Fail) copy.headers.emplace_back("If-None-Match", "*");
    auto response = TRY(send(to, copy));
    // Copies are asynchronous, but usually done at once within one account.
    std::string status(response.header("x-ms-copy-status"));
    while (status == "pending") {
      TRY(pause(std::chrono::milliseconds(200)));
      status = TRY(send(to, request("HEAD", to))).header("x-ms-copy-status");
    }
    if (!status.empty() && status != "success") return fail(kStoreBusy, to.text(), "the copy ended as " + status);
    return {};
  }

 private:
  // No abort needed: the service deletes uncommitted blocks after a week.
  class Blocks final : public Upload {
   public:
    Blocks(AzureStore& store, StorePath path) : store_(store), path_(std::move(path)) {}

    Result<> put_part(size_t index, uint64_t, const Buffer& bytes) override {
      std::string id = block_id(index);
      HttpRequest put = store_.request("PUT", path_, "comp=block&blockid=" + percent_encode(id));
      put.body = bytes.bytes();
      TRY(store_.send(path_, put));
      std::lock_guard lock(mutex_);
      ids_[index] = std::move(id);
      return {};
    }

    Result<std::string> finish() override {
      std::string list = "<?xml version=\"1.0\" encoding=\"utf-8\"?><BlockList>";
      for (const auto& [index, id] : ids_) list += "<Latest>" + id + "</Latest>";
      list += "</BlockList>";
      HttpRequest finish = store_.request("PUT", path_, "comp=blocklist");
      finish.headers.emplace_back("Content-Type", "application/xml");
      finish.body = bytes_of(list);
      store_.add_type(finish);
      return plain_etag(TRY(store_.send(path_, finish)).header("etag"));
    }

   private:
    // The service wants IDs of equal length. The UUID keeps concurrent uploads to one path apart.
    std::string block_id(size_t index) const {
      std::string number = std::to_string(index);
      return to_base64(bytes_of(name_ + std::string(8 - std::min<size_t>(number.size(), 8), '0') + number));
    }

    AzureStore& store_;
    const StorePath path_;
    const std::string name_ = make_uuid_text();
    std::mutex mutex_;
    std::map<size_t, std::string> ids_;
  };

  HttpRequest request(std::string method, const StorePath& path, const std::string& query = {}) const override {
    HttpRequest request{.method = std::move(method),
                        .url = options_.url + (path.is_root() ? "" : "/") + percent_encode(path.text(), true),
                        .headers = {{"x-ms-version", "2021-12-02"}}};
    if (!query.empty()) request.url += "?" + query;
    return request;
  }

  void add_type(HttpRequest& request) const {
    if (!options_.content_type.empty()) request.headers.emplace_back("x-ms-blob-content-type", options_.content_type);
  }

  const AzureOptions options_;
};

std::string http_date() {
  time_t now = time(nullptr);
  tm utc{};
  gmtime_r(&now, &utc);
  // Not strftime(), which depends on the locale.
  constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  char text[40];
  snprintf(text, sizeof text, "%s, %02d %s %04d %02d:%02d:%02d GMT", kDays[utc.tm_wday], utc.tm_mday,
           kMonths[utc.tm_mon], utc.tm_year + 1900, utc.tm_hour, utc.tm_min, utc.tm_sec);
  return text;
}

}  // namespace

Result<SignRequest> azure_shared_key(std::string account, std::string_view key) {
  std::string secret = TRY(from_base64(key));
  return [account = std::move(account), secret = std::move(secret)](HttpRequest& request) -> Result<> {
    request.headers.emplace_back("x-ms-date", http_date());
    std::map<std::string, std::string> others;  // that have "x-ms-" in front
    std::string type, none_match, range;
    for (const auto& [name, value] : request.headers) {
      if (name.starts_with("x-ms-")) others[name] = value;
      if (name == "Content-Type") type = value;
      if (name == "If-None-Match") none_match = value;
      if (name == "Range") range = value;
    }
    std::string length = request.body.empty() ? "" : std::to_string(request.body.size());
    std::string text =
        request.method + "\n\n\n" + length + "\n\n" + type + "\n\n\n\n" + none_match + "\n\n" + range + "\n";
    for (const auto& [name, value] : others) text += name + ":" + value + "\n";

    std::string_view path = request.url;
    path.remove_prefix(std::min(path.find('/', path.find("://") + 3), path.size()));
    std::string_view query = path.substr(std::min(path.find('?'), path.size()));
    path.remove_suffix(query.size());
    text += "/" + account + std::string(path);
    std::map<std::string, std::string> parameters;
    while (!query.empty()) {
      query.remove_prefix(1);
      std::string_view pair = query.substr(0, query.find('&'));
      query.remove_prefix(pair.size());
      auto equals = std::min(pair.find('='), pair.size());
      parameters[std::string(pair.substr(0, equals))] = percent_decode(pair.substr(std::min(equals + 1, pair.size())));
    }
    for (const auto& [name, value] : parameters) text += "\n" + name + ":" + value;
    request.headers.emplace_back("Authorization",
                                 "SharedKey " + account + ":" + to_base64(hmac_sha256(bytes_of(secret), text)));
    return {};
  };
}

SignRequest azure_shared_access(std::string query) {
  return [query = std::move(query)](HttpRequest& request) -> Result<> {
    request.url += (request.url.contains('?') ? "&" : "?") + query;
    return {};
  };
}

std::shared_ptr<StoreClient> make_azure_store(AzureOptions options, CloudOptions cloud) {
  return std::make_shared<AzureStore>(std::move(options), std::move(cloud));
}

}  // namespace tamber::platform
