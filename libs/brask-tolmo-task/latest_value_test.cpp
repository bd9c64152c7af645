/*
 * Checks on one thread that a replaced value is destroyed at once, and that set() ends the Wait of
 * the value taken before.
 */
#include "brask-tolmo-task/latest_value.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(LatestValue, ForgetsWhatIsReplaced) {
    LatestValue<std::shared_ptr<int>> slot;
    auto first = std::make_shared<int>(1), second = std::make_shared<int>(2);
    std::weak_ptr<int> const replaced = first;
    slot.set(std::move(first));
    slot.set(second);
    EXPECT_TRUE(replaced.expired());

    Wait wait;
    auto taken = slot.take(wait);
    EXPECT_EQ(*taken->value, 2);
    EXPECT_FALSE(taken->current->ended());
    slot.set(std::nullopt);
    EXPECT_TRUE(taken->current->ended());
    // The slot is empty, so only the limit of this Wait ends take().
    EXPECT_FALSE(slot.take(Wait(std::chrono::milliseconds(1))));
}

}  // namespace
}  // namespace tolmo
