// LRU cache for what tables and indexes keep in memory between reads: manifests, metadata, parts of indexes.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>

#include "tamber-core/error.h"

namespace tamber {

// The values, by key and type. The least recently used ones are evicted when the total weight, keys included, exceeds
// the capacity. A value that is heavier than the capacity is not kept. Thread-safe.
class CacheStore {
 public:
  explicit CacheStore(size_t capacity);
  ~CacheStore();

  std::shared_ptr<const void> get(std::string_view key, std::type_index type);
  // `share`: in a full cache, types that weigh more than the capacity divided by it are evicted first. The same for all
  // values of a type. A single value that weighs more is not kept. 0: evicted before all other types.
  void put(std::string_view key, std::type_index type, std::shared_ptr<const void> value, size_t weight,
           size_t share = 1);
  void remove_all(std::string_view prefix);

  size_t capacity() const;
  size_t entries() const;
  size_t weight() const;
  uint64_t hits() const { return hits_; }
  uint64_t misses() const { return misses_; }

 private:
  struct State;
  std::unique_ptr<State> state_;
  std::atomic<uint64_t> hits_ = 0, misses_ = 0;
};

// A view of a CacheStore whose capacity is in bytes. Each type of value needs a function `size_t memory_size(const
// T&)`. Copies share the values; a copy made by with_prefix() sees only keys with that prefix. Thread-safe.
class Cache {
 public:
  explicit Cache(size_t capacity_bytes) : store_(std::make_shared<CacheStore>(capacity_bytes)) {}
  // The cache that all tables share. Never destroyed, so its values may contain a copy of it.
  static const Cache& of_process();
  // Keeps nothing.
  static Cache disabled() { return Cache(0); }

  Cache with_prefix(std::string_view prefix) const {
    Cache view = *this;
    view.prefix_.append(prefix) += '/';
    return view;
  }

  template <class T>
  std::shared_ptr<const T> get(std::string_view key) const {
    return std::static_pointer_cast<const T>(store_->get(prefix_ + std::string(key), typeid(T)));
  }
  template <class T>
  void put(std::string_view key, std::shared_ptr<const T> value, size_t share = 1) const {
    size_t weight = memory_size(*value);
    store_->put(prefix_ + std::string(key), typeid(T), std::move(value), weight, share);
  }
  // Calls `load` if the key is missing. Concurrent callers may load the same value twice.
  template <class T, class Load>
  Result<std::shared_ptr<const T>> get_or_load(std::string_view key, Load&& load) const {
    if (auto found = get<T>(key)) return found;
    auto loaded = std::make_shared<const T>(TRY(load()));
    put<T>(key, loaded);
    return loaded;
  }

  // Removes the values whose keys begin with this cache's prefix and `beginning`.
  void clear(std::string_view beginning = {}) const { store_->remove_all(prefix_ + std::string(beginning)); }

  const CacheStore& store() const { return *store_; }

 private:
  std::shared_ptr<CacheStore> store_;
  std::string prefix_;
};

}  // namespace tamber
