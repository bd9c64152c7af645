// The program as others meet it: its command line, its interface, its port.
#include <fstream>
#include <future>

#include <gmock/gmock.h>
#include <signal.h>

#include "base/files.h"
#include "data/json.h"
#include "http/client.h"
#include "http/connect.h"
#include "http/encoding.h"
#include "http/server.h"
#include "platform/child.h"
#include "tests/support/own_machine.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::standin {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr auto config = R"(
mixed-port: 17890
mode: rule
tun: {enable: false, stack: mixed}
proxies:
  - {name: HK 01, type: socks5, server: a, port: 1}
  - {name: A/B, type: http, server: a, port: 1}
proxy-providers:
  sub: {type: file, path: providers/sub.yaml, health-check: {enable: true, url: "http://test/"}}
proxy-groups:
  - {name: Pick, type: select, proxies: [Fast, HK 01, DIRECT]}
  - {name: Fast, type: url-test, proxies: [HK 01, A/B], use: [sub], url: "http://test/"}
rule-providers:
  set: {type: inline, behavior: domain, payload: [a.com, b.com]}
rules:
  - RULE-SET,set,DIRECT
  - IP-CIDR,127.0.0.0/8,Pick
  - AND,((DOMAIN,a),(NOT,((DST-PORT,80)))),Pick
  - MATCH,REJECT
)";

// Gives each test a folder of its own with a usable configuration, and runs the real program on
// it. The usual order is to write() other files, start(), wait_until_ready(), talk to it with
// ask() or get(), and call end() for the way it ended. What the core did inside can be read from
// journal().
class CoreTest : public testing::Test {
protected:
    CoreTest() {
        // write() makes no folders, so this one has to exist before the provider's file is
        // written.
        std::filesystem::create_directory(home() / "providers");
        write("providers/sub.yaml", "proxies: [{name: S1, type: direct}, {name: S2, type: direct}]");
        write("config.yaml", config);
    }

    // This runs before the members go. The destructor of `end_` waits for the thread that follows
    // the output, so a core left running would hold up the test until `limit_`.
    ~CoreTest() override {
        if (core_) (void)core_->kill();
    }

    std::filesystem::path const& home() const { return folder_.path(); }
    std::string socket() const { return (home() / "core.sock").string(); }
    // The stream is a temporary, so the text is written out and the file closed before the next
    // statement starts a program that reads it.
    void write(std::string const& name, std::string_view text) const { std::ofstream(home() / name) << text; }

    // Only describes the program, so that a test can run it to its end, start it, or wrap it in
    // another one. The plan's file needn't exist: ChecksConfigurations runs several checks before
    // it writes one.
    Program core(std::vector<std::string> arguments) const {
        auto here = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        return {.path = here / "tolmo-mihomo",
                .arguments = std::move(arguments),
                .environment = {{"TOLMO_CORE_PLAN", (home() / "plan.yaml").string()},
                                {"TOLMO_CORE_JOURNAL", (home() / "journal").string()}}};
    }

    // Starts it; its output ends up in `output_`.
    void start(std::string_view plan = "") {
        // Written at each start, even if empty, so that a second start in the same test doesn't
        // follow the plan of the first.
        write("plan.yaml", plan);
        auto started =
            Child::start(core({"-d", home(), "-f", home() / "config.yaml", "-ext-ctl-unix", socket()}));
        ASSERT_TRUE(started) << started.failure().full();
        core_ = *started;
        // A thread reads the output all the time, or a core that prints a lot would block on a
        // full pipe. It adds to `output_` without a lock, so read that after end() has returned. A
        // second start() adds to the same text.
        end_ = std::async(std::launch::async, [this] {
            return core_->follow(
                [&](Child::Stream, std::string_view line) { output_ += fmt::format("{}\n", line); }, limit_);
        });
    }

    // Ready means that the socket takes connections, not that the configuration has been applied.
    // Tests that need its ports or groups right after the start have to poll for them or load it
    // again.
    void wait_until_ready() const {
        while (!http::connect("localhost", socket(), limit_)) ASSERT_TRUE(sleep_for(5ms, limit_));
    }

    // The connection goes through the socket, and "localhost" only fills the URL and the "Host"
    // header. An HTTP error is returned like any other reply; an exception means that there was no
    // reply.
    http::Reply ask(std::string method, std::string const& target, std::string body = "") const {
        auto reply = http::send({.method = std::move(method),
                                 .url = "http://localhost" + target,
                                 .body = std::move(body),
                                 .socket = socket()},
                                limit_);
        if (!reply) throw std::runtime_error(target + ": " + reply.failure().full());
        return reply.take();
    }
    Value get(std::string const& target) const {
        auto reply = ask("GET", target);
        // EXPECT and not ASSERT, since ASSERT returns without a value and so works only in
        // functions that return void.
        EXPECT_EQ(reply.status, 200) << target << ": " << reply.body;
        return read_json(reply.body).take();
    }

    // Blocks until the core has ended. A future gives its value once, so call this once for each
    // start().
    Child::End end() {
        auto end = end_.get();
        if (!end) throw std::runtime_error(end.failure().full());
        return *end;
    }

    // The journal's lines of one kind.
    std::vector<Value> journal(std::string_view event) const {
        // Reads the whole file anew at each call, since tests poll it while the core still adds
        // lines. A journal that doesn't exist yet gives an empty list.
        std::vector<Value> lines;
        std::ifstream file(home() / "journal");
        for (std::string line; std::getline(file, line);)
            if (auto entry = read_json(line).take(); entry["event"] == event) lines.push_back(entry);
        return lines;
    }

    // Members are destroyed in reverse order, so the folder outlives everything that may still use
    // it.
    TemporaryFolder folder_;
    // Long enough to end only a test that hangs. Where the time itself is tested, a shorter wait
    // is made on the spot.
    Wait const limit_{10min};
    std::string output_;
    std::shared_ptr<Child> core_;
    // The last member, thus the first to be destroyed: its thread uses `output_`, `limit_` and
    // `core_`, and destroying the future waits for that thread.
    std::future<Result<Child::End>> end_;
};

TEST_F(CoreTest, ChecksConfigurations) {
    auto check = [&](std::string const& text) {
        write("checked.yaml", text);
        return *run_program(core({"-t", "-d", home(), "-f", home() / "checked.yaml"}), limit_);
    };
    EXPECT_EQ(check(config).code, 0);
    // Nothing at all, a list instead of a mapping, text that isn't YAML, and a mode that doesn't
    // exist: all four are reported on the standard output, with exit code 1.
    for (auto const& text : {"", "- a", "a: b: c", "mode: rules"}) {
        auto result = check(text);
        EXPECT_EQ(result.code, 1) << text;
        EXPECT_THAT(result.out,
                    testing::MatchesRegex("time=[^ ]+ level=info .*\ntime=[^ ]+ level=error msg=.*\n"
                                          "configuration file .* test failed\n"));
    }
    // The parenthesis is never closed, so the filter is no valid regular expression. This ends as
    // a panic, with code 2 and the message on the error output, unlike the ordinary refusals
    // above.
    auto crash = check("proxy-groups: [{name: g, type: select, include-all: true, filter: '(HK'}]");
    EXPECT_EQ(crash.code, 2);
    EXPECT_THAT(crash.err, testing::MatchesRegex("panic: .*\\(HK.*\n"));
    // The same "- a" failed with code 1 above. With a planned check the plan decides, whatever the
    // file says, and it also sets the version that "-v" prints.
    write("plan.yaml", "{version: v9, check: {exit: 0, out: fine, err: level=fatal}}");
    auto planned = check("- a");
    EXPECT_EQ(planned.code, 0);
    EXPECT_EQ(planned.out, "fine\n");
    EXPECT_EQ(planned.err, "level=fatal\n");
    EXPECT_THAT(run_program(core({"-v"}), limit_)->out, testing::MatchesRegex("[^ ]+ [^ ]+ v9 .*\n"));
}

TEST_F(CoreTest, ChoosesAndTestsNodes) {
    start();
    wait_until_ready();
    // The configuration has no group of this name; the core adds it by itself.
    EXPECT_EQ(get("/proxies")["proxies"]["GLOBAL"]["now"], "DIRECT");
    // The group's own `proxies` come first, then those of the providers it uses, each in the order
    // of its list.
    EXPECT_EQ(write_json(get("/group/Fast")["all"]), R"(["HK 01","A/B","S1","S2"])");

    // A group that chooses by itself takes the fastest, unless another one is fixed.
    auto test = "/group/Fast/delay?timeout=5000&url=" + http::form_encode("http://test/");
    auto delays = get(test);
    // Asserted, since the search below reads the entry it finds and an empty mapping has none. The
    // four are HK 01 and A/B from the configuration, S1 and S2 from the provider.
    ASSERT_EQ(delays.mapping()->size(), 4);
    auto fastest = std::ranges::min_element(*delays.mapping(), {}, [](auto const& entry) {
                       return *entry.value.integer();
                   })->key;
    EXPECT_EQ(get("/group/Fast")["now"], fastest);
    EXPECT_EQ(ask("PUT", "/proxies/Fast", R"({"name":"A/B"})").status, 204);
    EXPECT_EQ(get("/proxies/Fast")["fixed"], "A/B");
    EXPECT_EQ(get("/proxies/Fast")["now"], "A/B");
    // Testing again gives the same numbers, so a node's delay is repeatable. The test of a group
    // also lifts the fixed choice, as the next line checks.
    EXPECT_EQ(get(test), delays);
    EXPECT_EQ(get("/proxies/Fast")["fixed"], "");

    // The slash in the name has to be escaped as %2F, or it would split the path. A node tested by
    // itself has the delay it had in the group.
    EXPECT_EQ(get("/proxies/A%2FB/delay?timeout=5000&url=http%3A%2F%2Ftest%2F")["delay"], delays["A/B"]);
    EXPECT_EQ(get("/providers/proxies/sub/S1/healthcheck?timeout=5000&url=http%3A%2F%2Ftest%2F")["delay"],
              delays["S1"]);
    // Two tests of the group Fast and one of the node alone make three entries.
    EXPECT_EQ(get("/proxies/A%2FB")["history"].list()->size(), 3);
    // The provider "default" holds the nodes of the configuration itself. A/B is therefore found
    // there, and not in "sub".
    EXPECT_EQ(get("/providers/proxies/default/A%2FB"), get("/proxies/A%2FB"));
    EXPECT_EQ(ask("GET", "/providers/proxies/sub/A%2FB").status, 404);
    EXPECT_EQ(get("/providers/proxies/default")["vehicleType"], "Compatible");
    auto const of_group = get("/providers/proxies")["providers"]["Pick"];
    EXPECT_EQ(of_group["vehicleType"], "Compatible");
    // Groups are listed as providers too. The first member of Pick is Fast, itself a group, and is
    // shown with its type.
    EXPECT_EQ((*of_group["proxies"].list())[0]["type"], "URLTest");
    EXPECT_EQ(ask("GET", "/nothing").body, "404 page not found\n");
    // One millisecond is less than the node's delay, so this is a timeout, 504. A node that
    // refuses gives 503, as REJECT does below.
    EXPECT_EQ(ask("GET", "/proxies/A%2FB/delay?timeout=1&url=x").status, 504);

    // Each refusal has its own status and a JSON body with a message. A name that doesn't exist
    // gives 404, while DIRECT exists but isn't a group, so choosing in it gives 400. The timeout
    // may be at most 32767: with 32768 the request is refused before the node is tried, with 32767
    // it gets as far as the 503 of REJECT.
    for (auto const& [method, target, body, status] :
         std::vector<std::tuple<std::string, std::string, std::string, int>>{
             {"PUT", "/proxies/Pick", R"({"name":"gone"})", 400},
             {"PUT", "/proxies/gone", R"({"name":"DIRECT"})", 404},
             {"PUT", "/proxies/DIRECT", R"({"name":"DIRECT"})", 400},
             {"PUT", "/proxies/Pick", "?", 400},
             {"GET", "/proxies/gone", "", 404},
             {"DELETE", "/proxies/Pick", "", 400},
             {"GET", "/proxies/DIRECT/delay?timeout=32768&url=x", "", 400},
             {"GET", "/proxies/REJECT/delay?timeout=32767&url=x", "", 503},
             {"PUT", "/configs", R"({"path":"config.yaml"})", 400},
         }) {
        auto reply = ask(method, target, body);
        EXPECT_EQ(reply.status, status) << method << " " << target;
        EXPECT_TRUE(read_json(reply.body)->mapping()->contains("message"));
    }
}

TEST_F(CoreTest, HasNodesThatDoNotAnswer) {
    // The site is up, so the 502 at the end comes from the dead node B and not from a destination
    // that is down.
    http::Server site(*http::Listener::tcp("127.0.0.1", 17891), [](auto&&...) { return http::Answer(); });
    write("config.yaml", R"(
mixed-port: 17890
rules: ["DST-PORT,17891,B"]
proxies: [{name: A, type: direct}, {name: B, type: direct}]
proxy-groups: [{name: Safe, type: fallback, proxies: [A, B], url: "http://test/"}])");
    start("{dead: [B], dead-after: 100}");
    wait_until_ready();
    auto const begin = std::chrono::steady_clock::now();
    // The choice of a dead node is accepted with 204, but the group goes on using A, since a
    // fallback group passes over members that don't answer.
    EXPECT_EQ(ask("PUT", "/proxies/Safe", R"({"name":"B"})").status, 204);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 100ms) << "it is tested first";
    EXPECT_EQ(get("/proxies/Safe")["now"], "A");
    // The rule sends port 17891 straight to B, without the group, so no other node can step in.
    EXPECT_EQ(
        http::send({.url = "http://127.0.0.1:17891/", .proxy = "http://127.0.0.1:17890"}, limit_)->status,
        502);
}

TEST_F(CoreTest, DownloadsGeoDataAndItsPageFromNamedAddresses) {
    std::atomic<int> page_requests = 0;
    // "/none" is the one target that fails; everything else gets the same body. The counter is
    // atomic because requests are handled on other threads than the test's.
    http::Server site(
        *http::Listener::tcp("127.0.0.1", 17891), [&](http::Incoming const& request, Wait const&) {
            page_requests += request.target == "/page";
            return http::Answer{.status = request.target == "/none" ? 404 : 200, .body = "data of cn"};
        });
    // Each call replaces config.yaml. The core started further down therefore runs with the
    // address from the last check, the one that can't be downloaded.
    auto check = [&](std::string_view name) {
        write("config.yaml",
              fmt::format("{{rules: ['GEOSITE,cn,DIRECT'], external-ui: page, external-ui-url: "
                          "'http://127.0.0.1:17891/page', geox-url: {{geosite: "
                          "'http://127.0.0.1:17891/{}'}}}}",
                          name));
        return run_program(core({"-t", "-d", home(), "-f", home() / "config.yaml"}), limit_)->out;
    };
    // The order of the three checks matters. The first finds neither file nor download and fails,
    // the second stores the file, and the third passes with the bad address because the file is
    // used.
    EXPECT_THAT(check("none"),
                HasSubstr("rules[0] [GEOSITE,cn,DIRECT] error: can't download GeoSite.dat: Get"));
    EXPECT_THAT(check("data"), HasSubstr("successful"));
    EXPECT_THAT(check("none"), HasSubstr("successful")) << "it is there now";
    // The file's name is in lower case, though the message above shows it as GeoSite.dat.
    EXPECT_EQ(*read_bytes(home() / "geosite.dat"), "data of cn");

    start();
    wait_until_ready();
    // A body without a path loads the file of the start again.
    EXPECT_EQ(ask("PUT", "/configs", "{}").status, 204);
    EXPECT_TRUE(std::filesystem::exists(home() / "page"));
    // One download serves the start and the reload, since a page folder that has something in it
    // isn't fetched again.
    EXPECT_EQ(page_requests, 1);
}

TEST_F(CoreTest, ReloadsAndUpdates) {
    // Occupies 17891 for the whole test, so that the forced load of next.yaml can't open its port.
    http::Server taken(*http::Listener::tcp("127.0.0.1", 17891), [](auto&&...) { return http::Answer(); });
    start();
    wait_until_ready();
    EXPECT_EQ(get("/configs")["mixed-port"], 17890);
    EXPECT_EQ(get("/configs")["tun"]["stack"], "Mixed");
    for (auto target : {"/configs/geo", "/upgrade/geo", "/cache/dns/flush", "/cache/fakeip/flush"})
        EXPECT_EQ(ask("POST", target).status, 204) << target;
    for (auto target : {"/upgrade?channel=auto&force=true", "/upgrade/ui"})
        EXPECT_EQ(ask("POST", target).body, "{\"status\":\"ok\"}\n") << target;
    auto before = get("/providers/proxies/sub")["updatedAt"];
    // Lets the clock move on, so that the two update times can differ.
    sleep_for(2ms, limit_);
    EXPECT_EQ(ask("PUT", "/providers/proxies/sub").status, 204);
    EXPECT_NE(get("/providers/proxies/sub")["updatedAt"], before);
    EXPECT_EQ(ask("PUT", "/providers/rules/set").status, 204);
    EXPECT_EQ(get("/providers/rules")["providers"]["set"]["ruleCount"], 2);
    // Index 2 is the AND rule. It is shown as parsed, not as written: DST-PORT becomes DstPort,
    // and the nesting gets its own signs.
    EXPECT_EQ((*get("/rules")["rules"].list())[2]["payload"], "((Domain,a) && (NOT,(!(DstPort,80))))");

    // Chosen before the loads below. next.yaml has no group Pick, so the check after them shows
    // that the choice outlives a configuration without its group.
    EXPECT_EQ(ask("PUT", "/proxies/Pick", R"({"name":"DIRECT"})").status, 204);
    write("bad.yaml", "mixed-port: x");
    auto load = [&](std::string const& name) {
        return ask("PUT", "/configs?force=true", write_json(Mapping{{"path", (home() / name).string()}}));
    };
    // Both loads are refused, one for a value of the wrong type and one for a path that leaves the
    // home folder. The port asked for next shows that the old configuration is still in force.
    EXPECT_THAT(load("bad.yaml").body, HasSubstr("into int"));
    EXPECT_THAT(load("../config.yaml").body, HasSubstr("not subpath of home directory"));
    EXPECT_EQ(get("/configs")["mixed-port"], 17890);
    write("next.yaml", "{mixed-port: 17891, mode: Global}");
    // Without force the load succeeds and the old port stays open. With force, below, the core
    // closes 17890 and fails to get 17891, so it reports 0; the load still counts as done.
    EXPECT_EQ(ask("PUT", "/configs", write_json(Mapping{{"path", (home() / "next.yaml").string()}})).status,
              204);
    EXPECT_EQ(get("/configs")["mixed-port"], 17890) << "without force";
    EXPECT_EQ(load("next.yaml").status, 204);
    EXPECT_EQ(get("/configs")["mode"], "global");
    EXPECT_EQ(get("/configs")["mixed-port"], 0) << "that port is taken";
    EXPECT_EQ(load("config.yaml").status, 204);
    EXPECT_EQ(get("/proxies/Pick")["now"], "DIRECT") << "a choice is remembered";

    EXPECT_EQ(ask("POST", "/restart").body, "{\"status\":\"ok\"}\n");
    while (journal("start").size() < 2) ASSERT_TRUE(sleep_for(5ms, limit_));
    // Waits only after the journal has shown a second start, or this could reach the old program,
    // which still answers for a moment.
    wait_until_ready();
    // The restarted core keeps its process ID, so `core_` and the thread that reads the output
    // stay valid.
    EXPECT_EQ(journal("start")[1]["pid"], core_->pid());
    // It answers before it has put the choices back.
    while (get("/proxies/Pick")["now"] != "DIRECT")
        ASSERT_TRUE(sleep_for(5ms, limit_)) << "also after its end";
    EXPECT_EQ(get("/configs")["mixed-port"], 17890);
}

TEST_F(CoreTest, AnswersBeforeItHasAppliedItsConfiguration) {
    // An ordinary file lies where the socket should be, and the core has to replace it.
    write("core.sock", "in the way");
    // An hour, more than `limit_`, so the configuration can't be applied while the test runs.
    start("apply-after: 3600000");
    wait_until_ready();
    EXPECT_EQ(std::filesystem::status(socket()).permissions(), std::filesystem::perms(0666));
    EXPECT_EQ(get("/version")["meta"], true);
    EXPECT_EQ(get("/configs")["mixed-port"], 0);
    // The two empty answers differ in form: a mapping without entries for the proxies, null for
    // the groups.
    EXPECT_EQ(write_json(get("/proxies")), R"({"proxies":{}})");
    EXPECT_EQ(write_json(get("/group")), R"({"proxies":null})");
}

TEST_F(CoreTest, TakesTheSocketFromTheProfileUnlessItsOwnOptionIsGiven) {
    write("config.yaml", "external-controller-unix: core.sock");
    // Started by hand, since start() passes the socket as an option. The relative path in the
    // profile is resolved against the folder given with "-d", where wait_until_ready() looks. The
    // option for a pipe is accepted and makes nothing.
    core_ = Child::start(core({"-d", home(), "-f", home() / "config.yaml", "-ext-ctl-pipe", home() / "pipe"}))
                .take();
    wait_until_ready();
    EXPECT_FALSE(std::filesystem::exists(home() / "pipe"));
}

TEST_F(CoreTest, HasTunOnlyWithTheRightToIt) {
    NEEDS_OWN_MACHINE;
    write("config.yaml", "tun: {enable: true}");
    for (bool allowed : {true, false}) {
        auto program = core({"-d", home(), "-f", home() / "config.yaml", "-ext-ctl-unix", socket()});
        // Both rounds run through setpriv and lose one capability, so they differ only in which.
        // TUN needs net_admin and can do without sys_boot. The core's own path becomes an argument
        // here, before the next statement overwrites it with that of setpriv.
        program.arguments.insert(program.arguments.begin(),
                                 {"--bounding-set", allowed ? "-sys_boot" : "-net_admin", program.path});
        program.path = "setpriv";
        auto const running = Child::start(program).take();
        wait_until_ready();
        EXPECT_EQ(get("/configs")["tun"]["enable"], allowed);
    }
}

TEST_F(CoreTest, HasNoTunWhileItsLastDeviceIsBusy) {
    NEEDS_OWN_MACHINE;
    write("config.yaml", "{tun: {enable: true, mtu: 1400}, ipv6: false}");
    // For this many milliseconds after a device was given up, a new one can't be opened.
    start("tun-busy: 300");
    wait_until_ready();
    auto has_tun = [&] { return get("/configs")["tun"]["enable"] == true; };
    ASSERT_TRUE(has_tun());
    auto load = [&](std::string_view text) {
        write("config.yaml", text);
        EXPECT_EQ(ask("PUT", "/configs?force=true", "{}").status, 204);
        return has_tun();
    };
    // Only the mode differs, so the device is kept and there is no busy time to run into.
    EXPECT_TRUE(load("{tun: {enable: true, mtu: 1400}, ipv6: false, mode: global}")) << "the same device";
    // Each text changes something the device depends on: the MTU, then the MTU and IPv6, then the
    // range of made-up addresses. The old device has to go, and the new one meets it while it is
    // busy.
    for (auto text : {"{tun: {enable: true, mtu: 1500}, ipv6: false}", "{tun: {enable: true}, ipv6: true}",
                      "{tun: {enable: true}, dns: {fake-ip-range: 198.19.0.1/16}}"}) {
        EXPECT_FALSE(load(text)) << text;
        while (!has_tun()) {
            // The load is answered with 204 even if TUN didn't start, and the core doesn't try
            // again by itself. Asking for it once more succeeds when the busy time is over.
            EXPECT_EQ(ask("PATCH", "/configs", R"({"tun":{"enable":true}})").status, 204);
            ASSERT_TRUE(sleep_for(10ms, limit_));
        }
    }
    EXPECT_FALSE(load("tun: {enable: true, stack: system}"));
    // The file still asks for the stack system, which the load above couldn't start. The new
    // program runs with that stack, as the last check of this test needs.
    EXPECT_EQ(ask("POST", "/restart").status, 200);
    while (journal("start").size() < 2) ASSERT_TRUE(sleep_for(5ms, limit_));
    wait_until_ready();
    EXPECT_TRUE(has_tun()) << "a device ends with its process";
    EXPECT_FALSE(load("tun: {enable: false}"));
    EXPECT_TRUE(load("tun: {enable: true}")) << "the stack system lets go at once";

    kill(core_->pid(), SIGTERM);
    // Needed before the next line, since the output is complete, and free of its thread, only
    // after the end.
    end();
    EXPECT_THAT(output_, HasSubstr("level=error msg=\"Start TUN listening error: configure tun interface: "
                                   "device or resource busy\""));
}

TEST_F(CoreTest, ChangesSingleSettingsWhileItRuns) {
    // Used as a signal and not as a limit: the site holds back its answer until stop() is called,
    // so the connection is sure to be open while the settings change. It has to be declared before
    // the site that refers to it.
    Wait const has_changed;
    http::Server site(*http::Listener::tcp("127.0.0.1", 0), [&](http::Incoming const&, Wait const&) {
        sleep_for(1min, has_changed);
        return http::Answer{.body = "late"};
    });
    start();
    wait_until_ready();
    while (get("/configs")["mixed-port"] != 17890) ASSERT_TRUE(sleep_for(5ms, limit_));
    auto patch = [&](std::string const& text) { return ask("PATCH", "/configs", text).status; };
    // On a thread of its own, since the request returns only when the site answers, and that is
    // after the patch.
    auto open = std::async(std::launch::async, [&] {
        return http::send(
            {.url = fmt::format("http://127.0.0.1:{}/", site.port()), .proxy = "http://127.0.0.1:17890"},
            limit_);
    });
    while (get("/connections")["connections"].is_null()) ASSERT_TRUE(sleep_for(5ms, limit_));
    // Sent once the connection is listed, so it closes a port that is in use. Capital letters are
    // accepted in the mode and the log level, and come back in lower case.
    EXPECT_EQ(patch(R"({"allow-lan":true,"mode":"Direct","log-level":"WARNING","mixed-port":17892})"), 204);
    has_changed.stop();
    EXPECT_EQ(open.get()->body, "late") << "connections go on, though their port has closed";
    auto const settings = get("/configs");
    EXPECT_EQ(settings["allow-lan"], true);
    EXPECT_EQ(settings["mode"], "direct");
    EXPECT_EQ(settings["log-level"], "warning");
    EXPECT_EQ(settings["mixed-port"], 17892);

    EXPECT_EQ(patch(R"({"unified-delay":true})"), 204);
    EXPECT_EQ(get("/configs")["unified-delay"], false) << "needs a load";
    // 70000 is a number but no possible port. The patch is accepted, nothing listens, and the port
    // is reported as 0. A port written as text is refused with 400 below.
    EXPECT_EQ(patch(R"({"mixed-port":70000})"), 204);
    EXPECT_EQ(get("/configs")["mixed-port"], 0);
    for (auto text : {R"({"allow-lan":"yes"})", R"({"mode":"rules"})", R"({"log-level":"loud"})",
                      R"({"mixed-port":"7"})", "[]", ""})
        EXPECT_EQ(patch(text), 400) << text;
}

TEST_F(CoreTest, KeepsWhatProvidersDownloadInTheirFiles) {
    // The site refers to this variable, so changing it later changes what the next download gets.
    // The angle brackets show how names are escaped in JSON.
    std::string list = "proxies: [{name: '<N>', type: direct}]";
    http::Server site(*http::Listener::tcp("127.0.0.1", 17891),
                      [&](http::Incoming const& request, Wait const&) {
                          return http::Answer{.status = request.target == "/good" ? 200 : 404, .body = list};
                      });
    start();
    wait_until_ready();
    write("config.yaml", R"(proxy-providers:
        good: {type: http, url: 'http://127.0.0.1:17891/good', path: a/good.yaml}
        bad: {type: http, url: 'http://127.0.0.1:17891/bad', path: a/bad.yaml})");
    // Written after the start, the file takes effect with this load. It waits for the providers,
    // so the next line can read the stored file without polling. The core makes the folder "a"
    // itself.
    EXPECT_EQ(ask("PUT", "/configs", "{}").status, 204);
    EXPECT_EQ(*read_bytes(home() / "a/good.yaml"), list);
    EXPECT_THAT(ask("GET", "/providers/proxies/good").body,
                testing::AllOf(HasSubstr(R"("updatedAt":"2)"), HasSubstr(R"(\u003cN\u003e)")));
    EXPECT_THAT(ask("GET", "/providers/proxies/bad").body,
                HasSubstr(R"("updatedAt":"0001-01-01T00:00:00Z","proxies":[])"));
    EXPECT_EQ(ask("PUT", "/providers/proxies/bad").status, 503);

    // Proxies are counted from 0, so "proxy 1" is Bad, which lacks its fields. One bad entry
    // rejects the whole list: New doesn't appear either, and the earlier node stays.
    list = "proxies: [{name: New, type: direct}, {name: Bad, type: ss}]";
    EXPECT_THAT(ask("PUT", "/providers/proxies/good").body, HasSubstr("proxy 1 error: '' has unset fields"));
    EXPECT_THAT(ask("GET", "/providers/proxies/good").body, HasSubstr(R"(\u003cN\u003e)"))
        << "the earlier list";
}

TEST_F(CoreTest, LetsBrowsersThrough) {
    // 3 << 20 is 3145728 bytes, too much to pass through in a single piece.
    std::string const body(3 << 20, 'x');
    http::Server site(*http::Listener::tcp("127.0.0.1", 0),
                      [&](http::Incoming const& request, Wait const& wait) -> http::Answer {
                          if (request.target == "/slow") sleep_for(1h, wait);
                          // Sends back the target and the body it got, so the test sees whether
                          // the proxy passed both on unchanged.
                          return {.headers = {{"X", request.target}}, .body = request.body + body};
                      });
    auto url = fmt::format("http://127.0.0.1:{}/a/../b", site.port());
    start();
    wait_until_ready();
    // Opened before the downloads, so that the sum below includes all of them.
    auto traffic = http::WebSocket::open("ws://localhost/traffic", socket(), limit_).take();
    // A plain HTTP proxy, a tunnel made with CONNECT, and SOCKS5 with names resolved by curl or by
    // the proxy. All four use the one mixed port.
    for (auto const& way : std::vector<std::vector<std::string>>{{"-x", "http://127.0.0.1:17890"},
                                                                 {"-p", "-x", "http://127.0.0.1:17890"},
                                                                 {"-x", "socks5://127.0.0.1:17890"},
                                                                 {"-x", "socks5h://127.0.0.1:17890"}}) {
        // Without "--path-as-is" curl would shorten /a/../b to /b. "-D -" writes the headers to
        // the same output as the body.
        Program curl{.path = "curl", .arguments = {"-sS", "--path-as-is", "-d", "sent ", "-D", "-", url}};
        curl.arguments.insert(curl.arguments.end(), way.begin(), way.end());
        auto page = run_program(curl, limit_);
        ASSERT_TRUE(page);
        EXPECT_EQ(page->code, 0) << page->err;
        EXPECT_THAT(page->out, HasSubstr("X: /a/../b\r\n"));
        EXPECT_THAT(page->out, testing::EndsWith("sent " + body + "\n"));
    }
    // Each frame reports what came since the one before, so the values are added up. Four bodies
    // of 3 MiB make 4 * 3 << 20, or 12582912 bytes.
    std::int64_t received = 0;
    while (received < 4 * 3 << 20) {
        auto frame = traffic.next(limit_);
        ASSERT_EQ(frame.kind, http::WebSocket::Event::message);
        received += *read_json(frame.text).take()["down"].integer();
    }

    // An open connection is listed with its chain, and can be closed.
    auto slow = std::async(std::launch::async, [&] {
        return http::send(
            {.url = fmt::format("http://127.0.0.1:{}/slow", site.port()), .proxy = "http://127.0.0.1:17890"},
            limit_);
    });
    Value open;
    while ((open = get("/connections")["connections"]).is_null()) ASSERT_TRUE(sleep_for(5ms, limit_));
    auto const& connection = (*open.list())[0];
    // The chain starts at the node and goes outwards, through the groups to the one the rule
    // names.
    EXPECT_EQ(write_json(connection["chains"]), R"(["HK 01","Fast","Pick"])");
    EXPECT_EQ(connection["metadata"]["destinationPort"], std::to_string(site.port()));
    EXPECT_EQ(connection["metadata"]["remoteDestination"], "a") << "the node's server";
    EXPECT_EQ(ask("DELETE", "/connections/" + connection["id"].text()->str()).status, 204);
    // Closing the connection through the interface makes the waiting request fail long before the
    // site's hour is over.
    EXPECT_FALSE(slow.get());

    // "Host" counts more than the address.
    EXPECT_EQ(http::send({.url = "http://elsewhere.invalid/",
                          .headers = {{"Host", fmt::format("127.0.0.1:{}", site.port())}},
                          .proxy = "http://127.0.0.1:17890"},
                         limit_)
                  ->status,
              200);

    // The last rule rejects everything else.
    EXPECT_EQ(
        http::send({.url = "http://elsewhere.invalid/", .proxy = "http://127.0.0.1:17890"}, limit_)->status,
        502);
    // The tunnel is granted before the rule's refusal shows, so the failure comes with the TLS
    // handshake and doesn't mention CONNECT.
    auto const refused =
        http::connect_tls("elsewhere.invalid:443", "http://127.0.0.1:17890", {}, limit_).failure().full();
    EXPECT_THAT(refused, testing::Not(HasSubstr("CONNECT"))) << "which is granted all the same";
}

TEST_F(CoreTest, KeepsAJournalAndEndsInOrder) {
    start();
    wait_until_ready();
    // The first request the core gets, as wait_until_ready() connects without sending one. The
    // journal's first entry is compared with it below, with its query still escaped.
    ask("PUT", "/proxies/Pick?x=%2F", "{}");
    // Optional, so that this connection can be dropped in the middle of the test while the other
    // stays open.
    std::optional log = http::WebSocket::open("ws://localhost/logs?level=info", socket(), limit_).take();
    auto memory = http::WebSocket::open("ws://localhost/memory", socket(), limit_).take();
    EXPECT_EQ(memory.next(limit_).text, "{\"inuse\":0,\"oslimit\":0}\n");
    // Loading again makes the core log a line, which the feed opened above has to carry.
    ask("PUT", "/configs", "{}");
    EXPECT_EQ(log->next(limit_).text, "{\"type\":\"info\",\"payload\":\"Initial configuration complete\"}\n");
    log->send_close(1000, "Disconnected by client");
    // `waiting` after 300 ms means that neither a message nor an end has come.
    EXPECT_EQ(log->next(Wait(300ms)).kind, http::WebSocket::Event::waiting) << "a close frame gets no answer";
    log.reset();
    while (journal("feed-end").empty()) ASSERT_TRUE(sleep_for(5ms, limit_));

    kill(core_->pid(), SIGTERM);
    auto event = memory.next(limit_);
    while (event.kind == http::WebSocket::Event::message) event = memory.next(limit_);
    // The feed breaks off without a close frame when the core ends.
    EXPECT_EQ(event.kind, http::WebSocket::Event::failed);
    EXPECT_EQ(end().code, 0);
    EXPECT_TRUE(std::filesystem::exists(socket()));

    // "-d", "-f" and "-ext-ctl-unix" with one value each make six; the program's own name isn't
    // counted.
    EXPECT_EQ(journal("start").at(0)["arguments"].list()->size(), 6);
    auto request = journal("request").at(0);
    EXPECT_EQ(request["method"], "PUT");
    EXPECT_EQ(request["target"], "/proxies/Pick?x=%2F");
    EXPECT_EQ(request["headers"]["Host"], "localhost");
    EXPECT_EQ(request["body"], "{}");
    EXPECT_EQ(journal("feed-end").at(0)["close"], 1000);
    EXPECT_EQ(journal("feed-end").at(0)["reason"], "Disconnected by client");
    EXPECT_EQ(journal("end").at(0)["code"], 0);
}

TEST_F(CoreTest, EndsAtOnceThoughOthersAreStuck) {
    // Holds the provider's download for an hour, so the core is in the middle of it when it is
    // told to end.
    http::Server slow(*http::Listener::tcp("127.0.0.1", 17891), [](http::Incoming const&, Wait const& wait) {
        sleep_for(1h, wait);
        return http::Answer();
    });
    write("config.yaml", "proxy-providers: {p: {type: http, url: 'http://127.0.0.1:17891/'}}");
    write("plan.yaml", "print: true");
    // Not with start(), whose thread would empty the pipe. Here the core is to be stuck in
    // printing as well.
    core_ =
        Child::start(core({"-d", home(), "-f", home() / "config.yaml", "-ext-ctl-unix", socket()})).take();
    wait_until_ready();
    sleep_for(50ms, limit_);  // its output fills up, since the test doesn't read it
    kill(core_->pid(), SIGTERM);
    EXPECT_TRUE(core_->wait_for_end(Wait(5min)));
}

TEST_F(CoreTest, MisbehavesAsPlanned) {
    auto const started = std::chrono::steady_clock::now();
    // The answer for /version is replaced once, so the second request gets the real one. /rules
    // gets no answer at all, and /group a late one.
    start(
        "{start-after: 200, answers: [{request: GET /version, times: 1, status: 500, body: oops}, "
        "{request: GET /rules, silent: true}, {request: GET /group, after: 100}]}");
    wait_until_ready();
    EXPECT_GE(std::chrono::steady_clock::now() - started, 200ms);
    EXPECT_EQ(ask("GET", "/version").body, "oops");
    EXPECT_EQ(get("/version")["meta"], true);
    auto begin = std::chrono::steady_clock::now();
    get("/group");
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 100ms);
    EXPECT_TRUE(http::send({.url = "http://localhost/rules", .socket = socket()}, Wait(50ms))
                    .failure()
                    .find<TimedOut>());
    // The first core has to be gone and its result taken before start() puts another into `core_`
    // and `end_`.
    ASSERT_TRUE(core_->kill());
    end();

    start("{crash-after: 100, grandchild: 60000}");
    EXPECT_EQ(end().signal, SIGKILL);

    start("{print: true, exit-after: 1000, exit-code: 7}");
    EXPECT_EQ(end().code, 7);
    EXPECT_GT(output_.size(), 10'000);
}

TEST_F(CoreTest, GivesWayToARealCore) {
    for (auto name : {"sidecar", "built"}) std::filesystem::create_directory(home() / name);
    for (auto name : {"built/brask-tolmo", "built/tolmo-mihomo", "built/tolmo-mihomo-alpha"})
        write(name, "built");
    // Found from the folder of the test's own program, as the script lies among the sources.
    auto const script =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../../standins/choose-core";
    // The script gets relative names, so it runs in the test's folder. brask-tolmo comes from
    // "built" each time; only the two cores may be replaced by a downloaded one.
    auto const expect_core = [&](std::string_view content) {
        auto const chosen = run_program(
            {.path = script, .arguments = {"sidecar", "built", "both"}, .folder = home()}, limit_);
        EXPECT_EQ(chosen->out, "both\n");
        EXPECT_EQ(*read_bytes(home() / "both/brask-tolmo"), "built");
        for (auto name : {"both/tolmo-mihomo", "both/tolmo-mihomo-alpha"})
            EXPECT_EQ(*read_bytes(home() / name), content);
    };
    expect_core("built");
    // The run before this has to come first: write() makes no folders, and "both/sidecar" exists
    // only after the script has run.
    write("both/sidecar/tolmo-mihomo", "downloaded");
    write("sidecar/geosite.dat", "data");
    expect_core("downloaded");
    EXPECT_EQ(*read_bytes(home() / "both/resources/geosite.dat"), "data");
    // The downloaded core replaced the one in "both" without writing through to the built file.
    EXPECT_EQ(*read_bytes(home() / "built/tolmo-mihomo"), "built");
}

}  // namespace
}  // namespace tolmo::standin
