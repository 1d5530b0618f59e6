/*
 * Reads the wanted rows of one stored page and appends their values and levels to what the caller
 * has. PageReader picks one of three ways by the page's layout: all null, mini-block chunks or
 * full-zip entries. Each works out byte ranges from the rows and asks PageBytes for them; if some
 * are missing it returns false, before it has appended anything. Layers tells which levels begin a
 * row and which have a value, and find_rows() uses that to turn rows into runs of entries. The
 * size functions of StoredPage only estimate, from the page's description.
 */
#include "tamber-encoding/v2_1/decode.h"

#include <fmt/format.h>

#include "platform/arrow/compute.h"
#include "platform/base/settings.h"
#include "tamber-encoding/compress/bytepack.h"
#include "tamber-encoding/compress/values.h"
#include "tamber-encoding/v2_1/pages.h"

namespace tamber::v2_1 {
namespace {

// Copies the bytes, since `from` may be unaligned for T.
template <class T>
T load(const uint8_t* from) {
  T value;
  std::memcpy(&value, from, sizeof(T));
  return value;
}

// Any layer other than the two for items counts as a list.
bool is_lists(int layer) { return layer != encodings::RepdefAllValidItem && layer != encodings::RepdefNullableItem; }

// The meaning of a page's levels, derived from its layers.
struct Layers {
  // Layers go from the innermost out. Levels counted before the first list still have a place
  // among the values; higher ones mean that a list is null or empty. For nullable items in one
  // list, rows_begin and max_visible are both 1: level 0 is a value, 1 a null item, and 2 has no
  // value.
  explicit Layers(const google::protobuf::RepeatedField<int>& stored) : all(stored.begin(), stored.end()) {
    uint16_t levels = 0;
    for (int layer : all) {
      if (is_lists(layer) && rows_begin++ == 0) max_visible = levels;
      levels += layer == encodings::RepdefNullableItem;
    }
  }
  std::vector<int> all;
  uint16_t rows_begin = 0;  // the repetition level that begins a row; 0 without lists
  // Without lists it stays at the maximum, so each entry has a value, even if that is null.
  uint16_t max_visible = UINT16_MAX;
};

// A range of entries of a page or chunk, with the range of their values.
struct Run {
  // Both ranges leave out their end. They differ if there are null or empty lists, which have an
  // entry but no value.
  size_t begin, end;
  size_t first_value, end_value;
};

// Finds the entries of the wanted rows. `row`: the number of rows that began before the first entry.
Result<std::vector<Run>> find_rows(std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                                   const Layers& layers, uint64_t row, std::span<const RowRange> wanted) {
  std::vector<Run> runs;
  auto range = wanted.begin();
  size_t value = 0;
  for (size_t entry = 0; entry < repetition.size(); ++entry) {
    // From here `row` includes the entry's own row, whose index is thus row - 1. It is wanted if
    // begin < row <= end: a range from 2 to 4 takes the counts 3 and 4.
    row += repetition[entry] == layers.rows_begin;
    // The count is 0 if the first entry continues a row although none has begun.
    if (row == 0) return damaged("it begins within a row");
    while (range != wanted.end() && range->end < row) ++range;
    if (range == wanted.end()) break;
    bool has_value = definition.empty() || definition[entry] <= layers.max_visible;
    if (range->begin < row) {
      // Neighbouring entries share a run, even across ranges. With repetition 1, 0, 1, 1 and rows
      // 1 to 3 wanted, the only run has entries 2 to 4.
      if (runs.empty() || runs.back().end != entry) runs.push_back({entry, entry, value, value});
      runs.back().end = entry + 1;
      runs.back().end_value = value + has_value;
    }
    value += has_value;
  }
  return runs;
}

template <class T>
std::span<const T> part_of(std::span<const T> list, const Run& run) {
  // An empty list means that there are no such levels, so it has nothing to cut.
  return list.empty() ? list : list.subspan(run.begin, run.end - run.begin);
}

// An aligned buffer of 16-bit levels.
struct LevelBytes {
  explicit LevelBytes(Buffer bytes) : bytes(bytes.aligned_to(2)) {}
  LevelBytes() = default;
  Buffer bytes;
  std::span<const uint16_t> get() const { return bytes.as<uint16_t>(); }
};

// Serves a single read. It only refers to its arguments, so they must outlive it.
class PageReader {
 public:
  PageReader(const StoredPage& page, std::span<const RowRange> rows, const TypePtr& type, PageBytes& bytes,
             std::vector<ArrayPtr>& values, LevelReader& levels)
      : page_(page), rows_(rows), type_(type), bytes_(bytes), values_(values), levels_(levels) {}

  Result<bool> read() {
    const auto& layout = page_.layout;
    if (layout.has_mini_block_layout()) return read_chunks(layout.mini_block_layout());
    if (layout.has_full_zip_layout()) return read_zipped(layout.full_zip_layout());
    if (layout.has_all_null_layout()) return read_nulls(layout.all_null_layout());
    return damaged("it has no layout");
  }

 private:
  Result<ByteRange> buffer(size_t i) const {
    if (i >= page_.buffers.size()) return damaged(fmt::format("it has no buffer {}", i));
    return page_.buffers[i];
  }

  // -- Pages without values ------------------------------------------------------------------------------------------

  Result<bool> read_nulls(const encodings::AllNullLayout& layout) {
    Layers layers(layout.layers());
    auto numbers = TRY(levels_.numbers_of(layers.all));
    // With one layer and two numbers there is just one way to be null, so each row gets level 1
    // and no buffer is needed.
    if (layers.all.size() == 1 && numbers.size() == 2) {
      std::vector<uint16_t> null(count_rows(rows_), 1);
      TRY(levels_.append(null.size(), {}, null, numbers));
      values_.push_back(make_nulls(type_, null.size()));
      return true;
    }
    auto levels = bytes_.get(std::vector{TRY(buffer(0)), TRY(buffer(1))});
    if (!levels) return false;
    LevelBytes repetition((*levels)[0]), definition((*levels)[1]);
    // Either list may be absent, so the longer one gives the number of entries.
    size_t entries = std::max(repetition.get().size(), definition.get().size());
    for (const auto& list : {repetition.get(), definition.get()})
      if (!list.empty() && list.size() != entries) return damaged("its levels are not all there");
    size_t values = 0;
    for (const Run& run : TRY(runs_of(repetition.get(), definition.get(), layers, entries))) {
      TRY(append(run, repetition.get(), definition.get(), numbers));
      values += run.end_value - run.first_value;
    }
    values_.push_back(make_nulls(type_, values));
    return true;
  }

  Result<std::vector<Run>> runs_of(std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                                   const Layers& layers, size_t entries) {
    // With lists, the levels are searched from the start of the page, where 0 rows have begun.
    // Without them, rows, entries and values have the same numbers, so the wanted ranges already
    // are the runs.
    if (layers.rows_begin > 0) {
      if (repetition.empty() && count_rows(rows_) > 0) return damaged("it has lists without levels");
      return find_rows(repetition, definition, layers, 0, rows_);
    }
    if (entries != page_.num_rows) return damaged("its levels are not all there");
    std::vector<Run> runs;
    for (const RowRange& range : rows_) runs.push_back({range.begin, range.end, range.begin, range.end});
    return runs;
  }

  Result<> append(const Run& run, std::span<const uint16_t> repetition, std::span<const uint16_t> definition,
                  std::span<const uint16_t> numbers) {
    return levels_.append(run.end - run.begin, part_of(repetition, run), part_of(definition, run), numbers);
  }

  // -- Mini-block pages ----------------------------------------------------------------------------------------------

  Result<bool> read_chunks(const encodings::MiniBlockLayout& layout) {
    auto index = TRY(page_index(layout));
    if (!index) return false;
    Layers layers(layout.layers());
    auto numbers = TRY(levels_.numbers_of(layers.all));
    if (layout.has_rep_compression() != (layers.rows_begin > 0)) return damaged("it has lists without levels");

    // Neighbouring chunks are read together.
    struct Stretch {
      size_t begin, end;
    };
    std::vector<Stretch> stretches;
    std::vector<ByteRange> ranges;
    const auto& chunks = index->chunks;
    uint64_t start = TRY(buffer(1)).begin;
    for (const RowRange& range : rows_) {
      // Finds the last chunk whose first_row isn't past the range's begin; the closing element is
      // left out, as it is no chunk. If first_row is 0, 3, 3, 5, row 3 begins in the third chunk,
      // as the second only continues row 2.
      size_t begin =
          std::ranges::upper_bound(chunks.begin(), chunks.end() - 1, range.begin, {}, &PageIndex::Chunk::first_row) -
          chunks.begin() - 1;
      // Goes on while the next chunk has a row of the range. If range.end is 4, a chunk with
      // first_row 4 that continues a row starts within row 3, so it is needed too.
      size_t end = begin + 1;
      while (end + 1 < chunks.size() && chunks[end].first_row - chunks[end].continues < range.end) ++end;
      // Merging also makes sure that a chunk is visited once. read_chunk() takes all wanted rows
      // from its chunk, so a second visit would repeat them.
      if (!stretches.empty() && begin <= stretches.back().end) {
        stretches.back().end = std::max(stretches.back().end, end);
        ranges.back().end = start + chunks[stretches.back().end].position;
      } else {
        stretches.push_back({begin, end});
        ranges.push_back({start + chunks[begin].position, start + chunks[end].position});
      }
    }
    auto pieces = bytes_.get(ranges);
    if (!pieces) return false;

    // With a dictionary the chunks hold 32-bit keys, which are replaced by its values at the end.
    TypePtr stored = index->dictionary ? uint32() : type_;
    auto reader = TRY(ValueReader::open(layout.value_compression(), stored));
    ValueBuilder values(stored);
    // A damaged page may claim any number of rows.
    size_t expected = std::min<uint64_t>(count_rows(rows_), 1 << 20) + 1024;
    bool has_text = layout_of(*stored) == Layout::Bytes32 || layout_of(*stored) == Layout::Bytes64;
    if (layout_of(*stored) == Layout::Fixed) values.values.reserve(expected * *byte_width(*stored));
    if (has_text) values.values.reserve((expected + 1) * sizeof(uint32_t));
    size_t stored_bytes = 0;
    for (const Buffer& piece : *pieces) stored_bytes += piece.size();
    for (size_t i = 0; i < stretches.size(); ++i)
      for (size_t at = stretches[i].begin; at < stretches[i].end; ++at) {
        // Positions count from the start of the data buffer, but a piece starts at the first chunk
        // of its stretch.
        uint64_t offset = chunks[at].position - chunks[stretches[i].begin].position;
        Buffer chunk = (*pieces)[i].slice(offset, chunks[at + 1].position - chunks[at].position);
        // The estimate is made once, after the first chunk that yields values. If 600 texts take
        // 6000 bytes, it makes room for 10 bytes for each expected row.
        bool first = values.length() == 0;
        TRY(read_chunk(layout, layers, numbers, *reader, chunks[at], chunks[at + 1], chunk, values));
        // Estimate the size from the first texts. Compression makes text at most eight times smaller.
        if (has_text && first && values.length() > 0)
          values.bytes.reserve(std::min(values.bytes.size() / values.length() * expected, 8 * stored_bytes));
      }
    ArrayPtr read = std::move(values).finish();
    if (index->dictionary) {
      auto keys = read->as<uint32_t>();
      if (!keys.empty() && *std::ranges::max_element(keys) >= index->dictionary->length)
        return damaged("a key lies outside of its dictionary");
      read = TRY(take(*index->dictionary, keys));
    }
    values_.push_back(std::move(read));
    return true;
  }

  // A chunk begins with 16-bit numbers: the count of levels, then the sizes of the repetition
  // levels, the definition levels and each part. These follow in the same order, each padded.
  // `next` is the following element of the table, which tells where the chunk's values and rows
  // end.
  Result<> read_chunk(const encodings::MiniBlockLayout& layout, const Layers& layers, std::span<const uint16_t> numbers,
                      const ValueReader& reader, const PageIndex::Chunk& chunk, const PageIndex::Chunk& next,
                      const Buffer& bytes, ValueBuilder& values) {
    bool has_repetition = layout.has_rep_compression(), has_definition = layout.has_def_compression();
    size_t parts = layout.num_buffers(), sizes = 1 + has_repetition + has_definition + parts;
    // Comparing `parts` alone first keeps a huge number from wrapping around in sizes * 2.
    if (parts > bytes.size() || sizes * 2 > bytes.size()) return damaged("a chunk is too short");
    size_t at = padded(sizes * 2), size = 0;
    bool inside = true;
    auto next_part = [&] {
      // `size` is raised before use, which skips the count of levels at the front.
      size_t length = load<uint16_t>(bytes.data() + 2 * ++size);
      if (at + length > bytes.size()) {
        // Only noted here, and tested once after all parts are taken, before any is decoded.
        inside = false;
        return Buffer();
      }
      Buffer part = bytes.slice(at, length);
      at += padded(length);
      return part;
    };
    LevelBytes repetition, definition;
    if (has_repetition) repetition = LevelBytes(next_part());
    if (has_definition) definition = LevelBytes(next_part());
    parts_.resize(parts);
    // The spans point into the chunk's bytes, so they are of use only during this call.
    for (auto& part : parts_) part = next_part().bytes();
    if (!inside) return damaged("a chunk is too short");
    size_t count = next.first_value - chunk.first_value;
    // Without levels the stored count is ignored. Without lists, each entry must have one value.
    size_t entries = has_repetition || has_definition ? load<uint16_t>(bytes.data()) : count;
    if ((has_repetition && repetition.get().size() != entries) ||
        (has_definition && definition.get().size() != entries) || (!has_repetition && entries != count))
      return damaged("a chunk's levels are not all there");

    // Find the wanted rows in this chunk.
    uint64_t first_row = chunk.first_row - chunk.continues, end_row = next.first_row;
    auto wanted = std::ranges::upper_bound(rows_, first_row, {}, &RowRange::end);
    runs_.clear();
    // If the whole chunk is wanted, its levels needn't be searched.
    if (wanted != rows_.end() && wanted->begin <= first_row && wanted->end >= end_row) {
      runs_.push_back({0, entries, 0, count});
    } else if (has_repetition) {
      // find_rows() needs the number of rows that began before the chunk. That includes one that
      // continues, so it is chunk.first_row and not `first_row`.
      runs_ = TRY(find_rows(repetition.get(), definition.get(), layers, chunk.first_row, {wanted, rows_.end()}));
    } else {
      for (; wanted != rows_.end() && wanted->begin < end_row; ++wanted) {
        // Cut to the chunk and counted from its start: rows 1500 to 3000 of a chunk with rows 1000
        // to 2000 become 500 to 1000.
        size_t begin = std::max(wanted->begin, first_row) - first_row, end = std::min(wanted->end, end_row) - first_row;
        runs_.push_back({begin, end, begin, end});
      }
    }
    for (const Run& run : runs_) {
      // Runs count values by the levels, which may claim more than the chunk has.
      if (run.end_value > count) return damaged("a chunk has fewer values than levels");
      TRY(append(run, repetition.get(), definition.get(), numbers));
      // A run of nothing but null or empty lists has levels and no values.
      if (run.end_value > run.first_value)
        TRY(reader.read_chunk(parts_, count, {run.first_value, run.end_value}, values));
    }
    return {};
  }

  // Returns null if bytes are missing. Two reads of one file may want its dictionary in different types: the first
  // one's is cached.
  Result<std::shared_ptr<const PageIndex>> page_index(const encodings::MiniBlockLayout& layout) {
    // Only the dictionary depends on the type, so an index without one suits any read.
    auto is_ours = [&](const PageIndex& index) { return !index.dictionary || *index.dictionary->type == *type_; };
    auto cached_index = page_.index->peek();
    if (cached_index && is_ours(*cached_index)) return cached_index;
    std::vector<ByteRange> wanted = {TRY(buffer(0))};
    bool has_dictionary = layout.has_dictionary(), has_rows = layout.repetition_index_depth() > 0;
    if (has_dictionary) wanted.push_back(TRY(buffer(2)));
    // The row index is the last buffer, with or without a dictionary before it, hence back() here
    // and below.
    if (has_rows) wanted.push_back(page_.buffers.back());
    auto stored = bytes_.get(wanted);
    if (!stored) return nullptr;
    auto load = [&]() -> Result<PageIndex> {
      PageIndex index{TRY(read_table(layout, (*stored)[0], has_rows ? stored->back() : Buffer())), nullptr};
      if (!has_dictionary) return index;
      auto reader = TRY(ValueReader::open(layout.dictionary(), type_));
      index.dictionary = TRY(reader->read_block((*stored)[1], layout.num_dictionary_items()));
      return index;
    };
    cached_index = TRY(page_.index->get(load));
    // If the cached index has a dictionary of another type, this read loads one for itself and
    // leaves the cache as it is.
    return is_ours(*cached_index) ? cached_index : std::make_shared<const PageIndex>(TRY(load()));
  }

  // Turns the chunks' sizes into running totals. There is one element more than there are chunks:
  // element i + 1 ends chunk i, and the last one holds the totals of the page.
  Result<std::vector<PageIndex::Chunk>> read_table(const encodings::MiniBlockLayout& layout, const Buffer& table,
                                                   const Buffer& row_index) {
    uint64_t size = TRY(buffer(1)).size(), group = 8 * (uint64_t(layout.repetition_index_depth()) + 1);
    size_t count = table.size() / 2;
    if (count == 0) return damaged("it has no chunks");
    if (!row_index.empty() && row_index.size() / group != count) return damaged("its index has other chunks");
    std::vector<PageIndex::Chunk> chunks(count + 1);
    for (size_t i = 0; i < count; ++i) {
      uint16_t word = load<uint16_t>(table.data() + 2 * i);
      const PageIndex::Chunk& chunk = chunks[i];
      PageIndex::Chunk& next = chunks[i + 1];
      // The upper 12 bits are the size in units of kPartAlignment, less one; the lower 4 are the
      // power of two of the number of values. 0x0129 means 18 + 1 = 19 units and 2^9 = 512 values.
      // The last chunk takes what is left of num_items instead.
      next.position = chunk.position + ((word >> 4) + 1) * kPartAlignment;
      next.first_value = i + 1 < count ? chunk.first_value + (uint64_t(1) << (word & 15)) : layout.num_items();
      if (next.first_value < chunk.first_value || next.position > size) return damaged("its chunks are not all there");
      if (row_index.empty()) {
        next.first_row = next.first_value;
        continue;
      }
      uint64_t ended = load<uint64_t>(row_index.data() + i * group),
               open = load<uint64_t>(row_index.data() + i * group + 8);
      // Rows that begin here are those that end here, plus one left open, less one that was open
      // already: ended = 2, open = 3 and `continues` give 2 + 1 - 1 = 2. If a continued row
      // neither ends nor stays open, this wraps around to a huge number, which the next check
      // rejects.
      uint64_t begun = ended + (open > 0) - chunk.continues;
      if (ended > page_.num_rows || begun > page_.num_rows - chunk.first_row)
        return damaged("its index has too many rows");
      next.first_row = chunk.first_row + begun;
      next.continues = open > 0;
    }
    // Otherwise a row of the page could be wanted that no chunk has.
    if (chunks.back().first_row != page_.num_rows || chunks.back().continues)
      return damaged("its chunks have other rows than the page");
    return chunks;
  }

  // -- Full-zip pages ------------------------------------------------------------------------------------------------

  Result<bool> read_zipped(const encodings::FullZipLayout& layout) {
    // Entries lie one after another, each with an optional control word before its value. A width
    // of 0 stands for texts, which bring their own length.
    Layers layers(layout.layers());
    auto numbers = TRY(levels_.numbers_of(layers.all));
    auto reader = TRY(ValueReader::open(layout.value_compression(), type_));
    size_t width = reader->width();
    // unzip() keeps levels in 16 bits and a control word in 32.
    if (layout.bits_rep() > 16 || layout.bits_def() > 16) return damaged("its levels have too many bits");
    if ((layout.bits_rep() > 0) != (layers.rows_begin > 0)) return damaged("it has lists without levels");
    size_t word = control_word_size(layout.bits_rep(), layout.bits_def());
    ByteRange data = TRY(buffer(0));
    // If all levels are 0, some writers record levels of 0 bits, but still write a control word of one byte.
    bool may_have_words = word == 0 && numbers.size() > 1;
    // For fixed widths the size decides: 100 rows of 4 bytes take 400 bytes, or 500 with the extra
    // byte. Texts have to be looked at, once they are there.
    if (may_have_words && width > 0 && data.size() % (width + 1) == 0 && data.size() / (width + 1) == page_.num_rows)
      word = 1;

    std::vector<ByteRange> ranges;
    if (page_.buffers.size() > 1) {
      auto rows = TRY(indexed_ranges(data));
      if (!rows) return false;
      ranges = *std::move(rows);
    } else {
      // Without an index, positions are calculated, which takes entries of one size and one entry
      // for each row.
      if (width == 0 || layers.rows_begin > 0) return damaged("it has no index");
      uint64_t entry = word + width;
      for (const RowRange& range : rows_) {
        // Dividing the size can't overflow, unlike multiplying the row, and makes the products
        // below fit.
        if (range.end > data.size() / entry) return damaged("a buffer is too short");
        ranges.push_back({data.begin + range.begin * entry, data.begin + range.end * entry});
      }
    }
    if (word == 0 && width > 0) {
      auto values = bytes_.get_joined(ranges);
      if (!values) return false;
      size_t count = count_rows(rows_);
      values_.push_back(TRY(reader->read_fixed(*std::move(values), count)));
      TRY(levels_.append(count, {}, {}, numbers));
      return true;
    }
    auto pieces = bytes_.get(ranges);
    if (!pieces) return false;
    if (may_have_words && width == 0 && have_words(*pieces, layout.bits_per_offset() / 8)) word = 1;
    return unzip(layout, word, layers, numbers, *reader, *pieces);
  }

  // Whether each text, one for each row, has such a byte before its length.
  bool have_words(std::span<const Buffer> pieces, size_t prefix) const {
    // Reads the texts as if the byte were there; each piece must then end exactly with its last
    // row. Two empty texts with 4-byte lengths and no extra byte are 8 zeros: the first would take
    // 5, and the 3 left are too few for the second.
    for (size_t i = 0; i < pieces.size(); ++i) {
      std::span<const uint8_t> remaining_bytes = pieces[i].bytes();
      for (uint64_t row = 0; row < rows_[i].size(); ++row) {
        if (remaining_bytes.size() < 1 + prefix || remaining_bytes[0] != 0) return false;
        uint64_t length = number_at(remaining_bytes.data() + 1, std::min<size_t>(prefix, 8));
        if (length > remaining_bytes.size() - 1 - prefix) return false;
        remaining_bytes = remaining_bytes.subspan(1 + prefix + length);
      }
      if (!remaining_bytes.empty()) return false;
    }
    return true;
  }

  // The bytes of each range of rows; nullopt if bytes are missing.
  Result<std::optional<std::vector<ByteRange>>> indexed_ranges(ByteRange data) {
    ByteRange index = TRY(buffer(1));
    // There is an offset for the begin of each row and one for the end of the last, hence the + 1.
    size_t width = TRY(stored_width(index.size(), page_.num_rows + 1));
    std::vector<ByteRange> wanted;
    for (const RowRange& range : rows_)
      for (uint64_t row : {range.begin, range.end})
        wanted.push_back({index.begin + row * width, index.begin + (row + 1) * width});
    auto ends = bytes_.get(wanted);
    if (!ends) return std::nullopt;
    std::vector<ByteRange> ranges;
    // Two offsets were requested for each range, so i begins it and i + 1 ends it.
    for (size_t i = 0; i < ends->size(); i += 2) {
      uint64_t begin = number_at((*ends)[i].data(), width), end = number_at((*ends)[i + 1].data(), width);
      if (begin > end || end > data.size()) return damaged("its index points outside of it");
      ranges.push_back({data.begin + begin, data.begin + end});
    }
    return ranges;
  }

  Result<bool> unzip(const encodings::FullZipLayout& layout, size_t word, const Layers& layers,
                     std::span<const uint16_t> numbers, const ValueReader& reader, std::span<const Buffer> pieces) {
    size_t width = reader.width();
    std::vector<uint16_t> repetition, definition;
    MutableBuffer fixed;
    ValueBuilder texts(type_);
    size_t entries = 0, values = 0;
    for (const Buffer& piece : pieces)
      for (size_t at = 0; at < piece.size(); ++entries) {
        // The word may be shorter than 4 bytes, so the others must be 0.
        uint32_t control = 0;
        if (piece.size() - at < word) return damaged("a value is cut off");
        std::memcpy(&control, piece.data() + at, word);
        at += word;
        // Definition is in the low bits, repetition above it. With 2 definition bits, a word of 5
        // gives 5 & 3 = 1 and 5 >> 2 = 1.
        uint16_t missing = control & ((1u << layout.bits_def()) - 1);
        if (layout.bits_rep()) repetition.push_back(static_cast<uint16_t>(control >> layout.bits_def()));
        if (layout.bits_def()) definition.push_back(missing);
        // Null and empty lists end after their control word. The loop still counts them as
        // entries.
        if (missing > layers.max_visible) continue;
        ++values;
        size_t length = width;
        if (width == 0) {
          // A null text has neither length nor bytes, but an empty one takes its place to keep
          // later values in step. Nulls of fixed width do have bytes and go on below.
          if (missing > 0) {
            texts.append_empty(1);
            continue;
          }
          size_t prefix = layout.bits_per_offset() / 8;
          if ((prefix != 4 && prefix != 8) || piece.size() - at < prefix) return damaged("a value is cut off");
          length = number_at(piece.data() + at, prefix);
          at += prefix;
        }
        // Compared with what is left, since at + length could overflow.
        if (piece.size() - at < length) return damaged("a value is cut off");
        if (width)
          fixed.append(piece.data() + at, width);
        else
          TRY(reader.read_text(piece.bytes().subspan(at, length), texts));
        at += length;
      }
    TRY(levels_.append(entries, repetition, definition, numbers));
    values_.push_back(width ? TRY(reader.read_fixed(std::move(fixed).freeze(), values)) : std::move(texts).finish());
    return true;
  }

  const StoredPage& page_;
  std::span<const RowRange> rows_;
  const TypePtr& type_;
  PageBytes& bytes_;
  std::vector<ArrayPtr>& values_;
  LevelReader& levels_;
  // Reused for each chunk.
  std::vector<std::span<const uint8_t>> parts_;
  std::vector<Run> runs_;
};

}  // namespace

size_t StoredPage::index_memory() const {
  if (!layout.has_mini_block_layout() || buffers.empty()) return 0;
  size_t dictionary = layout.mini_block_layout().has_dictionary() && buffers.size() > 2 ? buffers[2].size() : 0;
  // The table has 2 bytes for each chunk, so 200 bytes mean 100 elements. The dictionary counts
  // with its stored size.
  return buffers[0].size() / 2 * sizeof(PageIndex::Chunk) + dictionary;
}

uint64_t StoredPage::unpacked_size(bool is_dictionary) const {
  constexpr double kCode = 2;  // typical compression ratio of FSST
  double size = 0;
  for (const ByteRange& buffer : buffers) size += static_cast<double>(buffer.size());
  // For other layouts this is protobuf's empty default message, so the dictionary branch below
  // doesn't apply.
  const auto& blocks = layout.mini_block_layout();
  const auto& values =
      layout.has_full_zip_layout() ? layout.full_zip_layout().value_compression() : blocks.value_compression();
  if (values.has_fsst()) size *= kCode;
  // Compressed values can be of any size, but writers limit the size of pages.
  auto most = static_cast<double>(kPageBytes.value());
  if (values.has_block()) {
    size = std::max(size, most);
  } else if (blocks.num_dictionary_items() > 0 && buffers.size() > 2) {
    // The mean size of a dictionary entry times the number of items: 1000 bytes for 10 entries and
    // 5000 items give 500000.
    double texts = static_cast<double>(buffers[2].size()) / static_cast<double>(blocks.num_dictionary_items()) *
                   static_cast<double>(blocks.num_items());
    // Those of dictionary columns end when their keys have so many.
    size += is_dictionary ? texts : std::min(most, texts);
  }
  // Converting a double that doesn't fit into uint64_t is undefined, hence the limit.
  return static_cast<uint64_t>(std::min(size, 1e15));
}

// The rows must lie within the page, in ascending order and without overlaps: the searches and the
// merging of chunks go through them only once.
Result<bool> read_page(const StoredPage& page, std::span<const RowRange> rows, const TypePtr& type, PageBytes& bytes,
                       std::vector<ArrayPtr>& values, LevelReader& levels) {
  return PageReader(page, rows, type, bytes, values, levels).read();
}

}  // namespace tamber::v2_1
