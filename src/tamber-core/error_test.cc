#include "tamber-core/error.h"

#include <gtest/gtest.h>

#include "platform/arrow/type.h"
#include "platform/engine/plan.h"

namespace tamber {
namespace {

TEST(Error, TextsPlaceWhatTheyName) {
  Error conflict(kCommitConflict, "12", "taken");
  EXPECT_EQ(conflict.display(), "Commit conflict for version 12: taken, " + conflict.location());
  EXPECT_TRUE(conflict.location().starts_with("tamber-core/error_test.cc:"));
  EXPECT_EQ(Error(kRefNotFound, "{message}").display(), "Ref not found error: {message}");
}

TEST(Error, TheGroundIsTranslatedAndKeepsItsPlace) {
  Error cast(kCast, "no");
  Error seen = library_error(cast);
  EXPECT_EQ(seen.display(), "TamberError(Arrow): Cast error: no, " + cast.location());
  EXPECT_TRUE(library_error(Error(kException, "x")).display().contains("issue tracker. Internal error: x, "));
  EXPECT_TRUE(library_error(Error(kPlanError, "x")).is(kInvalidInput));
  EXPECT_TRUE(library_error(Error(kExecutionError, "x")).is(kExecution));
  EXPECT_TRUE(library_error(Error(kNotFound, "x")).is(kNotFound));
}

}  // namespace
}  // namespace tamber
