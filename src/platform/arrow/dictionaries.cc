#include "platform/arrow/dictionaries.h"

#include <cstring>
#include <unordered_map>

#include "platform/arrow/appender.h"
#include "platform/arrow/compute.h"

namespace tamber::platform {
namespace {

// Finds the used entries of one dictionary and removes the others.
class UsedEntries {
 public:
  explicit UsedEntries(const ArrayPtr& entries)
      : entries_(entries), is_used_(entries->length), unused_(entries->length) {}

  // Stops early once all entries are used.
  void add(const Array& rows) {
    constexpr size_t kBlock = 4096;
    visit_width(*byte_width(*rows.type->key), [&]<class Key>(Key) {
      auto keys = rows.as<Key>();
      for (size_t from = 0; from < keys.size() && unused_ > 0; from += kBlock) {
        size_t end = std::min(from + kBlock, keys.size());
        if (rows.validity.present()) {
          for (size_t i = from; i < end; ++i)
            if (rows.validity[i]) mark(keys[i]);
        } else {
          for (size_t i = from; i < end; ++i) mark(keys[i]);
        }
      }
    });
  }

  // Builds the compacted dictionary; compacts nested dictionaries, too.
  Result<> finish() {
    ArrayPtr used = entries_;
    if (unused_ > 0) {
      std::vector<uint32_t> used_entries;
      used_entries.reserve(entries_->length - unused_);
      MutableBuffer new_keys(entries_->length * sizeof(uint32_t));
      const uint8_t *begin = is_used_.data(), *end = begin + is_used_.size();
      // memchr(), since often few entries of many are used.
      for (const uint8_t* at = begin; (at = static_cast<const uint8_t*>(std::memchr(at, 1, end - at)));)
        for (; at < end && *at; ++at) {
          new_keys.as<uint32_t>()[at - begin] = static_cast<uint32_t>(used_entries.size());
          used_entries.push_back(static_cast<uint32_t>(at - begin));
        }
      new_keys_ = std::move(new_keys).freeze();
      used = TRY(take(*entries_, used_entries));
    }
    entries_ = TRY(compact_dictionaries({std::move(used)}))[0];
    return {};
  }

  ArrayPtr follow(const ArrayPtr& rows) const {
    if (entries_ == rows->dictionary) return rows;
    auto result = std::make_shared<Array>(*rows);
    result->dictionary = entries_;
    if (unused_ == 0) return result;
    size_t width = *byte_width(*rows->type->key);
    MutableBuffer moved(rows->length * width);
    visit_width(width, [&]<class Key>(Key) {
      auto keys = rows->as<Key>();
      auto new_keys = new_keys_.as<uint32_t>();
      for (size_t i = 0; i < keys.size(); ++i)
        moved.as<Key>()[i] = rows->is_valid(i) ? static_cast<Key>(new_keys[keys[i]]) : Key(0);
    });
    result->values = std::move(moved).freeze();
    return result;
  }

 private:
  void mark(size_t key) {
    unused_ -= 1 - is_used_[key];
    is_used_[key] = 1;
  }

  ArrayPtr entries_;
  std::vector<uint8_t> is_used_;
  size_t unused_;
  Buffer new_keys_;  // new key for each old one; undefined for unused entries
};

bool has_dictionary(const DataType& type) {
  return type.id == TypeId::Dictionary ||
         std::ranges::any_of(type.fields, [](const auto& field) { return has_dictionary(*field->type); });
}

// A copy of the lists without items that no offset covers.
Result<ArrayPtr> without_other_items(const Array& lists) {
  ColumnAppender out(lists.type);
  TRY(out.append(lists, 0, lists.length));
  return std::move(out).finish();
}

}  // namespace

Result<std::vector<ArrayPtr>> compact_dictionaries(std::vector<ArrayPtr> arrays) {
  if (arrays.empty() || !has_dictionary(*arrays[0]->type)) return arrays;
  if (arrays[0]->type->id == TypeId::Dictionary) {
    std::unordered_map<ArrayPtr, UsedEntries> dictionaries;
    for (const auto& array : arrays)
      dictionaries.try_emplace(array->dictionary, array->dictionary).first->second.add(*array);
    for (auto& [old, used] : dictionaries) TRY(used.finish());
    for (auto& array : arrays) array = dictionaries.at(array->dictionary).follow(array);
    return arrays;
  }
  std::vector<std::shared_ptr<Array>> parents;
  for (const auto& array : arrays) {
    bool is_list = array->type->id == TypeId::List || array->type->id == TypeId::LargeList;
    parents.push_back(std::make_shared<Array>(is_list ? *TRY(without_other_items(*array)) : *array));
  }
  for (size_t child = 0; child < parents[0]->children.size(); ++child) {
    std::vector<ArrayPtr> children;
    for (const auto& parent : parents) children.push_back(parent->children[child]);
    children = TRY(compact_dictionaries(std::move(children)));
    for (size_t i = 0; i < parents.size(); ++i) parents[i]->children[child] = std::move(children[i]);
  }
  return std::vector<ArrayPtr>(parents.begin(), parents.end());
}

}  // namespace tamber::platform
