/*
 * Calls one function from an installed library and one from a missing library, which must answer
 * 0.
 */
#include "platform/base/LateLibrary.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace late {

constexpr LateLibrary installed("libc.so.6"), missing("libmissing.so.1");
TOVIX_LATE(installed, labs)
TOVIX_LATE(missing, atoi)

TEST(LateLibrary, CallsWhatIsInstalledAndAnswersZeroForTheRest) {
    EXPECT_EQ(labs(-3), 3);
    EXPECT_EQ(atoi("3"), 0);
}

} // namespace late
