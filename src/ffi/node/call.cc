/*
 * Carries a call across the border between JavaScript and C++ in both directions. Call reads the
 * arguments into C++ values, and start() queues the work, whose result is an Answer: a closure
 * that builds the JavaScript value later, once it is given an environment. Work must therefore
 * capture C++ values and no napi_value, since those handles end with the callback. Failures travel
 * as Result until throw_error or make_error turns them into JavaScript errors.
 */
#include "ffi/node/call.h"

#include <fmt/format.h>

#include <cmath>

#include "ffi/node/handles.h"
#include "ffi/node/promises.h"
#include "platform/arrow/ipc.h"
#include "platform/base/machine.h"
#include "platform/runtime/task.h"

namespace tamber::node {
namespace {

// Queue for calls that don't belong to a store, such as opening a database.
WorkQueue& calls() {
  // Created on first use and never destroyed, so threads that still run while the process exits
  // don't find a dead queue.
  static auto* queue = new WorkQueue(jobs(), 4 * compute_width());
  return *queue;
}

// Parallel memcpy, since the JavaScript thread waits for it. Doesn't use the compute pool, where it might have to wait
// for a search.
void copy_bytes(const void* from, void* to, size_t size) {
  constexpr size_t kPart = 1 << 20;
  // Hands out the parts: each fetch_add claims the next 1 MiB, so no two threads copy the same
  // bytes. For 2.5 MiB the parts start at 0, 1 and 2 MiB, and the last one is cut to half a MiB.
  // With size 0, memcpy isn't called at all.
  std::atomic<size_t> next = 0;
  auto copy_parts = [&]() -> Result<> {
    for (size_t at; (at = next.fetch_add(kPart)) < size;)
      std::memcpy(static_cast<uint8_t*>(to) + at, static_cast<const uint8_t*>(from) + at, std::min(kPart, size - at));
    return {};
  };
  // The helpers refer to `next` and `copy_parts`, so they are declared after them and destroyed
  // before them.
  std::vector<Task<>> helpers;
  // Counts from 1 because the calling thread copies too. Below 8 MiB there are no helpers; 20 MiB
  // gives 20 / 4 = 5 threads, thus 4 helpers, if the machine is that wide.
  for (size_t i = 1; i < std::min(compute_width(), size / (4 * kPart)); ++i) helpers.emplace_back(jobs(), copy_parts);
  (void)copy_parts();
}

}  // namespace

std::optional<Call> Call::read(napi_env env, napi_callback_info info) {
  Call call;
  call.env_ = env;
  // Asks twice: first without room, only for the number of arguments, and then for the arguments
  // themselves and the receiver.
  size_t count = 0;
  if (napi_get_cb_info(env, info, &count, nullptr, nullptr, nullptr) != napi_ok) return std::nullopt;
  call.arguments_.resize(count);
  if (napi_get_cb_info(env, info, &count, call.arguments_.data(), &call.receiver_, nullptr) != napi_ok)
    return std::nullopt;
  return call;
}

Result<std::shared_ptr<db::Database>> Call::database() const { return unbox<db::Database>(env_, receiver_); }
Result<std::shared_ptr<db::Table>> Call::table() const { return unbox<db::Table>(env_, receiver_); }

Result<napi_value> Call::argument(size_t i) const {
  // Checked before any conversion, so a missing argument gets this message and not that of a wrong
  // type.
  if (i >= arguments_.size()) return fail(kTypeError, "not enough arguments");
  return arguments_[i];
}

Result<std::string> Call::text(size_t i) const { return to_text(env_, TRY(argument(i))); }
Result<bool> Call::flag(size_t i) const { return to_flag(env_, TRY(argument(i))); }
Result<napi_value> Call::array(size_t i) const { return to_array(env_, TRY(argument(i))); }

Result<napi_value> Call::object(size_t i) const {
  napi_value value = TRY(argument(i));
  // Arrays and Buffers pass as well, since they are objects to Node-API. Null and functions have
  // types of their own and fail.
  if (type_of(env_, value) != napi_object) return wrong_kind("object");
  return value;
}

Result<napi_value> Call::buffer(size_t i) const {
  napi_value value = TRY(argument(i));
  bool is_buffer = false;
  if (napi_is_buffer(env_, value, &is_buffer) != napi_ok || !is_buffer) return wrong_kind("Buffer");
  return value;
}

Result<IpcFile> Call::rows(size_t i) const {
  void* data = nullptr;
  size_t size = 0;
  if (napi_get_buffer_info(env_, TRY(buffer(i)), &data, &size) != napi_ok) return wrong_kind("Buffer");
  MutableBuffer copy(size);
  copy_bytes(data, copy.data(), size);
  // Limits what a small compressed file may unpack to: 100 times its size, but at least 64 MiB. A
  // file of 10 KiB may use 64 MiB, one of 1 MiB may use 100 MiB. The cap of 7/8 of the memory is
  // applied last, so it wins over both.
  uint64_t most = std::min<uint64_t>(std::max<uint64_t>(64 << 20, 100 * uint64_t(size)), machine_memory() / 8 * 7);
  return read_ipc_file(std::move(copy).freeze(), {.max_unpacked = most});
}

Result<napi_value> Call::start(Work work) const { return start(calls(), std::move(work)); }

Result<napi_value> Call::start(WorkQueue& queue, Work work) const {
  napi_value promise = nullptr;
  Promise settle = TRY(Promise::create(env_, &promise));
  // If there is no thread or no memory for the work, the destructor of the promise rejects it.
  (void)catching([&] {
    // The promise moves into the job, which settles it exactly where the work ends, whether with
    // an answer or with an error.
    return queue.submit([work = std::move(work), settle = std::move(settle)]() mutable {
      auto answer = catching(work);
      work = nullptr;  // release what it captured before JavaScript sees the result
      settle.settle(std::move(answer));
    });
  });
  return promise;
}

napi_valuetype type_of(napi_env env, napi_value value) {
  // Stays undefined if Node-API fails, so callers that want another type refuse the value.
  napi_valuetype type = napi_undefined;
  napi_typeof(env, value, &type);
  return type;
}

std::unexpected<Error> wrong_kind(std::string_view wanted) {
  return fail(kTypeError, fmt::format("failed to downcast any to {}", wanted));
}

Result<std::string> to_text(napi_env env, napi_value value) {
  // The first call returns the length in UTF-8 bytes without the terminator; the second also
  // writes a terminator, hence one byte more, which resize() drops again. A text of 6 bytes needs
  // room for 7.
  size_t size = 0;
  if (type_of(env, value) != napi_string || napi_get_value_string_utf8(env, value, nullptr, 0, &size) != napi_ok)
    return wrong_kind("string");
  std::string text(size + 1, '\0');
  napi_get_value_string_utf8(env, value, text.data(), text.size(), &size);
  text.resize(size);
  return text;
}

Result<double> to_number(napi_env env, napi_value value) {
  double number = 0;
  // Values of other types aren't converted but refused. NaN and the infinities are numbers and
  // pass, so callers must handle them.
  if (napi_get_value_double(env, value, &number) != napi_ok) return wrong_kind("number");
  return number;
}

Result<bool> to_flag(napi_env env, napi_value value) {
  bool flag = false;
  if (napi_get_value_bool(env, value, &flag) != napi_ok) return wrong_kind("boolean");
  return flag;
}

Result<napi_value> to_array(napi_env env, napi_value value) {
  bool is_array = false;
  if (napi_is_array(env, value, &is_array) != napi_ok || !is_array) return wrong_kind("Array");
  return value;
}

Result<> for_items(napi_env env, napi_value array, const std::function<Result<>(napi_value item)>& read) {
  // Frees the handles of each item at the end of its round, also on an early return. Otherwise
  // those of a long array would pile up until the callback ends. `read` must not keep the item
  // beyond its call.
  struct Scope {
    explicit Scope(napi_env env) : env(env) { napi_open_handle_scope(env, &scope); }
    ~Scope() { napi_close_handle_scope(env, scope); }
    napi_env env;
    napi_handle_scope scope = nullptr;
  };
  // Read once. If a getter shortens the array meanwhile, the missing items arrive as undefined.
  uint32_t length = 0;
  if (napi_get_array_length(env, array, &length) != napi_ok) return wrong_kind("Array");
  for (uint32_t i = 0; i < length; ++i) {
    Scope scope(env);
    napi_value item = nullptr;
    if (napi_get_element(env, array, i, &item) != napi_ok) return fail(kPending, "an element cannot be read");
    TRY(read(item));
  }
  return {};
}

Result<std::vector<std::string>> to_texts(napi_env env, napi_value array) {
  std::vector<std::string> texts;
  TRY(for_items(env, array, [&](napi_value item) -> Result<> {
    texts.push_back(TRY(to_text(env, item)));
    return {};
  }));
  return texts;
}

Result<std::optional<napi_value>> property(napi_env env, napi_value object, const char* name) {
  napi_value value = nullptr;
  // May run a getter. Null is a value here and is returned; only undefined counts as absent.
  if (napi_get_named_property(env, object, name, &value) != napi_ok) return fail(kPending, "a property cannot be read");
  if (type_of(env, value) == napi_undefined) return std::nullopt;
  return value;
}

uint64_t saturated(double value) {
  // Written as a negation so that NaN, for which each comparison is false, gives 0 like negative
  // numbers.
  if (!(value > 0)) return 0;
  // The bound is exactly 2^64, as UINT64_MAX has no exact double. Casting a double from there on
  // would be undefined behavior.
  return value >= 0x1p64 ? UINT64_MAX : static_cast<uint64_t>(value);
}

Answer nothing() {
  return [](napi_env env) {
    napi_value value = nullptr;
    napi_get_undefined(env, &value);
    return value;
  };
}

Answer null_value() {
  return [](napi_env env) {
    napi_value value = nullptr;
    napi_get_null(env, &value);
    return value;
  };
}

Answer number(double number) {
  return [number](napi_env env) {
    napi_value value = nullptr;
    napi_create_double(env, number, &value);
    return value;
  };
}

Answer handle(std::shared_ptr<db::Database> database) {
  // The closure is const, so box() gets a copy of the pointer, and the answer stays an owner until
  // it is destroyed.
  return [database = std::move(database)](napi_env env) { return box(env, database); };
}
Answer handle(std::shared_ptr<db::Table> table) {
  return [table = std::move(table)](napi_env env) { return box(env, table); };
}

uint64_t max_buffer_size(napi_env env) {
  const napi_node_version* version = nullptr;
  // Versions before 22 get 4 GiB. Later ones get no limit of their own, nor does a runtime that
  // doesn't tell its version.
  bool is_old = napi_get_node_version(env, &version) == napi_ok && version->major < 22;
  return is_old ? uint64_t(1) << 32 : UINT64_MAX;
}

Answer bytes(Buffer bytes, bool copy) {
  return [bytes = std::move(bytes), copy](napi_env env) {
    napi_value value = nullptr;
    if (!copy && !bytes.empty()) {
      // Keeps the memory alive for JavaScript, so a copied Buffer must refer to the same bytes.
      // Exactly one place deletes it: `release` if the runtime took it or failed generically, the
      // code below otherwise.
      auto* owner = new Buffer(bytes);
      auto release = [](napi_env, void*, void* hint) {
        auto* owner = static_cast<Buffer*>(hint);
        // Read before the delete, which ends the owner.
        bool large = owner->size() >= 64 << 10;
        delete owner;
        // Freed blocks are kept for some seconds, and then returned to the system by an idle thread of the pool. Make
        // sure that there is one.
        if (large) (void)catching([] { return start_detached(jobs(), [] {}); });
      };
      auto status =
          napi_create_external_buffer(env, bytes.size(), const_cast<uint8_t*>(bytes.data()), release, owner, &value);
      if (status == napi_ok) return value;
      // For example, it is too large for a Buffer. Node.js has called `release` already.
      if (status == napi_generic_failure) return napi_value(nullptr);
      // This runtime doesn't support external buffers: copy the bytes.
      delete owner;
    }
    void* copied = nullptr;
    if (napi_create_buffer(env, bytes.size(), &copied, &value) != napi_ok) return napi_value(nullptr);
    copy_bytes(bytes.data(), copied, bytes.size());
    return value;
  };
}

napi_value make_text(napi_env env, std::string_view text) {
  // Null if the string can't be created; callers must check.
  napi_value value = nullptr;
  napi_create_string_utf8(env, text.data(), text.size(), &value);
  return value;
}

napi_value make_texts(napi_env env, const std::vector<std::string>& texts) {
  napi_value array = nullptr;
  if (napi_create_array_with_length(env, texts.size(), &array) != napi_ok) return nullptr;
  for (uint32_t i = 0; i < texts.size(); ++i) {
    napi_value text = make_text(env, texts[i]);
    if (!text || napi_set_element(env, array, i, text) != napi_ok) return nullptr;
  }
  return array;
}

napi_value make_error(napi_env env, const Error& error) {
  auto text = catching([&]() -> Result<napi_value> { return make_text(env, error.display()); });
  // Fall back to the name of the error if the message is too long for a JavaScript string.
  napi_value message = text && *text ? *text : make_text(env, error.kind().name);
  napi_value error_object = nullptr;
  error.is(kTypeError) ? napi_create_type_error(env, nullptr, message, &error_object)
                       : napi_create_error(env, nullptr, message, &error_object);
  return error_object;
}

void throw_error(napi_env env, const Error& error) {
  // A pending exception would make the calls below fail, so it is cleared before another error is
  // thrown. For kPending it is the error itself and stays.
  bool pending = false;
  napi_is_exception_pending(env, &pending);
  if (pending) {
    if (error.is(kPending)) return;
    napi_value ignored = nullptr;
    napi_get_and_clear_last_exception(env, &ignored);
  }
  napi_throw(env, make_error(env, error));
}

}  // namespace tamber::node
