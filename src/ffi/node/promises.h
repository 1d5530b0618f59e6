// From our threads back to JavaScript.
#pragma once

#include <node_api.h>

#include "ffi/node/call.h"

namespace tamber::node {

struct Channel;

// The far end of a promise. While one is open, the process does not exit by itself. Settled once, from any thread;
// dropped before that, it is rejected. When its environment, a worker thread perhaps, has ended meanwhile, nobody is
// left to hear of it, and nothing happens.
class Promise {
 public:
  static Result<Promise> create(napi_env env, napi_value* promise);
  Promise(Promise&&) noexcept = default;
  ~Promise();

  void settle(Result<Answer> answer);

 private:
  Promise(std::shared_ptr<Channel> channel, napi_deferred deferred)
      : channel_(std::move(channel)), deferred_(deferred) {}
  std::shared_ptr<Channel> channel_;
  napi_deferred deferred_;
};

}  // namespace tamber::node
