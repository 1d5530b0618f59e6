// S3 client, also for S3-compatible stores.
#pragma once

#include "platform/store/cloud.h"

namespace tamber::platform {

struct BucketOptions {
  std::string url;   // of the bucket: no "/" at its end
  std::string name;  // of the bucket, for the source header of copies
  // Header of a conditional put, which fails if the object exists. nullopt: not supported.
  std::optional<std::pair<std::string, std::string>> create_only = {{"If-None-Match", "*"}};
  std::optional<std::pair<std::string, std::string>> copy_only = {};  // the same for copies
  std::string copy_source = "x-amz-copy-source";
  bool removes_many = true;        // supports bulk delete
  HttpHeaders new_object = {};     // headers for new objects, such as their encryption
  HttpHeaders every_object = {};   // headers for all objects, such as a customer-provided encryption key (SSE-C)
  HttpHeaders copied_object = {};  // the same key, for the source of a copy
};

std::shared_ptr<StoreClient> make_bucket_store(BucketOptions options, CloudOptions cloud);

}  // namespace tamber::platform
