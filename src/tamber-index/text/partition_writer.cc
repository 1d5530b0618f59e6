/*
 * Merges the postings of several sources into new partitions and writes their files. Live
 * documents are numbered anew across the sources first, because every list, length and score
 * refers to these numbers. The tokens are then cut into sorted ranges of similar work, which
 * parallel tasks load, renumber and encode. One writer takes the results in token order, so the
 * row of a list is also the id of its token. A token with too many postings for one task passes
 * through in parts, followed by an end mark that completes its row. The metadata file comes last
 * and makes the index complete.
 */
#include <fmt/format.h>

#include <deque>
#include <numeric>
#include <ranges>

#include "platform/base/log.h"
#include "platform/base/memory_budget.h"
#include "platform/base/settings.h"
#include "platform/runtime/task.h"
#include "tamber-index/text/partition.h"

namespace tamber {
namespace {

// Stays free as a document number, because write_text_index() joins sources only while they have
// fewer than UINT32_MAX documents together.
constexpr uint32_t kGone = UINT32_MAX;

const ArrowSchemaPtr& document_schema() {
  // Made once, at the first call, and never deleted, so no destructor runs at exit while another
  // thread may still use it.
  static const auto* made =
      new ArrowSchemaPtr(schema({field("_rowid", uint64(), false), field("_num_tokens", uint32(), false)}));
  return *made;
}
const ArrowSchemaPtr& token_schema() {
  static const auto* made =
      new ArrowSchemaPtr(schema({field("_token", utf8(), false), field("_token_id", uint32(), false)}));
  return *made;
}
// Other code refers to these columns by place: ListEncoder::finish() returns the first three in
// this order, and _position is expected at index 3. Positions are nested twice: a token has a list
// of postings, and each of these a list of encoded parts.
ArrowSchemaPtr posting_schema(bool with_positions) {
  auto blocks = list(item_field(large_binary()));
  std::vector<ArrowFieldPtr> fields = {field("_posting", blocks, false), field("_max_score", float32(), false),
                                       field("_length", uint32(), false)};
  if (with_positions) fields.push_back(field("_position", list(item_field(blocks)), false));
  return schema(std::move(fields));
}

// The live documents of all sources, numbered one source after the other.
struct Documents {
  struct Source {
    uint32_t first;                 // number of its first document
    std::vector<uint32_t> numbers;  // by old number, kGone for deleted documents; empty if none are deleted
  };
  std::vector<Source> sources;
  DocumentRows rows;
  std::vector<uint32_t> lengths;
  uint64_t num_tokens = 0;

  // Row i of `rows` and `lengths` belongs to new document i. The sum of tokens covers live
  // documents alone, so the average length that goes into the scores is that of the new partition.
  static Result<Documents> make(std::span<const PostingSourcePtr> sources) {
    Documents all;
    uint64_t count = 0;
    for (const auto& source : sources) count += source->rows.size();
    all.lengths.reserve(count);
    for (const auto& source : sources) {
      auto lengths = TRY(source->lengths());
      // The reference stays valid because `sources` doesn't grow again until the next round.
      auto& numbers = all.sources.emplace_back(Source{all.rows.size(), {}}).numbers;
      uint32_t document = 0;
      source->rows.translate(std::views::iota(0u, source->rows.size()), [&](uint64_t row) {
        // The table is made at the first deleted document, and the numbers of those before it are
        // filled in afterwards. If a source starts at 100 and the third of its five documents is
        // deleted, the table is 100, 101, kGone, 102, 103.
        if (row == kNoRow && numbers.empty()) {
          numbers.resize(source->rows.size());
          std::iota(numbers.begin(), numbers.begin() + document, all.sources.back().first);
        }
        // Must come before the push_back below, as the present size is the number that this
        // document is about to get.
        if (!numbers.empty()) numbers[document] = row == kNoRow ? kGone : all.rows.size();
        if (row != kNoRow) {
          all.rows.push_back(row);
          all.lengths.push_back(lengths[document]);
          all.num_tokens += lengths[document];
        }
        ++document;
      });
    }
    return all;
  }
};

// Gives documents their new numbers, and drops the postings of those that are deleted.
void renumber(PostingLists& lists, const Documents::Source& source) {
  auto& documents = lists.documents;
  // Without deleted documents, the new numbers are the old ones moved by a constant, and
  // frequencies and positions stay as they are.
  if (source.numbers.empty()) {
    for (uint32_t *at = documents.size() ? &documents[0] : nullptr, *end = at + documents.size(); at != end; ++at)
      *at += source.first;
    return;
  }
  // Compacts the arrays in place. The write places never pass the read places, so nothing is
  // overwritten before it is read.
  size_t from = 0, to = 0, from_position = 0, to_position = 0;
  for (auto& list : lists.lists) {
    size_t first = to;
    for (uint64_t left = list.postings; left > 0; --left, ++from) {
      uint32_t document = source.numbers[documents[from]], frequency = lists.frequencies[from];
      // A posting has as many positions as its frequency says. They must be stepped over even if
      // the document is gone, or later postings would get the wrong ones.
      size_t count = lists.positions.empty() ? 0 : frequency;
      if (document != kGone) {
        documents[to] = document;
        lists.frequencies[to++] = frequency;
        for (size_t i = 0; i < count; ++i) lists.positions[to_position++] = lists.positions[from_position + i];
      }
      from_position += count;
    }
    // Can become 0. The list stays here, and ListEncoder::end_list() leaves the token out if no
    // other source has postings for it.
    list.postings = to - first;
  }
  documents.resize(to);
  lists.frequencies.resize(to);
  lists.positions.resize(to_position);
}

// Encodes posting lists, one after the other, into the columns _posting, _max_score and _length.
class ListEncoder {
 public:
  explicit ListEncoder(const Documents& documents)
      : documents_(documents),
        average_(static_cast<float>(documents.num_tokens) / static_cast<float>(documents.rows.size())) {}

  // Reserves memory up front: a growing buffer would cause page faults again and again.
  void reserve(size_t postings) { blocks_.bytes().reserve(2 * postings); }

  // Appends postings to the list. Documents ascend.
  Result<> add(std::span<const uint32_t> documents, std::span<const uint32_t> frequencies) {
    length_ += documents.size();
    while (!documents.empty()) {
      // At most what the waiting block still has room for. A count of a full block means that
      // nothing is waiting, and the postings are encoded without a copy. Blocks are so filled
      // completely but for the last one, whatever the sizes of the pieces, which is what readers
      // compute the number of blocks from.
      size_t count = std::min(kPostingBlock - waiting_, documents.size());
      if (count == kPostingBlock) {
        TRY(add_block(documents.first(count), frequencies.first(count)));
      } else {
        std::ranges::copy(documents.first(count), waiting_documents_ + waiting_);
        std::ranges::copy(frequencies.first(count), waiting_frequencies_ + waiting_);
        waiting_ += count;
        if (waiting_ == kPostingBlock) TRY(add_rest());
      }
      documents = documents.subspan(count);
      frequencies = frequencies.subspan(count);
    }
    return {};
  }

  // Ends the list. Returns false if it has no postings: then it is left out.
  Result<bool> end_list() {
    if (length_ == 0) return false;
    TRY(add_rest());
    // Only now the IDF is known.
    float weight = stored_idf(documents_.rows.size(), length_) * 2.2f, best = std::numeric_limits<float>::lowest();
    // add_block() left the score without IDF in the first bytes of each block. It is scaled in
    // place, with memcpy because blocks needn't be aligned for floats. With 10 documents, one of
    // which has the token, the IDF is ln(9.5 / 1.5 + 1), or 1.99, and the weight 4.38, so 0.5
    // becomes 2.19.
    for (size_t offset : offsets_) {
      float score;
      std::memcpy(&score, blocks_.bytes().data() + offset, sizeof score);
      score *= weight;
      std::memcpy(blocks_.bytes().data() + offset, &score, sizeof score);
      best = std::max(best, score);
    }
    offsets_.clear();
    // The number of blocks so far ends this row of the list column. The 0 at the front of
    // block_ends_ is the start of the first row.
    block_ends_.push_back(static_cast<int32_t>(blocks_.length()));
    scores_.push_back(best);
    // Sets the length back to 0 for the next list, as offsets_ and waiting_ already are.
    lengths_.push_back(static_cast<uint32_t>(std::exchange(length_, 0)));
    return true;
  }

  // Consumes the encoder, whose buffers are moved into the arrays.
  std::vector<ArrayPtr> finish() && {
    size_t count = lengths_.size();
    return {make_list(posting_schema(false)->fields[0]->type, count, Buffer::adopt(std::move(block_ends_)),
                      std::move(blocks_).finish()),
            make_fixed(float32(), std::move(scores_)), make_fixed(uint32(), std::move(lengths_))};
  }

 private:
  // `documents` must be the new numbers, as they index the new lengths; hence renumber() runs
  // before.
  Result<> add_block(std::span<const uint32_t> documents, std::span<const uint32_t> frequencies) {
    float most = std::numeric_limits<float>::lowest();
    for (size_t i = 0; i < documents.size(); ++i) {
      auto frequency = static_cast<float>(frequencies[i]);
      auto length = static_cast<float>(documents_.lengths[documents[i]]);
      // The score without IDF and constant factor. It grows with the frequency and falls with the
      // length of the document: frequency 2 in a document of average length gives 2 / (1.2 + 2) =
      // 0.625. The block keeps the greatest, as a bound for all its postings.
      most = std::max(most, frequency / ((length * 0.75f / average_ + 0.25f) * 1.2f + frequency));
    }
    // Must be noted before the append, since end_list() looks for the score at this place.
    offsets_.push_back(blocks_.bytes().size());
    append_block(blocks_.bytes(), most, documents, frequencies);
    return blocks_.close(true);
  }
  Result<> add_rest() {
    size_t count = std::exchange(waiting_, 0);
    // If nothing waits, no block is added, so a list that fills its blocks exactly doesn't end
    // with an empty one.
    return count ? add_block({waiting_documents_, count}, {waiting_frequencies_, count}) : Result<>();
  }

  const Documents& documents_;
  float average_;  // length of a document
  BytesBuilder<int64_t> blocks_{large_binary()};
  std::vector<int32_t> block_ends_ = {0};
  std::vector<float> scores_;
  std::vector<uint32_t> lengths_;

  // The list that is being added: its blocks, and the postings that don't fill a block yet.
  uint64_t length_ = 0;
  std::vector<size_t> offsets_;
  size_t waiting_ = 0;
  uint32_t waiting_documents_[kPostingBlock], waiting_frequencies_[kPostingBlock];
};

// Encodes positions: a run of values for each posting.
class RunEncoder {
 public:
  void reserve(size_t postings, size_t positions) {
    runs_.bytes().reserve(4 * (postings + positions));
    ends_.reserve(postings + 1);
  }
  Result<> add(std::span<const uint32_t> frequencies, std::span<const uint32_t> positions) {
    // The frequencies say where each run ends, so their sum may not exceed the number of
    // positions.
    for (uint32_t frequency : frequencies) {
      TRY(append_positions(runs_, positions.first(frequency)));
      positions = positions.subspan(frequency);
      // A posting can take several encoded parts. Offsets of a list column have 32 bits, so the
      // number of parts is checked before it is narrowed.
      if (runs_.length() > INT32_MAX) return fail(kIndexError, "too many positions of one token");
      ends_.push_back(static_cast<int32_t>(runs_.length()));
    }
    return {};
  }
  // One less than the number of ends, because of the 0 at the front.
  size_t count() const { return ends_.size() - 1; }
  ArrayPtr finish() && {
    // Taken before ends_ is moved away, as the order in which arguments are evaluated is not
    // fixed.
    size_t count = this->count();
    return make_list(list(item_field(large_binary())), count, Buffer::adopt(std::move(ends_)),
                     std::move(runs_).finish());
  }

 private:
  BytesBuilder<int64_t> runs_{large_binary()};
  std::vector<int32_t> ends_ = {0};
};

// What parallel tasks prepare, to be written in order: the lists of several tokens, or a part of a list that is too
// long for memory, or the end of such a list.
struct WholeLists {
  std::vector<std::string> tokens;
  RecordBatch lists;
};
struct ListPart {
  NumberBuffer documents, frequencies;
  ArrayPtr positions;  // null if they are not kept
};
struct ListEnd {
  std::string token;
};
using Piece = std::variant<WholeLists, ListPart, ListEnd>;

Result<Piece> merge_tokens(std::span<const PostingSourcePtr> sources, const Documents& documents, bool with_positions,
                           const TokenRange& tokens) {
  // A deque doesn't move its elements when it grows at the end, so the spans in `lists` stay valid
  // while more parts are loaded.
  std::deque<PostingLists> parts;
  struct Part {
    std::string_view token;
    std::span<const uint32_t> documents, frequencies, positions;
  };
  std::vector<Part> lists;
  size_t postings = 0, positions = 0;
  for (size_t i = 0; i < sources.size(); ++i)
    for (const auto& load : sources[i]->loads(tokens)) {
      auto& part = parts.emplace_back(TRY(load()));
      renumber(part, documents.sources[i]);
      postings += part.documents.size();
      positions += part.positions.size();
      std::span<const uint32_t> of_part = part.documents, frequencies = part.frequencies, rest = part.positions;
      for (const auto& list : part.lists) {
        // Cuts the arrays of a load, which lie end to end, into the pieces of each token. This
        // works after renumber(), since that function shortens the lists and the arrays together.
        auto counts = frequencies.first(list.postings);
        size_t count = with_positions ? std::accumulate(counts.begin(), counts.end(), size_t(0)) : 0;
        lists.push_back({list.token, of_part.first(list.postings), counts, rest.first(count)});
        of_part = of_part.subspan(list.postings);
        frequencies = frequencies.subspan(list.postings);
        rest = rest.subspan(count);
      }
    }
  // Documents of later sources have greater numbers, so the parts of a list stay in order.
  if (!std::ranges::is_sorted(lists, {}, &Part::token)) std::ranges::stable_sort(lists, {}, &Part::token);

  WholeLists result;
  ListEncoder encoder(documents);
  RunEncoder runs;
  encoder.reserve(postings);
  if (with_positions) runs.reserve(postings, positions);
  std::vector<int32_t> run_ends = {0};
  for (size_t i = 0; i < lists.size();) {
    std::string_view token = lists[i].token;
    for (; i < lists.size() && lists[i].token == token; ++i) {
      TRY(encoder.add(lists[i].documents, lists[i].frequencies));
      if (with_positions) TRY(runs.add(lists[i].frequencies, lists[i].positions));
    }
    // A token whose documents are all deleted gets no row. It added no runs either, so the ends of
    // positions still match.
    if (!TRY(encoder.end_list())) continue;
    result.tokens.emplace_back(token);
    // There is one run for each posting, so the count so far is where this token's positions end.
    run_ends.push_back(static_cast<int32_t>(runs.count()));
  }
  auto columns = posting_schema(with_positions);
  result.lists = {columns, result.tokens.size(), std::move(encoder).finish()};
  if (with_positions)
    result.lists.columns.push_back(make_list(columns->fields[3]->type, result.tokens.size(),
                                             Buffer::adopt(std::move(run_ends)), std::move(runs).finish()));
  return result;
}

Result<Piece> merge_part(const PostingSource::Load& load, const Documents::Source& source, bool with_positions) {
  auto lists = TRY(load());
  renumber(lists, source);
  ListPart part;
  // Positions can be encoded here, in parallel, as each posting has its own run. Postings are
  // handed on unencoded, because where a block begins depends on the parts before, and ListWriter
  // encodes them one after the other.
  if (with_positions) {
    RunEncoder runs;
    runs.reserve(lists.documents.size(), lists.positions.size());
    TRY(runs.add(lists.frequencies, lists.positions));
    part.positions = std::move(runs).finish();
  }
  part.documents = std::move(lists.documents);
  part.frequencies = std::move(lists.frequencies);
  return part;
}

// Tokens that are merged by one task. A token with too many postings is alone, and merged in parts.
struct Range {
  std::string first;
  bool in_parts = false;
};
std::vector<Range> choose_ranges(std::span<const PostingSourcePtr> sources, uint64_t postings_at_once) {
  std::vector<PostingSource::Sample> samples;
  for (const auto& source : sources) std::ranges::copy(source->samples(), std::back_inserter(samples));
  std::ranges::sort(samples, {}, &PostingSource::Sample::token);
  // The first range begins at the empty string, so together the ranges cover all tokens. Each one
  // ends where the next begins, and the last is open.
  std::vector<Range> ranges = {{""}};
  uint64_t gathered = 0;
  for (size_t i = 0; i < samples.size();) {
    auto token = samples[i].token;
    uint64_t postings = 0;
    // Adds up the samples of different sources that begin with the same token.
    for (; i < samples.size() && samples[i].token == token; ++i) postings += samples[i].postings;
    if (postings > postings_at_once) {
      ranges.push_back({std::string(token), true});
      // The token with a zero byte added is the smallest string after it, so the range before
      // holds this token alone. With a limit of 10000 and samples a: 6000, b: 5000, c: 3000 and d:
      // 20000, ranges begin at the empty string, c, d (in parts) and just after d.
      ranges.push_back({std::string(token) + '\0'});
      gathered = 0;
      continue;
    }
    // Tested before the sample is added, so a range can exceed the limit by its last sample.
    if (gathered >= postings_at_once) {
      ranges.push_back({std::string(token)});
      gathered = 0;
    }
    gathered += postings;
  }
  return ranges;
}

// Starts the tasks of a merge, in the order in which their results are written.
class MergeTasks {
 public:
  MergeTasks(std::span<const PostingSourcePtr> sources, const Documents& documents, bool with_positions,
             uint64_t postings_at_once)
      : sources_(sources),
        documents_(documents),
        with_positions_(with_positions),
        ranges_(choose_ranges(sources, postings_at_once)) {}

  std::optional<Task<Piece>> next() {
    // Parts of a long list go first, then its end mark, then the next range. The writer depends on
    // this order. The tasks keep `this`, so the object must outlive them.
    if (!parts_.empty()) {
      auto [source, load] = std::move(parts_.front());
      parts_.pop_front();
      return Task<Piece>(jobs(), [this, source, load = std::move(load)] {
        return merge_part(load, documents_.sources[source], with_positions_);
      });
    }
    // Wrapped as a finished task, so that it keeps its place behind the parts, which may still be
    // running.
    if (ended_) return Task<Piece>::ready(*std::exchange(ended_, std::nullopt));
    if (next_ == ranges_.size()) return std::nullopt;
    const Range& range = ranges_[next_++];
    TokenRange tokens{range.first, next_ < ranges_.size() ? std::optional(ranges_[next_].first) : std::nullopt};
    if (!range.in_parts)
      return Task<Piece>(jobs(), [this, tokens = std::move(tokens)] {
        return merge_tokens(sources_, documents_, with_positions_, tokens);
      });
    // Sources are taken in order, because ListEncoder::add() needs ascending documents and later
    // sources have the greater numbers.
    for (size_t i = 0; i < sources_.size(); ++i)
      for (auto& load : sources_[i]->loads(tokens)) parts_.emplace_back(i, std::move(load));
    ended_ = ListEnd{range.first};
    // Calls itself once at most, as there is now an end mark to return, even if no source had
    // anything to load.
    return next();
  }

 private:
  std::span<const PostingSourcePtr> sources_;
  const Documents& documents_;
  bool with_positions_;
  std::vector<Range> ranges_;
  size_t next_ = 0;
  // Of a list that is merged in parts.
  std::deque<std::pair<size_t, PostingSource::Load>> parts_;
  std::optional<ListEnd> ended_;
};

// Writes the tokens and posting lists of a partition.
class ListWriter {
 public:
  static Result<ListWriter> create(const IndexFolder& into, const std::string& name, const Documents& documents,
                                   bool with_positions) {
    // Batches as large as a page are written without a copy.
    return ListWriter(
        TRY(into.create(name + "invert.tamber", *posting_schema(with_positions), {.column_cache_bytes = 1 << 20})),
        TRY(into.create(name + "tokens.tamber", *token_schema())), documents, with_positions);
  }

  // Lists and tokens must be written in step, one token for each row, since the id of a token is
  // the row of its list.
  Result<> write(WholeLists piece) {
    TRY(lists_.write(piece.lists));
    return write_tokens(piece.tokens);
  }

  Result<> write(ListPart part) {
    // Lives across calls until the end mark comes, so blocks can span the borders between parts.
    if (!list_) list_.emplace(documents_);
    TRY(list_->add(part.documents, part.frequencies));
    if (!part.positions) return {};
    // Counts runs, one for each posting, and not single positions.
    num_positions_ += part.positions->length;
    if (num_positions_ > INT32_MAX) return fail(kIndexError, "too many positions of one token");
    // The items go to the file right away, ahead of the row that they belong to, so the positions
    // of a long list needn't be in memory together.
    return lists_.write_items("_position", part.positions);
  }

  Result<> write(ListEnd end) {
    // If all postings were dropped, no row is written. The encoder is then still empty and serves
    // the next list.
    if (!list_ || !TRY(list_->end_list())) return {};
    RecordBatch row{posting_schema(with_positions_), 1, std::move(*list_).finish()};
    list_.reset();
    if (with_positions_) {
      // The row says how many items it has, but brings no child array, because write(ListPart) has
      // already written the items.
      std::vector<int32_t> ends = {0, static_cast<int32_t>(std::exchange(num_positions_, 0))};
      auto list = std::make_shared<Array>(*make_empty(row.schema).columns[3]);
      list->length = 1;
      list->values = Buffer::adopt(std::move(ends));
      list->children.clear();
      row.columns.push_back(std::move(list));
    }
    TRY(lists_.write(row));
    return write_tokens({&end.token, 1});
  }

  Result<> finish() {
    TRY(lists_.finish());
    TRY(tokens_.finish());
    return {};
  }

 private:
  ListWriter(FileWriter lists, FileWriter tokens, const Documents& documents, bool with_positions)
      : lists_(std::move(lists)), tokens_(std::move(tokens)), documents_(documents), with_positions_(with_positions) {}

  // Token ids are in sorted order, so posting lists that are read together are stored together.
  Result<> write_tokens(std::span<const std::string> tokens) {
    std::vector<uint32_t> ids(tokens.size());
    // Continues from the tokens written so far: after 500 tokens, the next three get ids 500, 501
    // and 502.
    std::iota(ids.begin(), ids.end(), static_cast<uint32_t>(tokens_.num_rows()));
    BytesBuilder<int32_t> texts(utf8());
    for (const auto& token : tokens) TRY(texts.append(token));
    return tokens_.write(
        {token_schema(), tokens.size(), {std::move(texts).finish(), make_fixed(uint32(), std::move(ids))}});
  }

  FileWriter lists_, tokens_;
  const Documents& documents_;
  bool with_positions_;
  std::optional<ListEncoder> list_;  // that comes in parts
  uint64_t num_positions_ = 0;
};

Result<> write_documents(const Documents& documents, const IndexFolder& into, const std::string& name) {
  constexpr uint32_t kAtOnce = 1 << 18;
  auto file = TRY(into.create(name + "docs.tamber", *document_schema()));
  // The row in this file is the document number, so documents are written in order. 600000 of them
  // make batches of 262144, 262144 and 75712.
  for (uint32_t begin = 0; begin < documents.rows.size();) {
    // Taking the minimum with what is left, rather than with the end, keeps the sum from wrapping
    // around in 32 bits.
    uint32_t end = begin + std::min(kAtOnce, documents.rows.size() - begin);
    std::vector<uint64_t> rows;
    rows.reserve(end - begin);
    documents.rows.translate(std::views::iota(begin, end), [&](uint64_t row) { rows.push_back(row); });
    std::vector<uint32_t> lengths(documents.lengths.begin() + begin, documents.lengths.begin() + end);
    TRY(file.write({document_schema(),
                    end - begin,
                    {make_fixed(uint64(), std::move(rows)), make_fixed(uint32(), std::move(lengths))}}));
    begin = end;
  }
  TRY(file.finish());
  return {};
}

// How many postings each thread merges at a time: as many as the memory budget allows.
uint64_t postings_at_once(bool with_positions, MemoryReservation& memory) {
  constexpr uint64_t kMost = 1 << 19, kLeast = 1 << 12;
  const uint64_t bytes_each = compute_width() * (with_positions ? 48 : 16);
  // Halved until the reservation succeeds. With 8 threads and positions, the first attempt asks
  // for 524288 * 8 * 48 bytes, or 192 MiB. At kLeast the loop stops without asking, so a merge
  // goes ahead in small steps even if memory is short.
  uint64_t postings = kMost;
  while (postings > kLeast && !memory.resize(postings * bytes_each)) postings /= 2;
  return postings;
}

Result<> write_partition(std::span<const PostingSourcePtr> sources, uint64_t id, bool with_positions,
                         const IndexFolder& into, const TaskContext& context) {
  auto name = fmt::format("part_{}_", id);
  auto documents = TRY(Documents::make(sources));
  // Holds the reserved memory until the partition is written.
  MemoryReservation memory(context.memory);
  MergeTasks tasks(sources, documents, with_positions, postings_at_once(with_positions, memory));
  auto writer = TRY(ListWriter::create(into, name, documents, with_positions));
  // Runs tasks ahead, but hands out their results in the order of next(). Declared after `tasks`
  // and `documents`, which the running tasks refer to, so it is destroyed before them.
  LookAhead<Piece> pieces(compute_width(), [&]() -> Result<std::optional<Task<Piece>>> { return tasks.next(); });
  while (auto piece = TRY(pieces.next()))
    TRY(std::visit([&](auto& each) { return writer.write(std::move(each)); }, *piece));
  TRY(writer.finish());
  return write_documents(documents, into, name);
}

}  // namespace

Result<> write_text_index(std::span<const PostingSourcePtr> sources, const TextParams& params, const IndexFolder& into,
                          const TaskContext& context) {
  uint64_t target = kTextPartitionMib.value() << 20;
  if (sources.size() > 1)
    log(LogLevel::Info, log_target::kTextMerger, "merging {} partitions with target size {} MiB", sources.size(),
        target >> 20);
  std::vector<uint64_t> ids;
  for (size_t begin = 0, end = 0; begin < sources.size(); begin = end) {
    // Within a partition, document numbers and offsets into token text have 32 bits.
    uint64_t bytes = 0, documents = 0, text = 0;
    while (end < sources.size()) {
      const auto& source = *sources[end];
      documents += source.rows.size();
      text += source.token_bytes;
      // The first source is taken whatever its size, so each round makes progress. The size is
      // tested without the new source and may exceed the target by one, while documents and text
      // include it, as these limits are hard. With a target of 100 MiB, three sources of 60 MiB
      // become partitions of two and one.
      if (end > begin && (bytes >= target || documents >= UINT32_MAX || text > INT32_MAX)) break;
      // Estimates 8 bytes for each posting.
      bytes += 8 * source.num_postings;
      ++end;
    }
    // Partitions get the ids 0, 1, 2 and so on, which also name their files.
    TRY(write_partition(sources.subspan(begin, end - begin), ids.size(), params.with_position, into, context));
    ids.push_back(ids.size());
  }

  // Written last: the index is complete only with this file.
  auto file = TRY(into.create("metadata.tamber", {}));
  file.add_schema_metadata("params", to_json(params));
  // Without sources the list is "[]", which still makes an index, with no partitions.
  file.add_schema_metadata("partitions", fmt::format("[{}]", fmt::join(ids, ",")));
  TRY(file.finish());
  return {};
}

}  // namespace tamber
