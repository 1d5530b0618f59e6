#include "platform/store/cloud.h"

#include <time.h>

#include <cstdio>
#include <pugixml.hpp>

#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

// What the store says of itself: its code and its words. Never more of it, since some answers repeat the request with
// its signature.
Error refused(const StorePath& path, const HttpResponse& response) {
  XmlAnswer answer(response.body);
  std::string code = answer.text("Code"), message = answer.text("Message");
  if (auto line = message.find('\n'); line != message.npos) message.resize(line);
  if (code.empty()) code = response.header("x-ms-error-code");
  std::string said = "the store answered " + std::to_string(response.status);
  if (!code.empty()) said += " " + code;
  if (!message.empty()) said += ": " + message;
  int status = response.status;
  bool there = code == "BlobAlreadyExists";
  bool place = code == "NoSuchBucket" || code == "ContainerNotFound";
  const ErrorKind& kind = place                                                              ? kStoreError
                          : there                                                            ? kObjectExists
                          : status == 404                                                    ? kObjectNotFound
                          : status == 412                                                    ? kPreconditionFailed
                          : status == 401                                                    ? kUnauthenticated
                          : status == 403                                                    ? kPermissionDenied
                          : status == 408 || status == 409 || status == 429 || status >= 500 ? kStoreBusy
                                                                                             : kStoreError;
  return Error(kind, path.text(), std::move(said));
}

}  // namespace

Result<HttpResponse> CloudRequests::send(const StorePath& path, const HttpRequest& request, int accepted) {
  auto signed_request = [&]() -> Result<HttpRequest> {
    HttpRequest made = request;
    if (options_.sign) TRY(options_.sign(made));
    return made;
  };
  auto response = http_.send(signed_request, options_.retries);
  if (!response) {
    if (!response.error().is(kHttpError)) return response;
    return fail(kStoreBusy, path.text(), response.error().display());
  }
  if (!response->ok() && response->status != accepted) return std::unexpected(refused(path, *response));
  return response;
}

Result<ObjectInfo> CloudRequests::head(const StorePath& path, HttpRequest request) {
  if (path.is_root()) return fail(kObjectNotFound, "", "the root of a store is no object");
  request.method = "HEAD";
  auto response = TRY(send(path, request));
  return ObjectInfo{path, std::strtoull(std::string(response.header("content-length")).c_str(), nullptr, 10),
                    parse_moment(response.header("last-modified")), plain_etag(response.header("etag"))};
}

Result<> CloudRequests::read(const StorePath& path, HttpRequest request, uint64_t offset, std::span<uint8_t> into) {
  if (into.empty()) return {};
  request.into = into;
  request.headers.emplace_back("Range",
                               "bytes=" + std::to_string(offset) + "-" + std::to_string(offset + into.size() - 1));
  auto response = TRY(send(path, request));
  if (response.filled && (response.status == 206 || offset == 0)) return {};
  // Some servers know no ranges and send the whole object.
  if (response.status == 200 && response.body.size() >= into.size() && response.body.size() - into.size() >= offset) {
    std::copy_n(response.body.data() + offset, into.size(), into.data());
    return {};
  }
  return fail(response.status == 206 ? kStoreError : kStoreBusy, path.text(),
              "got " + std::to_string(response.body.size()) + " bytes instead of " + std::to_string(into.size()));
}

std::string plain_etag(std::string_view etag) {
  if (etag.starts_with("W/")) etag.remove_prefix(2);
  if (etag.size() >= 2 && etag.front() == '"' && etag.back() == '"') etag = etag.substr(1, etag.size() - 2);
  return std::string(etag);
}

struct XmlAnswer::Document {
  pugi::xml_document document;
  pugi::xml_node root;
};

XmlAnswer::XmlAnswer(std::string_view text) : document_(std::make_unique<Document>()) {
  // What cannot be read has no texts.
  document_->document.load_buffer(text.data(), text.size(), pugi::parse_default, pugi::encoding_utf8);
  document_->root = document_->document.document_element();
}
XmlAnswer::~XmlAnswer() = default;

std::string XmlAnswer::name() const { return document_->root.name(); }

std::string XmlAnswer::text(const char* path) const { return document_->root.first_element_by_path(path).text().get(); }

void XmlAnswer::each(const char* path, const std::function<bool(const TextOf&)>& use) const {
  auto node = document_->root.first_element_by_path(path);
  for (; node; node = node.next_sibling(node.name()))
    if (!use([&](const char* below) { return std::string(node.first_element_by_path(below).text().get()); })) return;
}

std::chrono::system_clock::time_point parse_moment(std::string_view text) {
  tm moment{};
  std::string copy(text);
  if (copy.size() > 10 && copy[10] == 'T') {
    if (sscanf(copy.c_str(), "%d-%d-%dT%d:%d:%d", &moment.tm_year, &moment.tm_mon, &moment.tm_mday, &moment.tm_hour,
               &moment.tm_min, &moment.tm_sec) != 6)
      return {};
    moment.tm_year -= 1900;
    moment.tm_mon -= 1;
  } else {
    char month[4] = "";
    if (sscanf(copy.c_str(), "%*3s, %d %3s %d %d:%d:%d", &moment.tm_mday, month, &moment.tm_year, &moment.tm_hour,
               &moment.tm_min, &moment.tm_sec) != 6)
      return {};
    constexpr std::string_view kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
    moment.tm_year -= 1900;
    moment.tm_mon = static_cast<int>(kMonths.find(month) / 3);
  }
  return std::chrono::system_clock::from_time_t(timegm(&moment));
}

Result<> remove_listed(StoreClient& store, const StorePath& directory) {
  if (directory.is_root()) return fail(kInvalidPath, "", "the root of a store is not removed");
  std::vector<StorePath> paths;
  TRY(store.list(directory, {}, [&](const ObjectInfo& object) { return paths.push_back(object.path), true; }));
  size_t next = 0;
  LookAhead<bool> removals(store.traits().at_once, [&]() -> Result<std::optional<Task<bool>>> {
    if (next == paths.size()) return std::nullopt;
    return Task<bool>(jobs(), [&store, &path = paths[next++]]() -> Result<bool> {
      auto removed = store.remove(path);
      if (!removed && !removed.error().is(kObjectNotFound)) return std::unexpected(std::move(removed).error());
      return true;
    });
  });
  while (TRY(removals.next())) {
  }
  return {};
}

}  // namespace tamber::platform
