#include "tamber-core/cache.h"

#include <list>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace tamber {
namespace {

struct Key {
  std::string text;
  std::type_index type;
  bool operator==(const Key&) const = default;
};
struct KeyHash {
  size_t operator()(const Key& key) const {
    return std::hash<std::string>()(key.text) ^ std::hash<std::type_index>()(key.type);
  }
};
struct Entry {
  Key key;
  std::shared_ptr<const void> value;
  size_t weight;
};

std::atomic<size_t> weight_of_all_stores = 0;

}  // namespace

struct CacheStore::State {
  const size_t capacity;
  mutable std::mutex mutex = {};
  std::list<Entry> entries = {};  // used last, first
  std::unordered_map<Key, std::list<Entry>::iterator, KeyHash> by_key = {};
  size_t weight = 0;

  ~State() { weight_of_all_stores -= weight; }
  void add_weight(size_t more) {
    weight += more;
    weight_of_all_stores += more;
  }
  void drop(std::list<Entry>::iterator entry, std::list<Entry>& dropped) {
    add_weight(-entry->weight);
    by_key.erase(entry->key);
    dropped.splice(dropped.end(), entries, entry);
  }
};

CacheStore::CacheStore(size_t capacity) : state_(new State{capacity}) {}
CacheStore::~CacheStore() = default;

std::shared_ptr<const void> CacheStore::get(std::string_view key, std::type_index type) {
  {
    std::lock_guard lock(state_->mutex);
    auto found = state_->by_key.find(Key{std::string(key), type});
    if (found != state_->by_key.end()) {
      ++hits_;
      state_->entries.splice(state_->entries.begin(), state_->entries, found->second);
      return found->second->value;
    }
  }
  ++misses_;
  return nullptr;
}

void CacheStore::put(std::string_view key, std::type_index type, std::shared_ptr<const void> value, size_t weight) {
  std::list<Entry> dropped;  // destroyed after the lock is released: values may be large
  std::list<Entry> fresh;
  fresh.push_back({{std::string(key), type}, std::move(value), weight});
  std::lock_guard lock(state_->mutex);
  auto old = state_->by_key.find(fresh.front().key);
  if (old != state_->by_key.end()) state_->drop(old->second, dropped);
  if (weight > state_->capacity) return;
  state_->by_key.emplace(fresh.front().key, fresh.begin());
  state_->entries.splice(state_->entries.begin(), fresh);
  state_->add_weight(weight);
  while (state_->weight > state_->capacity) state_->drop(std::prev(state_->entries.end()), dropped);
}

size_t CacheStore::entries() const {
  std::lock_guard lock(state_->mutex);
  return state_->entries.size();
}

size_t CacheStore::weight() const {
  std::lock_guard lock(state_->mutex);
  return state_->weight;
}

size_t CacheStore::weight_of_all() { return weight_of_all_stores; }

}  // namespace tamber
