#include "tamber-core/error.h"

#include <gtest/gtest.h>

namespace tamber {
namespace {

TEST(Error, TextsPlaceWhatTheyName) {
  Error conflict(kCommitConflict, "12", "taken");
  EXPECT_EQ(conflict.display(), "Commit conflict for version 12: taken, " + conflict.location());
  EXPECT_TRUE(conflict.location().starts_with("tamber-core/error_test.cc:"));
  EXPECT_EQ(Error(kRefNotFound, "{message}").display(), "Ref not found error: {message}");
}

}  // namespace
}  // namespace tamber
