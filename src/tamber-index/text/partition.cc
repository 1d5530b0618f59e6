/*
 * Opens a partition of a full-text index and turns its stored columns into checked posting and
 * position lists in memory. Opening loads the documents, then the number of postings of each
 * token, then the dictionary, as later steps are checked against earlier ones. Searches fetch
 * lists through a cache, while merges bypass it and read several tokens, or a part of one long
 * list, straight from the file. The oldest layout has a row for each posting, and its rows are
 * converted to the same blocks when they are read. Reading parts needs running totals that agree
 * with the file; without them, lists are read whole.
 */
#include "tamber-index/text/partition.h"

#include <fmt/format.h>

#include <numeric>

#include "tamber-core/row_moves.h"

namespace tamber {
namespace {

// The default argument is evaluated at the call, so the error carries the place that found the
// damage and not this helper.
std::unexpected<Error> damaged(std::string_view what, std::source_location where = std::source_location::current()) {
  return fail(kIndexError, fmt::format("a full-text index with damaged {}", what), where);
}

// Returns a required column without nulls.
Result<const Array*> column(const RecordBatch& batch, std::string_view name, TypeId type) {
  // A missing column, another type and a null all count as damage, so callers can use the values
  // without further checks.
  const auto* array = batch.find(name);
  if (!array || array->type->id != type || array->null_count()) return damaged(name);
  return array;
}

template <class T>
Result<std::vector<T>> numbers(const RecordBatch& batch, std::string_view name, TypeId type) {
  // The values are copied, so the result doesn't depend on the batch, which callers drop after
  // opening.
  auto values = TRY(column(batch, name, type))->template as<T>();
  return std::vector<T>(values.begin(), values.end());
}

// Validates the blocks of a posting list, and copies them out of the batch.
Result<PostingList> check_list(const Array& blocks, size_t first, size_t last, uint32_t length, size_t documents) {
  if (length == 0) return PostingList();  // whatever is stored
  // The number of blocks must be the length divided by the block size, rounded up: one posting
  // more than a full block takes two blocks. A block other than the last is thus full, and its
  // count follows from the length alone.
  if (last - first != (length + kPostingBlock - 1) / kPostingBlock || blocks.type->id != TypeId::LargeBinary)
    return damaged("posting lists");
  PostingList list{length, {}, {}};
  TextColumn<int64_t> values(blocks);
  MutableBuffer bytes;
  // Carries the last document of one block into the check of the next. Documents count from 0, so
  // -1 lies before the first possible one.
  int64_t after = -1;
  for (size_t i = first; i < last; ++i) {
    auto block = values[i];
    auto last_document = check_block(block, list.count(i - first), after, documents);
    if (!last_document) return damaged("posting lists");
    after = *last_document;
    auto header = block_header(reinterpret_cast<const uint8_t*>(block.data()));
    // The size before the append is the offset of this block, so the order of these two lines
    // matters.
    list.blocks.push_back({header.first_document, header.max_score, bytes.size()});
    bytes.append(block);
  }
  list.bytes = std::move(bytes).freeze();
  return list;
}

// The offsets of a list column, which must have no nulls.
Result<std::span<const int32_t>> list_offsets(const Array* lists) {
  // Accepts the null that find() returns for a missing column. A list array of n rows has n + 1
  // offsets, so row i spans offsets[i] to offsets[i + 1].
  if (!lists || lists->type->id != TypeId::List || lists->null_count()) return damaged("posting lists");
  return lists->offsets<int32_t>();
}

constexpr uint32_t kOffsetStep = 128;
// The sum is made in 64 bits, because a count near UINT32_MAX would wrap around when rounded up.
uint64_t blocks_of(uint32_t postings) { return (postings + uint64_t(kPostingBlock) - 1) / kPostingBlock; }

// The positions of consecutive postings: a list of encoded parts for each.
struct Runs {
  // Owns the array that `offsets` points into, so the span stays valid as long as the struct.
  ArrayPtr lists;
  std::span<const int32_t> offsets;
  size_t count = 0;

  static Result<Runs> make(ArrayPtr lists) {
    auto offsets = TRY(list_offsets(lists.get()));
    if (lists->children[0]->type->id != TypeId::LargeBinary) return damaged("positions");
    // Read before `lists` is moved into the result.
    size_t count = lists->length;
    return Runs{std::move(lists), offsets, count};
  }
  // Appends the positions of a posting. Returns false if they are damaged.
  bool read(size_t i, std::vector<uint32_t>& into) const {
    return read_positions(TextColumn<int64_t>(*lists->children[0]), offsets[i], offsets[i + 1], into);
  }
};

// Decodes block by block into buffers on the stack, and adds to what `into` already holds. Callers
// can so gather several lists, which then lie end to end.
void append(const PostingList& list, PostingLists& into) {
  uint32_t documents[kPostingBlock], frequencies[kPostingBlock];
  for (size_t i = 0; i < list.blocks.size(); ++i) {
    unpack_documents(list.data(i), list.count(i), documents);
    unpack_frequencies(list.data(i), list.count(i), frequencies);
    into.documents.append({documents, list.count(i)});
    into.frequencies.append({frequencies, list.count(i)});
  }
}

// Takes the frequencies from the number of positions.
Result<> append_positions(const Runs& runs, PostingLists& into) {
  if (runs.count != into.documents.size()) return damaged("positions");
  std::vector<uint32_t> positions;
  for (size_t i = 0; i < runs.count; ++i) {
    positions.clear();
    if (!runs.read(i, positions)) return damaged("positions");
    into.positions.append(positions);
    // Replaces the frequency decoded from the block. Merging cuts the positions into runs by
    // frequency, in renumber() and RunEncoder::add(), so the two must agree exactly, or the runs
    // of later postings would shift.
    into.frequencies[i] = static_cast<uint32_t>(positions.size());
  }
  return {};
}

}  // namespace

Result<> TextPartition::open_documents(const IndexFolder& folder, std::string_view name) {
  auto documents = TRY(read_columns(TRY(folder.open(name)), {"_rowid", "_num_tokens"}));
  rows_ = TRY(numbers<uint64_t>(documents, "_rowid", TypeId::UInt64));
  lengths_ = TRY(numbers<uint32_t>(documents, "_num_tokens", TypeId::UInt32));
  // Document numbers have 32 bits. With this limit the greatest is UINT32_MAX - 1, which leaves
  // UINT32_MAX free as the mark for deleted documents in merges.
  if (rows_.size() > UINT32_MAX) return damaged("documents");
  // The 64-bit start value makes the whole sum 64 bits wide; the lengths themselves have 32.
  statistics_ = {rows_.size(), std::accumulate(lengths_.begin(), lengths_.end(), uint64_t(0))};
  return {};
}

Result<TextPartitionPtr> TextPartition::open(const IndexFolder& folder, uint64_t id) {
  // Also the prefix of this partition's cache keys, which are mere token ids and would clash with
  // those of other partitions.
  auto name = fmt::format("part_{}_", id);
  // Not inside the `new` expression: if this fails there, the memory leaks.
  auto lists_file = TRY(folder.open(name + "invert.tamber"));
  std::shared_ptr<TextPartition> partition(new TextPartition(folder, name, std::move(lists_file)));
  TRY(partition->open_documents(folder, name + "docs.tamber"));
  auto lists = TRY(read_columns(partition->lists_, {"_max_score", "_length"}));
  partition->counts_ = TRY(numbers<uint32_t>(lists, "_length", TypeId::UInt32));
  auto tokens = TRY(read_columns(TRY(folder.open(name + "tokens.tamber")), {"_token", "_token_id"}));
  partition->tokens_ = TRY(Dictionary::make(tokens, partition->counts_.size()));
  partition->has_positions_ = partition->lists_.metadata()->schema.field("_position") != nullptr;

  // Some indexes store scores without the constant factor 2.2. If any score is above its token's IDF, the factor is
  // included.
  auto scores = TRY(column(lists, "_max_score", TypeId::Float32))->as<float>();
  // Without the factor, a score is the IDF times a fraction below 1, so it can't exceed the IDF
  // but for rounding, which the small margin allows for. With IDF 2 and fraction 0.8, the score is
  // 1.6 without the factor and 3.52 with it.
  auto too_high = [&](size_t i) {
    return scores[i] > stored_idf(partition->rows_.size(), partition->counts_[i]) * 1.0001f;
  };
  bool with_factor = false;
  for (size_t i = 0; i < scores.size() && !with_factor; ++i) with_factor = too_high(i);
  // If no score gives the factor away, 2.2 is assumed. Should that be wrong, bounds are 2.2 times
  // too high, which costs speed but loses no results.
  partition->score_factor_ = with_factor ? 1 : 2.2f;
  partition->find_offsets();
  return partition;
}

// Tells two layouts apart by their columns. If there is a _posting column, the file has ordinary
// blocks, first_rows_ stays empty and is_legacy() is false. Otherwise each posting is a row.
// Neither way calls find_offsets(), so can_read_parts() is false for both.
Result<TextPartitionPtr> TextPartition::open_legacy(const IndexFolder& folder) {
  auto lists_file = TRY(folder.open("invert.tamber"));
  std::shared_ptr<TextPartition> partition(new TextPartition(folder, "legacy", std::move(lists_file)));
  TRY(partition->open_documents(folder, "docs.tamber"));
  const auto& schema = partition->lists_.metadata()->schema;
  auto tokens = TRY(read_columns(TRY(folder.open("tokens.tamber")), {"_token", "_token_id"}));
  partition->has_positions_ = schema.field("_position") != nullptr;
  if (schema.field("_posting")) {
    // The same posting lists in files with the old names.
    partition->counts_ =
        TRY(numbers<uint32_t>(TRY(read_columns(partition->lists_, {"_length"})), "_length", TypeId::UInt32));
    partition->score_factor_ = 2.2f;
  } else {
    auto found = schema.metadata.find("offsets");
    if (found == schema.metadata.end()) return fail(kIndexError, "offsets not found in metadata");
    auto& first_rows = partition->first_rows_ = TRY(parse_numbers<uint64_t>(found->second));
    // The end of the last token's rows, so that n offsets yield n counts: offsets 0, 3, 7 in a
    // file of 10 rows give counts of 3, 4 and 3. It also makes first_rows_ non-empty without any
    // token, which is what is_legacy() tests.
    first_rows.push_back(partition->lists_.num_rows());
    for (size_t i = 1; i < first_rows.size(); ++i) {
      // Ascending offsets that end at the number of rows keep each range inside the file, and the
      // second test keeps the count within 32 bits.
      if (first_rows[i] < first_rows[i - 1] || first_rows[i] - first_rows[i - 1] > UINT32_MAX)
        return damaged("offsets");
      // Counts the stored rows, including those that read_legacy() skips later. The list in memory
      // can be shorter.
      partition->counts_.push_back(first_rows[i] - first_rows[i - 1]);
    }
    // Posting lists refer to row ids: sort the documents by row id for binary search.
    std::vector<std::pair<uint64_t, uint32_t>> documents;
    // Pairs keep each length with its row while sorting. The place after sorting becomes the
    // document number.
    for (size_t i = 0; i < partition->rows_.size(); ++i)
      documents.emplace_back(partition->rows_[i], partition->lengths_[i]);
    std::ranges::sort(documents);
    for (size_t i = 0; i < documents.size(); ++i) std::tie(partition->rows_[i], partition->lengths_[i]) = documents[i];
  }
  // Comes after both branches, because the dictionary is made with the number of posting lists.
  partition->tokens_ = TRY(Dictionary::make(tokens, partition->counts_.size()));
  return partition;
}

size_t TextPartition::memory() const {
  // A document takes 12 bytes: 8 for its row id and 4 for its length. Lists in the cache are not
  // included.
  return sizeof *this + tokens_.memory() + 12 * rows_.size() + 4 * counts_.size() + 8 * first_rows_.size();
}

// Dividing by the IDF of this partition leaves the part of a score that depends on frequency and
// length, and multiplying by `idf` fits it to the whole index. If the average length grows by some
// ratio, that part grows by no more than the same ratio, so the ratio is enough as a correction:
// averages of 10 here and 12 in the index give 1.2.
float TextPartition::bound(uint32_t token, const TextStatistics& index, float idf) const {
  // The stored maximum scores were computed with this partition's average length. If the average of the whole index is
  // longer, real scores can be higher.
  auto average = [](const TextStatistics& of) { return of.documents ? double(of.tokens) / of.documents : 0; };
  // A shorter average in the index only lowers scores, so the ratio is never taken below 1. The
  // test also avoids dividing by 0 in a partition without tokens.
  double longer = average(statistics_) > 0 ? std::max(1.0, average(index) / average(statistics_)) : 1;
  return static_cast<float>(score_factor_ * longer * idf / stored_idf(statistics_.documents, counts_[token]));
}

Result<std::shared_ptr<const PostingList>> TextPartition::postings(uint32_t token) const {
  // has_postings() and load_postings() use the same key, so it must change in all three places.
  // Keys of positions contain a slash and can't collide with it.
  return cache_.get_or_load<PostingList>(std::to_string(token), [&] { return read_postings(token); });
}

void TextPartition::find_offsets() {
  Offsets at;
  std::vector<Offsets> offsets;
  for (size_t token = 0; token < counts_.size(); ++token) {
    // Stored before the token's own counts are added: an entry holds the totals of the tokens
    // before it.
    if (token % kOffsetStep == 0) offsets.push_back(at);
    at.postings += counts_[token];
    at.blocks += blocks_of(counts_[token]);
  }
  // Other writers may store something for tokens without documents.
  if (lists_.num_items("_posting") == at.blocks && (!has_positions_ || lists_.num_items("_position") == at.postings))
    offsets_ = std::move(offsets);
}

// Needs can_read_parts(). Starts at the nearest stored entry and adds at most 127 counts: for
// token 300 it takes entry 2, which stands for token 256, and adds the counts of tokens 256 to
// 299.
TextPartition::Offsets TextPartition::offsets_of(uint32_t token) const {
  Offsets at = offsets_[token / kOffsetStep];
  for (uint32_t i = token / kOffsetStep * kOffsetStep; i < token; ++i) {
    at.postings += counts_[i];
    at.blocks += blocks_of(counts_[i]);
  }
  return at;
}

Result<std::shared_ptr<const PositionList>> TextPartition::positions(uint32_t token, uint32_t posting) const {
  constexpr uint32_t kAtOnce = 1 << 16;
  if (!has_positions_) {
    auto error = fail(kIndexError,
                      "position is not found but required for phrase queries, try recreating the index with position");
    // The text of the first error becomes the message of the second, so callers see the kind kIo.
    return fail(kIo, error.error().display());
  }
  // Rounds down to the start of a part, so nearby postings share one cache entry: posting 70000
  // lies in the part that begins at 65536. Without offsets the whole list is one entry that begins
  // at 0.
  uint32_t begin = can_read_parts() ? posting / kAtOnce * kAtOnce : 0;
  return cache_.get_or_load<PositionList>(fmt::format("{}/{}", token, begin), [&]() -> Result<PositionList> {
    if (is_legacy()) return read_legacy_positions(token);
    return read_positions(token, begin, can_read_parts() ? std::min(begin + kAtOnce, counts_[token]) : counts_[token]);
  });
}

// For rows of the oldest layout, builds the blocks in memory that a newer file would have stored,
// so that callers see one form of list.
Result<PostingList> TextPartition::read_postings(uint32_t token) const {
  if (!is_legacy()) return std::move(TRY(read_postings(token, token + 1))[0]);
  std::vector<Posting> postings;
  TRY(read_legacy(token, false, postings));
  PostingList list{static_cast<uint32_t>(postings.size()), {}, {}};
  MutableBuffer bytes;
  for (size_t i = 0; i < postings.size(); i += kPostingBlock) {
    std::vector<uint32_t> documents, frequencies;
    for (size_t k = i; k < std::min(i + kPostingBlock, postings.size()); ++k) {
      documents.push_back(postings[k].document);
      frequencies.push_back(postings[k].frequency);
    }
    // No maximum score is stored.
    float score = std::numeric_limits<float>::infinity();
    list.blocks.push_back({documents[0], score, bytes.size()});
    append_block(bytes, score, documents, frequencies);
  }
  list.bytes = std::move(bytes).freeze();
  return list;
}

Result<std::vector<PostingList>> TextPartition::read_postings(uint32_t first, uint32_t last) const {
  auto batch = TRY(read_columns(lists_, {"_posting"}, RowSelection::range(first, last)));
  auto offsets = TRY(list_offsets(batch.find("_posting")));
  std::vector<PostingList> lists;
  // Dropping the first offset each time moves the window on, so offsets[0] and offsets[1] enclose
  // the blocks of `token`.
  for (uint32_t token = first; token < last; ++token, offsets = offsets.subspan(1))
    lists.push_back(
        TRY(check_list(*batch.columns[0]->children[0], offsets[0], offsets[1], counts_[token], rows_.size())));
  return lists;
}

Result<> TextPartition::load_postings() const {
  constexpr uint32_t kAtOnce = 4096;
  constexpr uint64_t kPostings = 1 << 22;
  auto all = static_cast<uint32_t>(counts_.size());
  for (uint32_t first = 0, last = 0; first < all; first = last) {
    // The limits are tested before a token is added. Each round therefore takes at least one, even
    // if its list alone exceeds the limit, and the outer loop moves on.
    for (uint64_t postings = 0; last < all && last - first < kAtOnce && postings < kPostings;)
      postings += counts_[last++];
    if (is_legacy()) {
      for (uint32_t token = first; token < last; ++token) TRY(postings(token));
      continue;
    }
    std::vector<PostingList> lists = TRY(read_postings(first, last));
    for (uint32_t i = 0; i < lists.size(); ++i)
      cache_.put(std::to_string(first + i), std::make_shared<const PostingList>(std::move(lists[i])));
  }
  return {};
}

// Returns the batch along with the postings because Posting::row refers to it. Rows are filtered
// alike with and without positions, so a posting has the same index in the lists from
// read_postings() and read_legacy_positions().
Result<RecordBatch> TextPartition::read_legacy(uint32_t token, bool positions, std::vector<Posting>& postings) const {
  auto rows = RowSelection::range(first_rows_[token], first_rows_[token + 1]);
  auto batch = positions ? TRY(read_columns(lists_, {"_rowid", "_frequency", "_position"}, rows))
                         : TRY(read_columns(lists_, {"_rowid", "_frequency"}, rows));
  auto ids = TRY(column(batch, "_rowid", TypeId::UInt64))->as<uint64_t>();
  auto frequencies = TRY(column(batch, "_frequency", TypeId::Float32))->as<float>();
  for (uint32_t i = 0; i < batch.num_rows; ++i) {
    // The binary search relies on open_legacy() having sorted rows_.
    auto document = std::ranges::lower_bound(rows_, ids[i]);
    // Skip rows without a document: they have no length for the score.
    if (document == rows_.end() || *document != ids[i]) continue;
    // The upper limit makes the float fit into 32 bits, as converting a greater one is undefined.
    // NaN fails the test for > 0 and becomes 0.
    float frequency = std::clamp(frequencies[i], 0.0f, 1e9f);
    postings.push_back(
        {static_cast<uint32_t>(document - rows_.begin()), frequency > 0 ? static_cast<uint32_t>(frequency) : 0, i});
  }
  // Leaves documents strictly ascending, with one posting each. Sorting is not stable, so which
  // posting of a repeated document stays is open.
  std::ranges::sort(postings, {}, &Posting::document);
  auto repeated = std::ranges::unique(postings, {}, &Posting::document);
  postings.erase(repeated.begin(), repeated.end());
  return batch;
}

Result<PositionList> TextPartition::read_legacy_positions(uint32_t token) const {
  std::vector<Posting> postings;
  auto batch = TRY(read_legacy(token, true, postings));
  const auto* lists = batch.find("_position");
  auto offsets = TRY(list_offsets(lists));
  const auto& items = *lists->children[0];
  if (items.type->id != TypeId::Int32) return damaged("positions");
  PositionList result;
  for (const auto& posting : postings) {
    auto values = items.as<uint32_t>().subspan(offsets[posting.row], offsets[posting.row + 1] - offsets[posting.row]);
    result.positions.insert(result.positions.end(), values.begin(), values.end());
    // The end of this run is the start of the next.
    result.starts.push_back(result.positions.size());
  }
  return result;
}

Result<PositionList> TextPartition::read_positions(uint32_t token, uint32_t begin, uint32_t end) const {
  Runs runs;
  if (can_read_parts()) {
    // The _position column has one item for each posting in the file, so the postings before this
    // token, plus `begin`, give the first item to read.
    uint64_t first = offsets_of(token).postings + begin;
    runs = TRY(Runs::make(TRY(lists_.read_items("_position", {first, first + end - begin}))));
  } else {
    auto batch = TRY(read_columns(lists_, {"_position"}, RowSelection::range(token, token + uint64_t(1))));
    // Called for its check alone. The batch has a single row, so the items of its outer list are
    // the runs of this token.
    TRY(list_offsets(batch.find("_position")));
    runs = TRY(Runs::make(batch.columns[0]->children[0]));
  }
  if (runs.count != end - begin) return damaged("positions");
  PositionList result{.first = begin};
  for (size_t i = 0; i < runs.count; ++i) {
    if (!runs.read(i, result.positions)) return damaged("positions");
    result.starts.push_back(result.positions.size());
  }
  return result;
}

Result<PostingLists> TextPartition::read_lists(size_t first, size_t last) const {
  std::vector<uint32_t> ids;
  for (size_t i = first; i < last; ++i) ids.push_back(tokens_.id(i));
  // Ids that follow each other without gaps are read as one range of rows, others as single rows.
  // Either way the loop below takes row i of the batch as the list of ids[i].
  bool in_order = std::ranges::adjacent_find(ids, [](uint32_t a, uint32_t b) { return b != a + 1; }) == ids.end();
  auto rows = in_order && !ids.empty() ? RowSelection::range(ids.front(), ids.back() + uint64_t(1))
                                       : RowSelection::offsets(ids);
  auto batch = has_positions_ ? TRY(read_columns(lists_, {"_posting", "_position"}, rows))
                              : TRY(read_columns(lists_, {"_posting"}, rows));
  auto offsets = TRY(list_offsets(batch.find("_posting")));
  PostingLists result;
  for (size_t i = 0; i < ids.size(); ++i) {
    append(TRY(check_list(*batch.columns[0]->children[0], offsets[i], offsets[i + 1], counts_[ids[i]], rows_.size())),
           result);
    result.lists.push_back({tokens_[first + i], counts_[ids[i]]});
  }
  if (!has_positions_) return result;
  TRY(list_offsets(batch.find("_position")));
  // The child array has the runs of all these tokens end to end, in the same order as the decoded
  // postings. append_positions() compares their number.
  TRY(append_positions(TRY(Runs::make(batch.columns[1]->children[0])), result));
  return result;
}

Result<PostingLists> TextPartition::read_part(size_t token, uint32_t begin, uint32_t end) const {
  uint32_t id = tokens_.id(token), count = end - begin;
  Offsets at = offsets_of(id);
  // If `begin` were inside a block, the division would round down, and postings would be paired
  // with the positions of others.
  uint64_t block = at.blocks + begin / kPostingBlock, posting = at.postings + begin;
  auto blocks = TRY(lists_.read_items("_posting", {block, block + blocks_of(count)}));
  PostingLists result;
  append(TRY(check_list(*blocks, 0, blocks->length, count, rows_.size())), result);
  result.lists.push_back({tokens_[token], count});
  if (has_positions_)
    TRY(append_positions(TRY(Runs::make(TRY(lists_.read_items("_position", {posting, posting + count})))), result));
  return result;
}

namespace {

// The postings of a partition that is merged with others, or written anew.
struct StoredPostings final : PostingSource {
  explicit StoredPostings(TextPartitionPtr from) : partition(std::move(from)) {}

  uint32_t count(size_t token) const { return partition->count(partition->tokens().id(token)); }

  std::vector<Sample> samples() const override {
    std::vector<Sample> samples;
    const auto& tokens = partition->tokens();
    for (size_t i = 0; i < tokens.size(); ++i) {
      uint32_t postings = count(i);
      bool frequent = postings >= kPostingsPerSample;
      // A frequent token gets a sample of its own, and rare ones share a sample until it is full.
      // Counts of 3000, 2000, 500 and 9000 give samples of 5000, 500 and 9000.
      if (samples.empty() || frequent || samples.back().postings >= kPostingsPerSample)
        samples.push_back({tokens[i], 0});
      samples.back().postings += postings;
    }
    return samples;
  }

  std::vector<Load> loads(const TokenRange& range) const override {
    const auto& tokens = partition->tokens();
    size_t token = tokens.lower_bound(range.first), end = range.last ? tokens.lower_bound(*range.last) : tokens.size();
    std::vector<Load> loads;
    while (token < end) {
      if (uint32_t all = count(token); all > kPostingsPerLoad && partition->can_read_parts()) {
        // The step is cut to what is left, so `begin` stops exactly at `all` and can't wrap
        // around. Parts have to begin at a block, so kPostingsPerLoad must be a multiple of
        // kPostingBlock.
        for (uint32_t begin = 0; begin < all; begin += std::min<uint32_t>(kPostingsPerLoad, all - begin))
          loads.emplace_back([this, token, begin, end = std::min<uint64_t>(begin + kPostingsPerLoad, all)] {
            return partition->read_part(token, begin, static_cast<uint32_t>(end));
          });
        ++token;
        continue;
      }
      size_t first = token;
      // Takes the first token whatever its length, then more while the sum stays within the limit.
      // A long list that can't be read in parts thus gets a load of its own.
      for (uint64_t postings = count(token++); token < end; ++token)
        if ((postings += count(token)) > kPostingsPerLoad) break;
      // The function keeps a plain `this`, so the source must outlive its loads.
      loads.emplace_back([this, first, token] { return partition->read_lists(first, token); });
    }
    return loads;
  }

  Result<std::vector<uint32_t>> lengths() const override {
    return std::vector<uint32_t>(partition->lengths().begin(), partition->lengths().end());
  }

  static constexpr uint64_t kPostingsPerSample = 1 << 12;
  TextPartitionPtr partition;
};

}  // namespace

PostingSourcePtr source_of(TextPartitionPtr partition, const RowMoves& moves) {
  auto source = std::make_unique<StoredPostings>(std::move(partition));
  // The parameter has been moved from, so the partition is reached through the source.
  const auto& from = *source->partition;
  // One entry for each old document, in order, so the index stays the old document number.
  // Documents::make() treats kNoRow as deleted.
  for (uint64_t row : from.rows()) source->rows.push_back(moves.now(row));
  // Includes postings of deleted documents. write_text_index() estimates sizes from this sum, so
  // it may be too high.
  for (size_t i = 0; i < from.tokens().size(); ++i) source->num_postings += source->count(i);
  source->token_bytes = from.tokens().memory();
  return source;
}

}  // namespace tamber
