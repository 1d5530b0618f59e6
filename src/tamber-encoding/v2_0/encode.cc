#include "tamber-encoding/v2_0/encode.h"

#include <fmt/format.h>
#include <zstd.h>

#include <unordered_map>

#include "platform/arrow/builder.h"
#include "platform/arrow/compute.h"
#include "platform/base/ascii.h"
#include "platform/base/settings.h"
#include "tamber-encoding/arrays.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-encoding/packed_rows.h"

namespace tamber::v2_0 {
namespace {

using encodings::ArrayEncoding;

size_t count_rows(std::span<const ArrayPtr> arrays) {
  size_t rows = 0;
  for (const auto& array : arrays) rows += array->length;
  return rows;
}

size_t count_nulls(std::span<const ArrayPtr> arrays) {
  size_t nulls = 0;
  for (const auto& array : arrays) nulls += array->null_count();
  return nulls;
}

Buffer join_validity(std::span<const ArrayPtr> arrays) {
  BitmapBuilder bits(count_rows(arrays));
  for (const auto& array : arrays)
    array->validity.present() ? bits.append(array->validity) : bits.append(array->length, true);
  return std::move(bits).finish().to_buffer();
}

// The end offset of each text or list, counted over all arrays. For nulls, `total` + 1 is added.
struct RowEnds {
  Buffer numbers = {};  // uint64_t
  uint64_t total = 0;
};

RowEnds ends_of(std::span<const ArrayPtr> arrays) {
  MutableBuffer numbers(count_rows(arrays) * sizeof(uint64_t));
  uint64_t total = 0, *next = numbers.as<uint64_t>();
  for (const auto& array : arrays) {
    auto append = [&](auto offsets) {
      uint64_t before = total - offsets[0];
      for (size_t i = 1; i < offsets.size(); ++i) *next++ = before + offsets[i];
      total = before + offsets.back();
    };
    Layout layout = layout_of(*array->type);
    layout == Layout::Bytes32 || layout == Layout::List32 ? append(array->offsets<int32_t>())
                                                          : append(array->offsets<int64_t>());
  }
  next = numbers.as<uint64_t>();
  for (const auto& array : arrays) {
    if (array->validity.present())
      for (size_t i = 0; i < array->length; ++i) next[i] += array->validity[i] ? 0 : total + 1;
    next += array->length;
  }
  return {std::move(numbers).freeze(), total};
}

// Encodes one page. Buffers are numbered in the order in which they are added.
class PageEncoder {
 public:
  explicit PageEncoder(EncodedPage& page) : page_(page) {}

  Result<ArrayEncoding> encode(std::span<const ArrayPtr> arrays, const Metadata* metadata) {
    const DataType& type = *arrays[0]->type;
    if (type.id == TypeId::Dictionary) return encode_dictionary_column(arrays);
    if (type.id == TypeId::Struct) return encode_packed(arrays);
    if (layout_of(type) == Layout::Bytes32 || layout_of(type) == Layout::Bytes64) {
      if (metadata && type.id == TypeId::Utf8)
        if (auto encoding = TRY(try_dictionary(arrays))) return *std::move(encoding);
      return encode_bytes(TRY(without_hidden_values({arrays.begin(), arrays.end()})), metadata);
    }
    ArrayEncoding encoding;
    auto& nullable = *encoding.mutable_nullable();
    size_t nulls = count_nulls(arrays);
    if (nulls == count_rows(arrays)) {
      nullable.mutable_all_nulls();
    } else if (nulls > 0) {
      auto& some = *nullable.mutable_some_nulls();
      *some.mutable_validity() = flat(1, {join_validity(arrays)});
      *some.mutable_values() = TRY(encode_plain(TRY(without_hidden_values({arrays.begin(), arrays.end()}))));
    } else {
      *nullable.mutable_no_nulls()->mutable_values() = TRY(encode_plain(arrays));
    }
    return encoding;
  }

  ArrayEncoding flat(uint64_t bits, std::vector<Buffer> pieces) {
    ArrayEncoding encoding;
    encoding.mutable_flat()->set_bits_per_value(bits);
    encoding.mutable_flat()->mutable_buffer()->set_buffer_index(static_cast<uint32_t>(page_.buffers.size()));
    page_.buffers.push_back(std::move(pieces));
    return encoding;
  }

  // 64-bit offsets.
  ArrayEncoding numbers(Buffer values) {
    ArrayEncoding encoding;
    *encoding.mutable_nullable()->mutable_no_nulls()->mutable_values() = flat(64, {std::move(values)});
    return encoding;
  }

 private:
  // The values without validity.
  Result<ArrayEncoding> encode_plain(std::span<const ArrayPtr> arrays) {
    const DataType& type = *arrays[0]->type;
    if (type.id == TypeId::FixedSizeList) {
      std::vector<ArrayPtr> items;
      for (const auto& array : arrays) items.push_back(array->children[0]);
      ArrayEncoding encoding;
      encoding.mutable_fixed_size_list()->set_dimension(static_cast<uint32_t>(type.size));
      *encoding.mutable_fixed_size_list()->mutable_items() = TRY(encode(items, nullptr));
      return encoding;
    }
    if (type.id == TypeId::Boolean) {
      BitmapBuilder bits(count_rows(arrays));
      for (const auto& array : arrays) bits.append(array->bits);
      return flat(1, {std::move(bits).finish().to_buffer()});
    }
    auto width = byte_width(type);
    if (layout_of(type) != Layout::Fixed || !width)
      return fail(kNotSupported, "columns of type " + type.display() + " cannot be stored");
    std::vector<Buffer> pieces;
    for (const auto& array : arrays) pieces.push_back(array->values.slice(0, array->length * *width));
    return flat(*width * 8, std::move(pieces));
  }

  // The description has the encoding that each member would have alone.
  Result<ArrayEncoding> encode_packed(std::span<const ArrayPtr> arrays) {
    const DataType& type = *arrays[0]->type;
    size_t step = *packed_width(type);  // check_storable() has refused structs without one
    ArrayEncoding encoding;
    auto& packed = *encoding.mutable_packed_struct();
    size_t count = count_rows(arrays);
    MutableBuffer rows(count * step);
    uint8_t* to = rows.data();
    for (size_t i = 0; i < type.fields.size(); ++i) {
      std::vector<ArrayPtr> member;
      for (const auto& array : arrays) {
        const Array& values = *array->children[i];
        member.push_back(with_validity(values, bitmap_and(values.validity, array->validity)));
      }
      EncodedPage alone;
      *packed.add_inner() = TRY(PageEncoder(alone).encode(member, nullptr));
      if (count == 0) continue;
      if (alone.buffers.size() != 1)
        return fail(kInvalidInput, "Packed struct encoder cannot pack nullable fixed-width data blocks");
      size_t width = *byte_width(*type.fields[i]->type), row = 0;
      for (const Buffer& piece : alone.buffers[0]) {
        copy_values(piece.size() / width, width, piece.data(), width, to + row * step, step);
        row += piece.size() / width;
      }
      to += width;
    }
    packed.mutable_buffer()->set_buffer_index(static_cast<uint32_t>(page_.buffers.size()));
    page_.buffers.push_back({std::move(rows).freeze()});
    return encoding;
  }

  Result<ArrayEncoding> encode_bytes(std::span<const ArrayPtr> arrays, const Metadata* metadata) {
    size_t rows = count_rows(arrays);
    std::vector<Buffer> bytes;
    RowEnds ends;
    if (count_nulls(arrays) < rows) {
      ends = ends_of(arrays);
      auto add = [&](const Array& array, auto offsets) {
        bytes.push_back(array.bytes.slice(offsets[0], offsets.back() - offsets[0]));
      };
      for (const auto& array : arrays)
        layout_of(*array->type) == Layout::Bytes32 ? add(*array, array->offsets<int32_t>())
                                                   : add(*array, array->offsets<int64_t>());
    } else {
      MutableBuffer ones(rows * sizeof(uint64_t));
      std::fill_n(ones.as<uint64_t>(), rows, 1);
      ends.numbers = std::move(ones).freeze();
    }
    ArrayEncoding encoding;
    auto& binary = *encoding.mutable_binary();
    binary.set_null_adjustment(rows ? ends.total + 1 : 0);
    *binary.mutable_indices() = numbers(std::move(ends.numbers));
    std::optional<encodings::Compression> compression;
    if (metadata) compression = TRY(compress(*metadata, bytes));
    *binary.mutable_bytes() = flat(8, std::move(bytes));
    if (compression) *binary.mutable_bytes()->mutable_flat()->mutable_compression() = *compression;
    return encoding;
  }

  // Compresses as the field's metadata says: "none" or "zstd". Other schemes are ignored.
  static Result<std::optional<encodings::Compression>> compress(const Metadata& metadata, std::vector<Buffer>& bytes) {
    auto scheme = metadata.find("tamber-encoding:compression");
    if (scheme == metadata.end() || (scheme->second != "none" && scheme->second != "zstd")) return std::nullopt;
    encodings::Compression compression;
    compression.set_scheme(scheme->second);
    if (auto level = metadata.find("tamber-encoding:compression-level"); level != metadata.end())
      if (auto value = parse_integer<int32_t>(level->second)) compression.set_level(*value);
    if (scheme->second == "zstd") {
      MutableBuffer all;
      for (const Buffer& piece : bytes) all.append(piece.data(), piece.size());
      MutableBuffer packed(ZSTD_compressBound(all.size()));
      size_t size = ZSTD_compress(packed.data(), packed.size(), all.data(), all.size(), compression.level());
      if (ZSTD_isError(size)) return fail(kIo, fmt::format("zstd: {}", ZSTD_getErrorName(size)));
      packed.resize(size);
      bytes = {std::move(packed).freeze()};
    }
    return compression;
  }

  // Dictionary encoding with one byte for each row, if there are at most 255 distinct texts. Key 0 means null.
  Result<std::optional<ArrayEncoding>> try_dictionary(std::span<const ArrayPtr> arrays) {
    uint64_t threshold = kDictionaryRows.value();
    size_t rows = count_rows(arrays);
    if (rows < threshold) return std::nullopt;
    uint64_t too_many = std::min<uint64_t>(threshold, 256);
    std::unordered_map<std::string_view, uint8_t> keys;
    BytesBuilder<int32_t> entries(utf8());
    std::vector<uint8_t> indices;
    indices.reserve(rows);
    for (const auto& array : arrays) {
      TextColumn<int32_t> texts(*array);
      for (size_t i = 0; i < array->length; ++i) {
        if (array->is_null(i)) {
          indices.push_back(0);
          continue;
        }
        auto [entry, is_new] = keys.emplace(texts[i], static_cast<uint8_t>(keys.size() + 1));
        if (is_new) {
          if (keys.size() >= too_many) return std::nullopt;
          TRY(entries.append(texts[i]));
        }
        indices.push_back(entry->second);
      }
    }
    if (keys.empty()) entries.append_null();
    return TRY(dictionary(make_fixed(uint8(), std::move(indices)), std::move(entries).finish()));
  }

  Result<ArrayEncoding> dictionary(ArrayPtr indices, ArrayPtr items) {
    ArrayEncoding encoding;
    auto& dictionary = *encoding.mutable_dictionary();
    dictionary.set_num_dictionary_items(static_cast<uint32_t>(items->length));
    *dictionary.mutable_indices() = TRY(encode({&indices, 1}, nullptr));
    *dictionary.mutable_items() = TRY(encode({&items, 1}, nullptr));
    return encoding;
  }

  // Dictionary columns: each page has its dictionary. Null rows have the key of a null entry.
  Result<ArrayEncoding> encode_dictionary_column(std::span<const ArrayPtr> arrays) {
    const DataType& type = *arrays[0]->type;
    auto joined = concat(arrays);
    if (!joined && joined.error().is(kKeyOverflow)) {
      // The joined dictionaries are too large for the key type. Use wider keys, but check that the values in use fit:
      // readers return the column's own key type.
      std::vector<ArrayPtr> wide;
      for (const auto& array : arrays) {
        auto keys = TRY(cast(make_fixed(type.key, array->length, array->values, array->validity), uint32()));
        wide.push_back(make_dictionary(platform::dictionary(uint32(), type.value), array->length, keys->values,
                                       array->dictionary, array->validity));
      }
      joined = concat(wide);
      if (joined) TRY(cast(TRY(cast(*joined, type.value)), arrays[0]->type));
    }
    const ArrayPtr column = TRY(std::move(joined));
    const TypePtr& key = column->type->key;
    ArrayPtr keys = make_fixed(key, column->length, column->values);
    ArrayPtr items = column->dictionary;
    size_t nulls = column->null_count();
    if (nulls == column->length) {
      MutableBuffer zeros;
      zeros.pad(column->length * *byte_width(*key));
      return dictionary(make_fixed(key, column->length, std::move(zeros).freeze()), make_nulls(type.value, 1));
    }
    if (nulls > 0) {
      uint64_t null_key = 0;
      while (null_key < items->length && items->is_valid(null_key)) ++null_key;
      if (null_key == items->length) items = TRY(concat(std::vector<ArrayPtr>{items, make_nulls(type.value, 1)}));
      // The keys of null rows are arbitrary, and may be invalid.
      std::vector<uint64_t> with_null(column->length);
      visit_width(*byte_width(*key), [&]<class T>(T) {
        auto old = column->as<T>();
        for (size_t i = 0; i < old.size(); ++i) with_null[i] = column->validity[i] ? old[i] : null_key;
      });
      auto wide = make_fixed(uint64(), std::move(with_null));
      auto narrow = cast(wide, key);
      keys = narrow ? *narrow : TRY(cast(wide, uint32()));
    }
    return dictionary(std::move(keys), std::move(items));
  }

  EncodedPage& page_;
};

}  // namespace

Result<EncodedPage> encode_values(std::span<const ArrayPtr> arrays, const Metadata& metadata) {
  EncodedPage page{.num_rows = count_rows(arrays)};
  page.description = TRY(PageEncoder(page).encode(arrays, &metadata)).SerializeAsString();
  return page;
}

Result<EncodedPage> encode_list_offsets(std::span<const ArrayPtr> arrays) {
  EncodedPage page{.num_rows = count_rows(arrays)};
  RowEnds ends = ends_of(arrays);
  ArrayEncoding encoding;
  auto& list = *encoding.mutable_list();
  *list.mutable_offsets() = PageEncoder(page).numbers(std::move(ends.numbers));
  list.set_null_offset_adjustment(ends.total + 1);
  list.set_num_items(ends.total);
  page.description = encoding.SerializeAsString();
  return page;
}

EncodedPage encode_struct_header(uint64_t num_rows) {
  ArrayEncoding encoding;
  encoding.mutable_struct_();
  return {.description = encoding.SerializeAsString(), .buffers = {}, .num_rows = num_rows};
}

}  // namespace tamber::v2_0
