#include "ffi/node/handles.h"

#include <mutex>
#include <unordered_map>

#include "ffi/node/call.h"

namespace tamber::node {
namespace {

template <class T>
constexpr std::string_view kName = "";
template <>
constexpr std::string_view kName<db::Database> = "tamberdb_node::JsDatabase";
template <>
constexpr std::string_view kName<db::Table> = "tamberdb_node::table::JsTable";

// All objects that JavaScript has handles of. Values of other addons also hold pointers, which must not be
// dereferenced, so a handle only has a key for this table.
template <class T>
struct Live {
  std::mutex mutex;
  std::unordered_map<void*, std::shared_ptr<T>> objects;

  static Live& list() {
    static auto* live = new Live;
    return *live;
  }
};

}  // namespace

template <class T>
napi_value box(napi_env env, std::shared_ptr<T> object) {
  auto& live = Live<T>::list();
  // The address of a new allocation: unique in the process, also among the pointers of other addons.
  void* key = new char;
  {
    std::lock_guard lock(live.mutex);
    live.objects.emplace(key, std::move(object));
  }
  auto release = [](napi_env, void* key, void*) {
    auto& live = Live<T>::list();
    std::shared_ptr<T> last;  // destroyed after the lock is released: it may be the last owner
    std::lock_guard lock(live.mutex);
    last = std::move(live.objects.extract(key).mapped());
    delete static_cast<char*>(key);
  };
  napi_value value = nullptr;
  if (napi_create_external(env, key, release, nullptr, &value) == napi_ok) return value;
  release(env, key, nullptr);
  return nullptr;
}

template <class T>
Result<std::shared_ptr<T>> unbox(napi_env env, napi_value value) {
  void* key = nullptr;
  if (value && type_of(env, value) == napi_external && napi_get_value_external(env, value, &key) == napi_ok) {
    auto& live = Live<T>::list();
    std::lock_guard lock(live.mutex);
    if (auto found = live.objects.find(key); found != live.objects.end()) return found->second;
  }
  return fail(kTypeError, "failed to downcast object to " + std::string(kName<T>));
}

template napi_value box(napi_env, std::shared_ptr<db::Database>);
template napi_value box(napi_env, std::shared_ptr<db::Table>);
template Result<std::shared_ptr<db::Database>> unbox(napi_env, napi_value);
template Result<std::shared_ptr<db::Table>> unbox(napi_env, napi_value);

}  // namespace tamber::node
