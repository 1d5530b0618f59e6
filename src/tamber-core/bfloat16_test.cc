#include "tamber-core/bfloat16.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"

namespace tamber {
namespace {

std::string shown(const std::string& numbers) {
  auto floats = parse_array(float32(), numbers).value();
  return bfloat16_text(*convert_items(floats, fixed_size_binary(2)).value());
}

TEST(BFloat16, RoundsToTheNearest) {
  EXPECT_EQ(shown("[]"), "BFloat16Array\n[\n]");
  // The second and the third lie halfway between two numbers.
  EXPECT_EQ(shown("[1, 1.00390625, 1.01171875, -0.00001, 3.4e38, 1152921504606846976]"),
            "BFloat16Array\n[\n  1.0,\n  1.0,\n  1.015625,\n  -1.001358e-5,\n  inf,\n  1.1529215e18,\n]");
  std::string many = "[0";
  for (int i = 1; i < 25; ++i) many += ", " + std::to_string(i);
  EXPECT_NE(shown(many + "]").find("  9.0,\n  ...5 elements...,\n  15.0,\n"), std::string::npos);
}

}  // namespace
}  // namespace tamber
