// Databases and tables as JavaScript holds them.
#pragma once

#include <node_api.h>

#include <memory>

#include "platform/base/error.h"

namespace tamber::node {

// A value that keeps the object alive until it is collected; null when JavaScript cannot make one.
template <class T>
napi_value box(napi_env env, std::shared_ptr<T> object);

// The object of a value that box() made; anything else, handles of other addons included, is a TypeError.
template <class T>
Result<std::shared_ptr<T>> unbox(napi_env env, napi_value value);

}  // namespace tamber::node
