// Common base of the cloud store clients: requests, listings, and errors from HTTP responses.
#pragma once

#include "platform/http/client.h"
#include "platform/store/client.h"

namespace tamber::platform {

// Adds authentication to a request that is otherwise complete. Called again for each retry.
using SignRequest = std::function<Result<>(HttpRequest&)>;

struct CloudOptions {
  HttpOptions http = {};
  HttpRetries retries = {};
  StoreTraits traits = {};
  SignRequest sign = {};
};

// Reads the text of elements in an XML response by their path. Unknown elements are ignored.
class XmlAnswer {
 public:
  explicit XmlAnswer(std::string_view text);
  ~XmlAnswer();

  std::string name() const;  // of the root element; empty if this isn't XML
  bool is_whole() const;     // false if the document is truncated
  // The path starts below the root: "Error/Code" is found in <Result><Error><Code>.
  std::string text(const char* path) const;

  // Calls use(text_of) for each element at the path; text_of("Name") is the text of its child element "Name". Stops
  // when `use` returns false.
  using TextOf = std::function<std::string(const char* path)>;
  void each(const char* path, const std::function<bool(const TextOf&)>& use) const;

 private:
  struct Document;
  std::unique_ptr<Document> document_;
};

// What a protocol calls the parts of a listing: query parameters of the request, and XML elements of the response.
struct ListingNames {
  std::string_view query;               // asks for a listing
  std::string_view after, continue_at;  // parameters: start after a name (empty: not supported), and continue a page
  std::string_view root;
  const char* next;  // continuation token; empty or missing on the last page
  const char *object, *name, *size, *modified, *etag;
  const char *directory, *directory_name;
};

// Base class of the cloud clients. Subclasses add what differs between the protocols.
class CloudClient : public StoreClient {
 public:
  StoreTraits traits() const final { return options_.traits; }
  Result<ObjectInfo> head(const StorePath& path) final;
  Result<Buffer> get(const StorePath& path) final;
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) final;
  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) final;
  Result<> remove(const StorePath& path) final;
  Result<> remove_all(std::span<const StorePath> paths) final;
  Result<> remove_directory(const StorePath& path) final;
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) final;
  Result<DirectoryNames> list_directory(const StorePath& directory) final;

 protected:
  CloudClient(CloudOptions options, const ListingNames& names)
      : options_(std::move(options)), names_(names), http_(options_.http) {}

  // A request for the object at the path, or for the bucket if it is the root.
  virtual HttpRequest request(std::string method, const StorePath& path, const std::string& query = {}) const = 0;

  // Bulk delete: removes up to kMaxBatch objects with one request. Returns those that must be removed one by one.
  static constexpr size_t kMaxBatch = 1000;
  virtual Result<std::vector<StorePath>> remove_batch(std::span<const StorePath> paths) {
    return std::vector(paths.begin(), paths.end());
  }

  // Sends a request, with retries. Returns the response if its status is 2xx or `accepted`; otherwise an error about
  // `path`.
  Result<HttpResponse> send(const StorePath& path, const HttpRequest& request, int accepted = 0);

 private:
  Result<std::string> size_by_range(const StorePath& path);
  Result<> each_page(const StorePath& directory, const std::string& options,
                     const std::function<bool(const XmlAnswer&)>& use);

  const CloudOptions options_;
  const ListingNames names_;
  HttpClient http_;
};

// The ETag without quotes and without the prefix "W/" of weak ones.
std::string plain_etag(std::string_view etag);

// Parses ISO 8601 ("2026-01-31T23:59:59.123Z") and HTTP dates ("Sat, 31 Jan 2026 23:59:59 GMT"). Returns 1970 for
// anything else.
std::chrono::system_clock::time_point parse_http_time(std::string_view text);

}  // namespace tamber::platform
