// Mirroring: a store that writes everything to a second one, too.
#pragma once

#include "platform/store/client.h"

namespace tamber::platform {

// Reads from the primary only. Writes and removals go to the secondary first, and to the primary only if that succeeds.
// Create-if-absent goes to the primary first, since it decides which writer wins. Files called "_latest.manifest" are
// not mirrored.
std::shared_ptr<StoreClient> make_mirror_store(std::shared_ptr<StoreClient> primary,
                                               std::shared_ptr<StoreClient> secondary);

}  // namespace tamber::platform
