#include "ffi/node/promises.h"

namespace tamber::node {

// Calls into one JavaScript environment (main thread or worker). Our threads may still run when the environment ends.
struct Channel {
  std::mutex mutex;                             // guards `function`, which must not be used after the end
  napi_threadsafe_function function = nullptr;  // null once the environment ends
  size_t open_promises = 0;                     // only used by the JavaScript thread
};

// The outcome of a promise, on its way to the JavaScript thread.
struct Settlement {
  std::shared_ptr<Channel> channel;
  Result<Answer> answer = fail(kInternalFailure, "the system had no thread or no memory left for this call");
  napi_deferred deferred = nullptr;
};

namespace {

void settle_now(napi_env env, napi_value, void*, void* data) {
  std::unique_ptr<Settlement> settlement(static_cast<Settlement*>(data));
  if (!env) return;  // the environment ends: nobody waits for the promise any more
  auto value = catching([&]() -> Result<napi_value> { return TRY(std::move(settlement->answer))(env); });
  if (value && *value) {
    napi_resolve_deferred(env, settlement->deferred, *value);
  } else {
    bool pending = false;
    napi_value reason = nullptr;
    napi_is_exception_pending(env, &pending);
    if (pending) napi_get_and_clear_last_exception(env, &reason);
    if (!value)
      reason = make_error(env, value.error());
    else if (!reason)
      reason = make_error(env, Error(kInternalFailure, "the result could not be handed over"));
    napi_reject_deferred(env, settlement->deferred, reason);
  }
  Channel& channel = *settlement->channel;
  if (--channel.open_promises == 0 && channel.function) napi_unref_threadsafe_function(env, channel.function);
}

// The channel of an environment, created by its first call.
Result<std::shared_ptr<Channel>> channel_of(napi_env env) {
  using Holder = std::shared_ptr<Channel>;
  Holder* holder = nullptr;
  if (napi_get_instance_data(env, reinterpret_cast<void**>(&holder)) == napi_ok && holder) return *holder;
  auto channel = std::make_shared<Channel>();
  napi_value name = make_text(env, "tamber");
  if (napi_create_threadsafe_function(env, nullptr, nullptr, name, 0, 1, nullptr, nullptr, nullptr, settle_now,
                                      &channel->function) != napi_ok)
    return fail(kInternalFailure, "no way back to JavaScript");
  // Only open promises keep the process alive: see Promise::create().
  napi_unref_threadsafe_function(env, channel->function);
  holder = new Holder(channel);
  napi_set_instance_data(
      env, holder, [](napi_env, void* data, void*) { delete static_cast<Holder*>(data); }, nullptr);
  // Cleanup hooks run in reverse order, so this one runs before Node.js destroys the function.
  napi_add_env_cleanup_hook(
      env,
      [](void* data) {
        std::unique_ptr<Holder> closing(static_cast<Holder*>(data));
        std::lock_guard lock((*closing)->mutex);
        (*closing)->function = nullptr;
      },
      new Holder(channel));
  return channel;
}

}  // namespace

Promise::Promise(std::unique_ptr<Settlement> settlement) : settlement_(std::move(settlement)) {}
Promise::Promise(Promise&&) noexcept = default;

Result<Promise> Promise::create(napi_env env, napi_value* promise) {
  auto settlement = std::make_unique<Settlement>(TRY(channel_of(env)));
  if (napi_create_promise(env, &settlement->deferred, promise) != napi_ok) return fail(kPending, "no promise");
  Channel& channel = *settlement->channel;
  if (channel.open_promises++ == 0) napi_ref_threadsafe_function(env, channel.function);
  return Promise(std::move(settlement));
}

Promise::~Promise() {
  if (settlement_) post();
}

void Promise::settle(Result<Answer> answer) {
  settlement_->answer = std::move(answer);
  post();
}

void Promise::post() {
  auto settlement = std::move(settlement_);
  auto channel = settlement->channel;
  std::lock_guard lock(channel->mutex);
  if (channel->function &&
      napi_call_threadsafe_function(channel->function, settlement.get(), napi_tsfn_nonblocking) == napi_ok)
    settlement.release();
}

}  // namespace tamber::node
