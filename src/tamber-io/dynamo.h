// External manifest store in a DynamoDB table: decides which of several concurrent writers creates a version.
#pragma once

#include "platform/store/aws.h"
#include "tamber-io/external_manifest_store.h"

namespace tamber {

struct DynamoOptions {
  std::string table;
  std::string region;
  std::string endpoint;  // without a "/" at its end
  AwsCredentials credentials;
  HttpOptions http;
  HttpRetries retries;
};

// Checks the key schema of the table, once per process.
Result<std::shared_ptr<ExternalManifestStore>> open_dynamo_manifest_store(DynamoOptions options);

}  // namespace tamber
