// From our threads back to JavaScript.
#pragma once

#include <node_api.h>

#include "ffi/node/call.h"

namespace tamber::node {

struct Settlement;

// The far end of a promise. While one is open, the process does not exit by itself. Settled once, from any thread;
// dropped before that, it is rejected. When its environment, a worker thread perhaps, has ended meanwhile, nobody is
// left to hear of it, and nothing happens.
class Promise {
 public:
  static Result<Promise> create(napi_env env, napi_value* promise);
  Promise(Promise&&) noexcept;
  ~Promise();

  void settle(Result<Answer> answer);

 private:
  explicit Promise(std::unique_ptr<Settlement> settlement);
  void post();
  // Made before the work begins, since there may be no memory left when it ends.
  std::unique_ptr<Settlement> settlement_;
};

}  // namespace tamber::node
