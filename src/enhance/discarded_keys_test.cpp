/*
 * Checks that a set of keys is announced when it differs from the previous report, that its text
 * can be taken once, and that taking it from within the announcement works.
 */
#include "enhance/discarded_keys.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(DiscardedKeysNotice, AnnouncesNewsOnce) {
    int announced = 0;
    DiscardedKeysNotice notice([&] { ++announced; });
    EXPECT_EQ(notice.take(), std::nullopt);

    notice.report({"mixed-port", "tun.stack"});
    notice.report({"mixed-port", "tun.stack"});
    EXPECT_EQ(announced, 1);
    EXPECT_EQ(notice.take(), "mixed-port, tun.stack");
    EXPECT_EQ(notice.take(), std::nullopt);

    notice.report({"mode"});
    notice.report({});
    EXPECT_EQ(announced, 2) << "nothing to report is no news";
    EXPECT_EQ(notice.take(), "mode") << "but leaves an older text waiting";
    // The empty report in between has replaced the remembered keys, so "mode" counts as a change
    // again.
    notice.report({"mode"});
    EXPECT_EQ(announced, 3) << "it came back";
}

TEST(DiscardedKeysNotice, CanBeTakenWhileItIsAnnounced) {
    DiscardedKeysNotice* notice = nullptr;
    std::optional<std::string> taken;
    // Runs inside report(), and would deadlock if the mutex were still held.
    DiscardedKeysNotice created([&] { taken = notice->take(); });
    notice = &created;
    created.report({"mode"});
    EXPECT_EQ(taken, "mode");
}

}  // namespace
}  // namespace tolmo
