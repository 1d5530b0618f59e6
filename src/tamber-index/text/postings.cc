#include "tamber-index/text/postings.h"

#include <fmt/format.h>

#include <numeric>

#include "platform/arrow/builder.h"

namespace tamber {

PostingBuilder::PostingBuilder(Tokenizer tokenizer, bool with_positions)
    : tokenizer_(std::move(tokenizer)), with_positions_(with_positions) {}

uint32_t PostingBuilder::number_of(std::string_view word, uint32_t hash) {
  uint32_t& known = words_.find(word, hash);
  if (known != StringMap::kNew) return known;
  const auto* text = tokenizer_.token(word);
  if (!text) return known = kNoToken;
  uint32_t& number = tokens_[*text];
  if (number == StringMap::kNew) {
    number = static_cast<uint32_t>(seen_.size());
    seen_.emplace_back();
  }
  return known = number;
}

void PostingBuilder::add(std::string_view text, uint64_t row) {
  auto document = static_cast<uint32_t>(rows_.size());
  size_t first = postings_.size();
  uint32_t length = 0;
  occurrences_.clear();
  auto take = [&] {
    for (const auto& [word, position, hash] : next_) {
      uint32_t token = number_of(word, hash);
      if (token == kNoToken) continue;
      ++length;
      auto& seen = seen_[token];
      if (seen.document != document) {
        seen = {document, static_cast<uint32_t>(postings_.size() - first)};
        postings_.push_back(token);
        frequencies_.push_back(0);
      }
      ++frequencies_[first + seen.posting];
      if (with_positions_) occurrences_.emplace_back(seen.posting, position);
    }
    next_.clear();
  };
  tokenizer_.split(text, [&](std::string_view word, uint32_t position) {
    next_.push_back({word, position, words_.prepare(word)});
    if (next_.size() == kWordsAhead) take();
  });
  take();
  if (with_positions_) {
    std::ranges::sort(occurrences_);
    for (auto [posting, position] : occurrences_) positions_.push_back(position);
  }
  rows_.push_back(row);
  lengths_.push_back(length);
  ends_.push_back(postings_.size());
}

size_t PostingBuilder::memory() const {
  return words_.memory() + tokens_.memory() + seen_.size() * sizeof(Seen) +
         2 * (20 * rows_.size() + 8 * postings_.size() + 4 * positions_.size());
}

Result<TextSource> PostingBuilder::finish() && {
  words_ = {};
  std::vector<std::pair<std::string_view, uint32_t>> tokens;
  tokens_.for_each([&](std::string_view text, uint32_t number) { tokens.emplace_back(text, number); });
  std::ranges::sort(tokens);
  std::vector<uint32_t> place(tokens.size()), counts(tokens.size());
  BytesBuilder<int32_t> texts(utf8());
  for (size_t i = 0; i < tokens.size(); ++i) {
    TRY(texts.append(tokens[i].first));
    place[tokens[i].second] = i;
  }

  // Counting sort by token; documents stay in order.
  auto all = std::make_shared<TokenPostings>();
  std::vector<uint64_t> position_starts(tokens.size() + 1);
  for (size_t i = 0; i < postings_.size(); ++i) {
    uint32_t& token = postings_[i];
    token = place[token];
    ++counts[token];
    position_starts[token + 1] += frequencies_[i];
  }
  all->starts.resize(tokens.size() + 1);
  std::partial_sum(counts.begin(), counts.end(), all->starts.begin() + 1, std::plus<uint64_t>());
  std::partial_sum(position_starts.begin(), position_starts.end(), position_starts.begin());
  struct Next {
    uint64_t posting, position;
  };
  std::vector<Next> next;
  for (size_t i = 0; i < tokens.size(); ++i) next.push_back({all->starts[i], position_starts[i]});
  all->documents.resize(postings_.size());
  all->frequencies.resize(postings_.size());
  all->positions.resize(positions_.size());
  const uint32_t* positions = positions_.data();
  for (size_t document = 0, i = 0; document < rows_.size(); ++document)
    for (; i < ends_[document]; ++i) {
      uint32_t token = postings_[i], frequency = frequencies_[i];
      auto& [at, position] = next[token];
      all->documents[at] = document;
      all->frequencies[at++] = frequency;
      if (!with_positions_) continue;
      for (; frequency; --frequency) all->positions[position++] = *positions++;
    }

  std::vector<uint32_t> ids(tokens.size());
  std::iota(ids.begin(), ids.end(), 0);
  TextSource source{std::move(rows_), std::move(lengths_), Dictionary(std::move(texts).finish(), std::move(ids)),
                    std::move(counts), nullptr};
  source.read = [all, position_starts = std::move(position_starts)](size_t first, size_t last) {
    TokenPostings some;
    some.starts.assign(&all->starts[first], &all->starts[last] + 1);
    for (auto& start : some.starts) start -= all->starts[first];
    auto copy = [](const NumberBuffer& from, uint64_t begin, uint64_t end, NumberBuffer& into) {
      into.append({from.data() + begin, end - begin});
    };
    copy(all->documents, all->starts[first], all->starts[last], some.documents);
    copy(all->frequencies, all->starts[first], all->starts[last], some.frequencies);
    if (!all->positions.empty()) copy(all->positions, position_starts[first], position_starts[last], some.positions);
    return Result<TokenPostings>(std::move(some));
  };
  return source;
}

Result<> for_each_text(const Array& column, std::span<const uint64_t> rows,
                       const std::function<void(std::string_view, uint64_t)>& visit) {
  auto texts = [&](const Array& array, auto&& row_of) {
    for (size_t i = 0; i < array.length; ++i)
      if (array.is_valid(i)) visit(array.text(i), row_of(i));
  };
  auto type = column.type->id;
  if (is_text(type)) {
    texts(column, [&](size_t i) { return rows[i]; });
    return {};
  }
  if (type != TypeId::List && type != TypeId::LargeList)
    return fail(kIndexError, "expect data type String, LargeString or List of String/LargeString, but got " +
                                 column.type->display());
  const auto& items = *column.children[0];
  if (!is_text(items.type->id))
    return fail(kIndexError, "expect data type String or LargeString but got " + items.type->display());
  auto lists = [&](auto offsets) {
    for (size_t i = 0; i < column.length; ++i)
      if (column.is_valid(i))
        for (auto k = offsets[i]; k < offsets[i + 1]; ++k)
          if (items.is_valid(k)) visit(items.text(k), rows[i]);
  };
  type == TypeId::List ? lists(column.offsets<int32_t>()) : lists(column.offsets<int64_t>());
  return {};
}

}  // namespace tamber
