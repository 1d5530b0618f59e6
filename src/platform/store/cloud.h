// What the clients of the cloud stores share: requests, and what their answers mean.
#pragma once

#include "platform/http/client.h"
#include "platform/store/client.h"

namespace tamber::platform {

// Adds to a request, which is complete but for that, what proves who sends it. Called for each attempt anew.
using SignRequest = std::function<Result<>(HttpRequest&)>;

struct CloudOptions {
  HttpOptions http = {};
  HttpRetries retries = {};
  StoreTraits traits = {};
  SignRequest sign = {};
};

// Sends the requests of one store. Any thread may use it.
class CloudRequests {
 public:
  explicit CloudRequests(CloudOptions options) : options_(std::move(options)), http_(options_.http) {}

  const StoreTraits& traits() const { return options_.traits; }

  // An answer that says yes, or an error about the object at `path`. `accepted` is one more status that is an answer.
  Result<HttpResponse> send(const StorePath& path, const HttpRequest& request, int accepted = 0);

  // The object at a URL, and parts of it.
  Result<ObjectInfo> head(const StorePath& path, HttpRequest request);
  Result<> read(const StorePath& path, HttpRequest request, uint64_t offset, std::span<uint8_t> into);

 private:
  const CloudOptions options_;
  HttpClient http_;
};

// Without quotes and "W/".
std::string plain_etag(std::string_view etag);

// The texts of an XML answer, where it lies on one level or on known ones. Unknown elements are passed over.
class XmlAnswer {
 public:
  explicit XmlAnswer(std::string_view text);
  ~XmlAnswer();

  std::string name() const;  // of its root element; empty when this is no XML
  // Below the root: "Error/Code" is found under <Result><Error><Code>.
  std::string text(const char* path) const;

  // Calls use(text_of) for each element at the path, text_of("Name") being the text of an element below it. False from
  // `use` ends it.
  using TextOf = std::function<std::string(const char* path)>;
  void each(const char* path, const std::function<bool(const TextOf&)>& use) const;

 private:
  struct Document;
  std::unique_ptr<Document> document_;
};

// "2026-01-31T23:59:59.123Z" and "Sat, 31 Jan 2026 23:59:59 GMT"; 1970 for what is neither.
std::chrono::system_clock::time_point parse_moment(std::string_view text);

// Removes all objects that `list` finds below the directory, many at a time and in the order of the listing.
Result<> remove_listed(StoreClient& store, const StorePath& directory);

}  // namespace tamber::platform
