/*
 * Tests the entries with the real gio tool instead of comparing their text: one test launches a
 * program through an entry, the other asks which handler is registered. Both work in a temporary
 * home.
 */
#include "platform/desktop_entry.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(DesktopEntry, StartsAProgramWhateverItsPathHolds) {
    TemporaryFolder home;
    // Holds characters that are special to the entry's string values, to its quoting or to a
    // shell, and one beyond ASCII.
    auto program = home.path() / "a b\"c`d$HOME\\e'f\ng 清";
    auto mark = home.path() / "started";
    std::ofstream(program) << "#!/bin/sh\ntouch " << mark << '\n';
    permissions(program, std::filesystem::perms::owner_all);
    std::ofstream(home.path() / "x.desktop")
        << "[Desktop Entry]\nType=Application\nName=x\nExec=" << *exec_value(program) << '\n';

    TestDesktop(home.path()).run("gio", {"launch", home.path() / "x.desktop"});
    // The launch may return before the script has run, so its mark is awaited.
    for (Wait limit(10min); is_missing(mark);) ASSERT_TRUE(sleep_for(5ms, limit));
    // A single percent sign would begin a field code such as %u.
    EXPECT_EQ(*exec_value("/100%/x"), "/100%%/x");
}

TEST(DesktopEntry, BecomesTheHandlerOfEveryScheme) {
    TemporaryFolder home;
    TemporaryEnvironment environment{
        {"HOME", home.path().c_str()}, {"XDG_DATA_HOME", nullptr}, {"XDG_CONFIG_HOME", nullptr}};
    ASSERT_TRUE(add_menu_entry());
    for (auto const* scheme : {"brask", "brask-tolmo"}) {
        // Registering again must leave the same entry as default and as first recommendation.
        for (int start = 1; start <= 3; ++start) {
            ASSERT_TRUE(register_url_scheme(scheme, Wait(5min)));
            EXPECT_THAT(
                TestDesktop(home.path()).run("gio", {"mime", fmt::format("x-scheme-handler/{}", scheme)}),
                testing::ContainsRegex("^Default application for [^\n]*: brask-tolmo.desktop\n(.*\n)*"
                                       "Recommended applications:\n\tbrask-tolmo.desktop"))
                << start;
        }
    }
}

}  // namespace
}  // namespace tolmo
