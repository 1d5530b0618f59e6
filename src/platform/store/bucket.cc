#include "platform/store/bucket.h"

#include <map>
#include <mutex>

#include "platform/http/crypto.h"
#include "platform/runtime/stop.h"

namespace tamber::platform {
namespace {

constexpr ListingNames kNames{.query = "list-type=2",
                              .after = "start-after",
                              .continue_at = "continuation-token",
                              .root = "ListBucketResult",
                              .next = "NextContinuationToken",
                              .object = "Contents",
                              .name = "Key",
                              .size = "Size",
                              .modified = "LastModified",
                              .etag = "ETag",
                              .directory = "CommonPrefixes",
                              .directory_name = "Prefix"};

// Attempts for requests that the store accepts but then fails to complete.
constexpr int kMaxAttempts = 10;

std::string xml_text(std::string_view text) {
  std::string escaped;
  for (char c : text)
    if (c == '&' || c == '<' || c == '>')
      escaped += c == '&' ? "&amp;" : c == '<' ? "&lt;" : "&gt;";
    else
      escaped += c;
  return escaped;
}

class BucketStore final : public CloudClient {
 public:
  BucketStore(BucketOptions options, CloudOptions cloud)
      : CloudClient(std::move(cloud), kNames), options_(std::move(options)) {}

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    HttpRequest put = request("PUT", path);
    put.body = bytes.bytes();
    add(put, options_.new_object);
    if (if_exists == IfExists::Fail) {
      if (!options_.create_only) return fail(kStoreUnsupported, path.text(), "conditional puts are switched off");
      put.headers.push_back(*options_.create_only);
    }
    // Concurrent creates of one object may all get this status, which means "retry".
    constexpr int kConflict = 409;
    for (int tries = 1;; ++tries) {
      auto response = send(path, put, if_exists == IfExists::Fail && tries < kMaxAttempts ? kConflict : 0);
      if (!response) return std::unexpected(already_there(std::move(response).error(), if_exists));
      if (response->status != kConflict) return etag_of(path, *response);
      TRY(pause(std::chrono::milliseconds(50 * tries)));
    }
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    HttpRequest start = request("POST", path, "uploads=");
    add(start, options_.new_object);
    auto id = XmlAnswer(TRY(send(path, start)).body).text("UploadId");
    if (id.empty()) return fail(kStoreError, path.text(), "the store gave the upload no name");
    return std::make_unique<Parts>(*this, path, percent_encode(id));
  }

  Result<> abort_uploads(const StorePath& directory, std::chrono::system_clock::time_point begun_before) override {
    std::string query = "uploads=&prefix=" + percent_encode(directory.text() + "/"), place;
    while (true) {
      XmlAnswer page(TRY(send(directory, request("GET", StorePath(), query + place))).body);
      if (page.name() != "ListMultipartUploadsResult" || !page.is_whole())
        return fail(kStoreError, directory.text(), "the store answered no list of uploads");
      std::vector<std::pair<StorePath, std::string>> old;
      page.each("Upload", [&](const XmlAnswer::TextOf& text) {
        auto path = StorePath::parse(text("Key"));
        auto begun = parse_http_time(text("Initiated"));
        if (path && path->is_below(directory) && begun != decltype(begun)() && begun < begun_before)
          old.emplace_back(*std::move(path), text("UploadId"));
        return true;
      });
      for (auto& [path, id] : old) {
        auto ended = send(path, request("DELETE", path, "uploadId=" + percent_encode(id)));
        if (!ended && !ended.error().is(kObjectNotFound)) return std::unexpected(std::move(ended).error());
      }
      std::string next = "&key-marker=" + percent_encode(page.text("NextKeyMarker")) +
                         "&upload-id-marker=" + percent_encode(page.text("NextUploadIdMarker"));
      if (page.text("IsTruncated") != "true" || next == place) return {};
      place = std::move(next);
    }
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
    auto response = send_long(to, copy);
    if (!response) return std::unexpected(already_there(std::move(response).error(), if_exists));
    return {};
  }

 private:
  class Parts final : public Upload {
   public:
    Parts(BucketStore& store, StorePath path, std::string id)
        : store_(store), path_(std::move(path)), id_(std::move(id)) {}

    ~Parts() override {
      if (finished_) return;
      // Unfinished uploads cost money, so abort this one even if the current work is cancelled.
      CancellationScope own({});
      CancellationScope limit(Stop::within(std::chrono::seconds(10)));
      (void)store_.send(path_, store_.request("DELETE", path_, "uploadId=" + id_));
    }

    Result<> put_part(size_t index, uint64_t, const Buffer& bytes) override {
      std::string number = std::to_string(index + 1);
      HttpRequest put = store_.request("PUT", path_, "partNumber=" + number + "&uploadId=" + id_);
      put.body = bytes.bytes();
      std::string etag(TRY(store_.send(path_, put)).header("etag"));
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
      auto response = store_.send_long(path_, finish);
      std::string etag;
      if (response) etag = plain_etag(XmlAnswer(response->body).text("ETag"));
      // Not found means that an earlier attempt succeeded and only its response was lost.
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

  Result<std::vector<StorePath>> remove_batch(std::span<const StorePath> paths) override {
    std::vector<StorePath> all(paths.begin(), paths.end()), left;
    if (!options_.removes_many || all.size() == 1) return all;
    std::string list = "<Delete><Quiet>true</Quiet>";
    for (const StorePath& path : all) list += "<Object><Key>" + xml_text(path.text()) + "</Key></Object>";
    list += "</Delete>";
    HttpRequest removal = request("POST", StorePath(), "delete=");
    removal.headers.emplace_back("Content-Type", "application/xml");
    removal.headers.emplace_back("Content-MD5", to_base64(md5(bytes_of(list))));
    removal.body = bytes_of(list);
    auto response = send(StorePath(), removal);
    // Some servers don't support bulk delete, or deny it.
    if (!response)
      return response.error().is(kStoreBusy) ? std::unexpected(response.error()) : Result<decltype(all)>(all);
    XmlAnswer answer(response->body);
    if (answer.name() != "DeleteResult" || !answer.is_whole()) return all;
    bool clear = true;
    answer.each("Error", [&](const XmlAnswer::TextOf& text) {
      auto path = StorePath::parse(text("Key"));
      if (path) left.push_back(*std::move(path));
      return clear = path.has_value();
    });
    return clear ? left : all;
  }

  HttpRequest request(std::string method, const StorePath& path, const std::string& query = {}) const override {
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

  // Long operations return status 200 first, and may still end with an <Error> in the body: retry these.
  Result<HttpResponse> send_long(const StorePath& path, const HttpRequest& request) {
    for (int tries = 1;; ++tries) {
      auto response = TRY(send(path, request));
      XmlAnswer answer(response.body);
      if (answer.name() != "Error") return response;
      if (tries == kMaxAttempts)
        return fail(kStoreBusy, path.text(), answer.text("Code") + ": " + answer.text("Message"));
      TRY(pause(std::chrono::milliseconds(50 * tries)));
    }
  }

  const BucketOptions options_;
};

}  // namespace

std::shared_ptr<StoreClient> make_bucket_store(BucketOptions options, CloudOptions cloud) {
  return std::make_shared<BucketStore>(std::move(options), std::move(cloud));
}

}  // namespace tamber::platform
