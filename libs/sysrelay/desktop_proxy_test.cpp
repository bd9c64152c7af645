/*
 * Runs the proxy functions against a desktop set up in a temporary home, and checks the stored
 * keys as well as what is read back. The fixture selects GSettings' keyfile backend and a bus
 * address that leads nowhere, so tests work without a session bus. Single tests then change the
 * environment to KDE, to a missing schema or to no tools, or replace the GSettings tool's
 * behaviour with a shell snippet to provoke failures.
 */
#include "sysrelay/desktop_proxy.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "sysrelay/bypass.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(BypassEntries, AreTranslatedToWhatDesktopsUnderstand) {
    EXPECT_THAT(
        bypass_entries(" localhost ;;10.*;172.16.*,192.168.1.*;<local>;*.local;"),
        ElementsAre("localhost", "10.0.0.0/8", "172.16.0.0/16", "192.168.1.0/24", "<local>", "*.local"));
    for (auto const* kept : {"*", "256.*", "1.2.3.4.*", "10.*.1", "10*", "a.*", "10.0.0.0/8", "::1"})
        EXPECT_THAT(bypass_entries(kept), ElementsAre(kept));
}

// Seen with Chromium 156.
TEST(BrowsersFollowDesktopProxy, OnDesktopsWithASettingOfTheirOwn) {
    // The variables last until the function has returned its answer, so one call doesn't influence
    // the next.
    auto const follow = [](char const* desktop, char const* session) {
        TemporaryEnvironment variables{{"XDG_CURRENT_DESKTOP", desktop}, {"DESKTOP_SESSION", session}};
        return browsers_follow_desktop_proxy();
    };
    // "Budgie:GNOME" counts by its second name. The KDE case needs kwriteconfig6 or kwriteconfig5
    // on the PATH of the test run.
    for (auto const* desktop : {"ubuntu:GNOME", "KDE", "X-Cinnamon", "Budgie:GNOME", "Unity:Unity7:ubuntu"})
        EXPECT_TRUE(follow(desktop, nullptr)) << desktop;
    // "DDE" isn't a known name, so the session variable decides here, as it does for MATE below.
    EXPECT_TRUE(follow("DDE", "deepin"));
    EXPECT_TRUE(follow("MATE", "mate"));
    EXPECT_FALSE(follow("MATE", "lightdm-xsession"));
    for (auto const* desktop : {"XFCE", "LXQt", "sway", "i3"})
        EXPECT_FALSE(follow(desktop, "xfce")) << desktop;
    EXPECT_FALSE(follow(nullptr, nullptr));
    // KDE alone isn't enough: with no tool to be found on PATH the answer turns to false.
    TemporaryEnvironment without_kde_tools{{"PATH", "/nonexistent"}};
    EXPECT_FALSE(follow("KDE", nullptr));
}

class DesktopProxyTest : public testing::Test {
protected:
    // Throws if the write succeeds, which fails the test at once. The error is returned as a copy,
    // since the result that holds it ends here.
    ProxySettingsError failed_write(ProxySetting const& setting) {
        auto written = write_desktop_proxy(setting, wait);
        if (written) throw std::runtime_error("the write succeeded");
        return *written.failure().find<ProxySettingsError>();
    }

    TemporaryFolder home;
    // The order of these members matters: the desktop needs the folder's path, and the environment
    // needs the path of the desktop's tool.
    TestDesktop desktop{home.path()};
    TemporaryEnvironment environment{{"HOME", home.path().c_str()},
                                     {"BRASK_TOLMO_GIO", desktop.breakable_gio_tool().c_str()},
                                     {"GSETTINGS_BACKEND", "keyfile"},
                                     {"LC_ALL", "C"},
                                     {"XDG_CONFIG_HOME", nullptr},
                                     {"XDG_CURRENT_DESKTOP", "GNOME"},
                                     {"DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent"}};
    Wait wait{10min};
    Sysproxy const fixed{.host = "127.0.0.1", .bypass = "localhost;10.*", .port = 7897};
    Autoproxy const pac{.url = "http://127.0.0.1:9/commands/pac"};
};

TEST_F(DesktopProxyTest, WritesGSettings) {
    ASSERT_TRUE(write_desktop_proxy(fixed, wait));
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    EXPECT_EQ(desktop.get("socks host"), "'127.0.0.1'");
    EXPECT_EQ(desktop.get("https port"), "7897");
    EXPECT_EQ(desktop.get("ignore-hosts"), "['localhost', '10.0.0.0/8']");
    EXPECT_TRUE(*desktop_proxy_matches(fixed, wait));
    // One differing key is enough for the setting not to match, even though the mode is still
    // right.
    desktop.set("https port", "1");
    EXPECT_FALSE(*desktop_proxy_matches(fixed, wait));

    ASSERT_TRUE(write_desktop_proxy(pac, wait));
    EXPECT_EQ(desktop.get("mode"), "'auto'");
    EXPECT_EQ(read_desktop_proxy(wait)->pac, pac);

    ASSERT_TRUE(write_desktop_proxy(ProxyOff{}, wait));
    auto off = *read_desktop_proxy(wait);
    // Turning off writes the mode alone, so host, port and exceptions are still there with
    // `enable` false. The exceptions come back as the range that was stored, not as "10.*".
    EXPECT_EQ(off.fixed, (Sysproxy{"127.0.0.1", "localhost;10.0.0.0/8", 7897, false}));
    EXPECT_EQ(off.pac, (Autoproxy{"", false}));
    // Outside KDE its store must not be touched, or even created.
    EXPECT_TRUE(is_missing(home.path() / ".config/kioslaverc"));
}

TEST_F(DesktopProxyTest, WritesBothStoresOnKdeAndReadsItsFile) {
    TemporaryEnvironment kde{{"XDG_CURRENT_DESKTOP", "X-Custom:KDE"}};
    ASSERT_TRUE(write_desktop_proxy(fixed, wait));
    EXPECT_EQ(desktop.kde("ProxyType"), "1");
    EXPECT_EQ(desktop.kde("httpsProxy"), "http://127.0.0.1 7897");
    EXPECT_EQ(desktop.kde("socksProxy"), "socks://127.0.0.1 7897");
    EXPECT_EQ(desktop.kde("NoProxyFor"), "localhost,10.0.0.0/8");
    EXPECT_EQ(desktop.kde("ReversedException"), "false");
    EXPECT_EQ(desktop.get("mode"), "'manual'");

    auto domains = fixed;
    // KDE's file has ".local" for "*.local", and reading turns it back. A "*" in the middle of a
    // name passes unchanged.
    domains.bypass = "*.local;a.*.b";
    ASSERT_TRUE(write_desktop_proxy(domains, wait));
    EXPECT_EQ(desktop.kde("NoProxyFor"), ".local,a.*.b");
    EXPECT_EQ(read_desktop_proxy(wait)->fixed, domains);

    ASSERT_TRUE(write_desktop_proxy(pac, wait));
    // Now the stores disagree. Reading follows KDE's and still finds the script, but the
    // comparison covers both and fails.
    desktop.set("mode", "'manual'");
    EXPECT_EQ(read_desktop_proxy(wait)->pac, pac);
    EXPECT_FALSE(*desktop_proxy_matches(pac, wait));

    // KDE's store comes first and is turned off before GSettings fails, hence a partial failure
    // with ProxyType at 0.
    desktop.break_gsettings("exit 1");
    EXPECT_TRUE(failed_write(ProxyOff{}).partial);
    EXPECT_EQ(desktop.kde("ProxyType"), "0");
}

TEST_F(DesktopProxyTest, AnyTextComesBackAsItWasWritten) {
    // The entries hold what a shell, an option parser, a quoted list or a configuration file could
    // misread: leading dashes, quotes, a backslash, brackets, a command, a tab, control and
    // non-ASCII characters.
    Sysproxy const odd{
        .host = "::1",
        .bypass = "--help;a'b;c\"d\\;']; $(touch x) `y`z;清单.example;x\ty\x01\u200b\U000e0001z",
        .port = 1};
    auto expected = odd;
    // Entries are trimmed when they are split, so the blank after ";" is the one character that
    // doesn't come back.
    expected.bypass.erase(expected.bypass.find("; ") + 1, 1);
    for (auto const* name : {"GNOME", "KDE"}) {
        TemporaryEnvironment session{{"XDG_CURRENT_DESKTOP", name}};
        auto written = write_desktop_proxy(odd, wait);
        ASSERT_TRUE(written) << name << written.failure().full();
        EXPECT_EQ(read_desktop_proxy(wait)->fixed, expected) << name;
        EXPECT_TRUE(write_desktop_proxy(Sysproxy{.host = "", .bypass = "<local>"}, wait)) << name;
    }
}

TEST_F(DesktopProxyTest, TurningOffWritesWhereNothingIsOnOnlyWhatPlasmasBrowsersNeedAtTheirStart) {
    TemporaryEnvironment kde{{"XDG_CURRENT_DESKTOP", "KDE"}};
    // Only "set" fails, reading still works. The write can succeed only because GSettings is off
    // already and has no differing key, while KDE's missing mode differs from "0" and is written.
    desktop.break_gsettings("[ $1 = set ] && exit 1");
    EXPECT_TRUE(*open_browsers_miss_desktop_proxy(wait));
    EXPECT_TRUE(write_desktop_proxy(ProxyOff{}, wait));
    EXPECT_EQ(desktop.kde("ProxyType"), "0");
    EXPECT_FALSE(*open_browsers_miss_desktop_proxy(wait));
}

TEST_F(DesktopProxyTest, IsTurnedOffOnlyWhereItStillLeadsToTheGivenAddress) {
    TemporaryEnvironment kde{{"XDG_CURRENT_DESKTOP", "KDE"}};
    ASSERT_TRUE(write_desktop_proxy(fixed, wait));
    // Neither address is in use, so both stores stay on, and that is still a success.
    EXPECT_TRUE(turn_off_desktop_proxy_at({"127.0.0.1:1", pac.url}, wait));
    EXPECT_EQ(desktop.get("mode") + desktop.kde("ProxyType"), "'manual'1");
    // GSettings now leads to port 8080 and must stay on, while KDE's store still has the given
    // address and is turned off. The empty string in the list must match nothing.
    desktop.set("http port", "8080");  // another program's
    EXPECT_TRUE(turn_off_desktop_proxy_at({"", proxy_address(fixed)}, wait));
    EXPECT_EQ(desktop.get("mode") + desktop.kde("ProxyType"), "'manual'0");
}

TEST_F(DesktopProxyTest, ALostWriteIsAFailure) {
    // Without the keyfile backend the write needs the session bus, which isn't there. The tool
    // doesn't report that, so the failure comes from reading back, and as no key has changed it
    // isn't partial.
    TemporaryEnvironment no_bus{{"GSETTINGS_BACKEND", nullptr}};
    auto error = failed_write(fixed);
    EXPECT_THAT(error.detail, HasSubstr("did not store"));
    EXPECT_FALSE(error.partial);
}

// All of the user's processes may end at once, the session's bus among them. The terminal may have led the program to the
// tools and modules of another installation, such as Anaconda's.
TEST_F(DesktopProxyTest, IsTurnedOffAlsoAfterTheEndOfTheSession) {
    TemporaryEnvironment dconf{{"GSETTINGS_BACKEND", "dconf"}, {"BRASK_TOLMO_GIO", nullptr}};
    auto const others = home.path() / "others";
    create_directory(others);
    for (auto const* tool : {"dbus-run-session", "dbus-daemon"})
        create_symlink(std::filesystem::path("/usr/bin") / tool, others / tool);
    // A "gsettings" that succeeds without storing anything, and below it an empty file in place of
    // the GIO library: turning off would fail if it picked up either one.
    create_symlink("/bin/true", others / "gsettings");
    std::ofstream(others / "libgio-2.0.so.0");
    // The first round keeps the usual PATH, the second has only the folder with the misleading
    // tools.
    for (auto const& path : {std::string(getenv("PATH")), others.string()}) {
        // The bus started here ends with its command, so the proxy stays on in the store while no
        // bus is left to turn it off through.
        auto const on =
            run_program({.path = "dbus-run-session",
                         .arguments = {"--", "sh", "-c",
                                       "gsettings set org.gnome.system.proxy.http host 127.0.0.1; "
                                       "gsettings set org.gnome.system.proxy.http port 7897; "
                                       "gsettings set org.gnome.system.proxy mode manual"}},
                        wait);
        ASSERT_TRUE(on && read_desktop_proxy(wait)->fixed.enable);
        {
            // These variables must end with the block: the check after it and the next round's
            // commands need the normal environment.
            TemporaryEnvironment terminal{{"PATH", path.c_str()},
                                          {"GIO_MODULE_DIR", "/nonexistent"},
                                          {"LD_LIBRARY_PATH", others.c_str()}};
            EXPECT_TRUE(turn_off_desktop_proxy_at({"127.0.0.1:7897"}, wait)) << path;
        }
        EXPECT_FALSE(read_desktop_proxy(wait)->fixed.enable) << path;
    }
}

TEST_F(DesktopProxyTest, AFailureAfterAChangedKeyIsPartialAndLeavesTheMode) {
    // The third argument is the key's name, so only the exceptions can't be written.
    desktop.break_gsettings("[ \"$3\" = ignore-hosts ] && echo locked >&2 && exit 1");
    auto error = failed_write(fixed);
    EXPECT_EQ(error.detail, "brask-tolmo-gio failed: locked");
    EXPECT_TRUE(error.partial);
    // The mode is written last, so the failure before it leaves the proxy off.
    EXPECT_EQ(desktop.get("mode"), "'none'");
    // The second try finds the earlier keys in place and fails at the first one it writes. Nothing
    // has changed this time, so it isn't partial.
    EXPECT_FALSE(failed_write(fixed).partial);
}

TEST_F(DesktopProxyTest, AStalledToolEndsWithTheWait) {
    // The tool would sleep far longer than the 50 ms of the wait, so the write has to give up on
    // it.
    desktop.break_gsettings("sleep 1000");
    EXPECT_FALSE(write_desktop_proxy(fixed, Wait(50ms)));
}

TEST_F(DesktopProxyTest, NeedsNoToolThatADesktopMayLack) {
    // With nothing on PATH and no tool named by the variable, writing and reading must still work.
    TemporaryEnvironment bare{{"PATH", "/nonexistent"}, {"BRASK_TOLMO_GIO", nullptr}};
    ASSERT_TRUE(write_desktop_proxy(fixed, wait));
    EXPECT_EQ(proxy_address(read_desktop_proxy(wait)->in_use()), "127.0.0.1:7897");
}

TEST_F(DesktopProxyTest, WithoutSchemaOnlyTurningOnFails) {
    // GLib looks for schemas in these folders, so GSettings has no proxy setting here. Turning on
    // must say so, while turning off has nothing to do and succeeds.
    TemporaryEnvironment bare{{"XDG_DATA_DIRS", "/nonexistent"}};
    EXPECT_EQ(failed_write(pac).detail, "this desktop has no proxy setting that Nimbro can change");
    EXPECT_TRUE(write_desktop_proxy(ProxyOff{}, wait));
    EXPECT_FALSE(read_desktop_proxy(wait)->fixed.enable);
}

}  // namespace
}  // namespace tolmo
