// Containers of Azure Blob Storage.
#pragma once

#include "platform/store/cloud.h"

namespace tamber::platform {

// `url` is the container's, without a "/" at its end. The source of a copy is named by its URL and `source_query`: "?"
// and a shared access signature, if that is how requests are signed.
std::shared_ptr<StoreClient> make_azure_store(std::string url, std::string source_query, CloudOptions cloud);

// Signs with the account's key, which is in Base64.
Result<SignRequest> azure_shared_key(std::string account, std::string_view key);
// Adds a shared access signature: a query.
SignRequest azure_shared_access(std::string query);

}  // namespace tamber::platform
