#include "platform/arrow/appender.h"

#include <cmath>

#include "platform/arrow/float16.h"

namespace tamber::platform {
namespace {

template <class T>
void append_float(T value, std::string& key) {
  if (value == 0) value = 0;
  if (std::isnan(value)) value = std::numeric_limits<T>::quiet_NaN();
  key.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// The largest key of an integer type.
uint64_t max_key(TypeId key) {
  switch (key) {
    case TypeId::Int8: return INT8_MAX;
    case TypeId::Int16: return INT16_MAX;
    case TypeId::Int32: return INT32_MAX;
    case TypeId::Int64: return INT64_MAX;
    case TypeId::UInt8: return UINT8_MAX;
    case TypeId::UInt16: return UINT16_MAX;
    case TypeId::UInt32: return UINT32_MAX;
    default: return UINT64_MAX;
  }
}

// What tells a value from others of its type. `buffer` is for types whose values don't lie in one piece.
std::optional<std::string_view> value_bytes(const Array& values, size_t row, std::string& buffer) {
  Layout layout = layout_of(*values.type);
  if (layout == Layout::Fixed || layout == Layout::Bytes32 || layout == Layout::Bytes64)
    return values.is_valid(row) ? std::optional(values.text(row)) : std::nullopt;
  buffer.clear();
  append_row_key(values, row, buffer, FloatKey::Bits);
  return buffer;
}

}  // namespace

void append_row_key(const Array& array, size_t row, std::string& key, FloatKey floats) {
  if (array.is_null(row)) {
    key.push_back('\0');
    return;
  }
  if (array.type->id == TypeId::Dictionary) return append_row_key(*array.dictionary, key_at(array, row), key, floats);
  key.push_back('\1');
  auto append_items = [&](size_t from, size_t count) {
    key.append(reinterpret_cast<const char*>(&count), sizeof count);
    for (size_t i = 0; i < count; ++i) append_row_key(*array.children[0], from + i, key, floats);
  };
  switch (layout_of(*array.type)) {
    case Layout::Null:
    case Layout::Dictionary: break;
    case Layout::Bits: key.push_back(array.bits[row] ? '\1' : '\0'); break;
    case Layout::Fixed:
      if (floats == FloatKey::Bits)
        key += array.text(row);
      else if (array.type->id == TypeId::Float64)
        append_float(array.as<double>()[row], key);
      else if (array.type->id == TypeId::Float32)
        append_float(array.as<float>()[row], key);
      else if (array.type->id == TypeId::Float16)
        append_float(float(array.as<Float16>()[row]), key);
      else
        key += array.text(row);
      break;
    case Layout::Bytes32:
    case Layout::Bytes64: {
      auto text = array.text(row);
      size_t size = text.size();
      key.append(reinterpret_cast<const char*>(&size), sizeof size);
      key += text;
      break;
    }
    case Layout::List32: {
      auto offsets = array.offsets<int32_t>();
      append_items(offsets[row], offsets[row + 1] - offsets[row]);
      break;
    }
    case Layout::List64: {
      auto offsets = array.offsets<int64_t>();
      append_items(offsets[row], offsets[row + 1] - offsets[row]);
      break;
    }
    case Layout::FixedList: append_items(row * array.type->size, array.type->size); break;
    case Layout::Struct:
      for (const auto& child : array.children) append_row_key(*child, row, key, floats);
      break;
  }
}

ColumnAppender::ColumnAppender(TypePtr type) : type_(std::move(type)), layout_(layout_of(*type_)) {
  for (const auto& field : type_->fields) children_.emplace_back(field->type);
  if (layout_ == Layout::Bytes32 || layout_ == Layout::List32) values_.append_value(int32_t(0));
  if (layout_ == Layout::Bytes64 || layout_ == Layout::List64) values_.append_value(int64_t(0));
  if (layout_ == Layout::Dictionary) dictionary_ = std::make_unique<Merged>();
}

void ColumnAppender::reserve(size_t rows) {
  switch (layout_) {
    case Layout::Fixed:
    case Layout::Dictionary: values_.reserve(values_.size() + rows * *byte_width(*type_)); break;
    case Layout::Bytes32:
    case Layout::List32: values_.reserve(values_.size() + rows * 4); break;
    case Layout::Bytes64:
    case Layout::List64: values_.reserve(values_.size() + rows * 8); break;
    case Layout::FixedList: children_[0].reserve(rows * type_->size); break;
    case Layout::Struct:
      for (auto& child : children_) child.reserve(rows);
      break;
    case Layout::Null:
    case Layout::Bits: break;
  }
}

// Appends the offsets of a run, rebased to the end of this column. Returns in `first` and `items` which bytes or items
// of `from` they cover.
template <class Offset>
Result<> ColumnAppender::append_offsets(const Array& from, size_t start, size_t count, size_t& first, size_t& items) {
  auto offsets = from.offsets<Offset>().subspan(start, count + 1);
  size_t end = values_.size();
  Offset base = values_.as<Offset>()[end / sizeof(Offset) - 1];
  first = offsets[0];
  items = offsets[count] - offsets[0];
  if (items > static_cast<size_t>(std::numeric_limits<Offset>::max() - base)) return batch_too_large();
  values_.resize(end + count * sizeof(Offset));
  Offset* out = reinterpret_cast<Offset*>(values_.data() + end);
  Offset shift = base - offsets[0];
  for (size_t i = 0; i < count; ++i) out[i] = offsets[i + 1] + shift;
  return {};
}

uint64_t EntryMap::find_or_add(const Array& dictionary, uint64_t at, uint64_t key) {
  // The slot of an equal entry, or the free one where it belongs.
  auto find = [&](uint64_t hash, auto&& is_equal) -> uint32_t& {
    uint32_t* slots = slots_.as<uint32_t>();
    const size_t mask = slots_.size() / sizeof(uint32_t) - 1;
    size_t i = hash & mask;
    while (slots[i] && !is_equal(entries_.as<Entry>()[slots[i] - 1])) i = (i + 1) & mask;
    return slots[i];
  };
  const size_t count = entries_.size() / sizeof(Entry);
  if (2 * count * sizeof(uint32_t) == slots_.size()) {
    const size_t size = std::max<size_t>(256, 2 * slots_.size());
    slots_.resize(0);
    slots_.pad(size);
    for (uint32_t i = 0; i < count; ++i) find(entries_.as<Entry>()[i].hash, [](const Entry&) { return false; }) = i + 1;
  }
  std::string buffer, other;
  const auto bytes = value_bytes(dictionary, at, buffer);
  const uint64_t hash = bytes ? Hasher()(*bytes) : 0;
  uint32_t& slot = find(hash, [&](const Entry& known) {
    return known.hash == hash && value_bytes(*known.dictionary, known.at, other) == bytes;
  });
  if (slot) return entries_.as<Entry>()[slot - 1].key;
  entries_.append_value(Entry{&dictionary, at, hash, key});
  slot = static_cast<uint32_t>(count + 1);
  return key;
}

Result<uint64_t> ColumnAppender::merged_key(const ArrayPtr& dictionary, uint64_t key) {
  Merged& merged = *dictionary_;
  if (!merged.all) {
    merged.all = std::make_unique<ColumnAppender>(type_->value);
    TRY(merged.all->append(*merged.first, 0, merged.first->length));
    for (size_t i = 0; i < merged.first->length; ++i) merged.entries.find_or_add(*merged.first, i, i);
  }
  const uint64_t next = merged.all->length(), found = merged.entries.find_or_add(*dictionary, key, next);
  if (found == next) {
    if (next > max_key(type_->key->id)) return fail(kKeyOverflow, type_->display());
    TRY(merged.all->append(*dictionary, key, 1));
    if (merged.kept.empty() || merged.kept.back() != dictionary) merged.kept.push_back(dictionary);
  }
  return found;
}

Result<> ColumnAppender::append_keys(const Array& from, size_t start, size_t count) {
  constexpr uint64_t kUnknown = ~uint64_t(0);
  Merged& merged = *dictionary_;
  if (!merged.first) merged.first = from.dictionary;
  size_t width = *byte_width(*type_);
  if (from.dictionary == merged.first) {
    values_.append(from.values.data() + start * width, count * width);
    return {};
  }
  // Filling 64 entries of a table costs as much as one lookup in a map.
  std::unordered_map<uint64_t, uint64_t>* met = nullptr;
  if (merged.from != from.dictionary) {
    if (from.dictionary->length / 64 > count) {
      met = &merged.met[from.dictionary];
    } else {
      merged.from = from.dictionary;
      merged.keys.assign(from.dictionary->length, kUnknown);
    }
  }
  for (size_t i = start; i < start + count; ++i) {
    uint64_t key = 0;
    if (from.is_valid(i)) {
      size_t theirs = key_at(from, i);
      uint64_t& known = met ? met->try_emplace(theirs, kUnknown).first->second : merged.keys[theirs];
      if (known == kUnknown) known = TRY(merged_key(from.dictionary, theirs));
      key = known;
    }
    values_.append(&key, width);
  }
  return {};
}

Result<> ColumnAppender::append(const Array& from, size_t start, size_t count) {
  if (count == 0) return {};
  validity_.append(from.validity.present() ? from.validity.slice(start, count) : Bitmap(), count);
  size_t first = 0, items = 0;
  switch (layout_) {
    case Layout::Null: return {};
    case Layout::Bits: bits_.append(from.bits.slice(start, count)); return {};
    case Layout::Fixed: {
      size_t width = *byte_width(*type_);
      values_.append(from.values.data() + start * width, count * width);
      return {};
    }
    case Layout::Bytes32:
      TRY(append_offsets<int32_t>(from, start, count, first, items));
      bytes_.append(from.bytes.data() + first, items);
      return {};
    case Layout::Bytes64:
      TRY(append_offsets<int64_t>(from, start, count, first, items));
      bytes_.append(from.bytes.data() + first, items);
      return {};
    case Layout::List32:
      TRY(append_offsets<int32_t>(from, start, count, first, items));
      return children_[0].append(*from.children[0], first, items);
    case Layout::List64:
      TRY(append_offsets<int64_t>(from, start, count, first, items));
      return children_[0].append(*from.children[0], first, items);
    case Layout::FixedList: return children_[0].append(*from.children[0], start * type_->size, count * type_->size);
    case Layout::Struct:
      for (size_t i = 0; i < children_.size(); ++i) TRY(children_[i].append(*from.children[i], start, count));
      return {};
    case Layout::Dictionary: return append_keys(from, start, count);
  }
  return {};
}

void ColumnAppender::append_nulls(size_t count) {
  validity_.append(count, false);
  auto repeat_last = [&]<class Offset>(Offset) {
    Offset last = values_.as<Offset>()[values_.size() / sizeof(Offset) - 1];
    for (size_t i = 0; i < count; ++i) values_.append_value(last);
  };
  switch (layout_) {
    case Layout::Null: break;
    case Layout::Bits: bits_.append(count, false); break;
    case Layout::Fixed:
    case Layout::Dictionary: values_.pad(count * *byte_width(*type_)); break;
    case Layout::Bytes32:
    case Layout::List32: repeat_last(int32_t()); break;
    case Layout::Bytes64:
    case Layout::List64: repeat_last(int64_t()); break;
    case Layout::FixedList: children_[0].append_nulls(count * type_->size); break;
    case Layout::Struct:
      for (auto& child : children_) child.append_nulls(count);
      break;
  }
}

ArrayPtr ColumnAppender::finish() && {
  auto array = std::make_shared<Array>();
  array->type = type_;
  array->length = validity_.length();
  if (layout_ != Layout::Null) array->validity = std::move(validity_).finish();
  if (layout_ == Layout::Bits) array->bits = std::move(bits_).finish();
  array->values = std::move(values_).freeze();
  array->bytes = std::move(bytes_).freeze();
  for (auto& child : children_) array->children.push_back(std::move(child).finish());
  if (dictionary_) {
    if (dictionary_->all)
      array->dictionary = std::move(*dictionary_->all).finish();
    else
      array->dictionary = dictionary_->first ? dictionary_->first : make_nulls(type_->value, 0);
  }
  return array;
}

}  // namespace tamber::platform
