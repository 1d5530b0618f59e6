// Node-API bindings: one call from JavaScript, from its arguments to its promise.
//
// A function validates its arguments on the JavaScript thread, in a fixed order, and throws if one is invalid. Then it
// starts its work on our threads and returns a promise. Only the finished value is created on the JavaScript thread.
#pragma once

#include <node_api.h>

#include "platform/arrow/ipc.h"
#include "platform/runtime/work_queue.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::node {

// Errors that a call may throw.
inline constexpr ErrorKind kTypeError{"TypeError", "{message}", ErrorDomain::Database};
inline constexpr ErrorKind kError{"Error", "{message}", ErrorDomain::Database};
inline constexpr ErrorKind kInternalFailure{"InternalFailure", "internal error in tamberdb_node: {message}",
                                            ErrorDomain::Database};
// JavaScript code, a getter for example, threw an exception, which is passed on.
inline constexpr ErrorKind kPending{"Pending", "{message}", ErrorDomain::Database};

// Creates the value of a promise. Runs on the JavaScript thread; null if it fails.
using Answer = std::move_only_function<napi_value(napi_env)>;
using Work = std::move_only_function<Result<Answer>()>;

class Call {
 public:
  // Nothing if Node-API fails.
  static std::optional<Call> read(napi_env env, napi_callback_info info);

  napi_env env() const { return env_; }
  size_t count() const { return arguments_.size(); }
  napi_value operator[](size_t i) const { return arguments_[i]; }

  // The receiver (`this`), which must be a handle from this addon.
  Result<std::shared_ptr<db::Database>> database() const;
  Result<std::shared_ptr<db::Table>> table() const;

  // Argument `i`, which must exist and have that type.
  Result<std::string> text(size_t i) const;
  Result<bool> flag(size_t i) const;
  Result<napi_value> object(size_t i) const;
  Result<napi_value> array(size_t i) const;
  Result<napi_value> buffer(size_t i) const;
  // The rows of a Buffer with an Arrow IPC file. Copied, since JavaScript may overwrite it.
  Result<IpcFile> rows(size_t i) const;

  // Starts the work and returns its promise. Writes to one table share its queue, reads that of its store.
  Result<napi_value> start(Work work) const;
  Result<napi_value> start(WorkQueue& queue, Work work) const;

 private:
  Result<napi_value> argument(size_t i) const;

  napi_env env_;
  napi_value receiver_;
  std::vector<napi_value> arguments_;
};

// Conversions of JavaScript values. They fail if the value has another type.
Result<std::string> to_text(napi_env env, napi_value value);
Result<double> to_number(napi_env env, napi_value value);
Result<bool> to_flag(napi_env env, napi_value value);
Result<napi_value> to_array(napi_env env, napi_value value);
Result<std::vector<std::string>> to_texts(napi_env env, napi_value array);
napi_valuetype type_of(napi_env env, napi_value value);
std::unexpected<Error> wrong_kind(std::string_view wanted);

// Reads the items of an array one by one, up to the first failure. Allocates nothing by its length, which can't be
// trusted.
Result<> for_items(napi_env env, napi_value array, const std::function<Result<>(napi_value item)>& read);

// A property; nothing if it is undefined.
Result<std::optional<napi_value>> property(napi_env env, napi_value object, const char* name);

// Saturating conversion from a JavaScript number: truncates, NaN is 0, out of range is the nearest value.
uint64_t saturated(double value);

// Answers of calls.
Answer nothing();  // undefined
Answer null_value();
Answer number(double value);
Answer handle(std::shared_ptr<db::Database> database);
Answer handle(std::shared_ptr<db::Table> table);
// A Buffer of the bytes themselves, or of a copy that JavaScript owns.
Answer bytes(Buffer bytes, bool copy);
uint64_t max_buffer_size(napi_env env);  // as Node.js limits it
napi_value make_text(napi_env env, std::string_view text);
napi_value make_texts(napi_env env, const std::vector<std::string>& texts);

napi_value make_error(napi_env env, const Error& error);
// Throws an error in JavaScript.
void throw_error(napi_env env, const Error& error);

}  // namespace tamber::node
