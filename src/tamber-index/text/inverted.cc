#include "tamber-index/text/inverted.h"

#include <fmt/format.h>

#include <mutex>
#include <numeric>
#include <ranges>
#include <set>
#include <unordered_set>

#include "platform/base/log.h"
#include "platform/base/settings.h"
#include "platform/engine/sort.h"
#include "platform/runtime/task.h"
#include "tamber-index/scratch.h"
#include "tamber-index/text/partition.h"
#include "tamber-index/workers.h"

namespace tamber {
namespace {

// -- Searching -----------------------------------------------------------------------------------------------------

const ArrowSchemaPtr& ranked_schema() {
  static const auto* made = new ArrowSchemaPtr(schema({field("_rowid", uint64()), field("_score", float32())}));
  return *made;
}

// The state of one query, which its parallel tasks share.
struct Ranked {
  std::shared_ptr<const TextRanking> ranking;
  std::shared_ptr<const Index> index;  // keeps alive what `partitions` refers to
  std::vector<TextMatches> partitions;
  RowSet allowed;
  uint64_t count = 0;
  bool repeats = false;
  float wand_factor = 1;
  std::atomic<float> floor = 0;
  std::shared_ptr<Counters> counters;

  struct Piece {
    size_t partition;
    uint32_t begin, end;
  };
  Result<RecordBatch> search(std::span<const Piece> pieces) {
    BestRows best(count, floor, repeats, wand_factor);
    uint64_t scored = 0;
    for (const auto& piece : pieces)
      scored += search_documents(partitions[piece.partition], piece.begin, piece.end, allowed.get(), best);
    tamber::count(counters, "index_comparisons", scored);
    std::vector<uint64_t> rows;
    std::vector<float> scores;
    for (const auto& row : best.take()) {
      rows.push_back(row.id);
      scores.push_back(row.score);
    }
    size_t found = rows.size();
    return RecordBatch{
        ranked_schema(), found, {make_fixed(uint64(), std::move(rows)), make_fixed(float32(), std::move(scores))}};
  }
};

class RankedTasks final : public BatchTasks {
 public:
  RankedTasks(std::shared_ptr<Ranked> ranked, std::vector<std::vector<Ranked::Piece>> pieces)
      : ranked_(std::move(ranked)), pieces_(std::move(pieces)) {}

  Result<std::optional<BatchWork>> next() override {
    if (at_ == pieces_.size()) return std::nullopt;
    return BatchWork([ranked = ranked_, pieces = std::move(pieces_[at_++])] { return ranked->search(pieces); });
  }

 private:
  std::shared_ptr<Ranked> ranked_;
  std::vector<std::vector<Ranked::Piece>> pieces_;
  size_t at_ = 0;
};

// Replaces each text by its BM25 score, and drops those that don't match.
class ScoreNode final : public MapNode {
 public:
  ScoreNode(PlanNodePtr input, std::string words, std::shared_ptr<const TextRanking> ranking, TextParams params)
      : MapNode(std::move(input)), words_(std::move(words)), ranking_(std::move(ranking)), params_(std::move(params)) {
    auto fields = input_->schema()->fields;
    fields[0] = field("_score", float32());
    schema_ = platform::schema(std::move(fields));
  }

  std::string describe() const override { return "FlatMatchQuery: query=" + words_; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [ranking = ranking_, params = params_, schema = schema_](RecordBatch batch) -> Result<RecordBatch> {
      TextScorer scorer(ranking, TRY(Tokenizer::make(params)));
      std::vector<float> best(batch.num_rows);
      std::vector<uint64_t> rows(batch.num_rows);
      std::iota(rows.begin(), rows.end(), 0);
      TRY(for_each_text(*batch.columns[0], rows, [&](std::string_view text, uint64_t row) {
        best[row] = std::max(best[row], scorer.score(text));
      }));
      std::vector<uint32_t> matching;
      std::vector<float> scores;
      for (uint32_t row = 0; row < best.size(); ++row)
        if (best[row] > 0) {
          matching.push_back(row);
          scores.push_back(best[row]);
        }
      RecordBatch result{schema, matching.size(), {make_fixed(float32(), std::move(scores))}};
      for (size_t i = 1; i < batch.columns.size(); ++i)
        result.columns.push_back(TRY(take(*batch.columns[i], matching)));
      return result;
    };
  }

 private:
  std::string words_;
  std::shared_ptr<const TextRanking> ranking_;
  TextParams params_;
  ArrowSchemaPtr schema_;
};

class InvertedIndex final : public Index, public std::enable_shared_from_this<InvertedIndex> {
 public:
  InvertedIndex(IndexInfo info, std::vector<TextPartitionPtr> partitions)
      : Index(std::move(info)), partitions_(std::move(partitions)) {
    for (const auto& partition : partitions_) {
      statistics_.documents += partition->statistics().documents;
      statistics_.tokens += partition->statistics().tokens;
    }
    std::map<uint32_t, RoaringBitmap> rows;
    std::vector<uint32_t> offsets;
    uint64_t documents = 0, distinct = 0;
    for (const auto& partition : partitions_) {
      auto& norms = norms_.emplace_back();
      for (uint32_t length : partition->lengths()) norms.push_back(statistics_.length_norm(length));
      auto all = partition->rows();
      documents += all.size();
      for (size_t i = 0; i < all.size();) {
        uint32_t fragment = fragment_of(all[i]);
        for (offsets.clear(); i < all.size() && fragment_of(all[i]) == fragment; ++i)
          offsets.push_back(offset_of(all[i]));
        rows[fragment].insert(offsets);
      }
    }
    for (const auto& [fragment, offsets] : rows) distinct += offsets.size();
    repeats_ = distinct < documents;
  }

  const std::vector<TextPartitionPtr>& partitions() const { return partitions_; }
  const TextParams& params() const { return std::get<TextParams>(info.params); }

  Result<BatchTasksPtr> rank(const RankQuery& query, RowSet allowed, const TaskContext& context) const override {
    const auto* text = std::get_if<TextQuery>(&query);
    if (!text) return fail(kInvalidInput, "a full-text index can't find the nearest vectors");
    auto ranked = std::make_shared<Ranked>();
    auto ranking = TRY(this->ranking(*text));
    ranked->ranking = ranking;
    ranked->index = shared_from_this();
    ranked->allowed = std::move(allowed);
    ranked->count = std::min(text->count, statistics_.documents);
    ranked->repeats = repeats_ && !text->one_text;
    ranked->wand_factor = text->wand_factor;
    ranked->counters = context.counters;
    if (ranking->words.empty()) return std::make_unique<RankedTasks>(ranked, std::vector<std::vector<Ranked::Piece>>());
    TRY(load(*ranked));
    if (repeats_ && text->one_text)
      for (size_t i = 0; i < partitions_.size(); ++i) ranked->partitions[i].rows = last_documents()[i];
    return std::make_unique<RankedTasks>(ranked, pieces(*ranked));
  }

  Result<PlanNodePtr> score(const RankQuery& query, PlanNodePtr rows) const override {
    const auto* text = std::get_if<TextQuery>(&query);
    if (!text) return fail(kInvalidInput, "a full-text index can't find the nearest vectors");
    auto scored = std::make_shared<const ScoreNode>(std::move(rows), text->words, TRY(ranking(*text)), params());
    auto first = text->count < UINT64_MAX ? std::optional(text->count) : std::nullopt;
    return sort_plan(std::move(scored), {{.column = 0, .descending = true, .nulls_first = false}}, first);
  }

  Result<RoaringBitmap> fragments() const override {
    RoaringBitmap fragments;
    for (const auto& partition : partitions_)
      for (uint64_t row : partition->rows())
        if (row != kNoRow) fragments.insert(fragment_of(row));
    return fragments;
  }

  Result<std::string> statistics() const override {
    uint64_t tokens = 0;
    for (const auto& partition : partitions_) tokens += partition->tokens().size();
    return fmt::format(R"({{"num_docs":{},"num_tokens":{},"params":{}}})", statistics_.documents, tokens,
                       to_json(params()));
  }

  Result<> prewarm() const override {
    for (const auto& partition : partitions_) TRY(partition->load_postings());
    return {};
  }

 private:
  // Resolves the words of a query to tokens of this index.
  Result<std::shared_ptr<const TextRanking>> ranking(const TextQuery& query) const {
    auto ranking = std::make_shared<TextRanking>();
    ranking->statistics = statistics_;
    ranking->all = query.all || query.slop;
    ranking->slop = query.slop.value_or(0);
    std::vector<Token> typed;
    bool with_typos = query.max_edits.value_or(0) > 0 && !query.slop;
    if (with_typos)
      split_words(query.words, [&](std::string_view word, uint32_t at) { typed.push_back({std::string(word), at}); });
    else
      typed = TRY(Tokenizer::make(params())).tokens(query.words);

    std::vector<std::vector<std::string>> meant;
    bool complete = true;
    uint64_t room = query.expansions;
    for (const auto& word : typed) {
      if (!with_typos) {
        meant.push_back({word.text});
        continue;
      }
      meant.push_back(similar(word.text, query, std::max<uint64_t>(room, 1), complete));
      room -= std::min<uint64_t>(room, meant.back().size());
    }
    if (with_typos && complete) {
      for (const auto& word : typed) ranking->fuzzy_words.push_back(word.text);
      ranking->max_edits = *query.max_edits;
      ranking->prefix = query.prefix;
    }

    std::set<std::string> tokens;
    for (const auto& word : meant) tokens.insert(word.begin(), word.end());
    for (const auto& token : tokens) {
      uint64_t documents = 0;
      for (const auto& partition : partitions_)
        if (auto place = partition->tokens().find(token)) documents += partition->count(partition->tokens().id(*place));
      ranking->terms.push_back({token, documents, statistics_.idf(std::max<uint64_t>(documents, 1))});
    }
    std::ranges::stable_sort(ranking->terms, {}, &TextRanking::Term::documents);
    std::unordered_map<std::string_view, uint32_t> numbers;
    for (const auto& term : ranking->terms) numbers.emplace(term.token, static_cast<uint32_t>(numbers.size()));
    auto term_of = [&](const std::string& token) { return numbers.at(token); };
    for (const auto& word : meant) {
      auto& terms = ranking->words.emplace_back();
      for (const auto& token : word) terms.push_back(term_of(token));
      std::ranges::sort(terms);
    }
    if (query.slop)
      for (const auto& word : typed) ranking->phrase.push_back({term_of(word.text), word.position});
    return ranking;
  }

  // Fuzzy expansion: up to `most` tokens within the edit distance of a word. The word itself comes first if it is a
  // token. Clears `complete` if there are more.
  std::vector<std::string> similar(const std::string& word, const TextQuery& query, uint64_t most,
                                   bool& complete) const {
    std::set<std::string> found;
    bool exact = false;
    for (const auto& partition : partitions_) {
      exact |= partition->tokens().find(word).has_value();
      FuzzyMatcher matcher(word, *query.max_edits, query.prefix);
      for (size_t place : matcher.find(partition->tokens(), most + 1)) found.emplace(partition->tokens()[place]);
    }
    found.erase(word);
    std::vector<std::string> result;
    if (exact) result.push_back(word);
    for (const auto& token : found) {
      if (result.size() == most) {
        complete = false;
        break;
      }
      result.push_back(token);
    }
    return result;
  }

  // Loads the posting lists of all terms, several at a time.
  Result<> load(Ranked& ranked) const {
    const auto& terms = ranked.ranking->terms;
    bool phrase = !ranked.ranking->phrase.empty();
    struct Place {
      size_t partition, term;
      uint32_t token;
    };
    std::vector<Place> places;
    for (size_t i = 0; i < partitions_.size(); ++i) {
      const auto& partition = *partitions_[i];
      auto& matches = ranked.partitions.emplace_back();
      matches.ranking = ranked.ranking.get();
      matches.rows = partition.rows();
      matches.length_norms = norms_[i];
      matches.lists.resize(terms.size());
      matches.positions.resize(terms.size());
      matches.bounds.resize(terms.size());
      std::vector<bool> found(terms.size());
      size_t before = places.size();
      for (size_t term = 0; term < terms.size(); ++term)
        if (auto place = partition.tokens().find(terms[term].token)) {
          uint32_t token = partition.tokens().id(*place);
          matches.bounds[term] = partition.bound(token, statistics_, terms[term].idf);
          if (partition.count(token) == 0) continue;
          places.push_back({i, term, token});
          found[term] = true;
        }
      // If a required word is missing, no document of the partition matches.
      auto has = [&](const auto& word) {
        return std::ranges::any_of(word, [&](uint32_t term) { return found[term]; });
      };
      if (ranked.ranking->all && !std::ranges::all_of(ranked.ranking->words, has)) places.resize(before);
    }
    auto load_one = [&](const Place& place) -> Result<> {
      const auto& partition = *partitions_[place.partition];
      auto& matches = ranked.partitions[place.partition];
      matches.lists[place.term] = TRY(partition.postings(place.token));
      if (phrase) matches.positions[place.term] = TRY(partition.positions(place.token));
      return {};
    };
    size_t next = 0;
    LookAhead<bool> loads(8, [&]() -> Result<std::optional<Task<bool>>> {
      if (next == places.size()) return std::nullopt;
      const auto& place = places[next++];
      bool known = partitions_[place.partition]->has_postings(place.token);
      count(ranked.counters, "parts_loaded", !known);
      if (known && !phrase) {
        TRY(load_one(place));
        return Task<bool>::ready(true);
      }
      return Task<bool>(jobs(), [&]() -> Result<bool> {
        TRY(load_one(place));
        return true;
      });
    });
    while (TRY(loads.next())) {
    }
    return {};
  }

  // Splits the documents into ranges, so that long searches use all cores.
  std::vector<std::vector<Ranked::Piece>> pieces(const Ranked& ranked) const {
    constexpr uint64_t kPostings = 1 << 17;
    std::vector<std::vector<Ranked::Piece>> pieces;
    if (ranked.repeats) pieces.emplace_back();
    for (size_t i = 0; i < partitions_.size(); ++i) {
      uint64_t postings = 0, documents = partitions_[i]->rows().size();
      for (const auto& list : ranked.partitions[i].lists) postings += list ? list->length : 0;
      if (postings == 0) continue;
      uint64_t step = ranked.repeats ? documents : documents / (postings / kPostings + 1) + 1;
      for (uint64_t begin = 0; begin < documents; begin += step) {
        Ranked::Piece piece{i, static_cast<uint32_t>(begin), static_cast<uint32_t>(std::min(begin + step, documents))};
        // All documents of a row must be scored by the same task, which counts the row once.
        if (ranked.repeats)
          pieces[0].push_back(piece);
        else
          pieces.push_back({piece});
      }
    }
    return pieces;
  }

  // The rows of all partitions, with kNoRow for outdated documents: some programs leave the old text in the index when
  // they update a row, so only the last document of a row counts.
  const std::vector<std::vector<uint64_t>>& last_documents() const {
    std::call_once(once_, [&] {
      std::unordered_set<uint64_t> seen;
      for (const auto& partition : partitions_)
        last_documents_.emplace_back(partition->rows().begin(), partition->rows().end());
      for (auto& rows : last_documents_ | std::views::reverse)
        for (uint64_t& row : rows | std::views::reverse)
          if (!seen.insert(row).second) row = kNoRow;
    });
    return last_documents_;
  }

  std::vector<TextPartitionPtr> partitions_;
  TextStatistics statistics_;
  std::vector<std::vector<float>> norms_;  // by partition and document
  bool repeats_ = false;                   // some rows have several documents
  mutable std::once_flag once_;
  mutable std::vector<std::vector<uint64_t>> last_documents_;
};

// -- Building ------------------------------------------------------------------------------------------------------

// Memory budget of a build, for all threads together.
constexpr uint64_t kMemory = uint64_t(1) << 30;

// Builds in-memory postings on all cores. Spills to `scratch`, created on demand, when memory runs out.
Result<std::vector<TextSource>> build_sources(const PlanNode& rows, const TextParams& params,
                                              const TaskContext& context, std::optional<ScratchFolder>& scratch) {
  size_t width = compute_width();
  log(LogLevel::Info, log_target::kTextBuilder, "indexing FTS with {} workers", width);
  uint64_t own = std::min(kTextWorkerMib.value() << 20, kMemory / width);
  std::vector<TextSource> sources;
  uint64_t next_scratch = 0;
  std::mutex mutex;  // of all these

  auto keep = [&](PostingBuilder built, bool in_memory) -> Result<> {
    if (built.num_documents() == 0) return {};
    uint64_t bytes = built.memory();
    auto source = TRY(std::move(built).finish());
    if (in_memory) {
      std::lock_guard lock(mutex);
      sources.push_back(std::move(source));
      return {};
    }
    log(LogLevel::Info, log_target::kTextBuilder, "flushing posting lists, estimated size: {} MiB", bytes >> 20);
    std::unique_lock lock(mutex);
    if (!scratch) scratch.emplace(TRY(ScratchFolder::create(context)));
    uint64_t id = next_scratch++;
    auto folder = TRY(scratch->folder("text"));
    lock.unlock();
    TRY(write_partition({&source, 1}, id, params.with_position, folder));
    source = source_of(TRY(TextPartition::open(folder, id)));
    lock.lock();
    sources.push_back(std::move(source));
    return {};
  };
  TRY(run_workers(rows, context, [&](const NextBatch& next) -> Result<> {
    auto make = [&]() -> Result<PostingBuilder> {
      return PostingBuilder(TRY(Tokenizer::make(params)), params.with_position);
    };
    auto builder = TRY(make());
    MemoryReservation memory(context);
    while (auto batch = TRY(next())) {
      TRY(for_each_text(*batch->columns[0], batch->column<uint64_t>(1),
                        [&](std::string_view text, uint64_t row) { builder.add(text, row); }));
      if (builder.memory() < own && memory.grow_to(builder.memory())) continue;
      TRY(keep(std::exchange(builder, TRY(make())), false));
      memory.clear();
    }
    return keep(std::move(builder), true);
  }));
  return sources;
}

// -- Reading -------------------------------------------------------------------------------------------------------

struct Description {
  TextParams params = {};
  std::optional<std::vector<uint64_t>> partitions = {};  // nullopt: the legacy layout with a single partition
};

Result<Description> read_description(const IndexFolder& folder) {
  auto metadata = folder.open("metadata.tamber");
  if (!metadata) {
    // Only a missing file means the legacy layout; other errors are errors.
    if (!metadata.error().is(kNotFound)) return std::unexpected(metadata.error());
    auto tokens = TRY(folder.open("tokens.tamber"));
    const auto& keys = tokens.metadata()->schema.metadata;
    auto stored = keys.find("tokenizer");
    return Description{stored == keys.end() ? TextParams() : TRY(parse_text_params(stored->second))};
  }
  const auto& keys = metadata->metadata()->schema.metadata;
  auto key = [&](std::string_view name) -> Result<std::string_view> {
    auto found = keys.find(name);
    if (found == keys.end()) return fail(kIndexError, fmt::format("{} not found in metadata", name));
    return found->second;
  };
  Description description{TRY(parse_text_params(TRY(key("params"))))};
  description.partitions = TRY(parse_numbers<uint64_t>(TRY(key("partitions"))));
  return description;
}

}  // namespace

Result<> build_inverted(const IndexedRows& rows, const IndexParams& params, const IndexFolder& into,
                        const TaskContext& context) {
  const auto* given = std::get_if<TextParams>(&params);
  auto text_params = given ? *given : TextParams();
  TRY(Tokenizer::make(text_params));
  std::optional<ScratchFolder> scratch;
  auto sources = TRY(build_sources(*rows.rows, text_params, context, scratch));
  return write_text_index(std::move(sources), text_params, into);
}

Result<IndexPtr> open_inverted(const IndexFolder& folder) {
  auto [params, ids] = TRY(read_description(folder));
  std::vector<TextPartitionPtr> partitions;
  if (ids) {
    LookAhead<TextPartitionPtr> opening(
        folder.store->traits().at_once,
        [&folder, &ids = *ids, next = size_t(0)]() mutable -> Result<std::optional<Task<TextPartitionPtr>>> {
          if (next == ids.size()) return std::nullopt;
          return Task<TextPartitionPtr>(jobs(),
                                        [&folder, id = ids[next++]] { return TextPartition::open(folder, id); });
        });
    while (auto partition = TRY(opening.next())) partitions.push_back(std::move(*partition));
  } else {
    log_warning(log_target::kTextIndex, "loading legacy FTS index");
    partitions.push_back(TRY(TextPartition::open_legacy(folder)));
  }
  TRY(Tokenizer::make(params));

  IndexInfo info{.type = "Inverted", .params = params};
  for (const auto& partition : partitions) info.memory += partition->memory() + 4 * partition->rows().size();
  return std::make_shared<const InvertedIndex>(std::move(info), std::move(partitions));
}

Result<IndexParams> inverted_params(const IndexFolder& folder) { return TRY(read_description(folder)).params; }

Result<bool> rewrite_inverted(std::span<const IndexPart> parts, const IndexedRows* added, const IndexFolder& into,
                              const TaskContext& context) {
  const auto& first = static_cast<const InvertedIndex&>(*parts[0].index);
  std::vector<TextSource> sources;
  for (const auto& part : parts)
    for (const auto& partition : static_cast<const InvertedIndex&>(*part.index).partitions()) {
      if (partition->is_legacy() || partition->has_positions() < first.params().with_position) return false;
      auto& source = sources.emplace_back(source_of(partition));
      for (uint64_t& row : source.rows) row = part.moves->now(row);
    }
  std::optional<ScratchFolder> scratch;
  if (added)
    for (auto& source : TRY(build_sources(*added->rows, first.params(), context, scratch)))
      sources.push_back(std::move(source));
  TRY(write_text_index(std::move(sources), first.params(), into));
  return true;
}

}  // namespace tamber
