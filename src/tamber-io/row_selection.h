// Row selection: which rows of a file, fragment or batch a read wants.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "platform/arrow/buffer.h"

namespace tamber {

// Rows [begin, end).
struct RowRange {
  uint64_t begin = 0;
  uint64_t end = 0;
  uint64_t size() const { return end > begin ? end - begin : 0; }
  bool operator==(const RowRange&) const = default;
};

// Rows by their offsets from the start of what is read: one range, which may be open at either side, a list of ranges,
// or single offsets in any order. A value, cheap to copy.
class RowSelection {
 public:
  // A range without a begin or an end.
  struct Range {
    std::optional<uint64_t> begin;
    std::optional<uint64_t> end;
    bool operator==(const Range&) const = default;
  };
  using Ranges = std::shared_ptr<const std::vector<RowRange>>;

  RowSelection() = default;  // all rows
  static RowSelection range(uint64_t begin, uint64_t end) { return RowSelection(Range{begin, end}); }
  static RowSelection from(uint64_t begin) { return RowSelection(Range{begin, {}}); }
  static RowSelection to(uint64_t end) { return RowSelection(Range{{}, end}); }
  static RowSelection ranges(std::vector<RowRange> ranges);
  static RowSelection offsets(std::vector<uint32_t> offsets);
  static RowSelection offsets(Buffer offsets) { return RowSelection(std::move(offsets)); }  // 32 bits each

  // One of the three forms: Range, Ranges, or a Buffer of 32-bit offsets.
  template <class Form>
  const Form* get_if() const {
    return std::get_if<Form>(&form_);
  }

  // Whether every row wanted is one of the first `rows`.
  bool fits_within(uint64_t rows) const;

  // The `length` rows that begin `start` rows into this selection.
  Result<RowSelection> slice(uint64_t start, uint64_t length) const;

  // Every offset, 32 bits each. An open end needs the number of rows there are.
  Result<Buffer> to_offsets(std::optional<uint64_t> rows = {}) const;

  // "Range(5..10)", "Ranges(0..10,20..30)", "RangeFull", "RangeTo(10)", "RangeFrom(5)", "Indices(3,1,4)".
  std::string text() const;
  // "Range(5..10)", "Ranges([0..10, 20..30])", "RangeFull", "RangeTo(..10)", "RangeFrom(5..)", "Indices([3, 1, 4])".
  std::string debug_text() const;

 private:
  using Form = std::variant<Range, Ranges, Buffer>;
  explicit RowSelection(Form form) : form_(std::move(form)) {}

  Form form_;
};

}  // namespace tamber
