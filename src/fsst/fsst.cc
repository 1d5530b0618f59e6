#include "fsst/fsst.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>
#include <unordered_map>

namespace tamber {
namespace {

constexpr size_t kMaxSymbols = 255, kMaxLength = 8;
constexpr uint8_t kEscape = 255;

// Header of a stored symbol table. After it come the symbols, eight bytes each, and their lengths; the rest is zero.
struct StoredHeader {
  uint8_t symbols;
  uint8_t terminator;  // a byte that may only occur in a one-byte symbol
  uint8_t prefixes;    // number of two-byte symbols that are a prefix of longer ones; they come first
  uint8_t packed;      // 0: strings are stored uncompressed
  uint32_t magic;
};
constexpr uint32_t kMagic = 0x46535354;

std::unexpected<Error> damaged(std::string what, std::source_location where = std::source_location::current()) {
  return fail(kCorruptFile, "", std::move(what), where);
}
std::unexpected<Error> invalid(std::source_location where = std::source_location::current()) {
  return damaged("the input buffer is not a valid FSST compressed data", where);
}

// Loads the next eight bytes, little-endian, padded with zeros at the end.
uint64_t load(const uint8_t* at, const uint8_t* end) {
  uint64_t word = 0;
  if (end - at >= 8) [[likely]]
    std::memcpy(&word, at, 8);
  else
    std::memcpy(&word, at, end - at);
  return word;
}

constexpr uint64_t kEachByte = 0x0101010101010101, kHighest = 0x80 * kEachByte;

struct Symbol {
  uint64_t bytes = 0;  // little-endian, padded with zeros
  size_t length = 0;

  bool operator==(const Symbol&) const = default;
  bool has(uint8_t byte) const {
    for (size_t i = 0; i < length; ++i)
      if (static_cast<uint8_t>(bytes >> i * 8) == byte) return true;
    return false;
  }
  // Concatenation, truncated to the maximum length. This symbol must have room.
  Symbol operator+(const Symbol& next) const {
    return {bytes | next.bytes << length * 8, std::min(length + next.length, kMaxLength)};
  }
};
struct SymbolHash {
  size_t operator()(const Symbol& symbol) const { return (symbol.bytes ^ symbol.length) * 0x9E3779B97F4A7C15 >> 24; }
};

// Finds a symbol that is a prefix of the input, not always the longest one: symbols of three bytes and more are in a
// hash table by their first three bytes, without collision handling.
class SymbolIndex {
 public:
  // Codes below kBytes are symbols; the codes from kBytes on stand for single bytes without a symbol.
  static constexpr uint16_t kBytes = 256, kCodes = 512;
  struct Match {
    uint16_t code;
    uint16_t length;
  };

  SymbolIndex() {
    for (uint16_t byte = 0; byte < 256; ++byte) singles_[byte] = {static_cast<uint16_t>(kBytes + byte), 1};
    for (size_t pair = 0; pair < pairs_.size(); ++pair) pairs_[pair] = singles_[pair & 0xFF];
  }

  // Adds a symbol with the next code, unless its hash slot is taken.
  void add(const Symbol& symbol) {
    Match match{static_cast<uint16_t>(symbols_.size()), static_cast<uint16_t>(symbol.length)};
    if (symbol.length == 1) {
      singles_[symbol.bytes] = match;
      for (size_t pair = symbol.bytes; pair < pairs_.size(); pair += 256)
        if (pairs_[pair].length == 1) pairs_[pair] = match;
    } else if (symbol.length == 2) {
      pairs_[symbol.bytes] = match;
    } else {
      Long& place = longs_[place_of(symbol.bytes)];
      if (place.mask) return;
      place = {symbol.bytes, ~uint64_t(0) >> (kMaxLength - symbol.length) * 8, match};
    }
    symbols_.push_back(symbol);
  }

  const std::vector<Symbol>& symbols() const { return symbols_; }
  Symbol operator[](size_t code) const { return code < kBytes ? symbols_[code] : Symbol{code - kBytes, 1}; }

  // `word`: the next eight bytes, of which `left` are valid.
  Match find(uint64_t word, size_t left) const {
    const Long& place = longs_[place_of(word)];
    if ((word & place.mask) == place.bytes && place.match.length <= left) return place.match;
    return left > 1 ? pairs_[word & 0xFFFF] : singles_[word & 0xFF];
  }

 private:
  struct Long {
    uint64_t bytes = 1;  // no input matches this while the mask is 0
    uint64_t mask = 0;
    Match match = {};
  };
  static size_t place_of(uint64_t word) {
    uint32_t hash = static_cast<uint32_t>(word & 0xFFFFFF) * 2971215073u;
    return (hash ^ hash >> 15) % 1024;
  }

  std::vector<Symbol> symbols_;
  std::array<Match, 256> singles_;
  std::vector<Match> pairs_ = std::vector<Match>(1 << 16);
  std::array<Long, 1024> longs_;
};

using Sample = std::vector<std::span<const uint8_t>>;

// A random sample of the strings. Deterministic, so that the same input gives the same file.
Sample sample_of(std::span<const uint32_t> offsets, std::span<const uint8_t> bytes) {
  constexpr size_t kEnough = 16 << 10, kPiece = 512;
  Sample sample;
  std::minstd_rand random;
  std::uniform_int_distribution<size_t> anywhere(0, bytes.size() - 1);
  for (size_t size = 0; size < kEnough; size += sample.back().size()) {
    size_t at = offsets.front() + anywhere(random);
    size_t end = *std::ranges::upper_bound(offsets, at), begin = *std::prev(std::ranges::upper_bound(offsets, at));
    if (end - begin > kPiece) begin = std::min(at, end - kPiece);
    sample.push_back(bytes.subspan(begin - offsets.front(), std::min(end - begin, kPiece)));
  }
  return sample;
}

uint8_t rarest_byte(const Sample& sample) {
  std::array<size_t, 256> counts = {};
  for (auto text : sample)
    for (uint8_t byte : text) ++counts[byte];
  return static_cast<uint8_t>(std::ranges::min_element(counts) - counts.begin());
}

// Trains the symbols: starts without any, and in each round concatenates symbols that often follow each other.
std::vector<Symbol> make_symbols(const Sample& sample, uint8_t terminator) {
  constexpr size_t kCodes = SymbolIndex::kCodes;
  std::vector<Symbol> best;
  int64_t most_saved = INT64_MIN;
  SymbolIndex index;
  // The minimum frequency of a symbol grows in each round. The last round only evaluates the result of the one before.
  for (size_t least : {0, 1, 2, 3, 4, 5}) {
    std::array<uint32_t, kCodes> counts = {};
    std::vector<uint32_t> pairs(kCodes * kCodes);
    int64_t saved = 0;
    for (auto text : sample) {
      uint32_t* after = nullptr;  // pair counts of the previous symbol
      const uint8_t* end = text.data() + text.size();
      for (const uint8_t* at = text.data(); at < end;) {
        auto [code, length] = index.find(load(at, end), end - at);
        saved += length - 1 - (code >= SymbolIndex::kBytes);
        // Count the first byte, too: alone it may be the better symbol.
        uint16_t first = SymbolIndex::kBytes + *at;
        ++counts[code];
        if (length > 1) ++counts[first];
        if (after) ++after[code];
        if (after && length > 1) ++after[first];
        after = &pairs[code * kCodes];
        at += length;
      }
    }
    if (saved >= most_saved) {
      most_saved = saved;
      best = index.symbols();
    }
    if (least == 5) break;

    std::unordered_map<Symbol, uint64_t, SymbolHash> gains;
    auto offer = [&](const Symbol& symbol, uint64_t count) {
      if (count >= least) gains[symbol] += count * symbol.length;
    };
    for (size_t code = 0; code < kCodes; ++code) {
      if (counts[code] == 0) continue;
      Symbol symbol = index[code];
      // Favour single bytes: without a symbol, a byte takes two bytes.
      offer(symbol, symbol.length == 1 ? counts[code] * 8 : counts[code]);
      if (symbol.length == kMaxLength || symbol.has(terminator)) continue;
      for (size_t next = 0; next < kCodes; ++next)
        if (uint32_t count = pairs[code * kCodes + next])
          if (Symbol second = index[next]; !second.has(terminator)) offer(symbol + second, count);
    }
    std::vector<std::pair<Symbol, uint64_t>> candidates(gains.begin(), gains.end());
    std::ranges::sort(candidates, {}, [](const auto& candidate) {
      return std::tuple(~candidate.second, candidate.first.bytes, candidate.first.length);
    });
    index = {};
    for (const auto& [symbol, gain] : candidates) {
      index.add(symbol);
      if (index.symbols().size() == kMaxSymbols) break;
    }
  }
  return best;
}

// The stored order: two-byte symbols first, beginning with those that are a prefix of longer ones; single bytes last.
// Returns the number of these prefixes.
size_t arrange(std::vector<Symbol>& symbols) {
  std::ranges::stable_sort(symbols, {}, [](const Symbol& symbol) { return (symbol.length + 6) % 8; });
  auto longer = std::ranges::find_if(symbols, [](const Symbol& symbol) { return symbol.length != 2; });
  auto others = std::stable_partition(symbols.begin(), longer, [&](const Symbol& pair) {
    return std::any_of(longer, symbols.end(), [&](const Symbol& symbol) {
      return symbol.length > 2 && (symbol.bytes & 0xFFFF) == pair.bytes;
    });
  });
  return others - symbols.begin();
}

std::string store(const std::vector<Symbol>& symbols, uint8_t terminator, size_t prefixes) {
  StoredHeader header{static_cast<uint8_t>(symbols.size()), terminator, static_cast<uint8_t>(prefixes), 1, kMagic};
  std::string stored(reinterpret_cast<const char*>(&header), sizeof header);
  for (const Symbol& symbol : symbols) stored.append(reinterpret_cast<const char*>(&symbol.bytes), 8);
  for (const Symbol& symbol : symbols) stored.push_back(static_cast<char>(symbol.length));
  stored.resize(SymbolTable::kStoredSize);
  return stored;
}

}  // namespace

Result<CompressedStrings> compress_strings(std::span<const uint32_t> offsets, std::span<const uint8_t> bytes) {
  if (bytes.size() > size_t(2) << 30) return fail(kNotSupported, "more than 2 GiB of text in a page");
  SymbolIndex index;
  uint8_t terminator = 0;
  size_t prefixes = 0;
  if (!bytes.empty()) {
    Sample sample = sample_of(offsets, bytes);
    terminator = rarest_byte(sample);
    std::vector<Symbol> symbols = make_symbols(sample, terminator);
    prefixes = arrange(symbols);
    for (const Symbol& symbol : symbols) index.add(symbol);
  }
  CompressedStrings packed{.table = store(index.symbols(), terminator, prefixes), .bytes = {}, .offsets = {}};

  // Worst case: every byte takes two. One more, since the loop always stores two bytes.
  MutableBuffer codes(bytes.size() * 2 + 1);
  uint8_t* to = codes.data();
  packed.offsets.reserve(offsets.size());
  packed.offsets.push_back(0);
  const uint8_t *at = bytes.data(), *all = bytes.data() + bytes.size();
  for (size_t i = 1; i < offsets.size(); ++i) {
    for (const uint8_t* end = bytes.data() + (offsets[i] - offsets[0]); at < end;) {
      auto [code, length] = index.find(load(at, all), end - at);
      bool escaped = code >= SymbolIndex::kBytes;
      to[0] = escaped ? kEscape : static_cast<uint8_t>(code);
      to[1] = *at;
      to += 1 + escaped;
      at += length;
    }
    packed.offsets.push_back(static_cast<uint32_t>(to - codes.data()));
  }
  codes.resize(to - codes.data());
  packed.bytes = std::move(codes).freeze();
  return packed;
}

Result<SymbolTable> SymbolTable::parse(std::span<const uint8_t> stored) {
  StoredHeader header;
  if (stored.size() < sizeof header) return invalid();
  std::memcpy(&header, stored.data(), sizeof header);
  if ((header.magic & kMagic) != kMagic) return invalid();
  if (stored.size() != kStoredSize)
    return damaged(fmt::format("the symbol table buffer for FSST decoder must have size {}", kStoredSize));
  SymbolTable table;
  table.packed_ = header.packed & 1;
  const uint8_t* symbols = stored.data() + sizeof header;
  const uint8_t* lengths = symbols + header.symbols * 8;
  std::memcpy(table.symbols_.data(), symbols, header.symbols * 8);
  std::memcpy(table.lengths_.data(), lengths, header.symbols);
  if (std::any_of(lengths, lengths + header.symbols, [](uint8_t length) { return length == 0 || length > kMaxLength; }))
    return invalid();
  // Constants that detect undefined codes in eight bytes at once (SWAR): adding `to_highest_` sets the top bit of each
  // byte whose lower bits are too large.
  table.half_ = header.symbols <= 128 ? ~uint64_t(0) : 0;
  table.to_highest_ = ((header.symbols <= 128 ? 128 : 256) - header.symbols) * kEachByte;
  return table;
}

bool SymbolTable::all_have_symbols(uint64_t codes) const {
  uint64_t sums = (codes & ~kHighest) + to_highest_;
  return (((sums & codes) | ((sums | codes) & half_)) & kHighest) == 0;
}

Result<> SymbolTable::unpack(std::span<const uint8_t> codes, std::span<uint32_t> ends, MutableBuffer& text) const {
  auto end = ends.begin();
  if (!packed_) {
    for (; end != ends.end(); ++end) *end += static_cast<uint32_t>(text.size());
    text.append(codes.data(), codes.size());
    return {};
  }
  // Stopping at the end of each string would take as long as decompressing it. So this decompresses fixed-size pieces,
  // and records the output position of each code.
  constexpr size_t kPiece = 4096;
  uint32_t places[kPiece + 2];  // an escape may extend past its piece
  for (size_t begin = 0; begin < codes.size();) {
    const uint8_t* piece = codes.data() + begin;
    size_t count = std::min(codes.size() - begin, kPiece), at = 0, to = text.size();
    text.resize(to + count * kMaxLength);
    uint8_t* bytes = text.data();
    auto append = [&](uint8_t code) {
      places[at++] = static_cast<uint32_t>(to);
      std::memcpy(bytes + to, &symbols_[code], 8);
      to += lengths_[code];
    };
    while (at < count) {
      uint64_t next = 0;
      if (count - at >= 8) std::memcpy(&next, piece + at, 8);
      if (count - at >= 8 && all_have_symbols(next)) [[likely]] {
#pragma GCC unroll 8
        for (size_t i = 0; i < 8; ++i) append(static_cast<uint8_t>(next >> i * 8));
      } else if (piece[at] != kEscape) {
        if (lengths_[piece[at]] == 0) return invalid();
        append(piece[at]);
      } else {
        if (begin + at + 1 == codes.size()) return invalid();
        places[at] = places[at + 1] = static_cast<uint32_t>(to);
        bytes[to++] = piece[at + 1];
        at += 2;
      }
    }
    places[at] = static_cast<uint32_t>(to);
    text.resize(to);
    for (; end != ends.end() && *end <= begin + at; ++end) *end = places[*end - begin];
    begin += at;
  }
  for (; end != ends.end(); ++end) *end = static_cast<uint32_t>(text.size());
  return {};
}

}  // namespace tamber
