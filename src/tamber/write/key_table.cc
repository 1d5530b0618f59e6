#include "tamber/write/key_table.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/arrow/appender.h"
#include "platform/arrow/compute.h"
#include "platform/arrow/number.h"

namespace tamber {
namespace {

bool is_number(const DataType& type) {
  return visit_number(type, [](auto) {});
}

// A hash for each row. For columns of numbers it is the value itself, so that different values never collide.
std::vector<uint64_t> numbers_of(const Array& column) {
  std::vector<uint64_t> numbers(column.length);
  bool plain = visit_number(*column.type, [&]<class T>(T) {
    auto values = column.as<T>();
    for (size_t i = 0; i < values.size(); ++i) {
      if constexpr (is_float_value<T>) {
        double value = static_cast<double>(widened(values[i]));
        numbers[i] = std::bit_cast<uint64_t>(value == 0 ? 0.0 : std::isnan(value) ? double(NAN) : value);
      } else {
        numbers[i] = static_cast<uint64_t>(values[i]);
      }
    }
  });
  if (plain) return numbers;
  Hasher hash;
  Layout layout = layout_of(*column.type);
  bool texts = layout == Layout::Dictionary && is_text(column.type->value->id);
  if (layout == Layout::Bytes32 || layout == Layout::Bytes64) {
    for (size_t i = 0; i < column.length; ++i)
      if (column.is_valid(i)) numbers[i] = hash(column.text(i));
  } else if (layout == Layout::Dictionary && column.dictionary->length <= 16 * column.length) {
    // A batch can use few texts of its dictionary, and one of them in many rows: each is hashed when it is first met.
    auto entries = texts ? std::vector<uint64_t>(column.dictionary->length) : numbers_of(*column.dictionary);
    visit_width(*byte_width(*column.type), [&]<class T>(T) {
      auto keys = column.as<T>();
      for (size_t i = 0; i < column.length; ++i) {
        if (column.is_null(i)) continue;
        uint64_t& entry = entries[keys[i]];
        if (texts && !entry) entry = hash(column.dictionary->text(keys[i]));
        numbers[i] = entry;
      }
    });
  } else if (layout == Layout::Dictionary) {
    visit_width(*byte_width(*column.type), [&]<class T>(T) {
      auto keys = column.as<T>();
      for (size_t i = 0; i < column.length; ++i)
        if (column.is_valid(i))
          numbers[i] =
              texts ? hash(column.dictionary->text(keys[i])) : numbers_of(*column.dictionary->slice(keys[i], 1))[0];
    });
  } else {
    std::string bytes;
    for (size_t i = 0; i < column.length; ++i) {
      if (column.is_null(i)) continue;
      bytes.clear();
      append_row_key(column, i, bytes);
      numbers[i] = hash(bytes);
    }
  }
  return numbers;
}

struct Keys {
  std::vector<uint64_t> numbers;
  Bitmap valid;  // no column is null
};

Keys keys_of(const RecordBatch& batch) {
  Keys keys{numbers_of(*batch.columns[0]), logical_validity(*batch.columns[0])};
  Hasher hash;
  for (size_t c = 1; c < batch.columns.size(); ++c) {
    auto more = numbers_of(*batch.columns[c]);
    for (size_t i = 0; i < more.size(); ++i) keys.numbers[i] = hash.combine(keys.numbers[i], more[i]);
    keys.valid = bitmap_and(keys.valid, logical_validity(*batch.columns[c]));
  }
  return keys;
}

}  // namespace

KeyTable::KeyTable(std::vector<RecordBatch> keys) : keys_(std::move(keys)) {
  size_t rows = 0;
  for (const auto& batch : keys_) {
    first_rows_.push_back(static_cast<uint32_t>(rows));
    rows += batch.num_rows;
  }
  previous_.resize(rows, kNone);
  slots_.resize(std::bit_ceil(std::max<size_t>(2 * rows, 2)));
  shift_ = 64 - std::countr_zero(slots_.size());
  exact_ = !keys_.empty() && keys_[0].columns.size() == 1 && is_number(*keys_[0].columns[0]->type);
  for (size_t b = 0; b < keys_.size(); ++b) {
    auto [numbers, valid] = keys_of(keys_[b]);
    for (size_t i = 0; i < numbers.size(); ++i) {
      if (valid.present() && !valid[i]) continue;
      Slot& slot = slots_[find_slot(numbers[i], keys_[b], i)];
      auto row = static_cast<uint32_t>(first_rows_[b] + i);
      previous_[row] = std::exchange(slot.row, row);
      slot.key = numbers[i];
    }
  }
}

size_t KeyTable::find_slot(uint64_t key, const RecordBatch& keys, size_t row) const {
  for (size_t at = place_of(key);; at = (at + 1) & (slots_.size() - 1)) {
    const Slot& slot = slots_[at];
    if (slot.row == kNone) return at;
    if (slot.key != key) continue;
    if (exact_) return at;
    size_t batch = std::ranges::upper_bound(first_rows_, slot.row) - first_rows_.begin() - 1;
    size_t row_in_batch = slot.row - first_rows_[batch];
    bool same = true;
    for (size_t c = 0; same && c < keys.columns.size(); ++c)
      same = equal_rows(*keys.columns[c], row, *keys_[batch].columns[c], row_in_batch);
    if (same) return at;
  }
}

std::vector<KeyTable::Match> KeyTable::find(const RecordBatch& keys) const {
  std::vector<Match> matches;
  if (previous_.empty()) return matches;
  // Prefetch: a table larger than the CPU's cache has a cache miss for each row.
  constexpr size_t kAhead = 16;
  auto [numbers, valid] = keys_of(keys);
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (i + kAhead < numbers.size()) __builtin_prefetch(&slots_[place_of(numbers[i + kAhead])]);
    if (valid.present() && !valid[i]) continue;
    uint32_t known = slots_[find_slot(numbers[i], keys, i)].row;
    if (known != kNone) matches.push_back({static_cast<uint32_t>(i), known});
  }
  return matches;
}

}  // namespace tamber
