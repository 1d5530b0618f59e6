/*
 * Turns store calls into HTTP requests, and the answers into objects, listings or errors.
 * Subclasses build the requests with request() and may add a bulk delete with remove_batch().
 * Requests made here go through send(), which signs them and has refused() choose the error kind
 * for a bad status. Listings run through each_page(), which follows the continuation from page to
 * page and hands each parsed XmlAnswer to list() or list_directory(); the element names come from
 * names_. remove_directory() collects paths with list() and passes them to remove_all(), which
 * spreads the deletions over concurrent tasks.
 */
#include "platform/store/cloud.h"

#include <time.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <pugixml.hpp>
#include <set>

#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

// Includes only the error code and message of the response: some stores echo the request, with its signature.
Error refused(const StorePath& path, const HttpResponse& response) {
  XmlAnswer answer(response.body);
  std::string code = answer.text("Code"), message = answer.text("Message");
  // Only the first line of the message is kept, so the error text stays on one line.
  if (auto line = message.find('\n'); line != message.npos) message.resize(line);
  // An answer to HEAD has no body to parse, so the code may be found only in this header.
  if (code.empty()) code = response.header("x-ms-error-code");
  std::string said = "the store answered " + std::to_string(response.status);
  if (!code.empty()) said += " " + code;
  if (!message.empty()) said += ": " + message;
  int status = response.status;
  bool there = code == "BlobAlreadyExists";
  bool place = code == "NoSuchBucket" || code == "ContainerNotFound";
  // The order matters: codes are looked at before the status. A missing bucket also answers 404,
  // and as kObjectNotFound it would be ignored by remove_all(). BlobAlreadyExists would otherwise
  // count as a transient 409, and 501 must come before the test for 500 and above, since repeating
  // an unsupported request does not help.
  const ErrorKind& kind = place                                                              ? kStoreError
                          : there                                                            ? kObjectExists
                          : status == 404                                                    ? kObjectNotFound
                          : status == 412                                                    ? kPreconditionFailed
                          : status == 401                                                    ? kUnauthenticated
                          : status == 403                                                    ? kPermissionDenied
                          : status == 501                                                    ? kStoreError
                          : status == 408 || status == 409 || status == 429 || status >= 500 ? kStoreBusy
                                                                                             : kStoreError;
  return Error(kind, path.text(), std::move(said));
}

}  // namespace

Result<HttpResponse> CloudClient::send(const StorePath& path, const HttpRequest& request, int accepted) {
  // Signs a new copy for each attempt, so that a retry does not carry the headers of an earlier
  // signature.
  auto signed_request = [&]() -> Result<HttpRequest> {
    HttpRequest made = request;
    if (options_.sign) TRY(options_.sign(made));
    return made;
  };
  auto response = http_.send(signed_request, options_.retries);
  if (!response) {
    // Only HTTP failures become kStoreBusy. Others, such as an error from the signer, keep their
    // own kind.
    if (!response.error().is(kHttpError)) return response;
    return fail(kStoreBusy, path.text(), response.error().display());
  }
  if (!response->ok() && response->status != accepted) return std::unexpected(refused(path, *response));
  return response;
}

Result<ObjectInfo> CloudClient::head(const StorePath& path) {
  // request() with the root path addresses the bucket itself, whose answer would pass for an
  // object.
  if (path.is_root()) return fail(kObjectNotFound, "", "the root of a store is no object");
  auto response = TRY(send(path, request("HEAD", path)));
  std::string size(response.header("content-length"));
  if (size.empty()) size = TRY(size_by_range(path));
  return ObjectInfo{path, std::strtoull(size.c_str(), nullptr, 10), parse_http_time(response.header("last-modified")),
                    plain_etag(response.header("etag"))};
}

// Some servers and proxies omit Content-Length. "Content-Range: bytes 0-0/1234" has the size, too.
Result<std::string> CloudClient::size_by_range(const StorePath& path) {
  // An empty object has no byte 0, so the range 0-0 cannot be satisfied. This status is therefore
  // accepted and means size 0.
  constexpr int kNoSuchRange = 416;
  HttpRequest get = request("GET", path);
  get.headers.emplace_back("Range", "bytes=0-0");
  auto response = TRY(send(path, get, kNoSuchRange));
  if (response.status == kNoSuchRange) return "0";
  std::string_view range = response.header("content-range");
  // Without Content-Range the server ignored the Range header and sent the whole object, so the
  // body's length is the size.
  if (range.empty()) return std::to_string(response.body.size());
  // Takes what follows the last slash: "bytes 0-0/1234" gives "1234". An unknown size, written as
  // "*", fails the check for digits below.
  std::string size(range.substr(range.rfind('/') + 1));
  if (size.empty() || size.find_first_not_of("0123456789") != size.npos)
    return fail(kStoreError, path.text(), "the store does not say how long it is");
  return size;
}

// Only an answer without Content-Length costs a second request, because the body's size is then
// compared with that from head(). If the object is replaced between the two requests by one of
// another size, this also ends in kStoreBusy.
Result<Buffer> CloudClient::get(const StorePath& path) {
  auto response = TRY(send(path, request("GET", path)));
  // Without a length, half an answer would pass for a whole one.
  if (response.header("content-length").empty() && response.body.size() != TRY(head(path)).size)
    return fail(kStoreBusy, path.text(), "the answer broke off");
  return Buffer::copy_of(response.body);
}

Result<> CloudClient::read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) {
  // An empty range cannot be expressed: its last byte would come before its first.
  if (into.empty()) return {};
  HttpRequest get = request("GET", path);
  get.into = into;
  // Both ends of the range are inclusive: 50 bytes from offset 100 are "bytes=100-149".
  get.headers.emplace_back("Range", "bytes=" + std::to_string(offset) + "-" + std::to_string(offset + into.size() - 1));
  auto response = TRY(send(path, get));
  // A 206 carries the requested range, but a 200 starts at byte 0 of the object, so its bytes are
  // the wanted ones only if `offset` is 0.
  if (response.filled && (response.status == 206 || offset == 0)) return {};
  // Otherwise the bytes are taken from the body. With 50 bytes wanted at offset 100 and a whole
  // object of 400, 400 - 50 >= 100 holds and bytes 100 to 149 are cut out. The check subtracts, so
  // that a huge `offset` cannot overflow a sum.
  std::string_view got = response.body;
  // Some servers ignore the Range header and send the whole object.
  if (response.status == 200 && got.size() >= into.size() && got.size() - into.size() >= offset)
    got = got.substr(offset, into.size());
  if (got.size() != into.size())
    return fail(kStoreBusy, path.text(),
                "got " + std::to_string(got.size()) + " bytes instead of " + std::to_string(into.size()));
  std::ranges::copy(got, into.data());
  return {};
}

// Not atomic: readers can see both names between the two requests. The source is removed only
// after the copy succeeded, so a failure in between leaves two objects rather than none.
Result<> CloudClient::rename(const StorePath& from, const StorePath& to, IfExists if_exists) {
  TRY(copy(from, to, if_exists));
  return remove(from);
}

Result<> CloudClient::remove(const StorePath& path) {
  TRY(send(path, request("DELETE", path)));
  return {};
}

Result<> CloudClient::remove_directory(const StorePath& directory) {
  if (directory.is_root()) return fail(kInvalidPath, "", "the root of a store is not removed");
  std::vector<StorePath> paths;
  // The listing is completed before anything is removed, so deletions don't disturb its pages. The
  // visitor returns true to see every object.
  TRY(list(directory, {}, [&](const ObjectInfo& object) { return paths.push_back(object.path), true; }));
  return remove_all(paths);
}

// Works in two stages. Groups of up to kMaxBatch paths go to remove_batch(), and the paths it
// hands back are collected in `single` and then removed one by one. The first error is returned,
// and by then other objects may already be gone.
Result<> CloudClient::remove_all(std::span<const StorePath> paths) {
  std::vector<StorePath> single;
  LookAhead<std::vector<StorePath>> groups(
      traits().at_once, [&]() -> Result<std::optional<Task<std::vector<StorePath>>>> {
        if (paths.empty()) return std::nullopt;
        // 2500 paths make groups of 1000, 1000 and 500. A group is a view of the caller's array,
        // not a copy.
        auto group = paths.first(std::min(paths.size(), kMaxBatch));
        paths = paths.subspan(group.size());
        return Task<std::vector<StorePath>>(jobs(), [this, group] { return remove_batch(group); });
      });
  while (auto left = TRY(groups.next())) std::ranges::move(*left, std::back_inserter(single));

  size_t next = 0;
  LookAhead<bool> removals(traits().at_once, [&]() -> Result<std::optional<Task<bool>>> {
    if (next == single.size()) return std::nullopt;
    // The task keeps a reference into `single`, which is valid because the first stage has ended
    // and the vector no longer grows.
    return Task<bool>(jobs(), [this, &path = single[next++]]() -> Result<bool> {
      auto removed = remove(path);
      if (!removed && !removed.error().is(kObjectNotFound)) return std::unexpected(std::move(removed).error());
      return true;
    });
  });
  // The tasks yield nothing of interest; the loop waits for them and passes on their errors.
  while (TRY(removals.next())) {
  }
  return {};
}

Result<> CloudClient::each_page(const StorePath& directory, const std::string& options,
                                const std::function<bool(const XmlAnswer&)>& use) {
  std::string query = std::string(names_.query) + options;
  // The slash at the end keeps siblings out: the prefix "a/" does not match "ab/c".
  if (!directory.is_root()) query += "&prefix=" + percent_encode(directory.text() + "/");
  std::string next;
  std::set<std::string> places;
  while (true) {
    auto response = TRY(send(directory, request("GET", StorePath(), query + next)));
    XmlAnswer page(response.body);
    // A proxy or a wrong address may answer 200 with some other document. Taken for a listing, it
    // would look like an empty directory.
    if (page.name() != names_.root) return fail(kStoreError, directory.text(), "the store answered no listing");
    // Checked before `use`, so callers never act on part of a page.
    if (!page.is_whole()) return fail(kStoreBusy, directory.text(), "the listing was cut off");
    if (!use(page)) return {};
    std::string place = page.text(names_.next);
    // Treating this as the last page would hide the newest versions.
    if (place.empty() && page.text("IsTruncated") == "true")
      return fail(kStoreError, directory.text(), "the listing does not say where it goes on");
    if (place.empty()) return {};
    next = "&" + std::string(names_.continue_at) + "=" + percent_encode(place);
    // A token seen before would make this loop endless. All of them are remembered, so longer
    // cycles are found too, not just an immediate repetition.
    if (!places.insert(std::move(place)).second)
      return fail(kStoreError, directory.text(), "the listing goes on where it was before");
  }
}

Result<> CloudClient::list(const StorePath& directory, std::string_view after, const Visit& visit) {
  std::string options;
  if (!after.empty() && !names_.after.empty()) options = "&" + std::string(names_.after) + "=" + percent_encode(after);
  return each_page(directory, options, [&](const XmlAnswer& page) {
    // Carries the visitor's answer out of both loops: false ends the walk through this page and
    // keeps each_page() from requesting the next.
    bool more = true;
    page.each(names_.object, [&](const XmlAnswer::TextOf& text) {
      std::string name = text(names_.name);
      auto path = StorePath::parse(name);
      // Some tools create empty objects as directory markers.
      if (!path || name.ends_with('/') || !path->is_below(directory)) return true;
      // Needed where the protocol has no parameter to start after a name; the listing then begins
      // at the front, and the paths up to `after` are dropped here.
      if (options_.traits.lists_in_order && path->text() <= after) return true;
      return more = visit({*path, std::strtoull(text(names_.size).c_str(), nullptr, 10),
                           parse_http_time(text(names_.modified)), plain_etag(text(names_.etag))});
    });
    return more;
  });
}

Result<DirectoryNames> CloudClient::list_directory(const StorePath& directory) {
  DirectoryNames names;
  // Returns true even for a name it skips, because false would end each() and lose the rest of the
  // page.
  auto add = [&](const std::string& name, std::vector<std::string>& to) {
    if (auto path = StorePath::parse(name); path && path->is_below(directory)) to.emplace_back(path->name());
    return true;
  };
  // The delimiter is an encoded "/". With it the store reports everything below a subdirectory as
  // one directory element instead of listing its objects.
  TRY(each_page(directory, "&delimiter=%2F", [&](const XmlAnswer& page) {
    page.each(names_.directory, [&](auto& text) { return add(text(names_.directory_name), names.directories); });
    page.each(names_.object, [&](auto& text) {
      std::string name = text(names_.name);
      return name.ends_with('/') || add(name, names.objects);
    });
    return true;
  }));
  return names;
}

std::string plain_etag(std::string_view etag) {
  if (etag.starts_with("W/")) etag.remove_prefix(2);
  // W/"abc" has become "abc" in quotes by now, and gives abc. The size check keeps a lone quote
  // from being taken for both the opening and the closing one.
  if (etag.size() >= 2 && etag.front() == '"' && etag.back() == '"') etag = etag.substr(1, etag.size() - 2);
  return std::string(etag);
}

// `root` is only a handle into `document`, so the two must live together.
struct XmlAnswer::Document {
  pugi::xml_document document;
  pugi::xml_node root;
  bool whole = false;
};

XmlAnswer::XmlAnswer(std::string_view text) : document_(std::make_unique<Document>()) {
  // load_buffer() parses a private copy, so `text` may go away afterwards. After a parse error the
  // tree keeps what was read up to there, which is why `whole` is recorded separately.
  document_->whole =
      document_->document.load_buffer(text.data(), text.size(), pugi::parse_default, pugi::encoding_utf8);
  document_->root = document_->document.document_element();
}
// Defined here because destroying the unique_ptr needs the complete Document type.
XmlAnswer::~XmlAnswer() = default;

std::string XmlAnswer::name() const { return document_->root.name(); }
bool XmlAnswer::is_whole() const { return document_->whole; }

// A missing element gives an empty string: pugixml's null nodes can be queried without a check.
std::string XmlAnswer::text(const char* path) const { return document_->root.first_element_by_path(path).text().get(); }

void XmlAnswer::each(const char* path, const std::function<bool(const TextOf&)>& use) const {
  // Finds the first match, then goes on among its siblings of the same name. Elements of that name
  // under another parent are not visited.
  auto node = document_->root.first_element_by_path(path);
  for (; node; node = node.next_sibling(node.name()))
    if (!use([&](const char* below) { return std::string(node.first_element_by_path(below).text().get()); })) return;
}

std::chrono::system_clock::time_point parse_http_time(std::string_view text) {
  tm moment{};
  std::string copy(text);
  // Position 10 tells the formats apart: it is the "T" after "2026-01-31", but the last letter of
  // the month in "Sat, 31 Jan 2026". Reading stops at the whole seconds, so fractions are dropped.
  if (copy.size() > 10 && copy[10] == 'T') {
    if (sscanf(copy.c_str(), "%d-%d-%dT%d:%d:%d", &moment.tm_year, &moment.tm_mon, &moment.tm_mday, &moment.tm_hour,
               &moment.tm_min, &moment.tm_sec) != 6)
      return {};
    // struct tm counts years from 1900 and months from 0: 2026-01 becomes 126 and 0.
    moment.tm_year -= 1900;
    moment.tm_mon -= 1;
  } else {
    char month[4] = "";
    // The skipped weekday does not count as a conversion, so six remain.
    if (sscanf(copy.c_str(), "%*3s, %d %3s %d %d:%d:%d", &moment.tm_mday, month, &moment.tm_year, &moment.tm_hour,
               &moment.tm_min, &moment.tm_sec) != 6)
      return {};
    constexpr std::string_view kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
    moment.tm_year -= 1900;
    // Each name takes three letters: "Mar" is found at 6, which gives month 2.
    moment.tm_mon = static_cast<int>(kMonths.find(month) / 3);
  }
  // timegm() reads the fields as UTC, whereas mktime() would apply the local time zone.
  return std::chrono::system_clock::from_time_t(timegm(&moment));
}

}  // namespace tamber::platform
