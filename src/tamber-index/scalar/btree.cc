/*
 * Keeps an index as two files: the rows sorted by value, cut into pages of equal row count, and
 * the minimum and maximum of each page. Building sorts the rows, and rewriting merges the sorted
 * rows of old indexes with newly sorted ones; both end in write_btree(), which relies on that
 * order. Opening checks that the two files agree and keeps the extremes in memory as search keys.
 * A query narrows its key ranges to pages by these extremes, loads the pages through the cache,
 * checking each against the lookup, and searches inside them. Sort keys serve writing and merging,
 * as they can be turned back into values; search keys serve lookups only.
 */
#include "tamber-index/scalar/btree.h"

#include <fmt/format.h>

#include <nlohmann/json.hpp>

#include "platform/arrow/text.h"
#include "platform/base/ascii.h"
#include "platform/engine/sort.h"
#include "platform/runtime/concurrent.h"
#include "tamber-index/scalar/order.h"

namespace tamber {
namespace {

using Json = nlohmann::json;

// The pages file has all rows, sorted by value; every kRowsOfPage rows are a page. The lookup file has one row per
// page.
constexpr std::string_view kPages = "page_data.tamber";
constexpr std::string_view kLookup = "page_lookup.tamber";
constexpr std::string_view kPageRows = "batch_size";
// New files record this size in their metadata. It also stands in for files that record none, or
// one that does not parse, so changing it changes how those are divided into pages.
constexpr uint64_t kRowsOfPage = 4096;

// Large batches, whose columns fill a page of the file each: the writer needs not copy them together.
constexpr size_t kSortedRows = 65'536;
constexpr uint64_t kGatheredBytes = 128 << 10;

// Of a batch that is read to be rewritten: as much as a page of the new file. Texts may be long, and each core has some
// batches in memory.
constexpr uint64_t kRewrittenBytes = 32 << 20;

// A page as find() needs it: keys and rows run in parallel, and the first `nulls` positions of
// both belong to null values. Cached pages are shared between queries and therefore const.
struct Page {
  ArrayPtr keys;  // search keys
  ArrayPtr rows;
  size_t nulls;
};
size_t memory_size(const Page& page) { return sizeof page + sliced_size(*page.keys) + sliced_size(*page.rows); }

class BTree final : public Index {
 public:
  // The lookup file in memory. Row i of least and greatest describes page i, so page numbers serve
  // directly as positions in both arrays.
  struct Lookup {
    TypePtr type;
    uint64_t page_rows = 0;
    uint64_t nulls = 0;        // number of nulls; they come first
    ArrayPtr least, greatest;  // search keys: minimum and maximum of each page
    // How many pages have a null as minimum, and how many as maximum. The two differ if a page has
    // both nulls and values: with 5000 nulls among 10000 rows and pages of 4096, page 0 has null
    // for both and page 1 only for its minimum, which gives 2 and 1.
    size_t least_nulls = 0, greatest_nulls = 0;
    std::string first, last;  // first and last value as text, if there are any
  };

  // The base class is initialized first and so reads the arrays of `lookup` before they are moved
  // away. projection_ reads pages_, so it must stay declared after it.
  BTree(IndexFolder folder, FileReader pages, Lookup lookup)
      : Index({.type = "BTree", .memory = sliced_size(*lookup.least) + sliced_size(*lookup.greatest) + 1024}),
        folder_(std::move(folder)),
        pages_(std::move(pages)),
        projection_(FileProjection::whole(*pages_.metadata())),
        lookup_(std::move(lookup)) {}

  // Returns nullopt once more than max_rows rows are certain to match. That count leaves out the
  // pages at both ends of a range, so a returned set may still be larger than max_rows.
  Result<std::optional<RowIdTreeMap>> find(const IndexQuery& query, uint64_t max_rows,
                                           const TaskContext& context) const override {
    std::vector<uint64_t> matching_rows;
    auto add = [&](const Page& page, size_t begin, size_t end) {
      auto rows = page.rows->as<uint64_t>();
      matching_rows.insert(matching_rows.end(), rows.begin() + begin, rows.begin() + end);
    };
    if (query.kind == IndexQuery::Kind::IsNull) {
      if (lookup_.nulls > max_rows) return std::nullopt;
      std::vector<uint32_t> wanted;
      // Nulls fill the file from its start, so their number alone tells the pages: 5000 nulls in
      // pages of 4096 rows are in pages 0 and 1.
      for (uint64_t row = 0; row < lookup_.nulls; row += lookup_.page_rows) wanted.push_back(row / lookup_.page_rows);
      for (auto& page : TRY(load(wanted, context.counters))) add(*page, 0, page->nulls);
      return RowIdTreeMap(matching_rows);
    }

    KeyRanges keys = TRY(key_ranges(query, lookup_.type));
    // Both searches compare with rows of keys.bounds, since the ranges hold row numbers in that
    // array and not the keys themselves.
    auto least = TRY(KeySearch::make(*lookup_.least, lookup_.least_nulls, *keys.bounds));
    auto greatest = TRY(KeySearch::make(*lookup_.greatest, lookup_.greatest_nulls, *keys.bounds));
    // Zone-map pruning: the pages to read, and for each the ranges that may match there.
    std::vector<uint32_t> wanted;
    // Parallel to `wanted`: the half-open interval of indexes into keys.ranges that concern that
    // page.
    std::vector<RowRange> ranges;
    uint64_t certain = 0;
    for (size_t i = 0; i < keys.ranges.size(); ++i) {
      // The first page whose maximum reaches the lower bound, and the end of the pages whose
      // minimum does not exceed the upper one. For 5 to 7 and pages of 1-5, 5-9 and 10-20 that is
      // 0 and 2: page 0 must be read too, as equal values may span pages.
      size_t first = greatest.first(keys.ranges[i]), last = least.last(keys.ranges[i]);
      // Every row of the pages between the first and the last matches.
      if (last > first + 2) certain += (last - first - 2) * lookup_.page_rows;
      // Comes before any page is read, so a query that matches too much costs only searches in
      // memory. A range over pages 3 to 9 has five inner pages, thus 20480 certain rows at 4096 a
      // page.
      if (certain > max_rows) return std::nullopt;
      for (size_t page = first; page < last; ++page) {
        // The ranges ascend and do not overlap, so a page shared with an earlier range can only be
        // the last one in the list. If ranges 0 and 1 fall into page 0 and range 2 into page 2,
        // `wanted` becomes 0, 2 and `ranges` becomes [0, 2), [2, 3).
        if (wanted.empty() || wanted.back() != page) {
          wanted.push_back(page);
          ranges.push_back({i, i});
        }
        ranges.back().end = i + 1;
      }
    }
    auto pages = TRY(load(wanted, context.counters));
    std::vector<uint32_t> before;
    for (size_t i = 0; i < pages.size(); ++i) {
      auto search = TRY(KeySearch::make(*pages[i]->keys, pages[i]->nulls, *keys.bounds));
      // Page 0 has no page before it, and a predecessor in `wanted` has already passed the check
      // in load(). Otherwise it must be loaded just for that check: if a row of page 0 was removed
      // from the file, the row that began page 1 is now the last of page 0.
      bool has_neighbour = wanted[i] == 0 || (i > 0 && wanted[i - 1] + 1 == wanted[i]);
      for (uint64_t range = ranges[i].begin; range < ranges[i].end; ++range) {
        // The limits may cross if nothing in the page matches, hence the comparison before add().
        auto [begin, end] = search.find(keys.ranges[range]);
        if (begin < end) add(*pages[i], begin, end);
        if (begin == 0 && !has_neighbour && (before.empty() || before.back() != wanted[i] - 1))
          before.push_back(wanted[i] - 1);
      }
    }
    // If a page begins with a match, more matches may have slipped into the page before it. Loading that page detects
    // this: see load().
    TRY(load(before, context.counters));
    return RowIdTreeMap(matching_rows);
  }

  // "num_pages" as other programs count it: pages with the same minimum count once, pages of nulls not at all, and the
  // maximum of the last page counts like a page of its own. Null is the least value.
  Result<std::string> statistics() const override {
    // Minima of 1, 1, 5 with a last maximum of 9 give 3: the first page, the change to 5, and the
    // 9 at the end. An index of nulls only gives 1.
    const Array &least = *lookup_.least, &greatest = *lookup_.greatest;
    size_t pages = least.length, keys = 0;
    // Pages whose maximum is null have nothing but nulls. The first page after them counts without
    // a comparison, so page - 1 is not evaluated for page 0.
    for (size_t page = lookup_.greatest_nulls; page < pages; ++page)
      keys += page == lookup_.greatest_nulls || !equal_rows(least, page - 1, least, page);
    if (pages) keys += keys == 0 || !equal_rows(least, pages - 1, greatest, pages - 1);
    std::string none = "N/A";
    // By default dump() throws on text that is not valid UTF-8. With this handler such bytes are
    // replaced.
    return Json{{"max", keys ? lookup_.last : none}, {"min", keys ? lookup_.first : none}, {"num_pages", keys}}.dump(
        -1, ' ', false, Json::error_handler_t::replace);
  }

  const TypePtr& type() const { return lookup_.type; }

  // All live rows in sorted order: sort keys and present addresses.
  Result<BatchStreamPtr> remapped_rows(const ArrowSchemaPtr& schema, RowMovesPtr moves) const {
    // Rows of 16 bytes would allow 2097152 in a batch and are held to kSortedRows; rows of 64 KiB
    // give 512. A row longer than the whole allowance still gets a batch of its own.
    uint64_t batch = kRewrittenBytes / std::max<uint64_t>(pages_.row_bytes(projection_), 1);
    FileRead rows = TRY(pages_.read({}, std::clamp<uint64_t>(batch, 1, kSortedRows), projection_));
    return run_parallel(schema, std::make_unique<RemappedRows>(schema, std::move(rows), moves));
  }

 private:
  // Hands out one piece of work per stored batch. Reading, remapping and converting happen inside
  // the work, which owns all it needs and so does not refer back to this object.
  class RemappedRows final : public BatchTasks {
   public:
    RemappedRows(ArrowSchemaPtr schema, FileRead read, RowMovesPtr moves)
        : schema_(std::move(schema)), read_(std::move(read)), moves_(std::move(moves)) {}

    Result<std::optional<BatchWork>> next() override {
      auto batch = read_.next();
      if (!batch) return std::nullopt;
      return [schema = schema_, read = std::move(batch->read), moves = moves_]() mutable -> Result<RecordBatch> {
        RecordBatch stored = TRY(read());
        std::vector<uint32_t> live_positions;
        std::vector<uint64_t> rows;
        for (uint32_t i = 0; i < stored.num_rows; ++i) {
          // Only addresses change and rows drop out, so the remaining keys are still sorted and
          // can be merged without sorting them again.
          uint64_t row = moves->now(stored.column<uint64_t>(1)[i]);
          if (row == kNoRow) continue;
          live_positions.push_back(i);
          rows.push_back(row);
        }
        ArrayPtr keys = sort_keys(stored.columns[0]);
        // Addresses were filtered in the loop above; the keys must lose the same positions to stay
        // parallel to them. If no row was dropped, the copy is spared.
        if (live_positions.size() < stored.num_rows) keys = TRY(take(*keys, live_positions));
        return RecordBatch{schema, live_positions.size(), {keys, make_fixed(uint64(), std::move(rows))}};
      };
    }

   private:
    ArrowSchemaPtr schema_;
    FileRead read_;
    RowMovesPtr moves_;
  };

  // Returns the pages in the order of `wanted`. Those not in the cache are loaded concurrently, up
  // to the number of requests that the store takes at once.
  Result<std::vector<std::shared_ptr<const Page>>> load(std::span<const uint32_t> wanted,
                                                        const std::shared_ptr<Counters>& counters) const {
    std::vector<std::shared_ptr<const Page>> pages(wanted.size());
    std::vector<size_t> missing;
    for (size_t i = 0; i < wanted.size(); ++i) {
      pages[i] = folder_.cache.get<Page>(std::to_string(wanted[i]));
      if (!pages[i]) missing.push_back(i);
    }
    count(counters, "parts_loaded", missing.size());
    // The loader counts through `missing`, whose entries are positions in `wanted`; the loop below
    // uses the same mapping to put each page in its place.
    auto loaded = TRY(
        load_all(missing.size(), folder_.store->traits().at_once, [&](size_t i) { return load(wanted[missing[i]]); }));
    for (size_t i = 0; i < missing.size(); ++i) pages[missing[i]] = std::move(loaded[i]);
    uint64_t rows = 0;
    for (auto& page : pages) rows += page->rows->length;
    count(counters, "index_comparisons", rows);
    return pages;
  }

  Result<std::shared_ptr<const Page>> load(uint32_t number) const {
    // The last page may be shorter: page 2 of 10000 rows at 4096 a page is 8192 to 10000. No page
    // is empty, since open_btree() has matched the number of pages with the number of rows; the
    // check of the last row below relies on that.
    uint64_t begin = number * lookup_.page_rows, end = std::min(begin + lookup_.page_rows, pages_.num_rows());
    RecordBatch rows = TRY(pages_.read_all(RowSelection::range(begin, end), projection_));
    size_t nulls = rows.columns[0]->null_count();
    // The lookup arrays hold search keys, so the page must be converted likewise before its first
    // and last rows can be compared with them.
    auto page = std::make_shared<const Page>(Page{search_keys(rows.columns[0]), rows.columns[1], nulls});
    // Some programs removed deleted rows from the file, but kept the old page boundaries in the lookup file.
    for (auto& [row, expected] : {std::pair(size_t(0), &lookup_.least), {rows.num_rows - 1, &lookup_.greatest}})
      if (!equal_rows(*page->keys, row, **expected, number))
        return fail(kIndexError, fmt::format("page {} of the index in {} is not what its lookup file says", number,
                                             folder_.path.text()));
    // Put into the cache only after the check has passed, so a page found there needs no second
    // one.
    folder_.cache.put<Page>(std::to_string(number), page);
    return page;
  }

  IndexFolder folder_;
  FileReader pages_;
  FileProjection projection_;
  Lookup lookup_;
};

// Parses the page size in a lookup file. Other programs treat invalid text as the default.
uint64_t page_rows(std::string_view digits) { return parse_integer<uint64_t>(digits).value_or(kRowsOfPage); }

ArrowSchemaPtr page_schema(const TypePtr& type) { return schema({field("values", type), field("row_ids", uint64())}); }

// `rows`: sorted, with sort keys in place of values.
Result<> write_btree(BatchStream& rows, const TypePtr& type, const IndexFolder& into) {
  ArrowSchemaPtr columns = page_schema(type);
  FileWriter pages = TRY(into.create(kPages, *columns, {.column_cache_bytes = kGatheredBytes}));
  uint64_t written = 0, nulls = 0;
  // An empty array of the right type comes first, so that concat() has something to work on even
  // if there are no rows.
  std::vector<ArrayPtr> least = {make_nulls(type, 0)}, greatest = least;
  ArrayPtr last;
  while (auto batch = TRY(rows.next())) {
    if (batch->num_rows == 0) continue;
    // Undoes the conversion made for sorting, so the file has the original values, with -0.0 and
    // each NaN kept bit for bit.
    ArrayPtr values = from_sort_keys(batch->columns[0], type);
    TRY(pages.write({columns, batch->num_rows, {values, batch->columns[1]}}));
    nulls += values->null_count();
    std::vector<uint32_t> first_rows, last_rows;
    uint64_t end = written + batch->num_rows;
    // Visits the page boundaries from `written` to `end`, both included, so pages do not depend on
    // batch sizes. With 4000 rows written and 5000 in the batch, the boundaries 4096 and 8192 make
    // rows 95 and 4191 the last of their pages and 96 and 4192 the first. A boundary exactly
    // between two batches gives its last row to the earlier batch and its first row to the later
    // one.
    for (uint64_t page = (written + kRowsOfPage - 1) / kRowsOfPage * kRowsOfPage; page <= end; page += kRowsOfPage) {
      if (page > written) last_rows.push_back(page - written - 1);
      if (page < end) first_rows.push_back(page - written);
    }
    least.push_back(TRY(take(*values, first_rows)));
    greatest.push_back(TRY(take(*values, last_rows)));
    // A slice would keep the buffers of the whole batch alive; the copy holds one value.
    last = deep_copy(*values->slice(batch->num_rows - 1, 1));
    written = end;
  }
  // A partly filled last page ends at no boundary, so its maximum is the last row of all.
  if (written % kRowsOfPage) greatest.push_back(last);
  TRY(pages.finish());

  std::vector<uint32_t> null_counts, numbers;
  for (uint64_t row = 0; row < written; row += kRowsOfPage) {
    // The nulls from this row on, limited to one page. 5000 nulls give 4096, 904 and then 0; the
    // inner minimum keeps the unsigned subtraction from wrapping around.
    null_counts.push_back(std::min(nulls - std::min(nulls, row), kRowsOfPage));
    numbers.push_back(numbers.size());
  }
  ArrowSchemaPtr lookup = schema({field("min", type), field("max", type), field("null_count", uint32(), false),
                                  field("page_idx", uint32(), false)},
                                 {{std::string(kPageRows), std::to_string(kRowsOfPage)}});
  FileWriter writer = TRY(into.create(kLookup, *lookup));
  ArrayPtr from = TRY(concat(least)), to = TRY(concat(greatest));
  TRY(writer.write({lookup,
                    numbers.size(),
                    {std::move(from), std::move(to), make_fixed(uint32(), std::move(null_counts)),
                     make_fixed(uint32(), std::move(numbers))}}));
  TRY(writer.finish());
  return {};
}

}  // namespace

Result<> build_btree(const IndexedRows& rows, const IndexParams&, const IndexFolder& into, const TaskContext& given) {
  // A dictionary column is indexed by the values it stands for.
  TypePtr type = indexed_type(rows.rows->schema()->fields[0]->type);
  if (!is_sortable(type)) return fail(kInvalidInput, "A scalar index can only be created on a non-nested field.");
  TaskContext context = given;
  context.batch_size = kSortedRows;
  auto sorted = TRY(sort_for_index(rows.rows)->execute(context));
  return write_btree(*sorted, type, into);
}

Result<IndexPtr> open_btree(const IndexFolder& folder) {
  std::optional<Task<FileReader>> opening;  // over a network, both at once
  if (folder.store->traits().remote) opening.emplace(jobs(), [&] { return folder.open(kPages); });
  FileReader file = TRY(folder.open(kLookup)), pages = TRY(opening ? opening->wait() : folder.open(kPages));
  auto damaged = [&](std::string_view what) {
    return fail(kIndexError, fmt::format("the index in {} {}", folder.path.text(), what));
  };
  RecordBatch rows = TRY(file.read_all({}, FileProjection::whole(*file.metadata())));
  auto& columns = rows.columns;
  auto& page_fields = pages.metadata()->schema.fields;
  if (columns.size() != 4 || *columns[0]->type != *columns[1]->type || *columns[2]->type != *uint32() ||
      *columns[3]->type != *uint32() || page_fields.size() != 2 || *page_fields[0].type() != *columns[0]->type ||
      *page_fields[1].type() != *uint64())
    return damaged("has other columns than a B-tree");

  BTree::Lookup lookup{.type = columns[0]->type, .page_rows = kRowsOfPage};
  auto& metadata = file.metadata()->schema.metadata;
  if (auto size = metadata.find(kPageRows); size != metadata.end()) lookup.page_rows = page_rows(size->second);
  uint64_t num_pages = rows.num_rows;
  // Zero must be ruled out before the division. The last page may be partly filled, so the
  // quotient is rounded up: 10000 rows at 4096 a page need 3 pages.
  if (lookup.page_rows == 0 || lookup.page_rows > UINT32_MAX ||
      (pages.num_rows() + lookup.page_rows - 1) / lookup.page_rows != num_pages)
    return damaged("has not the rows that its lookup file tells of");
  // Elsewhere a position in the lookup arrays is taken as the page number, so the stored numbers
  // must be 0, 1, 2 and so on.
  for (uint64_t page = 0; page < num_pages; ++page) {
    if (rows.column<uint32_t>(3)[page] != page) return damaged("has its pages in disorder");
    lookup.nulls += rows.column<uint32_t>(2)[page];
  }
  lookup.least = search_keys(columns[0]);
  lookup.greatest = search_keys(columns[1]);
  lookup.least_nulls = columns[0]->null_count();
  lookup.greatest_nulls = columns[1]->null_count();
  if (num_pages) {
    lookup.last = value_text(*columns[1], num_pages - 1);
    // The first page that has any value; if all are null, the last page is taken instead.
    lookup.first = value_text(*columns[0], std::min<uint64_t>(lookup.greatest_nulls, num_pages - 1));
  }
  std::array order = {SortKey{0}};
  RecordBatch bounds = {schema({field("", lookup.least->type)}), num_pages, {lookup.least}}, ends = bounds;
  ends.columns = {lookup.greatest};
  // Compares the maximum of each page with the minimum of the next. Equal is allowed, as a value
  // may continue on the next page; a descent is refused, because the binary searches of find()
  // depend on this order.
  auto ascending = TRY(key_order(ends, bounds, order));
  for (uint64_t page = 1; page < num_pages; ++page)
    if (ascending(page - 1, page) > 0) return damaged("has its values in disorder");
  return std::make_shared<const BTree>(folder, std::move(pages), std::move(lookup));
}

// Needs at least one part, and each must be a B-tree, because the casts are unchecked. The value
// type of the first part is used for the whole result.
Result<bool> rewrite_btree(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                           const TaskContext& context) {
  TypePtr type = static_cast<const BTree&>(*parts[0].index).type();
  // The streams carry sort keys, so the schema needs their type: an empty array converted by
  // sort_keys() tells it, such as int32 for float32.
  ArrowSchemaPtr keys = schema({field("values", sort_keys(make_nulls(type, 0))->type), field("row_ids", uint64())});
  std::vector<BatchStreamPtr> sorted;
  for (const IndexPart& part : parts)
    sorted.push_back(TRY(static_cast<const BTree&>(*part.index).remapped_rows(keys, part.moves)));
  if (added) sorted.push_back(TRY(sort_for_index(added->rows)->execute(context)));
  // A single stream is already sorted and goes to the writer as it is.
  if (sorted.size() > 1) {
    auto merged = merge_sorted(keys, std::move(sorted), {SortKey{0}});
    sorted.clear();
    sorted.push_back(std::move(merged));
  }
  TRY(write_btree(*sorted[0], type, into));
  return true;
}

}  // namespace tamber
