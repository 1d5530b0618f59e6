// A store that keeps a copy of all it is given in a second one.
#pragma once

#include "platform/store/client.h"

namespace tamber::platform {

// Reads from the primary alone. Writes and removals go to the secondary first, and not to the primary when that fails;
// only where an object may not be replaced does the primary go first, since it decides. The files called
// "_latest.manifest" are the primary's own.
std::shared_ptr<StoreClient> make_mirror_store(std::shared_ptr<StoreClient> primary,
                                               std::shared_ptr<StoreClient> secondary);

}  // namespace tamber::platform
