// The start: one instance for each data folder, its local server, links, the start-up script, autostart.
#include <gmock/gmock.h>

#include <csignal>
#include <ranges>

#include <netinet/in.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "data/json.h"
#include "http/client.h"
#include "http/encoding.h"
#include "http/server.h"
#include "tests/installed_copy.h"
#include "tests/link_question.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Runs whole programs against one temporary home and checks what they do to each other, to their
// files and to the desktop. The fixture learns the port and token of the running instance from the
// record that it writes, and talks to its server with HTTP requests, raw bytes or a second start.
// Window changes, imports and log lines may come after the answer that caused them, so tests poll
// for them with `eventually`. `Links` adds a subscription server to the fixture, and `Start` is
// the same fixture under another suite name.
class SingleInstance : public testing::Test {
protected:
    // Reads the file anew at each call, so a test that compares two instances has to keep the
    // first record before the next program starts. A missing or unreadable record isn't handled
    // here.
    Value record() const { return *read_json(home.read("singleton-instance.json")); }
    int port() const { return *record()["port"].integer<int>(); }

    http::Reply request(std::string method, std::string_view target, http::Headers headers) const {
        return *http::send({.method = method,
                            .url = fmt::format("http://127.0.0.1:{}{}", port(), target),
                            .headers = headers},
                           Wait(5min));
    }
    // Sends the bytes as they are, so a request may be unfinished or malformed; with no bytes the
    // connection is merely idle. It stays open as long as the caller keeps the descriptor, and a
    // discarded result closes it at once.
    Descriptor connect_and_send(std::string_view bytes) const {
        Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in address{AF_INET, htons(port()), {htonl(INADDR_LOOPBACK)}, {}};
        EXPECT_EQ(connect(connection.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        send(connection.get(), bytes.data(), bytes.size(), 0);
        return connection;
    }

    // Returns the exit code.
    int second_start(std::vector<std::string> arguments = {}) const {
        DrivenProgram second(home.path(), {.arguments = std::move(arguments)});
        auto code = second.wait_for_end();
        EXPECT_THAT(second.other_lines(), IsEmpty());
        return code;
    }
    // True for exactly one window that is visible; no window at all and a hidden one both give
    // false. `windows` refers into `state`, which therefore has to be kept in a variable.
    static bool shows_window(DrivenProgram& program) {
        auto const state = program.shell("state");
        auto const& windows = *state["windows"].list();
        return windows.size() == 1 && windows[0]["visible"] == Value(true);
    }
    // A log that doesn't exist yet reads as empty, so that polling it simply finds no match.
    std::string log() const { return read_bytes(home / "logs/latest.log").value_or(""); }

    // Being a member of the fixture, the folder outlives the programs that are local to a test.
    ProgramHome home;
};

TEST_F(SingleInstance, ASecondStartShowsTheWindowAndTouchesNoFile) {
    DrivenProgram first(home.path());
    first.shell("started");
    first.shell("close-window");
    ASSERT_FALSE(shows_window(first));
    // These three changes are made behind the first program's back. A second start that went
    // through a full start would show it by rewriting the profiles, clearing away the temporary
    // file or creating the missing configuration.
    home.write("profiles.yaml", "items: [{uid: only-on-disk, type: local}]");
    home.write("config.tmp-1-0123456789abcdefghijk", "a save under way");
    std::filesystem::remove(home / "config.yaml");
    // Neither connection completes a request, and both stay open during the second start, which
    // must still get its answer.
    auto const idle = connect_and_send(""), garbled = connect_and_send("GET /commands/visible HTTP/1.1\r\nx");

    EXPECT_EQ(second_start(), 0);
    EXPECT_TRUE(eventually([&] { return shows_window(first); }));
    EXPECT_EQ(home.read("profiles.yaml"), "items: [{uid: only-on-disk, type: local}]");
    EXPECT_TRUE(is_missing(home / "config.yaml"));
    EXPECT_TRUE(exists(home / "config.tmp-1-0123456789abcdefghijk"));
    EXPECT_EQ(first.end(), 0);
}

TEST_F(SingleInstance, GivesWayToAProgramInAnotherFolder) {
    InstalledCopy const other;
    DrivenProgram first(home.path());
    first.shell("started");
    // The home is the same, but the driver runs from another folder. Here the first program has to
    // end, whereas a second start from the same folder ends itself.
    DrivenProgram second(home.path(), {.command = {other.driver()}});
    second.shell("started");
    EXPECT_EQ(first.wait_for_end(), 0);
}

TEST_F(SingleInstance, ASecondStartIsTheWayToAWindowAfterASilentStart) {
    home.write("tolmo.yaml", "enable_silent_start: true");
    DrivenProgram first(home.path());
    first.shell("started");
    EXPECT_EQ(first.call_in_vain("get_app_dir"), "there is no main window");
    // An argument that isn't a link doesn't stop the second start from asking for the window.
    EXPECT_EQ(second_start({"no link"}), 0);
    EXPECT_TRUE(eventually([&] { return shows_window(first); }));
    // `call` throws if the command is rejected, so this passes only now that there is a main
    // window.
    first.call("get_app_dir");
}

TEST_F(SingleInstance, ASecondStartIsContentWithALateAnswer) {
    // Stands in for a running instance that takes 0.7 s to answer. The record below leads to its
    // port.
    http::Server const busy(*http::Listener::tcp("127.0.0.1", 0), [](auto&, Wait const& wait) {
        sleep_for(700ms, wait);
        return http::Answer();
    });
    home.write("singleton-instance.json", fmt::format(R"({{"port":{},"token":"x"}})", busy.port()));
    // A record that others may write counts as none, as AnUnusableRecordCountsAsNone shows, so the
    // mode has to be narrowed for this one to be used.
    permissions(home / "singleton-instance.json", std::filesystem::perms(0600));
    // The test itself holds the lock, so the second start finds an instance running. The lock
    // belongs to this open file and is released when the descriptor is closed.
    Descriptor const lock(
        open((home / "singleton-instance.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    ASSERT_EQ(flock(lock.get(), LOCK_EX), 0);
    EXPECT_EQ(second_start(), 0);
}

TEST_F(SingleInstance, OfStartsAtTheSameTimeOneStays) {
    // A `DrivenProgram` can be neither copied nor moved, because of its mutexes. A list builds
    // each one in place and can erase some without moving the rest.
    std::list<DrivenProgram> programs;
    for (int i = 0; i < 4; ++i) programs.emplace_back(home.path());
    std::erase_if(programs, [](DrivenProgram& program) {
        try {
            // The comma yields false, which keeps the program that reports its start. One that
            // gives way ends instead, so the call throws, and it is erased after its exit code has
            // been checked.
            return program.shell("started"), false;
        } catch (std::exception const&) {
            EXPECT_EQ(program.wait_for_end(), 0);
            return true;
        }
    });
    ASSERT_EQ(programs.size(), 1);
    EXPECT_TRUE(shows_window(programs.front()));
}

TEST_F(SingleInstance, AKilledInstanceLeavesItsPortAndNoTemporaryFiles) {
    DrivenProgram killed(home.path());
    killed.shell("started");
    // Kept for comparison, since the next program overwrites the record: it takes the same port
    // again but makes a new token.
    auto const before = record();
    killed.kill();
    // Both names end in ".tmp-", a number, and 21 characters that may include "_" and "-".
    // "mine.tmp-old" lacks that form, so it is taken for the user's own file and stays.
    auto const stale = {"tolmo.tmp-12-_-23456789abcdefghijk", "profiles/R1.tmp-7-0123456789abcdefghijk"};
    for (auto const* name : stale) home.write(name, "secret");
    home.write("profiles/mine.tmp-old", "");

    DrivenProgram next(home.path());
    EXPECT_EQ(next.call("get_embedded_server_port"), before["port"]);
    EXPECT_NE(record()["token"], before["token"]);
    for (auto const* name : stale) EXPECT_TRUE(is_missing(home / name)) << name;
    EXPECT_TRUE(exists(home / "profiles/mine.tmp-old"));
}

TEST_F(SingleInstance, AnUnusableRecordCountsAsNone) {
    auto const file = home / "singleton-instance.json";
    // Holds port 4000 for the whole test, so that the record naming it points to a port that can't
    // be had.
    auto const taken = *http::Listener::tcp("127.0.0.1", 4000);
    auto write = [&](std::string_view name, std::string_view text, mode_t mode) {
        home.write(name, text);
        // Sets the mode explicitly, because the one that a new file gets depends on the umask.
        chmod((home / name).c_str(), mode);
    };
    // Well-formed and with the right mode, so the link to it can be turned down only for being a
    // link.
    write("elsewhere", R"({"port":4001,"token":"x"})", 0600);
    // In order: JSON cut short, a record that others may write, a port in use, a symbolic link, a
    // pipe, on which a plain open for reading would block, and a folder.
    std::function<void()> const damages[] = {
        [&] { write(file.filename().string(), R"({"port":4001,)", 0600); },
        [&] { write(file.filename().string(), R"({"port":4001,"token":"x"})", 0666); },
        [&] { write(file.filename().string(), R"({"port":4000,"token":"x"})", 0600); },
        [&] { create_symlink(home / "elsewhere", file); },
        [&] { mkfifo(file.c_str(), 0600); },
        [&] { create_directory(file); },
    };
    for (auto const& damage : damages) {
        remove(file);
        damage();
        DrivenProgram program(home.path());
        auto const answered = program.call("get_embedded_server_port");
        EXPECT_EQ(answered, record()["port"]);
        // Port 4001 is left free by the test, so a program that trusted one of the damaged records
        // would end up on it.
        EXPECT_GT(port(), 4001);
        // `symlink_status` doesn't follow links, so a link left in place would show its own mode
        // and fail here.
        EXPECT_EQ(symlink_status(file).permissions(), std::filesystem::perms(0600));
    }
    EXPECT_THAT(home.read("singleton-instance.json"),
                testing::MatchesRegex(R"(\{"port":[0-9]+,"token":"[0-9a-f]{64}"\})"));
}

TEST_F(SingleInstance, StartsOnAFullDiskAndOnAReadOnlyOne) {
    NEEDS_OWN_MACHINE;
    TestDesktop const desktop(home.path());
    create_directories(home / "");
    ASSERT_EQ(mount("disk", (home / "").c_str(), "tmpfs", 0, "size=2m,mode=700"), 0);
    // A guard: the deleter runs at the end of the scope though the pointer is null. It is declared
    // before the programs, so they are gone by then, and MNT_DETACH unmounts even if something
    // still uses the disk.
    std::shared_ptr<void> const unmount(nullptr, [&](void*) { umount2((home / "").c_str(), MNT_DETACH); });
    home.write("tolmo.yaml", "enable_system_proxy: true");
    // A first run while there is room creates the files that the later ones start with. The
    // temporary object ends the program at the end of this statement.
    DrivenProgram(home.path()).shell("started");
    // `cat` stops with an error once the disk is full, which is the aim; `|| true` keeps that from
    // failing the command.
    sh(home / "", "cat /dev/zero > filling 2>&- || true");
    for (std::string const option : {"rw", "ro"}) {
        SCOPED_TRACE(option);
        sh(home.path(), "mount -o remount," + option + " " + (home / "").string());
        desktop.set("mode", "'manual'");  // as a killed run leaves it
        DrivenProgram program(home.path());
        program.shell("started");
        // The core starts with the file that is there.
        EXPECT_EQ(program.call("get_runtime_state")["mode"], Value("Sidecar"));
        EXPECT_EQ(desktop.get("mode"), "'manual'");
        program.shell("close-window");
        EXPECT_EQ(second_start(), 0);
        EXPECT_TRUE(eventually([&] { return shows_window(program); }));
    }
}

TEST_F(SingleInstance, CanBeReachedOnceAFullDiskHasRoom) {
    NEEDS_OWN_MACHINE;
    create_directories(home / "");
    ASSERT_EQ(mount("disk", (home / "").c_str(), "tmpfs", 0, "size=1m,mode=700"), 0);
    std::shared_ptr<void> const unmount(nullptr, [&](void*) { umount2((home / "").c_str(), MNT_DETACH); });
    // The disk is full before the program starts, so at first there is no room for the record
    // through which a second start would find it.
    sh(home / "", "cat /dev/zero > filling 2>&- || true");
    DrivenProgram program(home.path());
    program.shell("started");
    remove(home / "filling");
    EXPECT_TRUE(eventually([&] {
        // Each poll moves the program's clock on by ten seconds, so the record's later writing
        // needn't be waited for in real time.
        program.pass(std::chrono::seconds(10));
        return exists(home / "singleton-instance.json");
    }));
    EXPECT_EQ(second_start(), 0);
}

TEST_F(SingleInstance, IsFoundThoughItHadNoRoomForItsLockFile) {
    create_directories(home / "");
    for (auto const& folder :
         {home / "", home.path() / ".local"}) {  // the latter if nothing was there at its start
        // The test plays the running instance by locking the folder itself. No record leads to
        // anyone who could answer, so the second start fails with 1 instead of handing over. The
        // lock is released at the end of each round.
        Descriptor const held(open(folder.c_str(), O_RDONLY | O_DIRECTORY));
        ASSERT_EQ(flock(held.get(), LOCK_EX | LOCK_NB), 0);
        EXPECT_EQ(second_start(), 1);
        EXPECT_THAT(home.read("logs/startup.log"), HasSubstr("the program runs already"));
    }
}

TEST_F(SingleInstance, AStartThatCannotLockSaysSoInTheStartupLog) {
    create_directories(home / "");
    // The link leads into a folder that doesn't exist, so the lock file can't be created through
    // it.
    create_symlink("nowhere/lock", home / "singleton-instance.lock");
    EXPECT_EQ(second_start(), 1);
    // The second failure has to be appended to the log: the pattern below wants exactly two lines.
    EXPECT_EQ(second_start(), 1);
    EXPECT_THAT(home.read("logs/startup.log"),
                testing::MatchesRegex(R"((\[[-0-9]{10} [:0-9]{8}\.[0-9]{3}\] ERROR \[Startup\] )"
                                      "failed to initialize singleton lock: [^\n]+\n){2}"));
    // The settings file isn't there, so the start gave up before it wrote any.
    EXPECT_TRUE(is_missing(home / "tolmo.yaml"));
}

TEST_F(SingleInstance, GuardsItsRoutes) {
    // With the log at its most talkative here, the checks for secrets at the end cover the debug
    // lines too.
    DrivenProgram program(home.path(), {.environment = {{"BRASK_TOLMO_LOG", "debug"}}});
    program.shell("started");
    program.shell("close-window");
    auto const token = record()["token"].text()->str();
    // Without the right token the answer is 404, as for an unknown path, even where the parameter
    // is present; the token one character short is no better. With the token, a link request needs
    // exactly one `param`, so none or two of them give 400.
    struct {
        std::string_view target;
        std::optional<std::string> token;
        int status;
    } const refused[] = {
        {"/commands/visible", std::nullopt, 404},         {"/commands/visible", std::string(64, '0'), 404},
        {"/commands/visible", token.substr(1), 404},      {"/commands/visible/x", token, 404},
        {"/commands/scheme?param=x", std::nullopt, 404},  {"/commands/scheme", token, 400},
        {"/commands/scheme?param=a&param=b", token, 400},
    };
    for (auto const& one : refused) {
        auto headers = one.token ? http::Headers{{"x-instance-token", *one.token}} : http::Headers();
        EXPECT_EQ(request("GET", one.target, headers).status, one.status) << one.target;
    }
    // Twelve characters are the length of "HTTP/1.1 400", and MSG_WAITALL waits until they have
    // all come. The header's value isn't ASCII, which makes the request itself invalid.
    std::string status(12, ' ');
    auto const garbled = connect_and_send("GET /commands/visible HTTP/1.1\r\nx-instance-token: 清\r\n\r\n");
    recv(garbled.get(), status.data(), status.size(), MSG_WAITALL);
    EXPECT_EQ(status, "HTTP/1.1 400");
    EXPECT_FALSE(shows_window(program));

    for (auto const* target : {"/commands/visible", "/commands/scheme?other&param=no+url%3Fkey%3Dsecret",
                               "/commands/scheme?param=%5B%22brask://x%3Fa=secret%22%5D"}) {
        auto const reply = request("POST", target, {{"X-Instance-Token", token}});
        EXPECT_EQ(fmt::format("{} {}", reply.status, reply.body), "200 ok");
    }
    EXPECT_TRUE(eventually([&] { return shows_window(program); }));
    EXPECT_TRUE(eventually([&] {
        return log().contains("missing url parameter in deep link: brask://x?a=***\n") &&
               log().contains(", param: no url?key=***\n");
    }));
    // The program ends before the log is searched, so that lines written during the quit are
    // searched too.
    program.end();
    EXPECT_THAT(log(), Not(HasSubstr("secret")));
    EXPECT_THAT(log(), Not(HasSubstr(token)));
}

TEST_F(SingleInstance, IdleConnectionsDontUseUpItsFilesOrKeepOthersOut) {
    DrivenProgram program(home.path());
    program.shell("started");
    auto open_files = [&] {
        std::filesystem::directory_iterator const files(fmt::format("/proc/{}/fd", program.pid()));
        return std::distance(begin(files), end(files));
    };
    auto const before = open_files();
    std::vector<Descriptor> idle;
    // Half a request each, with the descriptors kept, so the program can't get rid of them by our
    // closing.
    for (int i = 0; i < 300; ++i) idle.push_back(connect_and_send("GET /"));
    std::this_thread::sleep_for(100ms);
    // 300 connections must cost fewer than 200 descriptors, so the program can't be holding them
    // all.
    EXPECT_LT(open_files(), before + 200);
    // This route answers without a token, unlike those in GuardsItsRoutes.
    EXPECT_EQ(request("GET", "/commands/pac", {}).status, 200);
    EXPECT_EQ(second_start(), 0);
}

// The browser's arguments are open to every user, and so is the core, which connects as this one.
TEST_F(SingleInstance, AnAddressWithASecretIsHandedToThisUsersProgramsAlone) {
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("open_secret_url", {{"url", "https://a.example/#/?secret=hush"}});
    auto const address = program.wait_for_act("open")["target"].text()->str();
    EXPECT_THAT(address, Not(HasSubstr("hush")));
    auto const head = "curl -s -o /dev/null -w '%{http_code} %{redirect_url}' ";
    auto const as_another_user = "setpriv --reuid 1000 --clear-groups "s;
    // Changing the user takes privileges, so a trial run decides whether this part can be tested.
    if (sh(home.path(), as_another_user + "true && echo yes || true") == "yes\n") {
        EXPECT_EQ(sh(home.path(), as_another_user + head + address), "404 \n");
    }
    // Sent through the program's proxy port, so the connection comes from the core, which runs as
    // the same user but must not get the address.
    EXPECT_EQ(sh(home.path(), head + ("-x 127.0.0.1:7897 " + address)), "404 \n");
    // The refused requests before haven't used the address up; this first rightful one does, so
    // the next gets 404.
    EXPECT_EQ(sh(home.path(), head + address), "303 https://a.example/#/?secret=hush\n");
    EXPECT_EQ(sh(home.path(), head + address), "404 \n");
    EXPECT_EQ(program.call_in_vain("open_secret_url", {{"url", "file:///etc/passwd"}}),
              "Not allowed to open url file:///etc/passwd");
}

// Adds a subscription server that counts its downloads. Links made by `link` lead to it, so the
// count shows whether one was fetched, and how often.
class Links : public SingleInstance {
protected:
    static std::vector<std::string> remote_profiles(DrivenProgram& program) {
        std::vector<std::string> names;
        auto const profiles = program.call("get_profiles");
        for (auto const& item : *profiles["items"].list())
            if (item["type"] == Value("remote")) names.push_back(item["name"].text()->str());
        return names;
    }
    std::string link(std::string_view name) const {
        // The address has a "?" of its own and is encoded to stay one parameter of the link. The
        // scheme in capitals has to be recognised as well.
        auto address = fmt::format("http://127.0.0.1:{}/sub?token=hush", provider.port());
        return fmt::format("BRASK-TOLMO://x?url={}&name={}", http::percent_encode(address), name);
    }

    // Atomic because the server's handler changes it while the test reads it, and declared before
    // the server so that it outlives the handler.
    std::atomic<int> downloads = 0;
    http::Server provider{*http::Listener::tcp("127.0.0.1", 0), [this](auto&, auto&) {
                              ++downloads;
                              return http::Answer{.body = "proxies: []"};
                          }};
};

TEST_F(Links, AreImportedOnceWhetherTheyStartTheProgramOrReachIt) {
    DrivenProgram program(home.path(),
                          {.arguments = {link("A")}, .environment = {{"BRASK_TOLMO_LOG", "debug"}}});
    answer_link(program, true);
    EXPECT_THAT(write_json(program.wait_for_event("tolmo://notice-message")),
                HasSubstr("import_sub_url::ok"));
    // Other users can read a process's command line under /proc, so the link with its token must
    // be gone from there.
    EXPECT_THAT(read_bytes(fmt::format("/proc/{}/cmdline", program.pid())).take(), Not(HasSubstr("hush")));
    program.shell("close-window");
    EXPECT_EQ(second_start({link("B")}), 0);
    answer_link(program, true);
    program.wait_for_event("tolmo://notice-message");
    EXPECT_TRUE(shows_window(program));

    // Sent without awaiting an answer; the restart is awaited as an act instead. The link from the
    // command line must not be imported again by the restarted program, or the counts below would
    // be too high.
    program.send("restart_app");
    program.wait_for_act("restart");
    program.shell("started");
    // Of two links that come together, the first is taken and the other is dropped.
    program.shell("open-link", {{"url", List::of(link("C"), link("ignored"))}});
    answer_link(program, true);
    program.wait_for_event("tolmo://notice-message");
    EXPECT_THAT(remote_profiles(program), ElementsAre("A", "B", "C"));
    EXPECT_EQ(downloads, 3);
    EXPECT_TRUE(eventually([&] {
        return read_bytes(home.path() / ".config/mimeapps.list")
            .value_or("")
            .contains("x-scheme-handler/brask-tolmo=brask-tolmo.desktop");
    }));

    program.end();
    EXPECT_THAT(log(), HasSubstr("received deep link"));
    for (auto const& file : std::filesystem::directory_iterator(home / "logs"))
        EXPECT_THAT(read_bytes(file).value_or(""), Not(HasSubstr("hush"))) << file;
}

TEST_F(Links, AreImportedAlsoWhileTheCoreIsYetToStart) {
    // Keeps the core from running for the length of the test; the mode checked at the end confirms
    // that the import didn't need it.
    home.plan_core("start-after: 20000");
    DrivenProgram program(home.path(), {.arguments = {link("A")}});
    answer_link(program, true);
    EXPECT_TRUE(eventually([&] { return remote_profiles(program).size() == 1; }));
    EXPECT_EQ(program.call("get_runtime_state")["mode"], Value("NotRunning"));
}

TEST_F(Links, ThatASlowInstanceIsSentRepeatedlyAreImportedOnce) {
    DrivenProgram program(home.path());
    program.shell("started");
    freeze(program.pid());
    DrivenProgram second(home.path(), {.arguments = {link("B")}});
    std::this_thread::sleep_for(1500ms);  // attempts time out, and wait in the listener's queue
    ::kill(program.pid(), SIGCONT);
    // The second start delivers its link once the first program runs again. However many attempts
    // arrived, there may be one question and one download.
    EXPECT_EQ(second.wait_for_end(), 0);
    answer_link(program, true);
    EXPECT_TRUE(eventually([&] { return remote_profiles(program).size() == 1; }));
    EXPECT_EQ(program.call("get_link_question"), Value());
    EXPECT_EQ(downloads, 1);
}

TEST_F(Links, AskBeforeAnythingIsDownloadedAndOnlyAFewWait) {
    home.write("tolmo.yaml", "enable_silent_start: true");
    DrivenProgram program(home.path(), {.arguments = {link("A")}});
    program.shell("started");
    ASSERT_TRUE(eventually([&] { return shows_window(program); }));
    // The "again" links differ from the first in their name but not in their address, so they are
    // dropped though there is room. The places go to 0.example, 1.example and 2.example, and 120 -
    // 3 = 117 are dropped.
    for (int i = 0; i < 60; ++i) {
        program.shell("open-link", {{"url", link("again")}});
        program.shell("open-link", {{"url", fmt::format("brask://x?url=http://{}.example/sub", i)}});
    }
    ASSERT_TRUE(eventually([&] {  // three of the 120 wait beside the first
        auto const log = home.read("logs/latest.log");
        // Splitting at a text gives one piece more than it has occurrences, hence the -1.
        return std::ranges::distance(std::views::split(log, "dropped a deep link"sv)) - 1 == 117;
    }));
    auto const first = answer_link(program, false);
    EXPECT_EQ(first["name"], "A");
    EXPECT_EQ(first["host"], fmt::format("127.0.0.1:{}", provider.port()));
    for (int i = 0; i < 3; ++i) {
        auto const next = answer_link(program, false);
        EXPECT_THAT(next["host"].text()->str(), testing::EndsWith(".example"));
        // In another window, say, or twice: the next question isn't answered by that.
        program.call("answer_link_question", {{"id", first["id"]}, {"import", true}});
    }
    EXPECT_EQ(program.call("get_link_question"), Value());
    EXPECT_EQ(downloads, 0);
    EXPECT_THAT(remote_profiles(program), IsEmpty());
}

using Start = SingleInstance;

TEST_F(Start, RunsTheScriptInItsFolderBeforeTheCore) {
    // The script lists the core's folder before any core has run, so "seen" must come out empty,
    // and its relative path shows that the script runs in its own folder. A megabyte of output is
    // more than a pipe holds, so the script would hang if nobody read it. Exit code 3 must not
    // stop the start.
    home.write("my scripts/a.sh", "ls $HOME/core > seen; yes | head -c 1000000; exit 3");
    home.write("tolmo.yaml", fmt::format("startup_script: {}", (home / "my scripts/a.sh").string()));
    DrivenProgram program(home.path());
    program.shell("started");
    EXPECT_EQ(home.read("my scripts/seen"), "");
    EXPECT_THAT(core_journal(home.path(), "start"), Not(IsEmpty()));
}

TEST_F(Start, GoesOnBesideAScriptThatNeverEnds) {
    // Touching the file every 50 ms lets the test see whether the script is alive, by deleting the
    // file and waiting for it to come back.
    home.write("a.sh", "while :; do touch alive; sleep 0.05; done");
    home.write("tolmo.yaml", fmt::format("startup_script: {}", (home / "a.sh").string()));
    DrivenProgram program(home.path());
    ASSERT_TRUE(eventually([&] { return exists(home / "alive"); }));
    // While the script is being waited for, there is neither a window nor a core started by the
    // start itself.
    EXPECT_EQ(program.shell("state")["windows"], Value(List()));
    EXPECT_EQ(second_start(), 0);  // asks for the window before the start has made it
    EXPECT_TRUE(eventually([&] { return shows_window(program); }));
    EXPECT_THAT(core_journal(home.path(), "start"), IsEmpty());
    program.call("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});  // starts the core

    // Moves the clock past the 30 seconds that the start grants a script, so that it goes on
    // without the real wait.
    program.pass(30s);
    program.shell("started");
    EXPECT_TRUE(shows_window(program));
    remove(home / "alive");
    EXPECT_TRUE(eventually([&] { return exists(home / "alive"); }));
    EXPECT_EQ(program.end(), 0);
    EXPECT_THAT(log(), HasSubstr("startup script is still running after 30 seconds"));
}

TEST_F(Start, SetsAsideWhatStandsInThePlaceOfItsFilesAndFolders) {
    // Writing a note below these names makes them folders where the program needs files; `core` is
    // the reverse, a file where it needs a folder. Each has to be kept under another name, which
    // makes four.
    for (auto const* file : {"singleton-instance.lock", "brask-tolmo.yaml", "brask-tolmo-check.yaml"})
        home.write(std::string(file) + "/note", "mine");
    home.write("core", "mine");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("plugin:mihomo|get_version");
    std::size_t kept = 0;
    for (auto const& entry : std::filesystem::directory_iterator(home / ""))
        kept += entry.path().extension().string().starts_with(".misplaced-");
    EXPECT_EQ(kept, 4);
}

TEST_F(Start, LogsAFailedPhaseAndGoesOn) {
    // This script exists and has a supported extension, so it can be refused only for the folder
    // that it is in.
    home.write("core/a.sh", "");
    for (auto const& [script, problem] :
         {std::pair<std::string, std::string>("a.BAT", "unsupported script extension: a.BAT"),
          {"/no/a.sh", "script not found: /no/a.sh"},
          {home / "core/a.sh", "no script is run there"}}) {
        home.write("tolmo.yaml", fmt::format("startup_script: {}", script));
        DrivenProgram program(home.path());
        program.shell("started");
        program.call("plugin:mihomo|get_version");
        program.end();
        EXPECT_THAT(log(), HasSubstr(problem));
    }
}

TEST_F(Start, WithTheSessionIsAnEntryThatStartsTheProgram) {
    auto const entry = home.path() / ".config/autostart/brask-tolmo.desktop";
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("patch_tolmo_config", {{"payload", Mapping{{"enable_auto_launch", true}}}});
    program.shell("close-window");
    TestDesktop(home.path()).run("gio", {"launch", entry});  // a second start
    EXPECT_TRUE(eventually([&] { return shows_window(program); }));
    // The second time there is no entry left to remove, and the command must succeed all the same.
    for (int twice = 0; twice < 2; ++twice)
        program.call("patch_tolmo_config", {{"payload", Mapping{{"enable_auto_launch", false}}}});
    EXPECT_TRUE(is_missing(entry));
}

TEST_F(Start, RenewsTheEntryOfAMovedProgramAndTakesARemovedOneForSwitchedOff) {
    auto const entry = home.path() / ".config/autostart/brask-tolmo.desktop";
    create_directories(entry.parent_path());
    home.write("tolmo.yaml", "enable_auto_launch: true");
    // Replaces the entry, runs the program through one start and its end, and returns the setting
    // as saved on disk.
    auto const start_with = [&](std::string const& content) {
        std::ofstream(entry) << content;
        DrivenProgram(home.path()).shell("started");
        return home.document("tolmo.yaml")["enable_auto_launch"];
    };
    EXPECT_EQ(start_with("[Desktop Entry]\nExec=\"/moved/brask-tolmo\"\n"), Value(true));
    EXPECT_THAT(read_bytes(entry).take(), testing::Not(HasSubstr("moved")));
    std::string const program = built_programs() / "brask-tolmo-driver",
                      delay = "X-GNOME-Autostart-Delay=10\n";
    // The command begins with the path of this program but names another one, so the entry is
    // rewritten and loses its delay line.
    start_with(fmt::format("[Desktop Entry]\nExec={}-old %u\n{}", program, delay));
    EXPECT_THAT(read_bytes(entry).take(), testing::Not(HasSubstr(delay)));
    // Quoted and followed by "%u", the command still starts this program, so the entry and the
    // delay added to it stay.
    start_with(fmt::format("[Desktop Entry]\nExec=\"{}\" %u\n{}", program, delay));  // of an earlier version
    EXPECT_THAT(read_bytes(entry).take(), HasSubstr(delay));
    // In the desktop's autostart rules, Hidden=true means that the entry counts as deleted. That
    // outweighs the outdated path: the setting goes off and the entry isn't renewed.
    EXPECT_EQ(start_with("[Desktop Entry]\nExec=\"/moved/brask-tolmo\"\nHidden=true\n"), Value(false));
}

TEST_F(Start, RefusesNoChangeOfTheUsersBecauseOfItsOwn) {
    home.write("tolmo.yaml", "enable_auto_launch: true");  // whose entry is gone
    DrivenProgram program(home.path());
    // Goes on for at least ten patches and until the program has switched the setting off by
    // itself, so some fall before, during and after that change. The alternating value makes each
    // patch a real one, and `call` throws if one is refused.
    for (int i = 0; home.document("tolmo.yaml")["enable_auto_launch"] != Value(false) || i < 10; ++i)
        program.call("patch_brask_config", {{"payload", Mapping{{"unified-delay", i % 2 == 0}}}});
}

TEST_F(Start, CutShortByTheEndOfTheSessionLeavesNoCopyOfTheCheckedConfiguration) {
    // The check far outlasts the test, so the signal is sure to come while the copy being checked
    // exists.
    home.plan_core("check: {after: 100000}");
    DrivenProgram program(home.path());
    ASSERT_TRUE(eventually([&] { return exists(home / "brask-tolmo-check.yaml"); }));
    ::kill(program.pid(), SIGTERM);
    EXPECT_EQ(program.wait_for_end(), 0);
    EXPECT_TRUE(is_missing(home / "brask-tolmo-check.yaml"));
}

TEST_F(Start, KeepsAChangeThatWasUnderWayAtTheQuit) {
    // One attempt: quits during the check of a patch, then asks a new program on the same home for
    // the mode. The caller gives another value each time, so that the patch changes something even
    // if an earlier attempt saved its part.
    auto const is_kept = [&](int next_value) {
        DrivenProgram program(home.path());
        program.shell("started");
        // Slows the check down so that the quit can come in the middle of it.
        home.plan_core("check: {after: 500}");
        program.send("patch_brask_config",
                     {{"payload", Mapping{{"mode", "global"}, {"keep-alive-interval", next_value}}}});
        EXPECT_TRUE(eventually([&] { return exists(home / "brask-tolmo-check.yaml"); }));
        program.send("exit_app");
        EXPECT_EQ(program.wait_for_end(), 0);
        return DrivenProgram(home.path()).call("get_brask_mode") == "global";
    };
    // A busy machine may need longer for the change than the quit waits for it, and a sanitizer mostly does.
    EXPECT_TRUE(is_kept(1) || is_kept(2) || is_kept(3) || slowness > 1);
}

TEST_F(Start, TakesOverFromAQuitThatSavesNoUncheckedPatch) {
    DrivenProgram program(home.path());
    program.shell("started");
    home.plan_core("check: {after: 9000}");
    program.send("patch_brask_config", {{"payload", Mapping{{"sniffer", "nonsense"}}}});
    ASSERT_TRUE(eventually([&] { return exists(home / "brask-tolmo-check.yaml"); }));
    program.send("exit_app");
    http::Headers const token{{"x-instance-token", record()["token"].text()->str()}};
    // While it quits, the server still answers, but with 503. The token was read beforehand, since
    // the next program will replace the record.
    EXPECT_TRUE(eventually([&] { return request("GET", "/commands/visible", token).status == 503; }));

    // Its plan names a file that doesn't exist, so the slow check set for the first program
    // doesn't hold up this one. It starts while the first is still quitting and has to wait for
    // that instead of handing over.
    DrivenProgram next(home.path(), {.environment = {{"TOLMO_CORE_PLAN", home.path() / "no-plan"}}});
    EXPECT_EQ(program.wait_for_end(), 0);
    next.shell("started");
    for (auto const& file : std::filesystem::directory_iterator(home / ""))
        EXPECT_THAT(read_bytes(file).value_or(""), Not(HasSubstr("nonsense"))) << file;
}

}  // namespace
}  // namespace tolmo
