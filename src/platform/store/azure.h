// Containers of Azure Blob Storage.
#pragma once

#include "platform/store/cloud.h"

namespace tamber::platform {

struct AzureOptions {
  std::string url;                // of the container: no "/" at its end
  std::string source_query = {};  // what the source of a copy is named with: "?" and a shared access signature
  std::string content_type = {};  // of new objects; empty: the store's own
};
std::shared_ptr<StoreClient> make_azure_store(AzureOptions options, CloudOptions cloud);

// Signs with the account's key, which is in Base64.
Result<SignRequest> azure_shared_key(std::string account, std::string_view key);
// Adds a shared access signature: a query.
SignRequest azure_shared_access(std::string query);

}  // namespace tamber::platform
