/*
 * Splits texts into words and adds one posting per distinct token of a text to a PostingBuffer.
 * Words are taken in batches: each is mapped to a token number, which is its index in seen_ and
 * also its list in the buffer, and counted in current_. After the last batch the postings of the
 * text are added together. write_run() moves rows_ away, so no text may be added after it.
 */
#include "tamber-index/text/posting_builder.h"

#include <algorithm>

#include "platform/base/log.h"
#include "platform/engine/types.h"

namespace tamber {

// words_ caches the result for each spelling, including kNoToken, so the tokenizer is asked once
// per distinct word. Words that yield the same token share its number through tokens_.
uint32_t PostingBuilder::number_of(std::string_view word, uint32_t hash) {
  uint32_t& cached_number = words_.find(word, hash);
  if (cached_number != StringMap::kNew) return cached_number;
  const auto* text = tokenizer_.token(word);
  if (!text) return cached_number = kNoToken;
  uint32_t& number = tokens_[*text];
  if (number == StringMap::kNew) {
    number = static_cast<uint32_t>(seen_.size());
    seen_.emplace_back();
  }
  return cached_number = number;
}

void PostingBuilder::add(std::string_view text, uint64_t row) {
  uint32_t document = rows_.size();
  current_.clear();
  occurrences_.clear();
  uint32_t length = 0;
  auto take = [&] {
    for (const auto& [word, position, hash] : next_) {
      uint32_t token = number_of(word, hash);
      if (token == kNoToken) continue;
      ++length;
      auto& seen = seen_[token];
      // An entry of an earlier document counts as unseen, so seen_ need not be cleared for each
      // text.
      if (seen.document != document) {
        seen = {document, static_cast<uint32_t>(current_.size())};
        current_.push_back({token, 0});
        postings_.prefetch(token);
      }
      ++current_[seen.posting].frequency;
      if (with_positions_) occurrences_.emplace_back(seen.posting, position);
    }
    next_.clear();
  };
  tokenizer_.split(text, [&](std::string_view word, uint32_t position) {
    next_.push_back({word, position, words_.prepare(word)});
    if (next_.size() == kWordsAhead) take();
  });
  take();

  // Counting sort of the positions by posting.
  positions_.resize(occurrences_.size());
  ends_.clear();
  uint32_t count = 0;
  for (const auto& posting : current_) {
    // ends_ first holds where each posting's positions start, and the loop below moves it to their
    // end. For frequencies 2 and 1 it goes from 0, 2 to 2, 3. Positions of a posting keep their
    // order, as the buffer needs them ascending.
    ends_.push_back(count);
    count += posting.frequency;
  }
  for (auto [posting, position] : occurrences_) positions_[ends_[posting]++] = position;
  for (size_t i = 0; i < current_.size(); ++i) {
    auto [token, frequency] = current_[i];
    postings_.add(token, document, frequency, with_positions_ ? &positions_[ends_[i] - frequency] : nullptr);
  }
  // A text without tokens is recorded too, so that rows_ and lengths_ stay aligned by document
  // number.
  rows_.push_back(row);
  lengths_.push_back(length);
}

size_t PostingBuilder::memory() const {
  return words_.memory() + tokens_.memory() + postings_.memory() + rows_.memory() + seen_.capacity() * sizeof(Seen) +
         lengths_.capacity() * sizeof(uint32_t);
}

Result<> PostingBuilder::add(const RecordBatch& rows) {
  return for_each_text(*rows.columns[0], rows.column<uint64_t>(1),
                       [this](std::string_view text, uint64_t row) { add(text, row); });
}

Result<PostingSourcePtr> PostingBuilder::write_run(const std::optional<PostingBuffer::File>& file) {
  if (file)
    log(LogLevel::Info, log_target::kTextBuilder, "flushing posting lists, estimated size: {} MiB", memory() >> 20);
  words_ = {};
  std::vector<std::pair<std::string_view, uint32_t>> tokens;
  tokens.reserve(tokens_.size());
  tokens_.for_each([&](std::string_view text, uint32_t number) { tokens.emplace_back(text, number); });
  // The run is searched by binary search, so its keys have to ascend.
  std::ranges::sort(tokens);
  return std::move(postings_).write_run(tokens, std::move(rows_), lengths_, file);
}

// Nulls are skipped. Each item of a list is visited separately with the row of its list: offsets
// 0, 2, 2, 5 give two visits for rows[0], none for rows[1] and three for rows[2], if no item is
// null.
Result<> for_each_text(const Array& column, std::span<const uint64_t> rows,
                       const std::function<void(std::string_view, uint64_t)>& visit) {
  auto type = column.type->id;
  if (is_text(plain_type(column.type)->id)) {
    Bitmap valid = logical_validity(column);
    for (size_t i = 0; i < column.length; ++i)
      if (!valid.present() || valid[i]) visit(column.text(i), rows[i]);
    return {};
  }
  if (type != TypeId::List && type != TypeId::LargeList)
    return fail(kIndexError, "expect data type String, LargeString or List of String/LargeString, but got " +
                                 column.type->display());
  const auto& items = *column.children[0];
  if (!is_text(plain_type(items.type)->id))
    return fail(kIndexError, "expect data type String or LargeString but got " + items.type->display());
  Bitmap valid = logical_validity(items);
  auto lists = [&](auto offsets) {
    for (size_t i = 0; i < column.length; ++i)
      if (column.is_valid(i))
        for (auto k = offsets[i]; k < offsets[i + 1]; ++k)
          if (!valid.present() || valid[k]) visit(items.text(k), rows[i]);
  };
  type == TypeId::List ? lists(column.offsets<int32_t>()) : lists(column.offsets<int64_t>());
  return {};
}

}  // namespace tamber
