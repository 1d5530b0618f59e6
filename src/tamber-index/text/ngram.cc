/*
 * Builds, searches and merges an inverted index from trigrams to the rows whose texts have them,
 * kept as a file with one serialized set of rows per trigram in use. Building collects batches of
 * texts into sorted runs, wraps these as TrigramSource functions and lets write_grams unite them
 * range by range; merging adds existing indexes as further sources. Opening reads just the trigram
 * numbers, and a search loads the lists it needs through the cache and intersects them. Sources
 * refer to runs and indexes without owning them, so these must live until write_grams returns.
 */
#include "tamber-index/text/ngram.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/arrow/builder.h"
#include "platform/engine/types.h"
#include "platform/runtime/task.h"
#include "tamber-index/text/runs.h"
#include "tamber-index/text/words.h"

namespace tamber {
namespace {

constexpr std::string_view kFile = "ngram_postings.tamber";

// -- Trigrams ------------------------------------------------------------------------------------------------------

// Codes of characters: digits from 1 on, then letters, ignoring case; 0 ends a trigram.
constexpr uint32_t kCodes = 37;
// Gives '0' to '9' the codes 1 to 10 and letters of either case 11 to 36. Other bytes stay 0,
// which separates words. The numbers in existing files depend on these codes.
constexpr auto kCode = [] {
  std::array<uint8_t, 256> codes = {};
  for (int i = 0; i < 10; ++i) codes['0' + i] = 1 + i;
  for (int i = 0; i < 26; ++i) codes['a' + i] = codes['A' + i] = 11 + i;
  return codes;
}();
constexpr uint32_t kNumGrams = kCodes * kCodes * kCodes;
// No trigram has this number, since its codes are at least 1: the smallest, "000", is 37 * 37 + 37
// + 1 = 1407.
constexpr uint32_t kNull = 0;  // the code of rows with null

// Calls visit(number) for each trigram, duplicates included. Non-ASCII letters are folded to ASCII first.
template <class Visit>
void for_each_trigram(std::string_view text, std::string& scratch, Visit&& visit) {
  // ASCII text is used in place, as kCode already ignores case. Other text is copied, and from
  // then on text is a view of scratch, so visit must not change scratch.
  if (!std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) {
    scratch = text;
    lower_case(scratch);
    fold_to_ascii(scratch);
    text = scratch;
  }
  uint32_t run = 0, number = 0;
  for (unsigned char c : text) {
    uint32_t code = kCode[c];
    run = code ? run + 1 : 0;
    // The remainder drops the code from four characters ago, so number holds the last three. "abc"
    // gives 11, then 11 * 37 + 12 = 419, then 419 * 37 + 13 = 15516. A separator restarts run, so
    // "ab-cdef" yields just cde and def.
    number = (number * kCodes + code) % kNumGrams;
    if (run >= 3) visit(number);
  }
}

// -- Sets of rows in the file --------------------------------------------------------------------------------------

// Portable 64-bit Roaring bitmap: a 32-bit bitmap for each upper half.
void append_rows(const RowIdTreeMap& rows, MutableBuffer& into) {
  into.append_value(static_cast<uint64_t>(rows.fragments().size()));
  for (const auto& [upper, lower] : rows.fragments()) {
    into.append_value(upper);
    lower.rows.serialize(into);
  }
}

// Undoes append_rows. Both lambdas take bytes from the front of the same span, so the reads must
// keep the order of the writes. A count of 0 gives an empty set.
Result<RowIdTreeMap> read_rows(std::string_view text) {
  std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
  auto number = [&]<class T>(T value) -> Result<T> {
    // Copied rather than cast, since a list can start at an address that isn't aligned for T.
    std::memcpy(&value, TRY(take_first(bytes, sizeof value)).data(), sizeof value);
    return value;
  };
  RowIdTreeMap rows;
  auto read = [&]() -> Result<> {
    for (uint64_t left = TRY(number(uint64_t())); left--;) {
      uint32_t upper = TRY(number(uint32_t()));
      rows.insert(upper, {TRY(RoaringBitmap::read(bytes))});
    }
    return {};
  };
  if (auto result = read(); !result)
    return fail(kIndexError, "Error deserializing ngram list: " + result.error().message());
  return rows;
}

// Adds the rows of the trigrams [first, last) to the sets. Reads from memory or a file. Any thread may call it, and
// calls may block.
using TrigramSource = std::function<Result<>(uint32_t first, uint32_t last, std::span<RowIdTreeMap> add_to)>;

// -- Gathering -----------------------------------------------------------------------------------------------------

// The keys of trigrams in sorted runs: their numbers, the higher byte first.
std::string key_of(uint32_t trigram) { return {static_cast<char>(trigram >> 8), static_cast<char>(trigram)}; }
// The casts matter where char is signed: 15516 has the key bytes 0x3C and 0x9C, and the second
// would otherwise be negative. With the higher byte first, keys sort like their numbers, which the
// ranges in source_of rely on.
uint32_t trigram_of(std::string_view key) { return static_cast<uint8_t>(key[0]) << 8 | static_cast<uint8_t>(key[1]); }
static_assert(kNumGrams <= 1 << 16);

// Collects one run. Rows are numbered in the order they come; postings_ holds these numbers, and
// rows_ leads from them back to the row ids.
class TrigramBuilder final : public RunBuilder {
 public:
  Result<> add(const RecordBatch& rows) override {
    const auto& texts = *rows.columns[0];
    if (!is_text(plain_type(texts.type)->id))
      return fail(kInvalidInput, "First field in ngram index schema must be of type Utf8/LargeUtf8");
    auto ids = rows.column<uint64_t>(1);
    Bitmap valid = logical_validity(texts);
    for (size_t i = 0; i < texts.length; ++i) {
      // Must come before the calls of add(number), which take the size of rows_ as the number of
      // the current row, counted from 1.
      rows_.push_back(ids[i]);
      if (!valid.present() || valid[i])
        for_each_trigram(texts.text(i), scratch_, [this](uint32_t number) { add(number); });
      else
        add(kNull);
    }
    return {};
  }
  size_t memory() const override {
    // The table of last documents takes 50653 * 4 = 202612 bytes even before the first row.
    return postings_.memory() + rows_.memory() + last_document_.size() * sizeof(uint32_t);
  }
  bool empty() const override { return rows_.size() == 0; }

  Result<PostingSourcePtr> write_run(const std::optional<PostingBuffer::File>& file) override {
    std::vector<std::string> keys;
    std::vector<std::pair<std::string_view, uint32_t>> lists;
    // The keys are complete before the first list is made, because lists holds views of them and a
    // growing vector would move the strings.
    for (uint32_t number = 0; number < kNumGrams; ++number) keys.push_back(key_of(number));
    for (uint32_t number = 0; number < kNumGrams; ++number)
      if (last_document_[number]) lists.emplace_back(keys[number], number);
    // Moves the postings and rows out, so the builder is spent afterwards.
    return std::move(postings_).write_run(lists, std::move(rows_), {}, file);
  }

 private:
  void add(uint32_t number) {
    // Adds a row once per trigram, however often its text repeats it: in "aaaa" the second aaa
    // finds the current row already stored. Counting from 1 leaves 0 for trigrams not seen yet,
    // which write_run skips.
    if (std::exchange(last_document_[number], rows_.size()) != rows_.size()) postings_.add(number, rows_.size() - 1, 1);
  }

  PostingBuffer postings_{false};
  DocumentRows rows_;
  std::vector<uint32_t> last_document_ = std::vector<uint32_t>(kNumGrams);  // with each trigram, counted from 1
  std::string scratch_;
};

TrigramSource source_of(const PostingSource& run) {
  return [&run](uint32_t first, uint32_t last, std::span<RowIdTreeMap> into) -> Result<> {
    std::vector<uint32_t> offsets;  // of rows in one fragment
    for (const auto& load : run.loads({key_of(first), key_of(last)})) {
      auto lists = TRY(load());
      // The documents of a load lie one after another, and each list takes its share from the
      // front: with 3 and 2 postings, the first list has documents 0 to 2 and the second 3 and 4.
      std::span<const uint32_t> documents = lists.documents;
      for (const auto& list : lists.lists) {
        auto& rows = into[trigram_of(list.token) - first];
        uint32_t fragment = 0;
        auto flush = [&] {
          // There are no offsets yet if the first row is outside fragment 0. Rows needn't be
          // grouped by fragment, so a fragment can be inserted more than once.
          if (!offsets.empty()) rows.insert(fragment, {RoaringBitmap(offsets)});
          offsets.clear();
        };
        run.rows.translate(documents.first(list.postings), [&](uint64_t row) {
          if (fragment_of(row) != fragment) flush();
          fragment = fragment_of(row);
          offsets.push_back(offset_of(row));
        });
        // The loop flushes when the fragment changes, so the last one is still pending.
        flush();
        documents = documents.subspan(list.postings);
      }
    }
    return {};
  };
}

// -- Writing -------------------------------------------------------------------------------------------------------

const ArrowSchemaPtr& file_schema() {
  // Never destroyed, so that it stays usable while the program exits.
  static const auto* made =
      new ArrowSchemaPtr(schema({field("tokens", uint32()), field("posting_list", binary(), false)}));
  return *made;
}

// Writes the union of all sources for each trigram.
Result<> write_grams(std::span<const TrigramSource> sources, uint64_t num_rows, const IndexFolder& into,
                     const TaskContext& context) {
  // In the worst case a trigram is in every row, and takes one bit per row, twice while it is encoded.
  constexpr uint32_t kMost = 512;
  const uint64_t bytes_each = compute_width() * 2 * (num_rows / 8 + 8192);
  MemoryReservation memory(context.memory);
  uint32_t at_once = kMost;
  // Halves the batch until it fits in 256 MiB and in the reservation. With a compute_width() of 8
  // and a million rows, bytes_each is 2131072, so 512, 256 and 128 are too many and 64 is tried
  // against the pool. At 1 the loop ends without a reservation, so a small pool shrinks the
  // batches but doesn't stop the write.
  while (at_once > 1 && (at_once * bytes_each > uint64_t(1) << 28 || !memory.resize(at_once * bytes_each)))
    at_once /= 2;
  uint32_t next = 0;
  LookAhead<RecordBatch> pieces(compute_width(), [&]() -> Result<std::optional<Task<RecordBatch>>> {
    if (next >= kNumGrams) return std::nullopt;
    // Also moves next to the end of this range, so that ranges meet without gaps.
    uint32_t first = next, last = next = std::min(next + at_once, kNumGrams);
    return Task<RecordBatch>(jobs(), [&sources, first, last]() -> Result<RecordBatch> {
      std::vector<RowIdTreeMap> sets(last - first);
      for (const auto& source : sources) TRY(source(first, last, sets));
      std::vector<uint32_t> numbers;
      BytesBuilder<int32_t> lists(binary());
      for (uint32_t i = 0; i < sets.size(); ++i) {
        // A trigram without rows gets no line in the file, and open_ngram then leaves it at
        // kNoPlace.
        if (sets[i].empty()) continue;
        numbers.push_back(first + i);
        append_rows(sets[i], lists.bytes());
        TRY(lists.close(true));
      }
      size_t count = numbers.size();
      return RecordBatch{file_schema(), count, {make_fixed(uint32(), std::move(numbers)), std::move(lists).finish()}};
    });
  });
  auto file = TRY(into.create(kFile, *file_schema()));
  while (auto piece = TRY(pieces.next()))
    if (piece->num_rows) TRY(file.write(*piece));
  TRY(file.finish());
  return {};
}

// -- The index -----------------------------------------------------------------------------------------------------

class NGramIndex final : public Index {
 public:
  NGramIndex(IndexInfo info, FileReader file, Cache cache, std::vector<uint32_t> places)
      : Index(std::move(info)), file_(std::move(file)), cache_(std::move(cache)), places_(std::move(places)) {}

  Result<std::string> statistics() const override {
    // Counts the lists in the file, the one for null rows included: an index of "abc" and a null
    // has 2.
    return fmt::format(R"({{"num_ngrams":{}}})", places_.size() - std::ranges::count(places_, kNoPlace));
  }

  // Returns a superset of the matches, as the lists tell that a text has the trigrams but not
  // where. nullopt means that the index can't help, because the substring has no trigram or more
  // than max_rows candidates remain. An empty set means that no row matches.
  Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t max_rows,
                                           const TaskContext& context) const override {
    if (query.kind != IndexQuery::Kind::Contains) return fail(kInvalidInput, "Query is not a TextQuery");
    std::vector<uint32_t> numbers;
    std::string scratch;
    for_each_trigram(query.values->text(0), scratch, [&](uint32_t number) { numbers.push_back(number); });
    std::ranges::sort(numbers);
    auto repeated = std::ranges::unique(numbers);
    numbers.erase(repeated.begin(), repeated.end());
    if (numbers.empty()) return std::nullopt;
    // If no row has one of the trigrams, nothing matches.
    for (uint32_t number : numbers)
      if (places_[number] == kNoPlace) return RowIdTreeMap();

    std::vector<std::shared_ptr<const RowIdTreeMap>> sets;
    LookAhead<std::shared_ptr<const RowIdTreeMap>> loads(
        8, [&, next = size_t(0)]() mutable -> Result<std::optional<Task<std::shared_ptr<const RowIdTreeMap>>>> {
          using Load = Task<std::shared_ptr<const RowIdTreeMap>>;
          if (next == numbers.size()) return std::nullopt;
          uint32_t number = numbers[next++];
          // A cached list needs no job and isn't counted as loaded.
          if (auto known = cache_.get<RowIdTreeMap>(std::to_string(number))) return Load::ready(std::move(known));
          count(context.counters, "parts_loaded", 1);
          return Load(jobs(), [this, number] { return rows(number); });
        });
    while (auto set = TRY(loads.next())) sets.push_back(std::move(*set));
    count(context.counters, "index_comparisons", sets.size());
    // Starting with the smallest set keeps the intersections small, and the loop can stop early
    // once nothing is left.
    std::ranges::sort(sets, {}, [](const auto& set) { return set->size(); });
    // A copy, because the sets are shared with the cache and must not change.
    RowIdTreeMap candidate_rows = *sets[0];
    for (size_t i = 1; i < sets.size() && !candidate_rows.empty(); ++i) candidate_rows &= *sets[i];
    if (candidate_rows.size() > max_rows) return std::nullopt;
    return candidate_rows;
  }

  // Goes through the lists of all trigrams in use, so it costs far more than a search.
  Result<RoaringBitmap> fragments() const override {
    RoaringBitmap fragments;
    for (uint32_t number = 0; number < kNumGrams; ++number) {
      if (places_[number] == kNoPlace) continue;
      auto list = TRY(rows(number));
      for (const auto& [fragment, offsets] : list->fragments()) fragments.insert(fragment);
    }
    return fragments;
  }

  // Makes the index a source for write_grams. It reads past the cache, so a merge leaves cached
  // lists as they are.
  TrigramSource source(RowMovesPtr moves) const {
    return [this, moves](uint32_t first, uint32_t last, std::span<RowIdTreeMap> into) -> Result<> {
      std::vector<uint32_t> places, numbers;
      for (uint32_t number = first; number < last; ++number)
        if (places_[number] != kNoPlace) {
          // The two vectors run in parallel: the list at i belongs to numbers[i]. places is moved
          // into the selection, and numbers remains to tell which set gets the rows.
          places.push_back(places_[number]);
          numbers.push_back(number);
        }
      if (places.empty()) return {};
      auto lists = TRY(read(RowSelection::offsets(std::move(places))));
      for (size_t i = 0; i < numbers.size(); ++i) {
        auto rows = TRY(read_rows(lists->text(i)));
        into[numbers[i] - first] |= moves ? moves->now(rows) : rows;
      }
      return {};
    };
  }

  static constexpr uint32_t kNoPlace = UINT32_MAX;

 private:
  // The trigram must have a place, which find and fragments check first. The end of the range is
  // computed in 64 bits so that it can't wrap.
  Result<std::shared_ptr<const RowIdTreeMap>> rows(uint32_t number) const {
    return cache_.get_or_load<RowIdTreeMap>(std::to_string(number), [&]() -> Result<RowIdTreeMap> {
      return read_rows(TRY(read(RowSelection::range(places_[number], places_[number] + uint64_t(1))))->text(0));
    });
  }
  Result<ArrayPtr> read(const RowSelection& rows) const {
    auto lists = TRY(read_columns(file_, {"posting_list"}, rows)).columns[0];
    // Other programs write this format too, so type and nulls are checked before read_rows gets
    // the bytes.
    if (lists->type->id != TypeId::Binary || lists->null_count())
      return fail(kIndexError, "an n-gram index without lists");
    return lists;
  }

  FileReader file_;
  Cache cache_;
  std::vector<uint32_t> places_;  // by trigram: row number of its list in the file
};

// -- Building ------------------------------------------------------------------------------------------------------

Result<PostingRuns> find_trigrams(const PlanNode& rows, const TaskContext& context) {
  return build_runs(rows, context, UINT64_MAX,
                    []() -> Result<std::unique_ptr<RunBuilder>> { return std::make_unique<TrigramBuilder>(); });
}

}  // namespace

// Returns nullopt where the index can't help, as with a substring that is null or not a literal.
// The query isn't exact, since a text can have the trigrams apart from each other: "ell llo" is a
// candidate for "ello".
std::optional<IndexQuery> ngram_query(const Expression& condition, const DataType& column) {
  if (condition.kind != Expression::Kind::Call || condition.name != "contains" || condition.args.size() != 2 ||
      !is_text(column.id == TypeId::Dictionary ? column.value->id : column.id))
    return {};
  const auto& part = *condition.args[1];
  if (part.kind != Expression::Kind::Literal || !is_text(part.value->type->id) || part.value->is_null(0)) return {};
  bool any = false;
  std::string scratch;
  for_each_trigram(part.value->text(0), scratch, [&](uint32_t) { any = true; });
  if (!any) return {};
  return IndexQuery{.kind = IndexQuery::Kind::Contains, .values = part.value, .exact = false};
}

Result<> build_ngram(const IndexedRows& rows, const IndexParams&, const IndexFolder& into, const TaskContext& context) {
  if (!is_text(plain_type(rows.rows->schema()->fields[0]->type)->id))
    return fail(kInvalidInput, "NGram index can only be created on Utf8/LargeUtf8 type columns");
  auto runs = TRY(find_trigrams(*rows.rows, context));
  std::vector<TrigramSource> sources;
  for (const auto& run : runs.sources) sources.push_back(source_of(*run));
  return write_grams(sources, rows.num_rows, into, context);
}

Result<IndexPtr> open_ngram(const IndexFolder& folder) {
  auto file = TRY(folder.open(kFile));
  auto numbers = TRY(read_columns(file, {"tokens"})).columns[0];
  if (numbers->type->id != TypeId::UInt32) return fail(kIndexError, "an n-gram index without tokens");
  std::vector<uint32_t> places(kNumGrams, NGramIndex::kNoPlace);
  for (uint32_t i = 0; i < numbers->length; ++i) {
    uint32_t number = numbers->as<uint32_t>()[i];
    // Larger numbers would index past the end of the table. If a number is there twice, the later
    // row counts.
    if (number < kNumGrams) places[number] = i;
  }
  IndexInfo info{.type = "NGram", .memory = sizeof(NGramIndex) + 4 * kNumGrams};
  return std::make_shared<const NGramIndex>(std::move(info), std::move(file), folder.cache.with_prefix("ngram"),
                                            std::move(places));
}

// Merges without the old texts: their lists come from the parts, and trigrams are gathered just
// from added, which may be null. The cast below requires that the parts were opened by open_ngram.
Result<bool> rewrite_ngram(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                           const TaskContext& context) {
  auto runs = added ? TRY(find_trigrams(*added->rows, context)) : PostingRuns();
  std::vector<TrigramSource> sources;
  for (const auto& run : runs.sources) sources.push_back(source_of(*run));
  uint64_t rows = added ? added->num_rows : 0;
  for (const auto& part : parts) {
    sources.push_back(static_cast<const NGramIndex&>(*part.index).source(part.moves));
    // An unknown size counts as 0. The sum serves write_grams as an estimate of memory and doesn't
    // affect what is written.
    rows += part.moves->live()->size().value_or(0);
  }
  TRY(write_grams(sources, rows, into, context));
  return true;
}

}  // namespace tamber
