#include <fmt/format.h>

#include <numeric>

#include "platform/base/log.h"
#include "platform/base/settings.h"
#include "platform/runtime/task.h"
#include "tamber-core/row_moves.h"
#include "tamber-index/text/partition.h"

namespace tamber {
namespace {

constexpr uint32_t kGone = UINT32_MAX;
// The number of postings that each thread merges at a time.
constexpr uint64_t kPostingsAtOnce = 1 << 19;

ArrowSchemaPtr posting_schema(bool with_positions) {
  auto blocks = list(item_field(large_binary()));
  std::vector<ArrowFieldPtr> fields = {field("_posting", blocks, false), field("_max_score", float32(), false),
                                       field("_length", uint32(), false)};
  if (with_positions) fields.push_back(field("_position", list(item_field(blocks)), false));
  return schema(std::move(fields));
}

// The live documents of several sources, renumbered.
struct Documents {
  std::vector<uint64_t> rows;
  std::vector<uint32_t> lengths;
  std::vector<std::vector<uint32_t>> numbers;  // by source and old number; kGone for deleted documents
  uint64_t num_tokens = 0;

  explicit Documents(std::span<const TextSource> sources) {
    for (const auto& source : sources) {
      auto& of_source = numbers.emplace_back(source.rows.size(), kGone);
      for (size_t i = 0; i < source.rows.size(); ++i) {
        if (source.rows[i] == kNoRow) continue;
        of_source[i] = static_cast<uint32_t>(rows.size());
        rows.push_back(source.rows[i]);
        lengths.push_back(source.lengths[i]);
        num_tokens += source.lengths[i];
      }
    }
  }
};

// Encoded tokens and posting lists, ready to be written.
struct EncodedTokens {
  std::vector<std::string> tokens;
  RecordBatch lists;
};

// Encodes posting lists, one at a time.
class ListEncoder {
 public:
  ListEncoder(const Documents& documents, bool with_positions)
      : documents_(documents), with_positions_(with_positions) {}

  // Reserves memory up front: a growing buffer would cause page faults again and again.
  void reserve(size_t postings, size_t positions) {
    blocks_.bytes().reserve(2 * postings);
    if (!with_positions_) return;
    runs_.bytes().reserve(4 * (postings + positions));
    run_ends_.reserve(postings + 1);
  }

  Result<> add(const TokenPostings& list) {
    size_t count = list.documents.size();
    float average = static_cast<float>(documents_.num_tokens) / static_cast<float>(documents_.rows.size());
    float weight = stored_idf(documents_.rows.size(), count) * 2.2f;
    float best = std::numeric_limits<float>::lowest();
    for (size_t i = 0; i < count; i += kPostingBlock) {
      auto some = std::span(list.documents).subspan(i, std::min(kPostingBlock, count - i));
      float most = std::numeric_limits<float>::lowest();
      for (size_t k = 0; k < some.size(); ++k) {
        auto frequency = static_cast<float>(list.frequencies[i + k]);
        auto length = static_cast<float>(documents_.lengths[some[k]]);
        most = std::max(most, frequency / ((length * 0.75f / average + 0.25f) * 1.2f + frequency));
      }
      append_block(blocks_.bytes(), weight * most, some, std::span(list.frequencies).subspan(i, some.size()));
      TRY(blocks_.close(true));
      best = std::max(best, weight * most);
    }
    block_ends_.push_back(static_cast<int32_t>(blocks_.length()));
    scores_.push_back(best);
    lengths_.push_back(static_cast<uint32_t>(count));
    if (!with_positions_) return {};
    std::span<const uint32_t> positions = list.positions;
    for (uint32_t frequency : list.frequencies) {
      TRY(append_positions(runs_, positions.first(frequency)));
      positions = positions.subspan(frequency);
      if (runs_.length() > INT32_MAX) return fail(kIndexError, "too many positions of one token");
      run_ends_.push_back(static_cast<int32_t>(runs_.length()));
    }
    document_ends_.push_back(static_cast<int32_t>(run_ends_.size() - 1));
    return {};
  }

  RecordBatch finish() && {
    auto columns = posting_schema(with_positions_);
    size_t count = lengths_.size();
    RecordBatch batch{columns, count, {}};
    batch.columns.push_back(
        make_list(columns->fields[0]->type, count, Buffer::adopt(std::move(block_ends_)), std::move(blocks_).finish()));
    batch.columns.push_back(make_fixed(float32(), std::move(scores_)));
    batch.columns.push_back(make_fixed(uint32(), std::move(lengths_)));
    if (with_positions_) {
      const auto& type = columns->fields[3]->type;
      size_t documents = run_ends_.size() - 1;
      auto runs =
          make_list(type->item()->type, documents, Buffer::adopt(std::move(run_ends_)), std::move(runs_).finish());
      batch.columns.push_back(make_list(type, count, Buffer::adopt(std::move(document_ends_)), std::move(runs)));
    }
    return batch;
  }

 private:
  const Documents& documents_;
  bool with_positions_;
  BytesBuilder<int64_t> blocks_{large_binary()}, runs_{large_binary()};
  std::vector<int32_t> block_ends_ = {0}, run_ends_ = {0}, document_ends_ = {0};
  std::vector<float> scores_;
  std::vector<uint32_t> lengths_;
};

// Merges the posting lists of the tokens in [first, last) of all sources.
Result<EncodedTokens> merge(std::span<const TextSource> sources, const Documents& documents, bool with_positions,
                            const std::string& first, const std::optional<std::string>& last) {
  struct Part {
    const TextSource* source;
    const std::vector<uint32_t>* numbers;
    size_t begin, end, at;
    TokenPostings postings;
    size_t positions = 0;  // number of positions read so far
  };
  std::vector<Part> parts;
  for (size_t i = 0; i < sources.size(); ++i) {
    const auto& tokens = sources[i].tokens;
    size_t begin = tokens.lower_bound(first), end = last ? tokens.lower_bound(*last) : tokens.size();
    if (begin < end)
      parts.push_back({&sources[i], &documents.numbers[i], begin, end, begin, TRY(sources[i].read(begin, end))});
  }

  EncodedTokens result;
  ListEncoder encoder(documents, with_positions);
  size_t postings = 0, positions = 0;
  for (const auto& part : parts) {
    postings += part.postings.documents.size();
    positions += part.postings.positions.size();
  }
  encoder.reserve(postings, positions);
  TokenPostings list;
  while (true) {
    std::optional<std::string_view> next;
    for (const auto& part : parts)
      if (part.at < part.end && (!next || part.source->tokens[part.at] < *next)) next = part.source->tokens[part.at];
    if (!next) break;
    list.documents.clear();
    list.frequencies.clear();
    list.positions.clear();
    // The documents of each source are numbered after those of the previous one, so the list stays sorted.
    for (auto& part : parts) {
      if (part.at == part.end || part.source->tokens[part.at] != *next) continue;
      const auto& from = part.postings;
      size_t token = part.at - part.begin;
      for (uint64_t i = from.starts[token]; i < from.starts[token + 1]; ++i) {
        uint32_t document = (*part.numbers)[from.documents[i]], frequency = from.frequencies[i];
        if (document != kGone) {
          list.documents.push_back(document);
          list.frequencies.push_back(frequency);
          if (with_positions) {
            list.positions.append({from.positions.data() + part.positions, frequency});
          }
        }
        if (with_positions) part.positions += frequency;
      }
    }
    if (!list.documents.empty()) {
      result.tokens.emplace_back(*next);
      TRY(encoder.add(list));
    }
    for (auto& part : parts)
      if (part.at < part.end && part.source->tokens[part.at] == *next) ++part.at;
  }
  result.lists = std::move(encoder).finish();
  return result;
}

// Tokens at which to split the dictionary into ranges of about kPostingsAtOnce postings. They are taken from the
// largest source, as a sample of all.
std::vector<std::string> choose_splits(std::span<const TextSource> sources) {
  uint64_t all = 0, most = 0;
  const TextSource* largest = nullptr;
  for (const auto& source : sources) {
    uint64_t postings = std::accumulate(source.counts.begin(), source.counts.end(), uint64_t(0));
    all += postings;
    if (!largest || postings > most) largest = &source, most = postings;
  }
  std::vector<std::string> splits = {""};
  uint64_t at_once = most ? std::max<uint64_t>(1, kPostingsAtOnce * (double(most) / all)) : 1, gathered = 0;
  for (size_t i = 0; largest && i < largest->tokens.size(); ++i) {
    if (gathered >= at_once) {
      splits.emplace_back(largest->tokens[i]);
      gathered = 0;
    }
    gathered += largest->counts[largest->tokens.id(i)];
  }
  return splits;
}

Result<> write_file(const IndexFolder& into, std::string_view name, const RecordBatch& batch) {
  auto file = TRY(into.create(name, *batch.schema));
  TRY(file.write(batch));
  TRY(file.finish());
  return {};
}

}  // namespace

Result<> write_partition(std::span<const TextSource> sources, uint64_t id, bool with_positions,
                         const IndexFolder& into) {
  auto name = fmt::format("part_{}_", id);
  Documents documents(sources);
  auto splits = choose_splits(sources);
  size_t next = 0;
  LookAhead<EncodedTokens> pieces(compute_width(), [&]() -> Result<std::optional<Task<EncodedTokens>>> {
    if (next == splits.size()) return std::nullopt;
    size_t piece = next++;
    return Task<EncodedTokens>(jobs(), [&, piece] {
      return merge(sources, documents, with_positions, splits[piece],
                   piece + 1 < splits.size() ? std::optional(splits[piece + 1]) : std::nullopt);
    });
  });

  // Batches as large as a page are written without a copy.
  auto lists =
      TRY(into.create(name + "invert.tamber", *posting_schema(with_positions), {.column_cache_bytes = 1 << 20}));
  BytesBuilder<int32_t> tokens(utf8());
  while (auto piece = TRY(pieces.next())) {
    for (const auto& token : piece->tokens) TRY(tokens.append(token));
    TRY(lists.write(piece->lists));
  }
  TRY(lists.finish());

  // Token ids are in sorted order, so posting lists that are read together are stored together.
  std::vector<uint32_t> ids(tokens.length());
  std::iota(ids.begin(), ids.end(), 0);
  size_t num_tokens = ids.size(), num_documents = documents.rows.size();
  TRY(write_file(into, name + "tokens.tamber",
                 {schema({field("_token", utf8(), false), field("_token_id", uint32(), false)}),
                  num_tokens,
                  {std::move(tokens).finish(), make_fixed(uint32(), std::move(ids))}}));
  return write_file(
      into, name + "docs.tamber",
      {schema({field("_rowid", uint64(), false), field("_num_tokens", uint32(), false)}),
       num_documents,
       {make_fixed(uint64(), std::move(documents.rows)), make_fixed(uint32(), std::move(documents.lengths))}});
}

Result<> write_text_index(std::vector<TextSource> sources, const TextParams& params, const IndexFolder& into) {
  uint64_t target = kTextPartitionMib.value() << 20;
  if (sources.size() > 1)
    log(LogLevel::Info, log_target::kTextMerger, "merging {} partitions with target size {} MiB", sources.size(),
        target >> 20);
  std::vector<uint64_t> ids;
  for (size_t begin = 0, end = 0; begin < sources.size(); begin = end) {
    // Within a partition, document numbers and offsets into token text have 32 bits.
    uint64_t bytes = 0, documents = 0, text = 0;
    while (end < sources.size()) {
      const auto& source = sources[end];
      documents += source.rows.size();
      text += source.tokens.memory();
      if (end > begin && (bytes >= target || documents >= UINT32_MAX || text > INT32_MAX)) break;
      bytes += 8 * std::accumulate(source.counts.begin(), source.counts.end(), uint64_t(0));
      ++end;
    }
    TRY(write_partition(std::span(sources).subspan(begin, end - begin), ids.size(), params.with_position, into));
    ids.push_back(ids.size());
  }

  // Written last: the index is complete only with this file.
  auto file = TRY(into.create("metadata.tamber", {}));
  file.add_schema_metadata("params", to_json(params));
  file.add_schema_metadata("partitions", fmt::format("[{}]", fmt::join(ids, ",")));
  TRY(file.finish());
  return {};
}

}  // namespace tamber
