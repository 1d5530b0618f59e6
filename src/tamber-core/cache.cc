#include "tamber-core/cache.h"

#include <list>
#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/base/memory_limits.h"
#include "platform/base/settings.h"

namespace tamber {
namespace {

struct Entry;
// All entries sorted by key, to find those with a prefix.
using Ordered = std::multimap<std::string_view, std::list<Entry>::iterator>;

struct Entry {
  std::string key;
  std::type_index type;
  std::shared_ptr<const void> value;
  size_t weight;
  uint64_t moved = 0;  // the value of State::moves when it was last moved to the front
  Ordered::iterator ordered = {};
};
// Hash key. The text belongs to the entry.
struct Key {
  std::string_view text;
  std::type_index type;
  bool operator==(const Key&) const = default;
};
struct KeyHash {
  size_t operator()(const Key& key) const {
    return std::hash<std::string_view>()(key.text) ^ std::hash<std::type_index>()(key.type);
  }
};

// Memory of an entry besides its key and value: nodes of the list and the maps, and the value's control block.
constexpr size_t kOverhead = 280;

}  // namespace

struct CacheStore::State {
  const size_t capacity;
  mutable std::mutex mutex = {};
  struct OfType {
    std::list<Entry> entries = {};  // most recently used first
    size_t weight = 0;
    size_t share = 0;  // bytes of the capacity; 0: evicted first
  };
  std::unordered_map<std::type_index, OfType> types = {};  // some dozen
  std::unordered_map<Key, std::list<Entry>::iterator, KeyHash> by_key = {};
  Ordered ordered = {};
  size_t weight = 0;
  uint64_t moves = 0;

  // Moves an entry to the front, unless it is near the front already: threads that read the same few entries would
  // otherwise contend for the list.
  void use(std::list<Entry>::iterator entry) {
    if (moves - entry->moved < by_key.size() / 8) return;
    entry->moved = ++moves;
    std::list<Entry>& entries = types[entry->type].entries;
    entries.splice(entries.begin(), entries, entry);
  }

  // The type whose last entry was used longest ago, if possible one that takes up more than its share.
  OfType& next_evicted() {
    auto order = [](const OfType& one) {
      return std::tuple(one.share > 0, one.weight <= one.share, one.entries.back().moved);
    };
    OfType* next = nullptr;
    for (auto& [_, one] : types)
      if (!one.entries.empty() && (!next || order(one) < order(*next))) next = &one;
    return *next;
  }

  void drop(std::list<Entry>::iterator entry, std::list<Entry>& dropped) {
    weight -= entry->weight;
    OfType& same = types[entry->type];
    same.weight -= entry->weight;
    by_key.erase({entry->key, entry->type});
    ordered.erase(entry->ordered);
    dropped.splice(dropped.end(), same.entries, entry);
  }
};

CacheStore::CacheStore(size_t capacity) : state_(new State{capacity}) {}
CacheStore::~CacheStore() = default;

std::shared_ptr<const void> CacheStore::get(std::string_view key, std::type_index type) {
  {
    std::lock_guard lock(state_->mutex);
    auto found = state_->by_key.find({key, type});
    if (found != state_->by_key.end()) {
      ++hits_;
      state_->use(found->second);
      return found->second->value;
    }
  }
  ++misses_;
  return nullptr;
}

void CacheStore::put(std::string_view key, std::type_index type, std::shared_ptr<const void> value, size_t weight,
                     size_t share) {
  std::list<Entry> dropped;  // destroyed after the lock is released: values may be large
  std::list<Entry> fresh;
  weight += key.size() + kOverhead;
  fresh.push_back({std::string(key), type, std::move(value), weight});
  Ordered ordered{{fresh.front().key, fresh.begin()}};
  std::lock_guard lock(state_->mutex);
  State::OfType& same = state_->types[type];
  auto old = state_->by_key.find({key, type});
  if (old != state_->by_key.end()) state_->drop(old->second, dropped);
  same.share = share ? state_->capacity / share : 0;
  if (weight > (share ? same.share : state_->capacity)) return;
  state_->by_key.emplace(Key{fresh.front().key, type}, fresh.begin());
  fresh.front().ordered = state_->ordered.insert(ordered.extract(ordered.begin()));
  fresh.front().moved = ++state_->moves;
  same.entries.splice(same.entries.begin(), fresh);
  state_->weight += weight;
  same.weight += weight;
  while (state_->weight > state_->capacity) state_->drop(std::prev(state_->next_evicted().entries.end()), dropped);
}

void CacheStore::remove_all(std::string_view prefix) {
  std::list<Entry> dropped;
  std::lock_guard lock(state_->mutex);
  for (auto next = state_->ordered.lower_bound(prefix);
       next != state_->ordered.end() && next->first.starts_with(prefix);)
    state_->drop((next++)->second, dropped);
}

size_t CacheStore::capacity() const { return state_->capacity; }

size_t CacheStore::entries() const {
  std::lock_guard lock(state_->mutex);
  return state_->by_key.size();
}

size_t CacheStore::weight() const {
  std::lock_guard lock(state_->mutex);
  return state_->weight;
}

const Cache& Cache::of_process() {
  static const auto* cache = new Cache(kCacheBytes.value_or(kCacheLimit.bytes()));
  return *cache;
}

}  // namespace tamber
