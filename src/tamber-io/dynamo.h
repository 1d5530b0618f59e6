// External manifest store in a DynamoDB table: decides which of several concurrent writers creates a version.
#pragma once

#include "platform/store/aws.h"
#include "tamber-io/referee.h"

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
Result<std::shared_ptr<VersionReferee>> open_dynamo_referee(DynamoOptions options);

}  // namespace tamber
