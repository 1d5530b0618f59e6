// A DynamoDB table as referee between writers of versions.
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

// Checks, once in a process, that the table has the right keys.
Result<std::shared_ptr<VersionReferee>> open_dynamo_referee(DynamoOptions options);

}  // namespace tamber
