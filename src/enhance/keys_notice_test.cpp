/*
 * Checks when a report is announced and what take() returns, counting the calls of the callback.
 * Most cases turn on the difference between a text that was only announced and one that was taken.
 */
#include "enhance/keys_notice.h"

#include <gtest/gtest.h>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

TEST(KeysNotice, AnnouncesNewsOnce) {
    int announced = 0;
    KeysNotice notice([&] { ++announced; });
    EXPECT_EQ(notice.take(), std::nullopt);

    notice.report("L1", {"mixed-port", "tun.stack"});
    notice.report("L1", {"mixed-port", "tun.stack"});
    EXPECT_EQ(announced, 1);
    EXPECT_EQ(notice.take(), "mixed-port, tun.stack");
    EXPECT_EQ(notice.take(), std::nullopt);

    notice.report("L1", {"mode"});
    // Keys that are gone are stored as an empty text, which is why "mode" counts as news again
    // further down.
    notice.report("L1", {});
    EXPECT_EQ(announced, 2) << "nothing to report is no news";
    EXPECT_EQ(notice.take(), "mode") << "but leaves an older text waiting";
    notice.report("L1", {"mode"});
    EXPECT_EQ(announced, 3) << "it came back";
}

TEST(KeysNotice, TellsOfEachProfileOnceHoweverOftenTheUserSwitches) {
    int announced = 0;
    KeysNotice notice([&] { ++announced; });
    notice.report("L1", {"mode"});
    notice.report("L2", {"tun"});
    // The report for L2 replaced the waiting one for L1 and made the notice forget it, so L1 is
    // announced again in the first round of the loop. That makes three; later rounds add none.
    EXPECT_EQ(notice.take(), "tun") << "no page was there in time for the first one";
    for (int i = 0; i < 3; ++i) {
        notice.report("L1", {"mode"});
        notice.take();
        notice.report("L2", {"tun"});
        notice.report("L3", {});
    }
    EXPECT_EQ(announced, 3);
}

TEST(KeysNotice, TellsAgainOnlyWhatHasBeenAwayOrIsAnotherProfiles) {
    TemporaryFolder folder;
    int announced = 0;
    // Each as in a new run of the program.
    auto const report = [&](std::string_view profile, std::vector<std::string> const& keys, bool is_taken) {
        KeysNotice notice([&] { ++announced; }, folder.path() / "told");
        notice.report(profile, keys);
        if (is_taken) notice.take();
    };
    // Nothing is written to the file until the text is taken, so the next run announces it again.
    report("L1", {"a", "b"}, false);
    report("L1", {"a", "b"}, true);
    EXPECT_EQ(announced, 2) << "no page was there to take it";
    report("L1", {"a", "b"}, true);
    EXPECT_EQ(announced, 2);
    report("L2", {"a", "b"}, true);
    EXPECT_EQ(announced, 3);
    report("L1", {"a", "b"}, true);
    EXPECT_EQ(announced, 3) << "the other one's were told before";
    // An empty report removes L2 from the file, so the same keys are news in the run after it.
    report("L2", {}, true);
    report("L2", {"a", "b"}, true);
    EXPECT_EQ(announced, 4);
}

TEST(KeysNotice, CanBeTakenWhileItIsAnnounced) {
    KeysNotice* notice = nullptr;
    std::optional<std::string> taken;
    KeysNotice created([&] { taken = notice->take(); });
    notice = &created;
    created.report("L1", {"mode"});
    EXPECT_EQ(taken, "mode");
}

}  // namespace
}  // namespace tolmo
