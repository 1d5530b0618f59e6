/*
 * Turns the rows of one column into pages. encode_column joins the parts into one array of values
 * plus repetition and definition levels, may replace the values by keys into a dictionary, and
 * chooses a layout. Mini-block pages hold chunks of levels and compressed values; full-zip pages
 * put a control word before each value; rows with nothing but nulls become pages of levels alone.
 * Rows whose chunks get too large are halved and tried again. Entries and values are counted
 * separately throughout, because a null or empty list is an entry without a value.
 */
#include "tamber-encoding/v2_1/encode.h"

#include <fmt/format.h>

#include <bit>
#include <unordered_map>
#include <unordered_set>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/base/settings.h"
#include "tamber-encoding/arrays.h"
#include "tamber-encoding/compress/bytepack.h"
#include "tamber-encoding/compress/values.h"
#include "tamber-encoding/v2_1/pages.h"

namespace tamber::v2_1 {
namespace {

// The rows of one page. Nulls are in the levels; the validity of `values` is ignored.
struct Rows {
  // One value for each entry that has one, null items included. Once a dictionary is used, these
  // are the keys.
  ArrayPtr values;
  PageLevels levels;
  // Rows, not entries: a list of three items is one row with three entries, and an empty list is
  // one row with one entry.
  uint64_t count;
  uint64_t first;

  // The number of entries: see levels.h.
  size_t entries() const { return std::max({levels.repetition.size(), levels.definition.size(), values->length}); }
};

Buffer bytes_of(std::vector<uint16_t> levels) { return Buffer::adopt(std::move(levels)); }

void set_layers(const PageLevels& levels, google::protobuf::RepeatedField<int>* layers) {
  layers->Add(levels.layers.begin(), levels.layers.end());
}

EncodedPage finish_page(const Rows& rows, const encodings::PageLayout& layout,
                        std::vector<std::vector<Buffer>> buffers) {
  return {.description = layout.SerializeAsString(),
          .buffers = std::move(buffers),
          .num_rows = rows.count,
          .first_row = rows.first};
}

// Used when no value is left to store: all items are null, or there are only null and empty lists.
// Lists and nested nulls still need their levels to be told apart.
EncodedPage encode_nulls(Rows rows) {
  encodings::PageLayout layout;
  auto& all_null = *layout.mutable_all_null_layout();
  set_layers(rows.levels, all_null.mutable_layers());
  // With one layer, all rows are null, and levels are not needed.
  if (rows.levels.layers.size() == 1 && rows.count > 0) return finish_page(rows, layout, {});
  return finish_page(rows, layout,
                     {{bytes_of(std::move(rows.levels.repetition))}, {bytes_of(std::move(rows.levels.definition))}});
}

// -- Mini-block pages ------------------------------------------------------------------------------------------------

struct Dictionary {
  encodings::ArrayEncoding description;
  Buffer bytes;
  uint64_t items;
};

// The outer remainder makes the padding 0, not a whole kPartAlignment, when the size is already a
// multiple.
void pad_part(MutableBuffer& bytes) {
  size_t size = bytes.size(), padding = (kPartAlignment - size % kPartAlignment) % kPartAlignment;
  bytes.resize(size + padding);
  std::memset(bytes.data() + size, kPartPadding, padding);
}

// Keeps only the low 16 bits, so callers must make sure that the number fits.
void append_size(MutableBuffer& bytes, size_t size) {
  auto number = static_cast<uint16_t>(size);
  bytes.append(reinterpret_cast<const uint8_t*>(&number), sizeof(number));
}

// Returns nullopt if a chunk would be too large: levels are not compressed, and there can be any number of empty lists
// between two values.
Result<std::optional<EncodedPage>> try_chunks(const Rows& rows, const ColumnOptions& column,
                                              const std::optional<Dictionary>& dictionary, size_t most) {
  ChunkedValues values = TRY(compress_chunks(*rows.values, column.metadata, most));
  const PageLevels& levels = rows.levels;
  const auto& repetition = levels.repetition;
  const auto& definition = levels.definition;
  size_t entries = rows.entries(), parts = values.buffers.size();

  MutableBuffer table, chunks;
  std::vector<uint64_t> row_index;
  std::vector<size_t> consumed(parts);
  // Entries and values advance separately: `begin` and `end` count entries, `values.counts` counts
  // values. A chunk ends right after its last value, so empty lists that follow go to the next
  // chunk, and the last chunk takes all entries that remain.
  for (size_t chunk = 0, begin = 0; chunk < values.counts.size(); ++chunk) {
    bool last = chunk + 1 == values.counts.size();
    size_t end = last ? entries : begin, start = chunks.size();
    if (!last)
      for (size_t left = values.counts[chunk]; left > 0; ++end) left -= levels.has_value(end);
    size_t count = end - begin;
    // Checked before anything is written, since append_size would cut off a larger number. The
    // whole chunk is measured again below.
    if (2 * count > kMaxChunkBytes) return std::nullopt;

    // The chunk's header: the number of levels, the bytes of each level list that exists, then the
    // bytes of each part of the values. A count of 0 says that the page has no levels.
    append_size(chunks, repetition.empty() && definition.empty() ? 0 : count);
    if (!repetition.empty()) append_size(chunks, 2 * count);
    if (!definition.empty()) append_size(chunks, 2 * count);
    for (size_t part = 0; part < parts; ++part) append_size(chunks, values.sizes[chunk * parts + part]);
    pad_part(chunks);
    for (const auto* list : {&repetition, &definition}) {
      if (list->empty()) continue;
      chunks.append(list->data() + begin, 2 * count);
      pad_part(chunks);
    }
    for (size_t part = 0; part < parts; ++part) {
      size_t size = values.sizes[chunk * parts + part];
      // The compressed chunks of a part lie one after the other in its buffer, so `consumed` is
      // where this chunk's bytes begin.
      chunks.append(values.buffers[part].data() + consumed[part], size);
      consumed[part] += size;
      pad_part(chunks);
    }
    size_t size = chunks.size() - start;
    if (size > kMaxChunkBytes) return std::nullopt;
    // The upper 12 bits hold the size in units of kPartAlignment, less one; the lower 4 hold the
    // base 2 logarithm of the number of values. For example, 5 units and 1024 values give 4 << 4 |
    // 10 = 74. The last chunk stores 0 there, as its count need not be a power of two; a reader
    // gets it from the page's total. The division is exact because each part was padded.
    append_size(table, (size / kPartAlignment - 1) << 4 | (last ? 0 : std::countr_zero(values.counts[chunk])));

    if (!repetition.empty()) {
      // The rows that end in this chunk, and the entries of one that continues in the next.
      uint64_t ended = 0, open = 0;
      // An entry ends its row if the next one begins a row or there is none. The next one may
      // belong to the next chunk, hence the test against `entries` and not `end`. A chunk with the
      // last 3 entries of one row, a row of 2 and the first 4 entries of another gives {2, 4}.
      for (size_t i = begin; i < end; ++i) {
        ++open;
        if (i + 1 < entries && !levels.begins_row(i + 1)) continue;
        ++ended;
        open = 0;
      }
      row_index.insert(row_index.end(), {ended, open});
    }
    begin = end;
  }

  encodings::PageLayout layout;
  auto& blocks = *layout.mutable_mini_block_layout();
  encodings::ArrayEncoding raw;
  raw.mutable_flat()->set_bits_per_value(16);
  raw.mutable_flat()->mutable_buffer();
  if (!repetition.empty()) *blocks.mutable_rep_compression() = raw;
  if (!definition.empty()) *blocks.mutable_def_compression() = raw;
  *blocks.mutable_value_compression() = std::move(values.description);
  set_layers(levels, blocks.mutable_layers());
  blocks.set_num_buffers(parts);
  blocks.set_num_items(rows.values->length);
  // The order of the buffers is fixed: chunk table, chunks, then the dictionary and the row index
  // if they exist. The description tells which of the two are there.
  std::vector<std::vector<Buffer>> buffers = {{std::move(table).freeze()}, {std::move(chunks).freeze()}};
  if (dictionary) {
    *blocks.mutable_dictionary() = dictionary->description;
    blocks.set_num_dictionary_items(dictionary->items);
    buffers.push_back({dictionary->bytes});
  }
  if (!repetition.empty()) {
    blocks.set_repetition_index_depth(1);
    buffers.push_back({Buffer::adopt(std::move(row_index))});
  }
  return finish_page(rows, layout, std::move(buffers));
}

// Tries large chunks first, then smaller ones, which leave more room for levels. A level takes 2
// bytes, so 4096 entries with one list of levels and 2048 with both need 8192 bytes alike; entries
// without a value come on top. After nullopt the caller must split the rows or use another layout.
Result<std::optional<EncodedPage>> encode_chunks(const Rows& rows, const ColumnOptions& column,
                                                 const std::optional<Dictionary>& dictionary) {
  bool both = !rows.levels.repetition.empty() && !rows.levels.definition.empty();
  for (size_t most : {both ? 2048 : 4096, 1024})
    if (auto page = TRY(try_chunks(rows, column, dictionary, most))) return page;
  return std::nullopt;
}

// -- Full-zip pages --------------------------------------------------------------------------------------------------

Result<EncodedPage> encode_singly(const Rows& rows) {
  // Each entry becomes a control word with its levels, followed by its value if it has one. Text
  // is preceded by its length in 4 bytes.
  SingleValues values = TRY(compress_singly(*rows.values));
  const PageLevels& levels = rows.levels;
  auto highest = [](const std::vector<uint16_t>& list) {
    return list.empty() ? uint16_t(0) : *std::ranges::max_element(list);
  };
  // A list whose levels are all 0 needs no bits, just like a missing one. Below, the code
  // therefore asks for the bits and not whether the list is empty.
  unsigned bits_rep = std::bit_width(highest(levels.repetition)), bits_def = std::bit_width(highest(levels.definition));
  size_t word = control_word_size(bits_rep, bits_def), entries = rows.entries();

  encodings::PageLayout layout;
  auto& zip = *layout.mutable_full_zip_layout();
  zip.set_bits_rep(bits_rep);
  zip.set_bits_def(bits_def);
  values.width ? zip.set_bits_per_value(static_cast<uint32_t>(values.width * 8)) : zip.set_bits_per_offset(32);
  zip.set_num_items(static_cast<uint32_t>(entries));
  zip.set_num_visible_items(static_cast<uint32_t>(rows.values->length));
  *zip.mutable_value_compression() = std::move(values.description);
  set_layers(levels, zip.mutable_layers());
  // Without levels and with a fixed width, the zipped page would equal the values' bytes, so they
  // are stored as they are.
  if (word == 0 && values.width) return finish_page(rows, layout, {{std::move(values.bytes)}});

  // Only entries of equal size allow a row's position to be calculated. Text and lists need an
  // index of where each row begins.
  bool indexed = !values.width || bits_rep > 0;
  // An upper bound of the zipped size: null texts add neither length nor bytes. As no position can
  // exceed it, it also fixes one number width that fits the entire index.
  size_t most = entries * word + values.bytes.size() + (values.width ? 0 : 4 * rows.values->length);
  size_t index_width = narrowest_width(most);
  MutableBuffer zipped, index;
  zipped.reserve(most);
  if (indexed) index.reserve((rows.count + 1) * index_width);
  auto offsets = values.offsets.as<uint32_t>();
  for (size_t entry = 0, value = 0; entry < entries; ++entry) {
    // Must come before the entry is appended, so that the index points to the row's first control
    // word.
    if (indexed && levels.begins_row(entry)) append_number(index, zipped.size(), index_width);
    uint16_t definition = bits_def ? levels.definition[entry] : 0;
    // Repetition sits above definition. With 2 bits for definition, repetition 1 and definition 2
    // give 1 << 2 | 2 = 6. Only the low `word` bytes are written, which assumes a little-endian
    // machine.
    uint32_t control = (bits_rep ? uint32_t(levels.repetition[entry]) << bits_def : 0) | definition;
    zipped.append(&control, word);
    // A null or empty list has a control word only, and must not advance `value`.
    if (!levels.has_value(entry)) continue;
    // A null of fixed width keeps its place, so that entries with a value have equal size. A null
    // text has just its control word, but still counts as a value.
    if (values.width) {
      zipped.append(values.bytes.data() + value * values.width, values.width);
    } else if (definition == 0) {
      uint32_t length = offsets[value + 1] - offsets[value];
      append_number(zipped, length, 4);
      zipped.append(values.bytes.data() + offsets[value], length);
    }
    ++value;
  }
  std::vector<std::vector<Buffer>> buffers;
  // One more position than rows: the end of the last row, so that row n always spans index[n] to
  // index[n + 1].
  if (indexed) append_number(index, zipped.size(), index_width);
  buffers.push_back({std::move(zipped).freeze()});
  if (indexed) buffers.push_back({std::move(index).freeze()});
  return finish_page(rows, layout, std::move(buffers));
}

// -- Choice of the layout --------------------------------------------------------------------------------------------

// Dictionary encoding. Only for text and values of 16 bytes.
struct Keyed {
  // `items` holds each distinct value once, in order of first appearance; `keys` has a position in
  // it for every value.
  ArrayPtr keys, items;
};
template <class Value>
Result<std::optional<Keyed>> number_values(const Array& values, size_t most, Value&& value) {
  // Check a sample first: with fewer than `most` distinct values, a certain number of duplicates is expected.
  constexpr size_t kSome = 2048;
  if (values.length > 8 * kSome) {
    std::unordered_set<std::string_view> some;
    // The positions are scattered over the array, because neighbouring values are often alike and
    // would not stand for the whole.
    for (size_t i = 0; i < kSome; ++i) some.insert(value(i * 2'654'435'761 % values.length));
    // Gives up below a quarter of the duplicates expected. With `most` = 4096, 2048 * 2048 / 2 /
    // 4096 = 512 are expected, so fewer than 128 end the attempt.
    if (4 * (kSome - some.size()) < kSome * kSome / 2 / most) return std::nullopt;
  }
  std::unordered_map<std::string_view, uint32_t> keys_by_value;
  std::vector<uint32_t> keys, first;
  keys.reserve(values.length);
  for (size_t i = 0; i < values.length; ++i) {
    // If the value is known, emplace changes nothing and returns the existing entry with its key.
    // The map's views point into `values`, which must outlive it.
    auto [entry, is_new] = keys_by_value.emplace(value(i), static_cast<uint32_t>(first.size()));
    if (is_new) {
      // Stops at the distinct value number `most`: with `most` = 100, at most 99 items are
      // accepted.
      if (first.size() + 1 >= most) return std::nullopt;
      first.push_back(static_cast<uint32_t>(i));
    }
    keys.push_back(entry->second);
  }
  ArrayPtr items = TRY(take(values, first));
  // The keys carry no validity. Nulls got a key for the bytes beneath them, and are told from
  // values by the levels alone.
  return Keyed{make_fixed(uint32(), std::move(keys)), std::move(items)};
}

Result<std::optional<Keyed>> try_dictionary(const Array& values) {
  if (values.length < kDictionaryLeastRows.value()) return std::nullopt;
  uint64_t divisor = kDictionaryDivisor.value();
  // At least `divisor` values per distinct one are demanded on average. With fewer values than
  // that, `most` is 0 and there is no dictionary.
  uint64_t most = std::min<uint64_t>(kDictionaryMostValues.value(), values.length / divisor);
  if (most == 0) return std::nullopt;
  switch (layout_of(*values.type)) {
    case Layout::Bytes32:
      return number_values(values, most, [texts = TextColumn<int32_t>(values)](size_t i) { return texts[i]; });
    case Layout::Bytes64:
      return number_values(values, most, [texts = TextColumn<int64_t>(values)](size_t i) { return texts[i]; });
    case Layout::Fixed:
      if (byte_width(*values.type) != 16) return std::nullopt;
      return number_values(values, most, [data = reinterpret_cast<const char*>(values.values.data())](size_t i) {
        return std::string_view(data + 16 * i, 16);
      });
    default: return std::nullopt;
  }
}

// The size of a value in bits; nullopt for text.
std::optional<uint64_t> width_in_bits(const DataType& type) {
  switch (type.id) {
    case TypeId::Boolean: return 1;
    // Counted in bits, so a list of 3 booleans has 3 bits and is not rounded up to a byte.
    case TypeId::FixedSizeList: {
      auto item = width_in_bits(*type.item()->type);
      return item ? std::optional(*item * type.size) : std::nullopt;
    }
    case TypeId::Struct: {
      uint64_t sum = 0;
      // Members without a fixed width count as 0, so a struct always gets a number, which may be
      // too low.
      for (const auto& member : type.fields) sum += width_in_bits(*member->type).value_or(0);
      return sum;
    }
    default: return byte_width(type) ? std::optional(*byte_width(type) * 8) : std::nullopt;
  }
}

size_t longest_text(const Array& values) {
  auto longest = [](auto offsets) {
    size_t most = 0;
    for (size_t i = 1; i < offsets.size(); ++i) most = std::max<size_t>(most, offsets[i] - offsets[i - 1]);
    return most;
  };
  return layout_of(*values.type) == Layout::Bytes32 ? longest(values.offsets<int32_t>())
                                                    : longest(values.offsets<int64_t>());
}

// Splits rows into two halves, with their levels and values.
std::pair<Rows, Rows> halves(const Rows& rows) {
  // Finds the entry where the second half begins, and counts the values before it. With 5 rows it
  // stops at the third, which leaves 2 and 3. Needs at least two rows: with one, the first half
  // would be empty and the second as large as before.
  size_t entry = 0, value = 0, row = 0;
  for (;; value += rows.levels.has_value(entry++))
    if (rows.levels.begins_row(entry) && row++ == rows.count / 2) break;
  auto part = [&](size_t from, size_t to, size_t first_value, size_t end_value, uint64_t first_row, uint64_t count) {
    Rows some{rows.values->slice(first_value, end_value - first_value), {}, count, rows.first + first_row};
    // Both halves keep the layers of the whole, even if one lacks some kind of null, because the
    // stored levels are numbered by them.
    some.levels.layers = rows.levels.layers;
    some.levels.rows_begin = rows.levels.rows_begin;
    some.levels.max_visible = rows.levels.max_visible;
    auto cut = [&](const std::vector<uint16_t>& all) {
      return all.empty()
                 ? all
                 : std::vector(all.begin() + static_cast<ptrdiff_t>(from), all.begin() + static_cast<ptrdiff_t>(to));
    };
    some.levels.repetition = cut(rows.levels.repetition);
    some.levels.definition = cut(rows.levels.definition);
    return some;
  };
  uint64_t half = rows.count / 2;
  return {part(0, entry, 0, value, 0, half),
          part(entry, rows.entries(), value, rows.values->length, half, rows.count - half)};
}

}  // namespace

// The parts must have the same layers in the same order, and at least one part is needed.
Result<std::vector<EncodedPage>> encode_column(std::span<const ColumnPart> parts, const ColumnOptions& column,
                                               uint64_t first_row) {
  std::vector<ArrayPtr> arrays;
  std::vector<Nesting> around;
  uint64_t count = 0;
  size_t nulls = 0;
  for (const ColumnPart& part : parts) {
    ArrayPtr values = part.values;
    if (values->type->id == TypeId::Dictionary) values = TRY(cast(values, values->type->value));
    // The items' own nulls are the innermost layer, so they are added last, after all lists and
    // structs around them.
    around.push_back(part.around.in_items(logical_validity(*values)));
    nulls += values->null_count();
    count += part.rows;
    arrays.push_back(std::move(values));
  }
  ArrayPtr values = TRY(concat(TRY(without_hidden_values(std::move(arrays)))));
  Rows all{values, Nesting::join(around), count, first_row};
  // Also true if there are no values at all, for example if every list is empty.
  if (nulls == values->length) return std::vector{encode_nulls(std::move(all))};

  std::optional<Dictionary> dictionary;
  auto keyed = TRY(try_dictionary(*all.values));
  if (keyed) {
    BlockOfValues items = TRY(compress_block(*keyed->items));
    dictionary = {std::move(items.description), std::move(items.bytes), keyed->items->length};
    // Only the keys are moved out; the items may be needed again below. From here on, width and
    // layout are those of 4-byte keys.
    all.values = std::move(keyed->keys);
  }
  auto width = width_in_bits(*all.values->type);
  size_t longest = width ? *width / 8 : longest_text(*all.values);
  bool narrow = longest < kWide;
  // The field's choice counts only without a dictionary. Even then "miniblock" is not followed for
  // values longer than a quarter of a chunk.
  if (!dictionary && column.layout) {
    narrow = *column.layout == "miniblock" && longest <= kMaxChunkBytes / 4;
    if (*column.layout != "miniblock" && *column.layout != "fullzip")
      return fail(kInvalidInput,
                  fmt::format("Cannot determine structural encoding for field {}.  This typically indicates an invalid "
                              "value of the field metadata key tamber-encoding:structural-encoding",
                              column.name));
  }
  // Full-zip pages copy whole bytes, so structs and values such as booleans stay in mini-blocks,
  // however wide.
  bool whole_bytes = all.values->type->id != TypeId::Struct && (!width || *width % 8 == 0);
  if (!narrow && whole_bytes) return std::vector{TRY(encode_singly(all))};

  std::vector<EncodedPage> pages;
  // A stack of rows still to encode. The second half is pushed before the first, so pages come out
  // in the order of their rows. Each split yields smaller halves, so this ends at single rows.
  std::vector<Rows> todo = {std::move(all)};
  while (!todo.empty()) {
    Rows rows = std::move(todo.back());
    todo.pop_back();
    // A half can have nulls only, or no values, even if the whole had some.
    if (rows.values->null_count() == rows.values->length) {
      pages.push_back(encode_nulls(std::move(rows)));
    } else if (auto page = TRY(encode_chunks(rows, column, dictionary))) {
      pages.push_back(*std::move(page));
    } else if (rows.count > 1) {
      auto [first, second] = halves(rows);
      todo.push_back(std::move(second));
      todo.push_back(std::move(first));
    } else if (whole_bytes) {
      // Full-zip pages are written without a dictionary, so the keys are turned back into their
      // values.
      if (keyed) rows.values = TRY(take(*keyed->items, *rows.values));
      pages.push_back(TRY(encode_singly(rows)));
    } else {
      return fail(
          kNotSupported,
          fmt::format("column \"{}\": a row has more empty lists between its values than can be stored", column.name));
    }
  }
  return pages;
}

}  // namespace tamber::v2_1
