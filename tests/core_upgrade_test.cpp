/*
 * Runs the whole program against a local web server that plays the release site, and checks what
 * an upgrade leaves on disk and in the running program. A test first calls `publish`, which builds
 * a release from a shell script and queues the two answers an upgrade asks for: the version, then
 * the archive. The helpers then call the upgrade command and compare the core file, the journal of
 * core starts and the hidden files with what they were before. Some tests end or kill a program of
 * their own halfway and look at what the next start makes of the remains.
 */
#include <csignal>

#include <unistd.h>

#include <gmock/gmock.h>

#include "build_settings.h"
#include "data/json.h"
#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

// The order of the fields matters: `options` needs the server's address and the installed driver,
// and `program` needs `home` and `options`. Destruction runs the other way round, so the program
// goes before the server and the folders that it uses.
class CoreUpgrade : public testing::Test {
protected:
    CoreUpgrade() { program.shell("started"); }

    // A release of version v9.0.0. Its core is a script that says `reported` for "-v" and otherwise runs `body`.
    void publish(std::string const& body, std::string const& pack = "gzip -c core > package",
                 std::string const& reported = "v9.0.0") {
        // With "-v" the test in brackets fails and `exec echo` replaces the shell, so `body` isn't
        // reached. With other arguments the script falls through to `body`. The words "Some Core"
        // are also plain text in the script, which is how a test recognises the file itself.
        std::ofstream(work.path() / "core")
            << fmt::format("#!/bin/sh\n[ \"$1\" != -v ] || exec echo Some Core {}\n{}\n", reported, body);
        // `pack` has to leave a file named `package`. Removing the earlier ones first keeps a
        // failed packing from serving the last release again, and keeps zip from adding to an old
        // archive.
        sh(work.path(), "rm -f package*; " + pack);
        site.answer({{.body = "v9.0.0\n"}, {.body = read_bytes(work.path() / "package").take()}});
    }
    std::string core_file() const { return read_bytes(installed.path() / "tolmo-mihomo").take(); }
    Value running_mode() { return program.call("get_runtime_state")["mode"]; }

    // Needs a published release whose core really runs. The starts are counted beforehand because
    // the journal already holds those of the old core.
    void expect_upgrade() {
        auto const starts = core_journal(home.path(), "start").size();
        EXPECT_EQ(program.call("upgrade_brask_core", {{"force", true}}), Mapping({{"upgraded", true}}));
        EXPECT_THAT(core_file(), HasSubstr("Some Core"));
        EXPECT_GT(core_journal(home.path(), "start").size(), starts);
        EXPECT_EQ(installed.hidden_files(), "");
    }
    // Expects a refusal that changes nothing: the same core file, the same running mode, no
    // leftovers. `fault` is compared if one is given.
    void expect_failure(std::string const& why, Value const& fault = {}) {
        auto const old_core = core_file();
        auto const mode = running_mode();
        auto const rejection = program.call_in_vain("upgrade_brask_core", {{"force", true}});
        EXPECT_EQ(rejection["code"], "CORE_UPGRADE_FAILED");
        EXPECT_THAT(rejection["detail"].text()->str(), HasSubstr(why));
        if (!fault.is_null()) {
            EXPECT_EQ(rejection["fault"]["kind"], fault) << why;
        }
        // Compared as a plain truth value, so that a mismatch doesn't print the whole core.
        EXPECT_TRUE(core_file() == old_core) << why;
        EXPECT_EQ(installed.hidden_files(), "") << why;
        EXPECT_EQ(running_mode(), mode) << why;
        // A core must still answer after the failed upgrade; an unchanged file alone wouldn't show
        // that.
        program.call("plugin:mihomo|get_version");
    }

    TemporaryFolder work;
    WebServer site;
    InstalledCopy installed;
    // Hands over to the alpha core beside it, so a replaced `tolmo-mihomo` behaves like a real
    // core. It would call itself without end if it were published as the alpha core.
    std::string const works = fmt::format("exec {}/tolmo-mihomo-alpha \"$@\"", installed.path().string());
    ProgramHome home;
    DriverOptions const options{.environment = {{"TOLMO_CORE_RELEASES", site.url("")}},
                                .command = {installed.driver()}};
    DrivenProgram program{home.path(), options};
};

TEST_F(CoreUpgrade, ReplacesAndRestartsTheCore) {
    publish(works);
    expect_upgrade();
    EXPECT_EQ(site.requests().at(0).target, "/latest/download/version.txt");
    EXPECT_EQ(site.requests().at(1).target,
              fmt::format("/download/v9.0.0/{}-v9.0.0.gz", build_settings::core_asset));

    // The same release as a zip with a second file in it: the core has to be found by more than
    // being the sole entry, although the address still ends in .gz.
    publish(works, "echo > other; zip package.zip core other; mv package.zip package");
    expect_upgrade();

    // The installed core already reports v9.0.0, so without force the version is asked for and the
    // archive is not. That makes 2 + 2 + 1 = 5 requests.
    publish(works);
    EXPECT_EQ(program.call("upgrade_brask_core", {{"force", false}}), Mapping({{"upgraded", false}}));
    EXPECT_EQ(site.requests().size(), 5);
}

// As ./run sets it up, so that a downloaded core outlasts each build.
TEST_F(CoreUpgrade, PutsTheFirstCoreIntoItsOwnFolder) {
    // The mere existence of this folder sends the new core into it, rather than over the one in
    // the installation folder.
    create_directory(installed.path() / "sidecar");
    auto const stand_in = core_file();
    // This core answers "-v" and so passes the check before the replacement, but ends when it is
    // started. As the folder held no core before, going back means leaving it empty.
    publish("exit 1");
    expect_failure("core replaced but failed to restart", "coreReplacementFails");
    EXPECT_EQ(sh(installed.path(), "ls -A sidecar"), "");

    publish(works);
    EXPECT_EQ(program.call("upgrade_brask_core", {{"force", false}}), Mapping({{"upgraded", true}}));
    EXPECT_EQ(sh(installed.path(), "ls -A sidecar; sidecar/tolmo-mihomo -v"),
              "tolmo-mihomo\nSome Core v9.0.0\n");
    EXPECT_TRUE(core_file() == stand_in);
}

// With no earlier core in the folder there is nothing to go back to, so the new one has to stay,
// whether the program could still tidy up (SIGTERM) or not (SIGKILL).
TEST_F(CoreUpgrade, TheFirstCoreStaysIfTheProgramEndsBeforeItRuns) {
    program.end();
    for (int signal : {SIGTERM, SIGKILL}) {
        sh(installed.path(), "rm -rf sidecar; mkdir sidecar");
        // The delay keeps the upgrade waiting for the core, so that the signal arrives after the
        // file is in place and before the core runs.
        publish("sleep 1; " + works);
        DrivenProgram ending(home.path(), options);
        ending.shell("started");
        ending.send("upgrade_brask_core", {{"force", false}});
        ASSERT_TRUE(eventually([&] { return !is_missing(installed.path() / "sidecar/tolmo-mihomo"); }));
        kill(ending.pid(), signal);
        ending.wait_for_end();

        DrivenProgram next(home.path(), options);
        next.shell("started");
        next.call("plugin:mihomo|get_version");
        EXPECT_EQ(sh(installed.path(), "ls -A sidecar; sidecar/tolmo-mihomo -v"),
                  "tolmo-mihomo\nSome Core v9.0.0\n")
            << signal;
    }
}

TEST_F(CoreUpgrade, ADesktopThatRefusesItsProxySettingCostsNoCore) {
    program.end();
    home.write("tolmo.yaml", "enable_system_proxy: true");
    publish(works);
    auto refusing = options;
    // GSettings' memory backend keeps settings within the process, so a proxy set through it
    // doesn't reach the desktop's real settings.
    refusing.environment.insert({{"GSETTINGS_BACKEND", "memory"}, {"XDG_CURRENT_DESKTOP", "GNOME"}});
    DrivenProgram upgrading(home.path(), refusing);
    upgrading.shell("started");
    EXPECT_EQ(upgrading.call("upgrade_brask_core", {{"force", true}}), Mapping({{"upgraded", true}}));
    EXPECT_THAT(core_file(), HasSubstr("Some Core"));
    // The upgrade counts as done and the proxy's trouble is kept as a separate failure, instead of
    // the core being rolled back for it.
    EXPECT_NE(upgrading.call("get_pending_failures"), Value(List()));
}

TEST_F(CoreUpgrade, ASecondStartTakesACoreThatWasPutThereByHand) {
    create_directory(installed.path() / "sidecar");
    publish(works);
    auto const by_hand = installed.path() / "sidecar/tolmo-mihomo";
    // The script was written as an ordinary file and the copy takes over its permissions, so it
    // can't be executed yet. The last check shows that the program has made it so.
    copy_file(work.path() / "core", by_hand);
    auto const starts = core_journal(home.path(), "start").size();
    // The second program ends at once with 0, and the one already running restarts its core with
    // the file it finds.
    EXPECT_EQ(DrivenProgram(home.path(), options).wait_for_end(), 0);
    EXPECT_TRUE(eventually([&] { return core_journal(home.path(), "start").size() > starts; }));
    EXPECT_EQ(access(by_hand.c_str(), X_OK), 0);
}

TEST_F(CoreUpgrade, GetsACoreWhereThereIsNone) {
    program.end();
    auto const away = [&](std::string const& from, std::string const& to) {
        sh(installed.path(), fmt::format("mkdir -p away; mv {}/tolmo-mihomo* {}", from, to));
    };
    // The pattern also matches the alpha core, so neither is left to fall back on. That is why the
    // script published below names the moved one.
    away(".", "away");
    DrivenProgram coreless(home.path(), options);
    coreless.shell("started");
    auto const why = coreless.call("get_core_startup_error");
    EXPECT_EQ(why["fault"]["values"]["coreFolder"], installed.path().string()) << write_json(why);
    publish(fmt::format("exec {}/away/tolmo-mihomo \"$@\"", installed.path().string()));
    EXPECT_EQ(coreless.call("upgrade_brask_core", {{"force", false}}), Mapping({{"upgraded", true}}));
    coreless.call("plugin:mihomo|get_version");
}

TEST_F(CoreUpgrade, CanBeCancelled) {
    site.hold(true);
    auto const upgrade = program.begin({{"cmd", "upgrade_brask_core"}, {"args", Mapping{{"force", true}}}});
    // The cancellation must not come before there is something to cancel. The held answer keeps
    // the upgrade at this point until then.
    ASSERT_TRUE(eventually([&] { return !program.call("get_core_upgrade_progress").is_null(); }));
    program.call("cancel_core_upgrade");
    EXPECT_EQ(program.wait_for_answer(upgrade)["ok"], Mapping({{"upgraded", false}, {"cancelled", true}}));
    EXPECT_TRUE(program.call("get_core_upgrade_progress").is_null());
    site.hold(false);
}

TEST_F(CoreUpgrade, WaitsForTheChangeUnderWay) {
    publish(works);
    // The slow check keeps the settings change busy while the upgrade is ordered. Both must
    // succeed, the upgrade after its wait and the change with its ordinary empty answer.
    home.plan_core("check: {after: 2000}");
    auto const change = program.begin(
        {{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", Mapping{{"ipv6", false}}}}}});
    expect_upgrade();
    EXPECT_EQ(program.wait_for_answer(change)["ok"], Value());
}

TEST_F(CoreUpgrade, FollowsTheChannelOfTheSelectedBuild) {
    program.call("patch_tolmo_config", {{"payload", Mapping{{"brask_core", "tolmo-mihomo-alpha"}}}});
    // Here the alpha core is the one replaced, so the script has to run the other core.
    publish(fmt::format("exec {}/tolmo-mihomo \"$@\"", installed.path().string()));
    program.call("upgrade_brask_core", {{"force", false}});
    EXPECT_EQ(site.requests().at(0).target, "/download/Prerelease-Alpha/version.txt");
    EXPECT_EQ(site.requests().at(1).target,
              fmt::format("/download/Prerelease-Alpha/{}-v9.0.0.gz", build_settings::core_asset));
    EXPECT_EQ(sh(installed.path(), "./tolmo-mihomo-alpha -v"), "Some Core v9.0.0\n");
}

TEST_F(CoreUpgrade, ReachesTheServicesCopyToo) {
    NEEDS_OWN_MACHINE;
    // A shared_ptr calls its deleter even for a null pointer, so this runs however the test is
    // left, also after a failed ASSERT. The program ends before its service is removed.
    std::shared_ptr<void> const uninstall(nullptr, [&](void*) {
        program.end();
        sh(installed.path(), "./brask-tolmo-service-uninstall");
    });
    auto expect_same_copy = [&] {
        sh(installed.path(), "cmp tolmo-mihomo $(find /var/opt -name tolmo-mihomo)");
    };
    program.call("install_service");
    program.call("restart_core");
    ASSERT_EQ(running_mode(), "Service");

    publish("exit 1");
    // Going back has to cover both places, as the service runs its own copy of the core.
    expect_failure("core replaced but failed to restart");
    expect_same_copy();

    publish(works);
    // Without this script the new core can't be handed to the service, while the file beside the
    // program is already replaced.
    sh(installed.path(), "mv brask-tolmo-service-install away");
    expect_failure("core replaced but not accepted by the service");
    sh(installed.path(), "mv away brask-tolmo-service-install");

    publish(works);
    expect_upgrade();
    expect_same_copy();
    EXPECT_EQ(running_mode(), "Service");
}

TEST_F(CoreUpgrade, TheNextStartRemovesWhatAKilledOneHasLeft) {
    // The staged core kills the program when it is asked for its version.
    publish(works, "printf '#!/bin/sh\\nkill -9 $PPID' | gzip > package");
    // Sent without waiting for an answer, since the program is killed before it can give one. The
    // kill comes during the check, so the staged file stays behind.
    program.send("upgrade_brask_core", {{"force", true}});
    program.wait_for_end();
    ASSERT_THAT(installed.hidden_files(), HasSubstr(".tmp"));
    // A hard link stands for the other kind of remains, the copy kept for going back, so that the
    // next start has both to clear away.
    sh(installed.path(), "ln tolmo-mihomo-alpha .tolmo-mihomo-alpha.rollback");

    DrivenProgram(home.path(), {.command = {installed.driver()}}).shell("started");
    EXPECT_EQ(installed.hidden_files(), "");
}

// As when the new core doesn't answer and the user loses patience.
TEST_F(CoreUpgrade, LeavesTheOldCoreIfTheProgramEndsAmidIt) {
    auto const old_core = core_file();
    program.end();
    for (int signal : {SIGTERM, SIGKILL}) {
        publish("sleep 1000");
        DrivenProgram ending(home.path(), options);
        ending.shell("started");
        ending.send("upgrade_brask_core", {{"force", true}});
        // Once the file differs, the old core has been replaced but the new one hasn't proved
        // itself. From this point on, the end of the program must lead back to the old core.
        ASSERT_TRUE(eventually([&] { return core_file() != old_core; }));
        kill(ending.pid(), signal);
        ending.wait_for_end();

        DrivenProgram(home.path(), options).shell("started");
        EXPECT_TRUE(core_file() == old_core) << signal;
        EXPECT_EQ(installed.hidden_files(), "");
    }
}

// The cases follow the course of an upgrade: version, download, kind of archive, unpacking, "-v",
// reported version, start. Each gets past the steps before its own, so the message shows which
// step refused.
TEST_F(CoreUpgrade, LeavesTheOldCoreWhateverFails) {
    // The version becomes part of the download address, so one with a path in it must be refused
    // before it is used there.
    site.answer({{.body = "../v9"}});
    expect_failure("returned an unusable version");
    site.answer({{.body = "v9.0.0"}, {.status = 404}});
    expect_failure("failed to download");
    publish(works, "cp core package");
    expect_failure("invalid core archive");
    // A gzip file ends with four bytes for the length. Without them the data is complete but the
    // archive isn't, and that must count as a failure.
    publish(works, "gzip -c core | head -c -4 > package");
    expect_failure("failed to extract the core");
    publish(works, "echo 'exit 1' | gzip > package");
    expect_failure("the staged core is not runnable");
    publish(works, "gzip -c core > package", "v8.0.0");
    expect_failure("the staged core reports v8.0.0, expected v9.0.0");
    publish("exit 1");
    expect_failure("core replaced but failed to restart", "coreReplacementFails");
}

}  // namespace
}  // namespace tolmo
