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

// The texts of an XML answer, where it lies on one level or on known ones. Unknown elements are passed over.
class XmlAnswer {
 public:
  explicit XmlAnswer(std::string_view text);
  ~XmlAnswer();

  std::string name() const;  // of its root element; empty when this is no XML
  bool is_whole() const;     // what was cut off on its way has all that came before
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

// What the stores call the things that their listings have: parameters of the request, and elements of the answer.
struct ListingNames {
  std::string_view query;               // asks for a listing
  std::string_view after, continue_at;  // parameters: begin behind a name, which not all know, or where a page ended
  std::string_view root;
  const char* next;  // where the next page begins; empty or missing in the last one
  const char *object, *name, *size, *modified, *etag;
  const char *directory, *directory_name;
};

// A client of a cloud store, but for what only one protocol has.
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

  // One to the object at the path, or to what holds all objects.
  virtual HttpRequest request(std::string method, const StorePath& path, const std::string& query = {}) const = 0;

  // Removes up to kMostTogether objects with one request, and returns those that have to be removed one by one.
  static constexpr size_t kMostTogether = 1000;
  virtual Result<std::vector<StorePath>> remove_together(std::span<const StorePath> paths) {
    return std::vector(paths.begin(), paths.end());
  }

  // An answer that says yes, or an error about the object at `path`. `accepted` is one more status that is an answer.
  Result<HttpResponse> send(const StorePath& path, const HttpRequest& request, int accepted = 0);

 private:
  Result<std::string> size_by_range(const StorePath& path);
  Result<> each_page(const StorePath& directory, const std::string& options,
                     const std::function<bool(const XmlAnswer&)>& use);

  const CloudOptions options_;
  const ListingNames names_;
  HttpClient http_;
};

// Without quotes and "W/".
std::string plain_etag(std::string_view etag);

// "2026-01-31T23:59:59.123Z" and "Sat, 31 Jan 2026 23:59:59 GMT"; 1970 for what is neither.
std::chrono::system_clock::time_point parse_moment(std::string_view text);

}  // namespace tamber::platform
