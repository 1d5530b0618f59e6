// Azure Blob Storage client.
#pragma once

#include "platform/store/cloud.h"

namespace tamber::platform {

struct AzureOptions {
  std::string url;                // of the container: no "/" at its end
  std::string source_query = {};  // appended to the source URL of a copy: "?" and a shared access signature (SAS)
  std::string content_type = {};  // of new objects; empty: the store's own
};
std::shared_ptr<StoreClient> make_azure_store(AzureOptions options, CloudOptions cloud);

// Shared Key authorization. `key` is in Base64.
Result<SignRequest> azure_shared_key(std::string account, std::string_view key);
// Shared access signature (SAS): appends this query to each URL.
SignRequest azure_shared_access(std::string query);

}  // namespace tamber::platform
