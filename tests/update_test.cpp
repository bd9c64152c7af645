/*
 * Takes an installed copy of the program through updates, from the offer on a test web server to
 * the start of the new program. The fixture builds a package, signs it, offers it as 2.6.1 and
 * only then starts the program, whose environment names those servers and the publisher's key. The
 * tests vary the offer, the cache or the folder and then ask for the install. A successful install
 * ends the old program, so success is read from a file that the new one leaves in the installed
 * folder.
 */
#include <csignal>

#include <fcntl.h>
#include <sys/mount.h>

#include <gmock/gmock.h>

#include "data/json.h"
#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/publisher.h"
#include "tests/support/test_desktop.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// The program is the last member, so it is destroyed before the servers, the installed copy and
// the home that it uses.
class Update : public testing::Test {
protected:
    Update() {
        // The new program only tells that it runs, and which of the old processes were still there.
        std::ofstream(work.path() / "brask-tolmo")
            << "#!/bin/sh\necho \"left: $(pgrep -f \"^$PWD/\")\" > started.tmp; mv started.tmp started\n";
        sh(work.path(), fmt::format("SIDECAR=. '{}/../../cmake/make-package' package brask-tolmo",
                                    built_programs().string()));
        package = read_bytes(work.path() / "package").take();
        offer("2.6.1", publisher.sign(package, "2.6.1"));
        packages.answer({{.body = package}});

        // The host and both mirrors are the same test server, so falling back to a mirror can't
        // lead to a real one.
        program.emplace(home.path(),
                        DriverOptions{.environment = {{"TOLMO_RELEASE_HOST", manifests.url("")},
                                                      {"TOLMO_RELEASE_MIRROR_1", manifests.url("")},
                                                      {"TOLMO_RELEASE_MIRROR_2", manifests.url("")},
                                                      {"TOLMO_UPDATE_KEY", publisher.public_key()}},
                                      .command = {installed.driver()}});
        program->shell("started");
    }

    // Replaces the server's answer, so it holds for the checks that follow. The package's URL
    // stays the same, and tests change what it delivers separately.
    void offer(std::string const& version, std::string const& signature) {
        manifests.answer({{.body = write_json(Mapping{
                               {"version", version}, {"url", packages.url()}, {"signature", signature}})}});
    }
    bool has_logged(std::string_view text) {
        return eventually([&] { return home.read("logs/latest.log").contains(text); });
    }
    bool has_started() const { return exists(installed.path() / "started"); }

    // The version is the one the user agreed to, and an offer of another one isn't installed.
    // Progress comes on channel 1, where the tests wait for it.
    Mapping const install{{"version", "2.6.1"}, {"onEvent", "__CHANNEL__:1"}};
    Publisher publisher;
    TemporaryFolder work;
    std::string package;
    WebServer manifests, packages;
    InstalledCopy installed;
    ProgramHome home;
    std::optional<DrivenProgram> program;
};

TEST_F(Update, IsCachedSilentlyAndInstalledOnRequest) {
    // Turned on so that the end for an install can be seen to clear the proxy like any other exit.
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", true}}}});
    EXPECT_EQ(program->call("plugin:updater|check"), Mapping({{"version", "2.6.1"}}));
    program->pass(10s);
    ASSERT_TRUE(has_logged("v2.6.1 ready to install"));
    EXPECT_EQ(home.read("update_cache/pending_update.json"), "{\n  \"version\": \"2.6.1\"\n}");

    program->send("install_update", install);
    EXPECT_EQ(program->wait_for_message(1), Mapping({{"event", "Installing"}}));
    EXPECT_EQ(program->wait_for_end(), 0);
    ASSERT_TRUE(eventually([&] { return has_started(); })) << home.read("logs/installer.log");
    // Nothing after "left:" means that no process from the installed folder was still running when
    // the new program started. The icon shows that the package was unpacked as a whole.
    EXPECT_EQ(sh(installed.path(), "cat started; ls icons/32x32.png"), "left: \nicons/32x32.png\n");
    EXPECT_EQ(installed.hidden_files(), "");
    EXPECT_EQ(TestDesktop(home.path()).get("mode"), "'none'");
    // One request in all: the silent download fetched the package, and the install took it from
    // the cache.
    EXPECT_EQ(packages.requests().size(), 1);
    EXPECT_FALSE(exists(home / "update_cache"));
}

TEST_F(Update, IsDownloadedAgainIfItsCacheIsDamaged) {
    // The note names the right version, but only the first hundred bytes are there. The install
    // must not rely on the note and has to fetch the package again.
    home.write("update_cache/pending_update.bin", package.substr(0, 100));
    home.write("update_cache/pending_update.json", R"({"version":"2.6.1"})");
    program->send("install_update", install);
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_TRUE(eventually([&] { return has_started(); }));
}

TEST_F(Update, RunsNothingThatOurKeyHasNotSignedForThatVersion) {
    auto changed = package;
    // Flips a single bit.
    changed[30] ^= 1;
    // Each pair breaks one condition: changed bytes under the signature of the real ones, real
    // bytes signed with another publisher's key, and the right key but for version 2.5.0.
    for (auto const& [bytes, signature] : {std::pair(changed, publisher.sign(package, "2.6.1")),
                                           std::pair(package, Publisher().sign(package, "2.6.1")),
                                           std::pair(package, publisher.sign(package, "2.5.0"))}) {
        offer("2.6.1", signature);
        packages.answer({{.body = bytes}});
        // The same bytes lie in the cache and on the server, so the refusal holds whichever of the
        // two the install reads.
        home.write("update_cache/pending_update.bin", bytes);
        home.write("update_cache/pending_update.json", R"({"version":"2.6.1"})");
        EXPECT_EQ(program->call_in_vain("install_update", install)["fault"]["kind"], "updateRefused");
        EXPECT_FALSE(exists(home / "update_cache") || exists(home / "update_installer"));
    }
    // The install asks for 2.6.1, but the server has moved on to 2.6.2. That is an answer and not
    // a failure, and it comes although the signature is empty.
    offer("2.6.2", "");
    EXPECT_EQ(program->call("install_update", install), "update_changed");
    manifests.answer({{.body = R"({"version":"3.0.0","url":"","signature":"","notes":"New"})"}});
    EXPECT_EQ(program->call("plugin:updater|check")["notes"], "New");
    // An offer that isn't newer than the running program counts as no update.
    offer("2.6.0", "");
    EXPECT_EQ(program->call("plugin:updater|check"), Value());
}

TEST_F(Update, SaysWhenTheProgramsFolderCannotBeWritten) {
    NEEDS_OWN_MACHINE;
    auto const* folder = installed.path().c_str();
    // A remount needs a mount of its own, so the folder is first bound onto itself. The bind
    // ignores the read-only flag, hence the second call.
    ASSERT_EQ(mount(folder, folder, nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(mount(nullptr, folder, nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    auto const rejection = program->call_in_vain("install_update", install);
    // Detaches the mount even if the running program still uses the folder, so that it can be
    // deleted afterwards.
    umount2(folder, MNT_DETACH);

    EXPECT_THAT(write_json(rejection), HasSubstr("can't be written"));
    // The messages show that the package was being downloaded before the folder turned out to be
    // read-only.
    EXPECT_EQ(write_json(program->wait_for_message(1)),
              fmt::format(R"({{"event":"Started","data":{{"contentLength":{}}}}})", package.size()));
    EXPECT_THAT(write_json(program->wait_for_message(1)),
                HasSubstr(R"({"event":"Progress","data":{"chunkLength":)"));
}

TEST_F(Update, CanBeTriedAgainWhileAnInstallerHangs) {
    // Skips the messages about the download until the installer is about to run.
    auto wait_for_installing = [&] {
        while (program->wait_for_message(1)["event"] != "Installing") continue;
    };
    // Running this package opens its interpreter, which the system holds up until the lease ends.
    auto const interpreter = work.path() / "interpreter";
    Descriptor lease(open(interpreter.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0755));
    // The system announces the other process's open with SIGIO, which would end the test by
    // default.
    signal(SIGIO, SIG_IGN);
    ASSERT_EQ(fcntl(lease.get(), F_SETLEASE, F_WRLCK), 0);
    auto const hanging = fmt::format("#!{}\n", interpreter.string());
    offer("2.6.1", publisher.sign(hanging, "2.6.1"));
    packages.answer({{.body = hanging}});
    auto const first = program->begin({{"cmd", "install_update"}, {"args", install}});
    wait_for_installing();
    // While an open waits, the lease is reported as the type it must change to. So this turns true
    // once the installer is really held up.
    ASSERT_TRUE(eventually([&] { return fcntl(lease.get(), F_GETLEASE) != F_WRLCK; }));
    // One second past the limit of thirty that the message names.
    program->pass(31s);
    EXPECT_THAT(write_json(program->wait_for_answer(first)["err"]), HasSubstr("timed out after 30s"));

    offer("2.6.1", publisher.sign(package, "2.6.1"));
    packages.answer({{.body = package}});
    program->send("install_update", install);
    wait_for_installing();
    // Lets the first installer go on while the second is at work. It must not disturb that one.
    lease.close();
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_TRUE(eventually([&] { return has_started(); })) << home.read("logs/installer.log");
}

TEST_F(Update, DownloadsEndWhenTheyAreCancelled) {
    // The server holds back its answers, so each download stays open until the program gives it
    // up.
    packages.hold(true);
    program->pass(10s);
    // Waits for the first package request, so there is a download to cancel. The counts below go
    // on from here: 2 for the first install, 3 for the last.
    packages.requests(1);
    program->call("patch_tolmo_config", {{"payload", Mapping{{"auto_check_update", false}}}});
    EXPECT_TRUE(has_logged("Silent updater: download cancelled"));

    auto const first = program->begin({{"cmd", "install_update"}, {"args", install}});
    packages.requests(2);
    // A second install is refused while the first is still downloading, and the first isn't harmed
    // by it.
    EXPECT_EQ(program->call_in_vain("install_update", install)["detail"],
              "an update install is already in progress");
    program->call("cancel_update_download");
    // Cancelling is a regular answer to the waiting install and not an error.
    EXPECT_EQ(program->wait_for_answer(first)["ok"], "cancelled");

    program->send("install_update", install);
    packages.requests(3);
    // A download that is still open must not hold up the exit.
    program->send("exit_app");
    EXPECT_EQ(program->wait_for_end(), 0);
}

}  // namespace
}  // namespace tolmo
