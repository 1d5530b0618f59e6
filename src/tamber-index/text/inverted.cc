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
#include "tamber-index/text/partition.h"
#include "tamber-index/text/posting_builder.h"

namespace tamber {
namespace {

// -- Searching -----------------------------------------------------------------------------------------------------

const ArrowSchemaPtr& ranked_schema() {
  static const auto* made = new ArrowSchemaPtr(schema({field("_rowid", uint64()), field("_score", float32())}));
  return *made;
}

// The state of one query, which its parallel tasks share.
struct Ranked {
  TextNode query;
  std::vector<std::shared_ptr<const TextRanking>> rankings;  // by leaf
  std::shared_ptr<const Index> index;                        // keeps alive what `partitions` refers to
  std::vector<SearchedPartition> partitions;
  RowSet allowed;
  uint64_t count = 0;
  bool repeats = false;
  float wand_factor = 1;
  RowMovesPtr moves;
  std::atomic<float> floor = 0;
  std::shared_ptr<Counters> counters;

  struct Piece {
    size_t partition;
    uint32_t begin, end;
  };
  Result<RecordBatch> search(std::span<const Piece> pieces) {
    BestRows best(count, floor, repeats, wand_factor, moves.get());
    uint64_t scored = 0;
    for (const auto& piece : pieces)
      scored += TRY(search_documents(query, partitions[piece.partition], piece.begin, piece.end, allowed.get(), best));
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
    ranked->query = TRY(add_leaves(*text, ranked->rankings));
    ranked->index = shared_from_this();
    ranked->allowed = std::move(allowed);
    ranked->count = std::min(text->count, statistics_.documents);
    ranked->repeats = repeats_ && !text->one_text;
    ranked->wand_factor = text->wand_factor;
    ranked->moves = text->moves;
    ranked->counters = context.counters;
    if (text->is_boolean()) {
      if (repeats_ && !text->one_text) return fail(kNotSupported, "a boolean query for rows with several texts");
      ranked->floor = std::numeric_limits<float>::lowest();  // negative boosts may lead to such scores
    }
    TRY(load(*ranked));
    if (repeats_ && text->one_text)
      for (size_t i = 0; i < partitions_.size(); ++i) ranked->partitions[i].rows = last_documents()[i];
    return std::make_unique<RankedTasks>(ranked, pieces(*ranked));
  }

  Result<PlanNodePtr> score(const RankQuery& query, PlanNodePtr rows) const override {
    const auto* text = std::get_if<TextQuery>(&query);
    if (!text) return fail(kInvalidInput, "a full-text index can't find the nearest vectors");
    if (text->is_boolean()) return fail(kNotSupported, "scoring texts one by one for a boolean query");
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
  // Adds the rankings of all matches and phrases in a query, from left to right.
  Result<TextNode> add_leaves(const TextQuery& query, std::vector<std::shared_ptr<const TextRanking>>& leaves) const {
    TextNode node;
    if (!query.is_boolean()) {
      node.leaf = leaves.size();
      leaves.push_back(TRY(ranking(query)));
      return node;
    }
    auto add = [&](const std::vector<TextQuery>& from, std::vector<TextNode>& into) -> Result<> {
      for (const auto& part : from) {
        into.push_back(TRY(add_leaves(part, leaves)));
        into.back().boost = part.boost;
      }
      return {};
    };
    TRY(add(query.must, node.must));
    TRY(add(query.should, node.should));
    TRY(add(query.must_not, node.must_not));
    return node;
  }

  // Resolves the words of a query to tokens of this index.
  Result<std::shared_ptr<const TextRanking>> ranking(const TextQuery& query) const {
    auto ranking = std::make_shared<TextRanking>();
    ranking->statistics = statistics_;
    ranking->all = query.all || query.slop;
    ranking->slop = query.slop.value_or(0);
    const std::vector<Token> typed = TRY(Tokenizer::make(params())).tokens(query.words);
    const bool with_typos = query.max_edits.value_or(0) > 0 && !query.slop;

    const uint64_t room = std::clamp<uint64_t>(query.expansions, 1, UINT32_MAX);
    std::vector<std::vector<std::string>> meant;
    size_t longest = 0;
    bool complete = true;
    for (const auto& word : typed) {
      meant.push_back(with_typos ? similar(word.text, query, room, complete) : std::vector{word.text});
      longest = std::max(longest, meant.back().size());
    }
    // If there are too many tokens, the longest lists lose their last ones. Each word keeps its nearest token.
    std::set<std::string> tokens;
    for (size_t i = 0; i < longest; ++i)
      for (auto& word : meant) {
        if (i >= word.size()) continue;
        if (i == 0 || tokens.size() < room || tokens.contains(word[i])) {
          tokens.insert(word[i]);
        } else {
          word.resize(i);
          complete = false;
        }
      }
    if (with_typos && complete) {
      for (const auto& word : typed) ranking->fuzzy_words.push_back(word.text);
      ranking->max_edits = *query.max_edits;
      ranking->prefix = query.prefix;
    }
    if (!complete)  // rows that came later may have a typed word that the index doesn't have
      for (size_t i = 0; i < typed.size(); ++i)
        if (!std::ranges::count(meant[i], typed[i].text)) {
          meant[i].push_back(typed[i].text);
          tokens.insert(typed[i].text);
        }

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

  // Fuzzy expansion: up to `most` tokens within the edit distance of a word, the word itself and the nearest first.
  // Clears `complete` if there are more.
  std::vector<std::string> similar(const std::string& word, const TextQuery& query, uint64_t most,
                                   bool& complete) const {
    std::vector<std::string> result;
    std::set<std::string> known;
    for (uint32_t max_edits : std::set<uint32_t>{0, 1, std::min(2u, *query.max_edits), *query.max_edits}) {
      std::set<std::string> similar_tokens;
      for (const auto& partition : partitions_) {
        FuzzyMatcher matcher(word, max_edits, query.prefix);
        for (size_t place : matcher.find(partition->tokens(), most + 1))
          similar_tokens.emplace(partition->tokens()[place]);
      }
      for (const auto& token : similar_tokens) {
        if (!known.insert(token).second) continue;
        if (result.size() == most) {
          complete = false;
          return result;
        }
        result.push_back(token);
      }
    }
    return result;
  }

  // The lists that a leaf of the query needs of a partition. They are added to `places`, to be loaded.
  struct Place {
    size_t partition, leaf, term;
    uint32_t token;
  };
  TextMatches find_lists(const TextRanking& ranking, size_t partition_number, size_t leaf,
                         std::vector<Place>& places) const {
    const auto& partition = *partitions_[partition_number];
    const auto& terms = ranking.terms;
    TextMatches matches{.ranking = &ranking, .lists = {}, .bounds = {}, .positions = {}};
    matches.lists.resize(terms.size());
    matches.bounds.resize(terms.size());
    std::vector<bool> occurs(terms.size());
    std::vector<uint32_t> tokens(terms.size());
    size_t before = places.size();
    for (size_t term = 0; term < terms.size(); ++term) {
      auto place = partition.tokens().find(terms[term].token);
      if (!place) continue;
      tokens[term] = partition.tokens().id(*place);
      matches.bounds[term] = partition.bound(tokens[term], statistics_, terms[term].idf);
      if (partition.count(tokens[term]) == 0) continue;
      places.push_back({partition_number, leaf, term, tokens[term]});
      occurs[term] = true;
    }
    // If a required word is missing, no document of the partition matches.
    auto has = [&](const auto& word) { return std::ranges::any_of(word, [&](uint32_t term) { return occurs[term]; }); };
    if (ranking.all && !std::ranges::all_of(ranking.words, has)) places.resize(before);
    matches.positions = [&partition, tokens = std::move(tokens)](uint32_t term, uint32_t posting) {
      return partition.positions(tokens[term], posting);
    };
    return matches;
  }

  // Loads the posting lists of all terms, several at a time.
  Result<> load(Ranked& ranked) const {
    std::vector<Place> places;
    for (size_t i = 0; i < partitions_.size(); ++i) {
      auto& partition = ranked.partitions.emplace_back();
      partition.rows = partitions_[i]->rows();
      partition.length_norms = norms_[i];
      for (size_t leaf = 0; leaf < ranked.rankings.size(); ++leaf)
        partition.leaves.push_back(find_lists(*ranked.rankings[leaf], i, leaf, places));
    }
    auto load_one = [&](const Place& place) -> Result<> {
      const auto& partition = *partitions_[place.partition];
      auto& matches = ranked.partitions[place.partition].leaves[place.leaf];
      matches.lists[place.term] = TRY(partition.postings(place.token));
      // Searches read the later parts of long lists when they need them.
      if (!matches.ranking->phrase.empty()) TRY(partition.positions(place.token, 0));
      return {};
    };
    size_t next = 0;
    LookAhead<bool> loads(8, [&]() -> Result<std::optional<Task<bool>>> {
      if (next == places.size()) return std::nullopt;
      const auto& place = places[next++];
      bool is_loaded = partitions_[place.partition]->has_postings(place.token);
      count(ranked.counters, "parts_loaded", !is_loaded);
      if (is_loaded && ranked.rankings[place.leaf]->phrase.empty()) {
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
      for (const auto& leaf : ranked.partitions[i].leaves)
        for (const auto& list : leaf.lists) postings += list ? list->length : 0;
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

Result<PostingRuns> tokenize(const PlanNode& rows, const TextParams& params, const TaskContext& context) {
  log(LogLevel::Info, log_target::kTextBuilder, "indexing FTS with {} workers", compute_width());
  return build_runs(rows, context, kTextWorkerMib.value() << 20, [&]() -> Result<std::unique_ptr<RunBuilder>> {
    return std::make_unique<PostingBuilder>(TRY(Tokenizer::make(params)), params.with_position);
  });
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
  auto runs = TRY(tokenize(*rows.rows, text_params, context));
  return write_text_index(runs.sources, text_params, into, context);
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
  std::vector<PostingSourcePtr> sources;
  for (const auto& part : parts)
    for (const auto& partition : static_cast<const InvertedIndex&>(*part.index).partitions()) {
      if (partition->is_legacy() || partition->has_positions() < first.params().with_position) return false;
      sources.push_back(source_of(partition, *part.moves));
    }
  auto runs = added ? TRY(tokenize(*added->rows, first.params(), context)) : PostingRuns();
  std::ranges::move(runs.sources, std::back_inserter(sources));
  TRY(write_text_index(sources, first.params(), into, context));
  return true;
}

}  // namespace tamber
