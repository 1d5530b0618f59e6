#include "platform/store/bucket.h"

#include <map>
#include <mutex>

#include "platform/http/crypto.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

class BucketStore final : public StoreClient {
 public:
  BucketStore(BucketOptions options, CloudOptions cloud) : options_(std::move(options)), requests_(std::move(cloud)) {}

  StoreTraits traits() const override { return requests_.traits(); }

  Result<ObjectInfo> head(const StorePath& path) override { return requests_.head(path, request("HEAD", path)); }
  Result<Buffer> get(const StorePath& path) override {
    return Buffer::copy_of(TRY(requests_.send(path, request("GET", path))).body);
  }
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return requests_.read(path, request("GET", path), offset, into);
  }

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    HttpRequest put = request("PUT", path);
    put.body = bytes.bytes();
    add(put, options_.new_object);
    if (if_exists == IfExists::Fail) {
      if (!options_.create_only) return fail(kStoreCannot, path.text(), "conditional puts are switched off");
      put.headers.push_back(*options_.create_only);
    }
    // Two who create an object at the same moment may both be told to come again.
    constexpr int kConflict = 409, kMostTries = 10;
    for (int tries = 1;; ++tries) {
      auto response = requests_.send(path, put, if_exists == IfExists::Fail && tries < kMostTries ? kConflict : 0);
      if (!response) return std::unexpected(already_there(std::move(response).error(), if_exists));
      if (response->status != kConflict) return etag_of(path, *response);
      TRY(pause(std::chrono::milliseconds(50 * tries)));
    }
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    HttpRequest start = request("POST", path, "uploads=");
    add(start, options_.new_object);
    auto id = XmlAnswer(TRY(requests_.send(path, start)).body).text("UploadId");
    if (id.empty()) return fail(kStoreError, path.text(), "the store gave the upload no name");
    return std::make_unique<Parts>(*this, path, percent_encode(id));
  }

  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    if (if_exists == IfExists::Fail && !options_.copy_only) {
      TRY(put(to, TRY(get(from)), if_exists));
      return {};
    }
    HttpRequest copy = request("PUT", to);
    copy.headers.emplace_back(options_.copy_source, "/" + options_.name + "/" + percent_encode(from.text(), true));
    add(copy, options_.new_object);
    add(copy, options_.copied_object);
    if (if_exists == IfExists::Fail) copy.headers.push_back(*options_.copy_only);
    auto response = requests_.send(to, copy);
    if (!response) return std::unexpected(already_there(std::move(response).error(), if_exists));
    return check_end(to, *response);
  }

  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    TRY(copy(from, to, if_exists));
    return remove(from);
  }

  Result<> remove(const StorePath& path) override {
    TRY(requests_.send(path, request("DELETE", path)));
    return {};
  }
  Result<> remove_directory(const StorePath& path) override { return remove_listed(*this, path); }

  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    return each_page(directory, after.empty() ? "" : "&start-after=" + percent_encode(after), [&](XmlAnswer& page) {
      bool more = true;
      page.each("Contents", [&](const XmlAnswer::TextOf& text) {
        auto path = StorePath::parse(text("Key"));
        if (!path || !path->is_below(directory)) return true;  // a name that stands for a directory, for example
        return more = visit({*path, std::strtoull(text("Size").c_str(), nullptr, 10),
                             parse_moment(text("LastModified")), plain_etag(text("ETag"))});
      });
      return more;
    });
  }

  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    DirectoryNames names;
    TRY(each_page(directory, "&delimiter=%2F", [&](XmlAnswer& page) {
      auto add = [&](std::string key, std::vector<std::string>& to) {
        if (auto path = StorePath::parse(key); path && path->is_below(directory)) to.emplace_back(path->name());
        return true;
      };
      page.each("CommonPrefixes", [&](auto& text) { return add(text("Prefix"), names.directories); });
      page.each("Contents", [&](auto& text) {
        std::string key = text("Key");
        return key.ends_with('/') || add(std::move(key), names.objects);
      });
      return true;
    }));
    return names;
  }

 private:
  class Parts final : public Upload {
   public:
    Parts(BucketStore& store, StorePath path, std::string id)
        : store_(store), path_(std::move(path)), id_(std::move(id)) {}

    ~Parts() override {
      if (finished_) return;
      // What nobody finishes costs its owner money. Also when the work that began it was told to stop.
      UnderStop own({});
      UnderStop limit(Stop::within(std::chrono::seconds(10)));
      (void)store_.requests_.send(path_, store_.request("DELETE", path_, "uploadId=" + id_));
    }

    Result<> put_part(size_t index, uint64_t, const Buffer& bytes) override {
      std::string number = std::to_string(index + 1);
      HttpRequest put = store_.request("PUT", path_, "partNumber=" + number + "&uploadId=" + id_);
      put.body = bytes.bytes();
      std::string etag(TRY(store_.requests_.send(path_, put)).header("etag"));
      std::lock_guard lock(mutex_);
      parts_[index + 1] = std::move(etag);
      return {};
    }

    Result<std::string> finish() override {
      std::string list = "<CompleteMultipartUpload>";
      for (const auto& [number, etag] : parts_)
        list += "<Part><PartNumber>" + std::to_string(number) + "</PartNumber><ETag>\"" + plain_etag(etag) +
                "\"</ETag></Part>";
      list += "</CompleteMultipartUpload>";
      HttpRequest finish = store_.request("POST", path_, "uploadId=" + id_);
      finish.headers.emplace_back("Content-Type", "application/xml");
      finish.body = bytes_of(list);
      auto response = store_.requests_.send(path_, finish);
      std::string etag;
      if (response) {
        TRY(check_end(path_, *response));
        etag = plain_etag(XmlAnswer(response->body).text("ETag"));
      }
      // The upload is gone when an earlier attempt succeeded and only its answer got lost.
      if (!response && !response.error().is(kObjectNotFound)) return std::unexpected(std::move(response).error());
      if (etag.empty()) etag = TRY(store_.head(path_)).etag;
      finished_ = true;
      return etag;
    }

   private:
    BucketStore& store_;
    const StorePath path_;
    const std::string id_;
    std::mutex mutex_;
    std::map<size_t, std::string> parts_;
    bool finished_ = false;
  };

  HttpRequest request(std::string method, const StorePath& path, const std::string& query = {}) const {
    HttpRequest request{.method = std::move(method), .url = options_.url + "/" + percent_encode(path.text(), true)};
    if (!query.empty()) request.url += "?" + query;
    if (!path.is_root() && request.method != "DELETE") add(request, options_.every_object);
    return request;
  }

  static void add(HttpRequest& request, const HttpHeaders& headers) {
    request.headers.insert(request.headers.end(), headers.begin(), headers.end());
  }

  static Error already_there(Error error, IfExists if_exists) {
    if (if_exists != IfExists::Fail || !error.is(kPreconditionFailed)) return error;
    return Error(kObjectExists, error.subject(), error.message(), error.where());
  }

  Result<std::string> etag_of(const StorePath& path, const HttpResponse& response) {
    if (auto etag = response.header("etag"); !etag.empty()) return plain_etag(etag);
    return TRY(head(path)).etag;
  }

  // Long work is answered at once with yes, and may still end in an error.
  static Result<> check_end(const StorePath& path, const HttpResponse& response) {
    XmlAnswer answer(response.body);
    if (answer.name() != "Error") return {};
    return fail(kStoreBusy, path.text(), answer.text("Code") + ": " + answer.text("Message"));
  }

  template <class Use>
  Result<> each_page(const StorePath& directory, const std::string& options, Use use) {
    std::string query = "list-type=2" + options;
    if (!directory.is_root()) query += "&prefix=" + percent_encode(directory.text() + "/");
    std::string next;
    while (true) {
      auto response = TRY(requests_.send(directory, request("GET", StorePath(), query + next)));
      XmlAnswer page(response.body);
      if (page.name() != "ListBucketResult")
        return fail(kStoreError, directory.text(), "the store answered no listing");
      if (!use(page) || page.text("IsTruncated") != "true") return {};
      next = "&continuation-token=" + percent_encode(page.text("NextContinuationToken"));
    }
  }

  const BucketOptions options_;
  CloudRequests requests_;
};

}  // namespace

std::shared_ptr<StoreClient> make_bucket_store(BucketOptions options, CloudOptions cloud) {
  return std::make_shared<BucketStore>(std::move(options), std::move(cloud));
}

}  // namespace tamber::platform
