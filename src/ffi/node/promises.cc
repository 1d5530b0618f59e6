#include "ffi/node/promises.h"

namespace tamber::node {

// The way to one JavaScript environment. Our threads may still work when it ends; then its function must not be touched
// any more, which is what the lock is for.
struct Channel {
  std::mutex mutex;
  napi_threadsafe_function function = nullptr;  // null once the environment ends
  size_t open_promises = 0;                     // JavaScript thread only
};

namespace {

struct Settlement {
  std::shared_ptr<Channel> channel;
  napi_deferred deferred;
  Result<Answer> answer;
};

napi_value make_error(napi_env env, std::string_view text) {
  napi_value error = nullptr;
  napi_create_error(env, nullptr, make_text(env, text), &error);
  return error;
}

void settle_now(napi_env env, napi_value, void*, void* data) {
  std::unique_ptr<Settlement> settlement(static_cast<Settlement*>(data));
  if (!env) return;  // the environment ends, and its promises with it
  napi_value value = nullptr;
  if (settlement->answer)
    value = catching([&]() -> Result<napi_value> { return (*settlement->answer)(env); }).value_or(nullptr);
  if (value) {
    napi_resolve_deferred(env, settlement->deferred, value);
  } else {
    bool pending = false;
    napi_value reason = nullptr;
    napi_is_exception_pending(env, &pending);
    if (pending) napi_get_and_clear_last_exception(env, &reason);
    if (!settlement->answer)
      reason = make_error(env, settlement->answer.error().display());
    else if (!reason)
      reason = make_error(env, "internal error in tamberdb_node: the result could not be handed over");
    napi_reject_deferred(env, settlement->deferred, reason);
  }
  Channel& channel = *settlement->channel;
  if (--channel.open_promises == 0 && channel.function) napi_unref_threadsafe_function(env, channel.function);
}

// The environment's own channel, made by its first call.
Result<std::shared_ptr<Channel>> channel_of(napi_env env) {
  using Holder = std::shared_ptr<Channel>;
  Holder* holder = nullptr;
  if (napi_get_instance_data(env, reinterpret_cast<void**>(&holder)) == napi_ok && holder) return *holder;
  auto channel = std::make_shared<Channel>();
  napi_value name = make_text(env, "tamber");
  if (napi_create_threadsafe_function(env, nullptr, nullptr, name, 0, 1, nullptr, nullptr, nullptr, settle_now,
                                      &channel->function) != napi_ok)
    return fail(kInternalFailure, "no way back to JavaScript");
  // Idle, it does not keep the process alive.
  napi_unref_threadsafe_function(env, channel->function);
  holder = new Holder(channel);
  napi_set_instance_data(
      env, holder, [](napi_env, void* data, void*) { delete static_cast<Holder*>(data); }, nullptr);
  // Hooks run last one first, so this comes before the function goes.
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

Result<Promise> Promise::create(napi_env env, napi_value* promise) {
  auto channel = TRY(channel_of(env));
  napi_deferred deferred = nullptr;
  if (napi_create_promise(env, &deferred, promise) != napi_ok) return fail(kPending, "no promise");
  if (channel->open_promises++ == 0) napi_ref_threadsafe_function(env, channel->function);
  return Promise(std::move(channel), deferred);
}

Promise::~Promise() {
  if (channel_) settle(fail(kInternalFailure, "the work ended without a result"));
}

void Promise::settle(Result<Answer> answer) {
  auto channel = std::move(channel_);
  auto settlement = std::make_unique<Settlement>(channel, deferred_, std::move(answer));
  std::lock_guard lock(channel->mutex);
  if (channel->function &&
      napi_call_threadsafe_function(channel->function, settlement.get(), napi_tsfn_nonblocking) == napi_ok)
    settlement.release();
}

}  // namespace tamber::node
