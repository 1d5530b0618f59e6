#include "tamber-index/text/partition.h"

#include <fmt/format.h>

#include <numeric>

#include "tamber-core/row_moves.h"

namespace tamber {
namespace {

std::unexpected<Error> damaged(std::string_view what) {
  return fail(kIndexError, fmt::format("a full-text index with damaged {}", what));
}

// Returns a required column without nulls.
Result<const Array*> column(const RecordBatch& batch, std::string_view name, TypeId type) {
  const auto* array = batch.find(name);
  if (!array || array->type->id != type || array->null_count()) return damaged(name);
  return array;
}

template <class T>
Result<std::vector<T>> numbers(const RecordBatch& batch, std::string_view name, TypeId type) {
  auto values = TRY(column(batch, name, type))->template as<T>();
  return std::vector<T>(values.begin(), values.end());
}

// Validates the blocks of a posting list, and copies them out of the batch.
Result<PostingList> check_list(const Array& blocks, size_t first, size_t last, uint32_t length, size_t documents) {
  if (length == 0) return PostingList();  // whatever is stored
  if (last - first != (length + kPostingBlock - 1) / kPostingBlock || blocks.type->id != TypeId::LargeBinary)
    return damaged("posting lists");
  PostingList list{length, {}, {}};
  TextColumn<int64_t> values(blocks);
  MutableBuffer bytes;
  int64_t after = -1;
  for (size_t i = first; i < last; ++i) {
    auto block = values[i];
    auto last_document = check_block(block, list.count(i - first), after, documents);
    if (!last_document) return damaged("posting lists");
    after = *last_document;
    auto header = block_header(reinterpret_cast<const uint8_t*>(block.data()));
    list.blocks.push_back({header.first_document, header.max_score, bytes.size()});
    bytes.append(block);
  }
  list.bytes = std::move(bytes).freeze();
  return list;
}

// The offsets of a list column, which must have no nulls.
Result<std::span<const int32_t>> list_offsets(const Array* lists) {
  if (!lists || lists->type->id != TypeId::List || lists->null_count()) return damaged("posting lists");
  return lists->offsets<int32_t>();
}

}  // namespace

Result<> TextPartition::open_documents(const IndexFolder& folder, std::string_view name) {
  auto documents = TRY(read_columns(TRY(folder.open(name)), {"_rowid", "_num_tokens"}));
  rows_ = TRY(numbers<uint64_t>(documents, "_rowid", TypeId::UInt64));
  lengths_ = TRY(numbers<uint32_t>(documents, "_num_tokens", TypeId::UInt32));
  if (rows_.size() > UINT32_MAX) return damaged("documents");
  statistics_ = {rows_.size(), std::accumulate(lengths_.begin(), lengths_.end(), uint64_t(0))};
  return {};
}

Result<TextPartitionPtr> TextPartition::open(const IndexFolder& folder, uint64_t id) {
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
  auto too_high = [&](size_t i) {
    return scores[i] > stored_idf(partition->rows_.size(), partition->counts_[i]) * 1.0001f;
  };
  bool with_factor = false;
  for (size_t i = 0; i < scores.size() && !with_factor; ++i) with_factor = too_high(i);
  partition->score_factor_ = with_factor ? 1 : 2.2f;
  return partition;
}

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
    first_rows.push_back(partition->lists_.num_rows());
    for (size_t i = 1; i < first_rows.size(); ++i) {
      if (first_rows[i] < first_rows[i - 1] || first_rows[i] - first_rows[i - 1] > UINT32_MAX)
        return damaged("offsets");
      partition->counts_.push_back(first_rows[i] - first_rows[i - 1]);
    }
    // Posting lists refer to row ids: sort the documents by row id for binary search.
    std::vector<std::pair<uint64_t, uint32_t>> documents;
    for (size_t i = 0; i < partition->rows_.size(); ++i)
      documents.emplace_back(partition->rows_[i], partition->lengths_[i]);
    std::ranges::sort(documents);
    for (size_t i = 0; i < documents.size(); ++i) std::tie(partition->rows_[i], partition->lengths_[i]) = documents[i];
  }
  partition->tokens_ = TRY(Dictionary::make(tokens, partition->counts_.size()));
  return partition;
}

size_t TextPartition::memory() const {
  return sizeof *this + tokens_.memory() + 12 * rows_.size() + 4 * counts_.size() + 8 * first_rows_.size();
}

float TextPartition::bound(uint32_t token, const TextStatistics& index, float idf) const {
  // The stored maximum scores were computed with this partition's average length. If the average of the whole index is
  // longer, real scores can be higher.
  auto average = [](const TextStatistics& of) { return of.documents ? double(of.tokens) / of.documents : 0; };
  double longer = average(statistics_) > 0 ? std::max(1.0, average(index) / average(statistics_)) : 1;
  return static_cast<float>(score_factor_ * longer * idf / stored_idf(statistics_.documents, counts_[token]));
}

Result<std::shared_ptr<const PostingList>> TextPartition::postings(uint32_t token) const {
  return cache_.get_or_load<PostingList>(std::to_string(token), [&] { return read_postings(token); });
}

Result<std::shared_ptr<const PositionList>> TextPartition::positions(uint32_t token) const {
  if (!has_positions_) {
    auto error = fail(kIndexError,
                      "position is not found but required for phrase queries, try recreating the index with position");
    return fail(kIo, error.error().display());
  }
  return cache_.get_or_load<PositionList>(std::to_string(token), [&] { return read_positions(token); });
}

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
  for (uint32_t token = first; token < last; ++token, offsets = offsets.subspan(1))
    lists.push_back(
        TRY(check_list(*batch.columns[0]->children[0], offsets[0], offsets[1], counts_[token], rows_.size())));
  return lists;
}

Result<> TextPartition::load_postings() const {
  constexpr uint32_t kAtOnce = 4096;
  auto all = static_cast<uint32_t>(counts_.size());
  for (uint32_t first = 0; first < all; first += kAtOnce) {
    uint32_t last = std::min(all - first, kAtOnce) + first;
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

Result<RecordBatch> TextPartition::read_legacy(uint32_t token, bool positions, std::vector<Posting>& postings) const {
  auto rows = RowSelection::range(first_rows_[token], first_rows_[token + 1]);
  auto batch = positions ? TRY(read_columns(lists_, {"_rowid", "_frequency", "_position"}, rows))
                         : TRY(read_columns(lists_, {"_rowid", "_frequency"}, rows));
  auto ids = TRY(column(batch, "_rowid", TypeId::UInt64))->as<uint64_t>();
  auto frequencies = TRY(column(batch, "_frequency", TypeId::Float32))->as<float>();
  for (uint32_t i = 0; i < batch.num_rows; ++i) {
    auto document = std::ranges::lower_bound(rows_, ids[i]);
    // Skip rows without a document: they have no length for the score.
    if (document == rows_.end() || *document != ids[i]) continue;
    float frequency = std::clamp(frequencies[i], 0.0f, 1e9f);
    postings.push_back(
        {static_cast<uint32_t>(document - rows_.begin()), frequency > 0 ? static_cast<uint32_t>(frequency) : 0, i});
  }
  std::ranges::sort(postings, {}, &Posting::document);
  auto repeated = std::ranges::unique(postings, {}, &Posting::document);
  postings.erase(repeated.begin(), repeated.end());
  return batch;
}

Result<PositionList> TextPartition::read_positions(uint32_t token) const {
  PositionList list;
  list.starts.push_back(0);
  if (is_legacy()) {
    std::vector<Posting> postings;
    auto batch = TRY(read_legacy(token, true, postings));
    const auto* lists = batch.find("_position");
    auto offsets = TRY(list_offsets(lists));
    const auto& items = *lists->children[0];
    if (items.type->id != TypeId::Int32) return damaged("positions");
    for (const auto& posting : postings) {
      auto values = items.as<uint32_t>().subspan(offsets[posting.row], offsets[posting.row + 1] - offsets[posting.row]);
      list.positions.insert(list.positions.end(), values.begin(), values.end());
      list.starts.push_back(list.positions.size());
    }
    return list;
  }
  auto batch = TRY(read_columns(lists_, {"_position"}, RowSelection::range(token, token + uint64_t(1))));
  auto documents = TRY(list_offsets(batch.find("_position")));
  auto runs = TRY(list_offsets(batch.columns[0]->children[0].get()));
  const auto& values = *batch.columns[0]->children[0]->children[0];
  if (documents[1] - documents[0] != int64_t(counts_[token]) || values.type->id != TypeId::LargeBinary)
    return damaged("positions");
  TextColumn<int64_t> bytes(values);
  for (auto i = documents[0]; i < documents[1]; ++i) {
    if (!tamber::read_positions(bytes, runs[i], runs[i + 1], list.positions)) return damaged("positions");
    list.starts.push_back(list.positions.size());
  }
  return list;
}

Result<TokenPostings> TextPartition::read_tokens(size_t first, size_t last) const {
  TokenPostings result;
  auto append = [&](const PostingList& list) {
    uint32_t documents[kPostingBlock], frequencies[kPostingBlock];
    for (size_t i = 0; i < list.blocks.size(); ++i) {
      unpack_documents(list.data(i), list.count(i), documents);
      unpack_frequencies(list.data(i), list.count(i), frequencies);
      result.documents.append({documents, list.count(i)});
      result.frequencies.append({frequencies, list.count(i)});
    }
    result.starts.push_back(result.documents.size());
  };
  // Takes frequencies from the number of positions.
  auto append_positions = [&](const PositionList& list) {
    size_t posting = result.starts[result.starts.size() - 2];
    for (size_t i = 0; i + 1 < list.starts.size(); ++i) result.frequencies[posting++] = list.of(i).size();
    result.positions.append(list.positions);
  };
  if (is_legacy()) {
    for (size_t i = first; i < last; ++i) {
      append(TRY(read_postings(tokens_.id(i))));
      if (has_positions_) append_positions(TRY(read_positions(tokens_.id(i))));
    }
    return result;
  }

  std::vector<uint32_t> ids;
  for (size_t i = first; i < last; ++i) ids.push_back(tokens_.id(i));
  bool in_order = std::ranges::adjacent_find(ids, [](uint32_t a, uint32_t b) { return b != a + 1; }) == ids.end();
  auto rows = in_order && !ids.empty() ? RowSelection::range(ids.front(), ids.back() + uint64_t(1))
                                       : RowSelection::offsets(ids);
  auto batch = has_positions_ ? TRY(read_columns(lists_, {"_posting", "_position"}, rows))
                              : TRY(read_columns(lists_, {"_posting"}, rows));
  auto lists = TRY(list_offsets(batch.find("_posting")));
  for (size_t i = 0; i < ids.size(); ++i)
    append(TRY(check_list(*batch.columns[0]->children[0], lists[i], lists[i + 1], counts_[ids[i]], rows_.size())));
  if (!has_positions_) return result;
  auto documents = TRY(list_offsets(batch.find("_position")));
  auto runs = TRY(list_offsets(batch.columns[1]->children[0].get()));
  TextColumn<int64_t> values(*batch.columns[1]->children[0]->children[0]);
  if (documents[ids.size()] - documents[0] != int64_t(result.documents.size())) return damaged("positions");
  std::vector<uint32_t> positions;
  for (size_t i = 0; i < result.documents.size(); ++i) {
    size_t run = documents[0] + i;
    positions.clear();
    if (!tamber::read_positions(values, runs[run], runs[run + 1], positions)) return damaged("positions");
    result.positions.append(positions);
    result.frequencies[i] = positions.size();
  }
  return result;
}

TextSource source_of(TextPartitionPtr partition) {
  return {partition->rows_, partition->lengths_, partition->tokens_, partition->counts_,
          [partition](size_t first, size_t last) { return partition->read_tokens(first, last); }};
}

}  // namespace tamber
