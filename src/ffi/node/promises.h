// Promises that are settled from our threads.
#pragma once

#include <node_api.h>

#include "ffi/node/call.h"

namespace tamber::node {

struct Settlement;

// The native side of a JavaScript promise. Settled once, from any thread; rejected if it is destroyed before that. The
// process doesn't exit while one is pending. If its environment, a worker thread for example, has ended, settling does
// nothing.
class Promise {
 public:
  static Result<Promise> create(napi_env env, napi_value* promise);
  Promise(Promise&&) noexcept;
  ~Promise();

  void settle(Result<Answer> answer);

 private:
  explicit Promise(std::unique_ptr<Settlement> settlement);
  void post();
  // Allocated before the work begins, since there may be no memory left when it ends.
  std::unique_ptr<Settlement> settlement_;
};

}  // namespace tamber::node
