#include <node_api.h>

#include "platform/base/environment.h"

// The one symbol that Node.js looks for.
NAPI_MODULE_INIT() {
  (void)env;
  tamber::platform::snapshot_environment();
  return exports;
}
