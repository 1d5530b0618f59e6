#include "tamber-encoding/v0/dictionary.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "tamber-encoding/format.h"

namespace tamber::v0 {
namespace {

constexpr uint64_t kUnknown = UINT64_MAX;

std::string_view bytes_of(const Array& dictionary, size_t entry) {
  if (dictionary.is_null(entry)) return {};
  if (layout_of(*dictionary.type) != Layout::Fixed) return dictionary.text(entry);
  size_t width = *byte_width(*dictionary.type);
  return {reinterpret_cast<const char*>(dictionary.values.data()) + entry * width, width};
}

Result<> add_values(Field& field, const Array& column) {
  if (field.type_id() == TypeId::Dictionary) {
    ArrayPtr known = field.dictionary ? field.dictionary->values : nullptr;
    ColumnDictionary dictionary(field.type(), known ? known : make_nulls(field.type()->value, 0));
    TRY(dictionary.keys_of(column));
    field.dictionary = FieldDictionary{.values = TRY(dictionary.values())};
  }
  for (Field& child : field.children)
    for (size_t i = 0; i < column.children.size(); ++i)
      if (field.type_id() != TypeId::Struct || column.type->fields[i]->name == child.name)
        TRY(add_values(child, *column.children[i]));
  return {};
}

}  // namespace

Result<uint64_t> ColumnDictionary::key_of(const Array& dictionary, size_t entry) {
  if (keys_.empty())
    for (size_t i = 0; i < values_->length; ++i) keys_.emplace(bytes_of(*values_, i), i);
  std::string_view bytes = bytes_of(dictionary, entry);
  auto [key_entry, is_new] = keys_.emplace(bytes, size());
  if (!is_new) return key_entry->second;
  size_t bits = 8 * *byte_width(*type_->key) - is_signed_integer(type_->key->id);
  if (key_entry->second > UINT64_MAX >> (64 - bits))
    return fail(kInvalidInput, fmt::format("a column of type {} can't have more than {} different values in storage "
                                           "version 0.1",
                                           type_->display(), key_entry->second));
  added_.push_back(bytes.empty() ? make_nulls(type_->value, 1) : dictionary.slice(entry, 1));
  return key_entry->second;
}

Result<Buffer> ColumnDictionary::keys_of(const Array& column) {
  if (last_ != column.dictionary) {
    last_ = column.dictionary;
    last_keys_.assign(last_->length, kUnknown);
    if (last_ == values_)
      for (size_t i = 0; i < last_keys_.size(); ++i) last_keys_[i] = i;
  }
  size_t width = *byte_width(*type_->key);
  MutableBuffer keys(column.length * width);
  TRY(visit_width(width, [&]<class T>(T) -> Result<> {
    auto from = column.as<T>();
    for (size_t i = 0; i < from.size(); ++i) {
      uint64_t key = kUnknown;
      if (column.is_null(i)) {
        key = TRY(key_of(*make_nulls(type_->value, 1), 0));
      } else {
        uint64_t& known = last_keys_[from[i]];
        if (known == kUnknown) known = TRY(key_of(*last_, from[i]));
        key = known;
      }
      keys.as<T>()[i] = static_cast<T>(key);
    }
    return {};
  }));
  return std::move(keys).freeze();
}

Result<ArrayPtr> ColumnDictionary::values() {
  if (added_.empty()) return values_;
  added_.insert(added_.begin(), values_);
  values_ = TRY(concat(added_));
  added_.clear();
  return values_;
}

}  // namespace tamber::v0

namespace tamber {

Result<Schema> with_dictionaries(Schema schema, std::span<const RecordBatch> rows) {
  for (const RecordBatch& batch : rows)
    for (Field& field : schema.fields)
      if (const Array* column = batch.find(field.name)) TRY(v0::add_values(field, *column));
  return schema;
}

}  // namespace tamber
