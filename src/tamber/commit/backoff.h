// Waiting between attempts to write.
#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/base/random.h"

namespace tamber {

// Writers that met draw lots for slots as long as the first attempt took, among twice as many each time. Made when that
// attempt begins.
class Backoff {
 public:
  void wait() {
    constexpr auto longest = std::chrono::seconds(5);
    if (attempt_ == 0) {
      slot_ =
          std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start_) * 11 / 10;
      slot_ = std::clamp<std::chrono::microseconds>(slot_, std::chrono::milliseconds(1), longest);
    }
    uint64_t slots = uint64_t(4) << std::min(attempt_++, 20u);
    std::this_thread::sleep_for(random_below(std::min<uint64_t>(slots, longest / slot_ + 1)) * slot_);
  }

 private:
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  std::chrono::microseconds slot_ = {};
  uint32_t attempt_ = 0;
};

}  // namespace tamber
