#include "tamber-core/deletion_vector.h"

namespace tamber {

void DeletionVector::extend(std::span<const uint32_t> offsets) {
  constexpr size_t kListLimit = 5000;
  if (offsets.empty()) return;
  rows_.insert(offsets);
  if (form_ == Form::None)
    form_ = offsets.size() < kListLimit ? Form::List : Form::Bitmap;
  else if (rows_.size() > kListLimit)
    form_ = Form::Bitmap;
}

uint32_t LiveRowLocator::locate(uint32_t position) {
  if (!deletions_ || deletions_->empty()) return position;
  const RoaringBitmap& deleted = deletions_->rows();
  if (position < last_) left_ = 0;
  last_ = position;
  uint64_t right = position + deleted.size();
  uint64_t middle = std::min(position + ahead_, right);
  // Binary search for the offset with offset = position + (deleted rows up to the offset).
  while (left_ < right) {
    auto offset = static_cast<uint32_t>(middle);
    uint64_t reached = position + deleted.rank(offset);
    if (reached == middle && !deleted.contains(offset)) break;
    if (reached > middle)
      left_ = middle + 1;
    else
      right = middle;
    middle = left_ + (right - left_) / 2;
  }
  ahead_ = middle - position;
  return static_cast<uint32_t>(middle);
}

}  // namespace tamber
