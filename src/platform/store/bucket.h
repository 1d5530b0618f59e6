// The S3 protocol: buckets of objects, as S3 and those that speak like it have them.
#pragma once

#include "platform/store/cloud.h"

namespace tamber::platform {

struct BucketOptions {
  std::string url;   // of the bucket: no "/" at its end
  std::string name;  // of the bucket, as copies name their source
  // What makes a put fail when the object is there. Without it, the store cannot do that.
  std::optional<std::pair<std::string, std::string>> create_only = {{"If-None-Match", "*"}};
  std::optional<std::pair<std::string, std::string>> copy_only = {};  // the same for copies
  std::string copy_source = "x-amz-copy-source";
  bool removes_many = true;        // it takes a list of objects to remove
  HttpHeaders new_object = {};     // how new objects are encrypted, for example
  HttpHeaders every_object = {};   // the key of those that only their owner can read
  HttpHeaders copied_object = {};  // the same for the source of a copy
};

std::shared_ptr<StoreClient> make_bucket_store(BucketOptions options, CloudOptions cloud);

}  // namespace tamber::platform
