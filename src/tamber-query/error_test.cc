#include "tamber-query/error.h"

#include <gtest/gtest.h>

#include "platform/arrow/type.h"
#include "platform/engine/plan.h"

namespace tamber {
namespace {

TEST(Error, ConvertsPlatformErrorsAndKeepsTheirLocation) {
  Error cast(kCast, "no");
  Error seen = library_error(cast);
  EXPECT_EQ(seen.display(), "TamberError(Arrow): Cast error: no, " + cast.location());
  EXPECT_TRUE(library_error(Error(kException, "x")).display().contains("issue tracker. Internal error: x, "));
  EXPECT_TRUE(library_error(Error(kPlanError, "x")).is(kInvalidInput));
  EXPECT_TRUE(library_error(Error(kExecutionError, "x")).is(kExecution));
  static constexpr ErrorKind kOfStores{"Gone", "{message}", ErrorDomain::Store};
  EXPECT_TRUE(library_error(Error(kOfStores, "x")).is(kIo));
  EXPECT_TRUE(library_error(Error(kNotFound, "x")).is(kNotFound));
}

}  // namespace
}  // namespace tamber
