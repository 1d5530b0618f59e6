// Handles: databases and tables as JavaScript values.
#pragma once

#include <node_api.h>

#include <memory>

#include "platform/base/error.h"

namespace tamber::node {

// A value that keeps the object alive until it is garbage-collected; null if JavaScript can't create one.
template <class T>
napi_value box(napi_env env, std::shared_ptr<T> object);

// The object of a value from box(). Anything else, also handles of other addons, is a TypeError.
template <class T>
Result<std::shared_ptr<T>> unbox(napi_env env, napi_value value);

}  // namespace tamber::node
