/*
 * Checks that a typed failure passes through TRY and context() with its value and texts intact,
 * and that adding context leaves the original failure as it was. The helpers ask() and use()
 * imitate a failing call and its caller.
 */
#include "base/failure.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

struct Refused {
    int status;
    std::string message() const { return fmt::format("refused with {}", status); }
};

Result<int> ask(bool fails) {
    if (fails) return Refused{404};
    return 7;
}

Result<> use(bool fails) {
    auto answer = TRY(ask(fails).context("failed to ask {}", "the core"));
    if (answer != 7) return fail("wrong answer {}", answer);
    return {};
}

TEST(Failure, ChainsTextsAndKeepsTypedLinks) {
    EXPECT_TRUE(use(false));
    auto result = use(true);
    ASSERT_FALSE(result);
    auto failure = result.failure().context("outermost");
    EXPECT_EQ(failure.message(), "outermost");
    EXPECT_EQ(failure.full(), "outermost: failed to ask the core: refused with 404");
    // After the full stop, full() joins with a space instead of a colon.
    EXPECT_EQ(failure.context("Try again.").full(), "Try again. " + failure.full());
    ASSERT_TRUE(failure.find<Refused>());
    EXPECT_EQ(failure.find<Refused>()->status, 404);
    EXPECT_EQ(failure.cause()->full(), "failed to ask the core: refused with 404");
}

TEST(Failure, ContextLeavesTheOriginalAlone) {
    auto cause = fail("cause");
    // The outer failure has two links here, and both must end up above the cause in their order.
    auto outer = cause.context(Failure(Refused{500}).context("outer"));
    EXPECT_EQ(cause.full(), "cause");
    EXPECT_EQ(outer.full(), "outer: refused with 500: cause");
}

}  // namespace
}  // namespace tolmo
