// One call from JavaScript: its arguments on the way in, its promise on the way out.
//
// A function reads and checks all of its arguments on the JavaScript thread, in an order that callers can rely on; what
// is wrong with them is thrown at once. Then it starts its work and returns a promise. The work runs on our threads, up
// to the bytes of the result, and only puts the finished value together on the JavaScript thread.
#pragma once

#include <node_api.h>

#include "platform/arrow/ipc.h"
#include "platform/runtime/work_queue.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::node {

// What a call may throw.
inline constexpr ErrorKind kTypeError{"TypeError", "{message}", ErrorDomain::Database};
inline constexpr ErrorKind kError{"Error", "{message}", ErrorDomain::Database};
inline constexpr ErrorKind kInternalFailure{"InternalFailure", "internal error in tamberdb_node: {message}",
                                            ErrorDomain::Database};
// JavaScript code of the caller threw, and that exception goes on.
inline constexpr ErrorKind kPending{"Pending", "{message}", ErrorDomain::Database};

// Makes the value of a promise, on the JavaScript thread; null when that fails.
using Answer = std::move_only_function<napi_value(napi_env)>;
using Work = std::move_only_function<Result<Answer>()>;

class Call {
 public:
  // Null when JavaScript cannot even tell the arguments.
  static std::optional<Call> read(napi_env env, napi_callback_info info);

  napi_env env() const { return env_; }
  size_t count() const { return arguments_.size(); }
  napi_value operator[](size_t i) const { return arguments_[i]; }

  // The receiver as a handle that this addon gave out.
  Result<std::shared_ptr<db::Database>> database() const;
  Result<std::shared_ptr<db::Table>> table() const;

  // The argument at a place, which must be there and of that kind.
  Result<std::string> text(size_t i) const;
  Result<bool> flag(size_t i) const;
  Result<napi_value> object(size_t i) const;
  Result<napi_value> array(size_t i) const;
  Result<napi_value> buffer(size_t i) const;
  // The rows of a buffer that holds an Arrow IPC file: copied, so JavaScript may go on writing to it.
  Result<IpcFile> rows(size_t i) const;

  // Starts the work and gives its promise. Writes to one table share its queue, and reads that of its store.
  Result<napi_value> start(Work work) const;
  Result<napi_value> start(WorkQueue& queue, Work work) const;

 private:
  Result<napi_value> argument(size_t i) const;

  napi_env env_;
  napi_value receiver_;
  std::vector<napi_value> arguments_;
};

// Values of any place, as the kind that they must be.
Result<std::string> to_text(napi_env env, napi_value value);
Result<double> to_number(napi_env env, napi_value value);
Result<bool> to_flag(napi_env env, napi_value value);
Result<napi_value> to_array(napi_env env, napi_value value);
Result<std::vector<std::string>> to_texts(napi_env env, napi_value array);
napi_valuetype type_of(napi_env env, napi_value value);
std::unexpected<Error> wrong_kind(std::string_view wanted);

// Reads the items of an array one by one, up to the first failure: its length alone may be anything.
Result<> for_items(napi_env env, napi_value array, const std::function<Result<>(napi_value item)>& read);

// A property; nothing when it is undefined.
Result<std::optional<napi_value>> property(napi_env env, napi_value object, const char* name);

// Whole numbers from JavaScript's: cut off, NaN as 0, and what is out of range as the nearest there is.
uint64_t saturated(double value);

// Answers.
Answer nothing();  // undefined
Answer null_value();
Answer number(double value);
Answer handle(std::shared_ptr<db::Database> database);
Answer handle(std::shared_ptr<db::Table> table);
// The bytes themselves, or a copy of them that JavaScript owns.
Answer bytes(Buffer bytes, bool copy);
napi_value make_text(napi_env env, std::string_view text);
napi_value make_texts(napi_env env, const std::vector<std::string>& texts);

napi_value make_error(napi_env env, const Error& error);
// Throws what a call failed with.
void throw_error(napi_env env, const Error& error);

}  // namespace tamber::node
