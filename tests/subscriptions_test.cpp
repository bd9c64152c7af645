#include <csignal>
#include <ranges>

#include <gmock/gmock.h>
#include <sys/mount.h>

#include "data/json.h"
#include "http/encoding.h"
#include "tests/link_question.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/subscription.h"
#include "tests/support/test_desktop.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view token = "SECRET0123456789abcdef";

http::Answer with_node(std::string_view name, http::Headers headers = {}) {
    return {.headers = std::move(headers),
            .body = fmt::format("proxies: [{{name: {}, type: direct}}]", name)};
}

class SubscriptionsTest : public testing::Test {
protected:
    void SetUp() override { home.write("tolmo.yaml", "app_log_level: trace"); }
    void TearDown() override {
        if (!program) return;
        program.reset();
        EXPECT_THAT(log(), Not(HasSubstr(token)));
    }

    void start() {
        program.emplace(home.path());
        program->shell("started");
    }
    // The current profile, R1, with the node "old". Its name is one that a user may have given it.
    void start_with_subscription(std::string_view more_fields = "") {
        home.write("profiles.yaml",
                   fmt::format("current: R1\nitems: [{{uid: R1, type: remote, name: {0}, file: R1.yaml, "
                               "url: 'http://me:{0}@127.0.0.1:{1}/{0}?token={0}', {2}}}]",
                               token, server.port(), more_fields));
        home.write("profiles/R1.yaml", with_node("old").body);
        start();
    }

    Value item(Value const& uid) {
        auto const profiles = program->call("get_profiles");
        for (auto const& item : *profiles["items"].list())
            if (item["uid"] == uid) return item;
        return {};
    }
    std::string notice() {
        auto const payload = program->wait_for_event("tolmo://notice-message");
        return fmt::format("{} {}", *(*payload.list())[0].text(), *(*payload.list())[1].text());
    }
    bool core_has(std::string_view node) {
        return program->call("plugin:mihomo|get_proxies")["proxies"].mapping()->contains(node);
    }
    auto reloads() {
        return std::ranges::count_if(core_journal(home.path(), "request"),
                                     [](Value const& request) { return request["method"] == "PUT"; });
    }
    std::uint64_t begin(std::string_view command, Mapping arguments) {
        return program->begin({{"cmd", command}, {"args", std::move(arguments)}});
    }
    auto file_count() {
        return std::ranges::distance(std::filesystem::directory_iterator(home / "profiles"));
    }
    std::string log() { return home.read("logs/latest.log"); }

    ProgramHome home;
    WebServer server{with_node("new")};
    std::optional<DrivenProgram> program;
};

TEST_F(SubscriptionsTest, AreImportedWithWhatTheirServerSays) {
    server.answer(
        {with_node("a", {{"subscription-userinfo", "upload=1.5e3; download=20; total=100; expire="},
                         {"profile-update-interval", "24"},
                         {"content-disposition", "attachment; filename*=UTF-8''%E9%A6%99%E6%B8%AF"}})});
    start();
    program->call("import_profile", {{"url", server.url("/sub&token=x")}});
    auto const request = server.requests()[0];
    EXPECT_EQ(request.target, "/sub?token=x");
    EXPECT_EQ(*find(request.headers, "User-Agent"), "brask-tolmo/v2.6.0");

    auto const uid = program->wait_for_event("profile-changed");
    auto const profile = item(uid);
    EXPECT_EQ(write_json(profile["extra"]), R"({"upload":1500,"download":20,"total":100,"expire":0})");
    EXPECT_EQ(profile["name"], Value("香港"));
    EXPECT_EQ(profile["url"], Value(server.url("/sub?token=x")));
    EXPECT_EQ(profile["option"]["update_interval"], Value(1440));
    for (auto kind : {"merge", "script", "rules", "proxies", "groups"})
        EXPECT_TRUE(exists(home / "profiles" / item(profile["option"][kind])["file"].text()->str())) << kind;
    EXPECT_EQ(home.read("profiles/" + profile["file"].text()->str()), with_node("a").body);
    EXPECT_EQ(home.document("profiles.yaml")["current"], uid);
    EXPECT_EQ(program->call("get_next_update_time", {{"uid", uid}}),
              Value(*profile["updated"].integer() + 86400));
    EXPECT_FALSE(core_has("a"));

    Mapping const option{
        {"user_agent", "mine"}, {"timeout_seconds", 5},  {"danger_accept_invalid_certs", true},
        {"with_proxy", false},  {"update_interval", 60}, {"allow_auto_update", false}};
    program->call(
        "create_profile",
        {{"item", Mapping{{"type", "remote"}, {"name", ""}, {"url", server.url()}, {"option", option}}}});
    EXPECT_EQ(*find(server.requests()[1].headers, "User-Agent"), "mine");
    Value const created = program->call("get_profiles")["items"].list()->end()[-1];
    EXPECT_EQ(created["name"], Value(""));
    for (auto const& [key, value] : option)
        EXPECT_EQ(created["option"][*key.text()], value) << key.text()->str();
    EXPECT_EQ(program->call("get_next_update_time", {{"uid", created["uid"]}}), Value());
    EXPECT_EQ(program->call_in_vain("create_profile", {{"item", Mapping{{"type", "remote"}}}})["detail"],
              Value("url should not be null"));
}

constexpr std::string_view links = "dm1lc3M6Ly9hYmM=";  // vmess://abc in Base64
constexpr std::string_view own_agent = "brask-tolmo/v2.6.0", core_agent = "clash-meta/v1.19.31";

TEST_F(SubscriptionsTest, AreAskedForOnceMoreAsTheCoreWouldAsk) {
    start();
    std::size_t seen = 0;
    auto const agents = [&] {
        std::vector<std::string> agents;
        for (auto const& request : server.requests() | std::views::drop(seen))
            agents.push_back(*find(request.headers, "User-Agent"));
        seen += agents.size();
        return agents;
    };
    auto const url = server.url("/" + std::string(token));
    Mapping const form{{"type", "remote"}, {"url", url}};
    Value uid;
    for (auto const& [refusal, import] : std::vector<std::pair<http::Answer, std::function<void()>>>{
             {{.body = std::string(links)}, [&] { program->call("import_profile", {{"url", url}}); }},
             {{.status = 403}, [&] { program->call("create_profile", {{"item", form}}); }},
             {{.body = "<html>"},
              [&] {
                  program->shell("open-link", {{"url", "brask://install?url=" + http::percent_encode(url)}});
                  answer_link(*program, true);
                  EXPECT_EQ(notice(), "import_sub_url::ok ");
              }},
         }) {
        server.answer({refusal, with_node("new")});
        import();
        EXPECT_THAT(agents(), testing::ElementsAre(own_agent, core_agent));
        uid = program->call("get_profiles")["items"].list()->end()[-1]["uid"];
        program->call("update_profile", {{"index", uid}});
        EXPECT_THAT(agents(), testing::ElementsAre(core_agent));
    }

    auto const set_agent = [&](Value const& agent) {
        Mapping const option{{"user_agent", agent}};
        program->call("patch_profile", {{"index", uid}, {"profile", Mapping{{"option", option}}}});
    };
    set_agent("mine");
    program->call("update_profile", {{"index", uid}});
    server.answer({{.status = 403}});
    program->call_in_vain("update_profile", {{"index", uid}});
    EXPECT_THAT(agents(), testing::Each("mine"));
    set_agent({});
    program.reset();
    start();
    server.answer({{.status = 403}, with_node("new")});
    program->call("update_profile", {{"index", uid}});
    EXPECT_THAT(agents(), testing::ElementsAre(core_agent, own_agent));
    program->call("update_profile", {{"index", uid}});
    EXPECT_THAT(agents(), testing::ElementsAre(own_agent));
}

TEST_F(SubscriptionsTest, TellTheAnswerThatSaysMostIfNoneIsAConfiguration) {
    start();
    http::Answer const page{.body = "<html>"}, list{.body = std::string(links)}, refusal{.status = 403};
    for (auto const& [answers, kind, count] :
         std::vector<std::tuple<std::deque<http::Answer>, std::string_view, std::size_t>>{
             {{list}, "linkList", 2},
             {{refusal, list, page}, "linkList", 4},
             {{list, {.status = 429}}, "serverFault", 4},
             {{refusal, page}, "subscriptionRefused", 6},
             {{{.status = 429}}, "serverFault", 3},
             {{{.body = "\n"}}, "subscriptionRefused", 6},
         }) {
        auto const before = server.requests().size();
        server.answer(answers);
        auto const failure = program->call_in_vain("import_profile", {{"url", server.url()}});
        EXPECT_EQ(failure["fault"]["kind"], Value(kind));
        EXPECT_EQ(server.requests().size() - before, count) << kind;
    }
}

TEST_F(SubscriptionsTest, AreNotImportedFromBrokenOrHostileServers) {
    auto const path = fmt::format("/{0}?token={0}", token);
    std::string bomb = "proxies: &n0 [a, a, a, a, a, a, a, a]\n";
    for (int i = 1; i < 20; ++i)
        bomb += fmt::format("n{0}: &n{0} [*n{1}, *n{1}, *n{1}, *n{1}, *n{1}]\n", i, i - 1);
    WebServer missing({.status = 404}), exploding({.body = bomb}), silent;
    silent.hold(true);
    WebServer page({.body = "<!DOCTYPE html><html>Nothing at " + path + "</html>"});
    WebServer circle({.status = 302, .headers = {{"Location", path}}});
    WebServer away({.status = 302, .headers = {{"Location", "file://" + (home / "config.yaml").string()}}});
    RawServer cut("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nproxies: []");
    RawServer endless("HTTP/1.1 200 OK\r\n\r\nproxies: []\n", std::string(1 << 20, '#'));
    TlsServer const untrusted(4433), old = TlsServer::legacy(4434);
    start();
    auto const files = file_count();
    auto const list = home.read("profiles.yaml");

    for (auto const& [url, detail] : std::vector<std::pair<std::string, std::string>>{
             {missing.url(path), "导入订阅失败: failed to fetch remote profile with status 404 Not Found"},
             {page.url(path), "this is a web page, not a profile"},
             {exploding.url(path), "导入订阅失败: the remote profile data is invalid yaml"},
             {"http://127.0.0.1:9" + path, "导入订阅失败: failed to fetch remote profile: Request failed"},
             {"file:///etc/passwd", "导入订阅失败: failed to fetch remote profile: Request failed"},
             {circle.url(path), "导入订阅失败: failed to fetch remote profile: Request failed"},
             {away.url(path), "导入订阅失败: failed to fetch remote profile: Request failed"},
             {cut.url(path), "导入订阅失败: failed to fetch remote profile: Failed to read response body"},
#ifndef __SANITIZE_THREAD__  // under which this takes minutes
             {endless.url(path),
              "导入订阅失败: failed to fetch remote profile: response exceeded the 33554432 byte"},
#endif
             {untrusted.url(path),
              "导入订阅失败: failed to fetch remote profile: static webpki roots fallback"},
             {old.url(path), "Subscription server uses legacy TLS"},
             {"provider.example" + path, "导入订阅失败: failed to parse subscription URL"},
             {fmt::format("http://me:{}@[/a&b={}", token, token),
              "导入订阅失败: failed to parse subscription URL"},
         }) {
        Mapping const unhurried{{"timeout_seconds", 600}};  // the endless one takes a loaded machine long
        auto const failure = program->call_in_vain("import_profile", {{"url", url}, {"option", unhurried}});
        EXPECT_EQ(failure["code"], Value(detail.starts_with("this is a web page") ? "PROFILE_IS_WEB_PAGE"
                                                                                  : "PROFILE_IMPORT_FAILED"));
        EXPECT_THAT(failure["detail"].text()->str(),
                    testing::AllOf(StartsWith(detail), Not(HasSubstr(token))));
    }
    auto const waiting = begin("import_profile", {{"url", silent.url(path)}});
    silent.requests(1);
    program->pass(20s);
    EXPECT_THAT(write_json(program->wait_for_answer(waiting)["err"]), HasSubstr("timed out"));
    EXPECT_EQ(file_count(), files);
    EXPECT_EQ(home.read("profiles.yaml"), list);
}

TEST_F(SubscriptionsTest, GetMoreTimeOverAThinLine) {
    auto const listener = *http::Listener::tcp("127.0.0.1", 0);
    start();
    auto const import =
        begin("import_profile", {{"url", fmt::format("http://127.0.0.1:{}/", listener.port())}});
    Wait const limit(5min);
    std::vector<Descriptor> connections;
    std::vector<bool> accept_gzip;
    auto const send = [&](std::string_view text) {
        ::send(connections.back().get(), text.data(), text.size(), MSG_NOSIGNAL);
    };
    for (int i = 0; i < 4; ++i) {
        connections.push_back(listener.accept(limit).take());
        std::string request(8192, '\0');
        wait_ready(connections.back().get(), POLLIN, limit);
        recv(connections.back().get(), request.data(), request.size(), 0);
        accept_gzip.push_back(request.contains("Accept-Encoding: gzip"));
        send("HTTP/1.1 200 OK\r\nContent-Length: 11\r\n\r\nproxies");
        program->pass(20s);
    }
    send(": []");
    EXPECT_EQ(program->wait_for_answer(import)["err"], Value());
    EXPECT_THAT(accept_gzip, testing::ElementsAre(true, true, false, true));
}

TEST_F(SubscriptionsTest, LeaveNothingBehindIfTheyDoNotFitOnTheDisk) {
    NEEDS_OWN_MACHINE;
    auto const disk = home / "profiles";
    create_directories(disk);
    ASSERT_EQ(mount("small", disk.c_str(), "tmpfs", 0, "size=64k"), 0)
        << "run this through tests/own-machine";
    std::shared_ptr<void> const unmount(nullptr, [&](void*) { umount2(disk.c_str(), MNT_DETACH); });
    server.answer({{.body = with_node("new").body + "\n#" + std::string(100'000, 'x')}});
    start_with_subscription();
    auto const files = file_count();
    program->call_in_vain("import_profile", {{"url", server.url()}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_EQ(file_count(), files);
    EXPECT_EQ(home.read("profiles/R1.yaml"), with_node("old").body);
}

TEST_F(SubscriptionsTest, LeaveNothingBehindIfTheListCanNotBeSaved) {
    start_with_subscription();
    auto const files = file_count();
    auto const list = program->call("get_profiles");
    remove(home / "profiles.yaml");
    create_directories(home / "profiles.yaml/in the way");
    program->call_in_vain("import_profile", {{"url", server.url()}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_EQ(program->call("get_profiles"), list);
    EXPECT_EQ(file_count(), files);
    EXPECT_EQ(home.read("profiles/R1.yaml"), with_node("old").body);
    program->end();
    EXPECT_THAT(log(), HasSubstr("[导入订阅] 保存配置文件失败: "));
}

TEST_F(SubscriptionsTest, ReachTheCoreAfterAnUpdateThatHasReadTheOlderText) {
    start_with_subscription();
    home.plan_core("answers: [{request: PUT /configs, after: 700}]");
    Mapping const refresh{{"index", "R1"}};
    for (auto const& [command, arguments] : std::vector<std::pair<std::string, Mapping>>{
             {"update_profile", refresh},
             {"enhance_profiles", {}},
             {"patch_brask_config", {{"payload", Mapping{{"ipv6", false}}}}},
         }) {
        server.answer({with_node("earlier")});
        home.write("profiles/R1.yaml", with_node("edited").body);  // else there is nothing to reload
        auto const before = reloads();
        auto const first = begin(command, arguments);
        ASSERT_TRUE(eventually([&] { return reloads() > before; }));
        server.answer({with_node(command)});
        program->call("update_profile", refresh);
        EXPECT_EQ(program->wait_for_answer(first)["err"], Value()) << command;
        EXPECT_TRUE(core_has(command)) << command;
    }
}

TEST_F(SubscriptionsTest, AreKeptAsTheCoreTookThemIfARefusedTextComesMeanwhile) {
    start_with_subscription();
    home.write("profiles/R1.yaml", with_node("first").body);
    home.plan_core("answers: [{request: PUT /configs, after: 700}]");
    auto const before = reloads();
    auto const first = begin("enhance_profiles", {});
    ASSERT_TRUE(eventually([&] { return reloads() > before; }));
    server.answer({{.body = "proxies: [{name: A, type: direct}, {name: A, type: direct}]"}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_EQ(program->wait_for_answer(first)["err"], Value());
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", true}}}});
    EXPECT_TRUE(core_has("first"));
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"]["kind"], Value("updateRefused"));
}

TEST_F(SubscriptionsTest, ReachTheCoreAfterASwitchThatHasReadTheOlderText) {
    home.write("profiles/L1.yaml", "proxies: [{name: other, type: direct}]");
    home.write("profiles.yaml",
               fmt::format("current: L1\nitems: [{{uid: L1, type: local, file: L1.yaml}}, {{uid: R1, "
                           "type: remote, file: R1.yaml, url: 'http://127.0.0.1:{}/'}}]",
                           server.port()));
    home.write("profiles/R1.yaml", with_node("old").body);
    start();
    home.plan_core("answers: [{request: PUT /configs, after: 700}]");
    auto const update_while_switching_to = [&](std::string_view uid) {
        auto const before = reloads();
        auto const switched = begin("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
        ASSERT_TRUE(eventually([&] { return reloads() > before; }));
        program->call("update_profile", {{"index", "R1"}});
        EXPECT_EQ(program->wait_for_answer(switched)["err"], Value());
    };
    update_while_switching_to("R1");
    EXPECT_TRUE(core_has("new"));

    // A switch away from it leaves nothing to do, and what the core refuses of the other one isn't the update's fault.
    home.write("profiles/L1.yaml.accepted", home.read("profiles/L1.yaml"));
    home.write("profiles/L1.yaml", "proxies: [{name: A, type: direct}, {name: A, type: direct}]");
    update_while_switching_to("L1");
    EXPECT_TRUE(core_has("other"));
}

TEST_F(SubscriptionsTest, AreRefreshedThroughTheCoreWhereTheDirectWayFails) {
    server.answer({{.status = 503}, with_node("new")});
    start_with_subscription("home: 'http://old.example/'");
    program->call("update_profile", {{"index", "R1"}});
    EXPECT_EQ(notice(), "update_with_brask_proxy SECRET0123456789abcdef");
    EXPECT_EQ(home.read("profiles/R1.yaml"), with_node("new").body);
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("\"new\""));
    EXPECT_TRUE(core_has("new"));
    EXPECT_EQ(item("R1")["home"], Value());
    EXPECT_EQ(item(item("R1")["option"]["script"])["type"], Value("script"));
    EXPECT_NE(program->call("plugin:mihomo|get_connections")["downloadTotal"], Value(0));
}

TEST_F(SubscriptionsTest, AreImportedThroughTheCoreWhereTheDirectWayFails) {
    start();
    auto const url = server.url(fmt::format("/s/{}", token));
    for (auto const& import : std::vector<std::function<void()>>{
             [&] { program->call("import_profile", {{"url", url}}); },
             [&] {
                 program->shell("open-link",
                                {{"url", "brask://install-config?url=" + http::percent_encode(url)}});
                 answer_link(*program, true);
             },
         }) {
        server.answer({{.status = 503}, with_node("new")});
        import();
        auto const profile = item(program->wait_for_event("profile-changed"));
        EXPECT_EQ(profile["name"], Value("127.0.0.1"));
        EXPECT_EQ(home.read("profiles/" + profile["file"].text()->str()), with_node("new").body);
    }
}

TEST_F(SubscriptionsTest, AreRefreshedThroughTheDesktopsProxyLast) {
    server.answer({{.status = 503}});
    WebServer desktop_proxy(with_node("new"));
    start_with_subscription();
    TestDesktop const desktop(home.path());
    for (std::string protocol : {"http", "https", "socks"}) {
        desktop.set(protocol + " host", "'127.0.0.1'");
        desktop.set(protocol + " port", std::to_string(desktop_proxy.port()));
    }
    desktop.set("mode", "'manual'");
    program->call("update_profile", {{"index", "R1"}});
    EXPECT_EQ(server.requests().size(), 2u);
    EXPECT_THAT(desktop_proxy.requests(1)[0].target, StartsWith(server.url()));
    EXPECT_TRUE(core_has("new"));
    EXPECT_THAT(notice(), StartsWith("update_with_brask_proxy"));

    desktop.set("mode", "'none'");
    server.answer({{.status = 503}, {.status = 503}, with_node("direct")});
    program->call("update_profile", {{"index", "R1"}});  // no proxy was used, so no notice speaks of one
    server.answer({{.status = 503}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_THAT(notice(), StartsWith("update_failed_even_with_brask"));
    EXPECT_EQ(server.requests().size(), 8u);
}

TEST_F(SubscriptionsTest, KeepTheirTextIfNoRouteWorksButNotIfTheCoreRefuses) {
    server.answer({{.body = "<html>"}});
    start_with_subscription();
    EXPECT_EQ(write_json(program->call_in_vain("update_profile", {{"index", "R1"}})),
              R"({"code":"PROFILE_UPDATE_FAILED","detail":"this is a web page, not a profile",)"
              R"("fault":{"kind":"webPage","values":{"item":"R1"}}})");
    EXPECT_EQ(notice(),
              "update_failed_even_with_brask SECRET0123456789abcdef - this is a web page, not a profile");
    EXPECT_EQ(server.requests().size(), 6u);
    EXPECT_EQ(home.read("profiles/R1.yaml"), with_node("old").body);

    std::string const refused = "proxies: [{name: a, type: direct}, {name: a, type: direct}]";
    server.answer({{.body = refused}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_THAT(notice(), StartsWith("update_failed 订阅已保存，但未能确认已应用到内核: "));
    EXPECT_EQ(home.read("profiles/R1.yaml"), refused);
    EXPECT_TRUE(core_has("old"));
}

TEST_F(SubscriptionsTest, FailWithAWordAboutTheChosenNodeIfItIsDead) {
    home.plan_core("dead: [a]");
    start_with_subscription("option: {self_proxy: true}");
    server.answer({{.body = "proxies: [{name: a, type: socks5, server: 127.0.0.1, port: 9}, {name: b, type: "
                            "socks5, server: 127.0.0.1, port: 9}]\n"
                            "proxy-groups: [{name: G, type: select, proxies: [a, b, DIRECT]}]\n"
                            "rules: ['DOMAIN,example.com,DIRECT', 'MATCH,G']"}});
    program->call("update_profile", {{"index", "R1"}});

    auto const failure = [&](http::Answer const& answer) {
        server.answer({answer});
        auto const detail =
            program->call_in_vain("update_profile", {{"index", "R1"}})["detail"].text()->str();
        EXPECT_EQ(notice(), "update_failed_even_with_brask SECRET0123456789abcdef - " + detail);
        return detail;
    };
    http::Answer const unreachable{.status = 502};
    std::string const report = "failed to fetch remote profile with status 502 Bad Gateway";
    EXPECT_EQ(failure(unreachable), report + ": the chosen node doesn't answer");
    EXPECT_EQ(program->call_in_vain("update_profile", {{"index", "R1"}})["fault"]["kind"], "nodeSilent");
    notice();
    EXPECT_EQ(failure({.status = 404}), "failed to fetch remote profile with status 404 Not Found");
    for (auto const* answering : {"b", "DIRECT"}) {
        program->call("plugin:mihomo|select_node_for_group", {{"groupName", "G"}, {"node", answering}});
        EXPECT_EQ(failure(unreachable), report) << answering;
    }
    // A downloaded node can be called like its group. The core lists one of them.
    home.plan_core(
        R"(answers: [{request: GET /proxies, status: 200, body: '{"proxies":{"G":{"name":"G","type":"Selector","now":"G","all":["G"]}}}'}])");
    failure(unreachable);  // comes at all
}

TEST_F(SubscriptionsTest, GoOnWithTheEarlierTextAfterAnUpdateThatTheCoreRefuses) {
    start_with_subscription();
    auto runs_with = [&](std::string_view node) {
        return write_json(program->call("get_runtime_config")["proxies"]).contains(node);
    };
    auto problem = [&] { return program->call("get_runtime_state")["profileProblem"]; };
    server.answer({{.body = "proxies: [{name: A, type: direct}, {name: A, type: direct}]"}});
    program->call_in_vain("update_profile", {{"index", "R1"}});
    EXPECT_EQ(problem()["kind"], Value("updateRefused"));
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", true}}}});
    EXPECT_TRUE(runs_with("old"));
    auto const save_merge = [&](std::string_view text) {
        return program->call("save_profile_file", {{"index", "Merge"}, {"fileData", text}})["status"];
    };
    EXPECT_EQ(save_merge("find-process-mode: always"), Value("valid"));
    EXPECT_EQ(program->call("get_runtime_config")["find-process-mode"], Value("always"));
    EXPECT_EQ(save_merge("rules: ['MATCH,gone']"), Value("invalid"));
    program->call("set_dns_override", {{"profileUid", "R1"}, {"enabled", true}});
    Mapping const dns{{"nameserver", List::of("mine")}};
    program->call("save_dns_config", {{"dnsConfig", Mapping{{"dns", dns}}}});
    program->call("apply_dns_config", {{"apply", true}});
    EXPECT_EQ(program->call("get_runtime_config")["dns"]["nameserver"], Value(List::of("mine")));
    EXPECT_TRUE(runs_with("old"));

    program.reset();
    start();
    EXPECT_TRUE(runs_with("old"));
    EXPECT_EQ(problem()["kind"], Value("updateRefused"));
    EXPECT_THAT(program->call("read_profile_file", {{"index", "R1"}}).text()->str(), HasSubstr("name: A"));

    // A switch to the profile and the deletion of the one before it in use do what the start has done.
    auto const create_other = [&] {
        program->call("create_profile", {{"item", Mapping{{"type", "local"}}}, {"fileData", "proxies: []"}});
        auto const profiles = program->call("get_profiles");
        return (*profiles["items"].list())[profiles["items"].list()->size() - 1]["uid"];
    };
    auto const other = create_other();
    auto switch_to = [&](Value const& uid) {
        return program->call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}})["status"];
    };
    EXPECT_EQ(switch_to(other), Value("valid"));
    EXPECT_EQ(problem(), Value());
    EXPECT_EQ(switch_to("R1"), Value("valid"));
    EXPECT_TRUE(runs_with("old"));
    EXPECT_EQ(problem()["kind"], Value("updateRefused"));
    switch_to(other);
    program->call("delete_profile", {{"index", other}});
    EXPECT_TRUE(runs_with("old"));
    EXPECT_EQ(problem()["kind"], Value("updateRefused"));

    server.answer({with_node("new")});
    program->call("update_profile", {{"index", "R1"}});
    EXPECT_TRUE(runs_with("new"));
    EXPECT_EQ(problem(), Value());

    // Nor may what happens to it while another one is in use cost the text that the core has taken.
    EXPECT_EQ(switch_to(create_other()), Value("valid"));
    for (auto const* refused :
         {"proxies: [{name: B, type: direct}, {name: B, type: direct}]", "proxies: [{}]"}) {
        server.answer({{.body = refused}});
        program->call("update_profile", {{"index", "R1"}});
    }
    EXPECT_EQ(switch_to("R1"), Value("valid"));
    EXPECT_TRUE(runs_with("new"));
    EXPECT_EQ(problem()["kind"], Value("updateRefused"));
    program->call("delete_profile", {{"index", "R1"}});
    EXPECT_TRUE(is_missing(home / "profiles/R1.yaml.accepted"));
}

TEST_F(SubscriptionsTest, KeepTheirTextIfAnUpdateWouldLeaveTheNodesUnused) {
    std::string const nodes =
        "proxies: [{name: n, type: ss, server: a, port: 1, cipher: aes-128-gcm, password: x}]\n";
    std::string const whole = nodes + "rules: ['MATCH,n']";
    home.write("profiles/m1.yaml", "{}");
    start_with_subscription("option: {merge: m1}}, {uid: m1, type: merge, file: m1.yaml");
    auto const is_told = [&] { return program->call("get_runtime_state")["nodesUnused"] == Value(true); };
    server.answer({{.body = whole}});
    program->call("update_profile", {{"index", "R1"}});
    EXPECT_FALSE(is_told());

    server.answer({{.body = nodes}});
    EXPECT_EQ(program->call_in_vain("update_profile", {{"index", "R1"}})["fault"]["kind"],
              Value("nodesUnused"));
    EXPECT_THAT(notice(), StartsWith("update_failed "));
    EXPECT_EQ(home.read("profiles/R1.yaml"), whole);

    // As once a plan has ended.
    server.answer({{.body = "proxies: []\nrules: ['MATCH,DIRECT']"}});
    EXPECT_EQ(program->call_in_vain("update_profile", {{"index", "R1"}})["fault"]["kind"],
              Value("nodesGone"));
    EXPECT_THAT(notice(), StartsWith("update_failed "));
    EXPECT_EQ(home.read("profiles/R1.yaml"), whole);
    server.answer({{.body = nodes}});

    // Rules may come from a document. Without it, all that is left goes through the nodes.
    auto const save_merge = [&](std::string_view text) {
        program->call("save_profile_file", {{"index", "m1"}, {"fileData", text}});
    };
    save_merge("rules: ['MATCH,n']");
    program->call("update_profile", {{"index", "R1"}});
    EXPECT_EQ(home.read("profiles/R1.yaml"), nodes);
    EXPECT_FALSE(is_told());
    save_merge("{}");
    EXPECT_FALSE(is_told());
    EXPECT_TRUE(core_has("PROXY"));
    program->call("update_profile", {{"index", "R1"}});  // which makes it no worse
    save_merge("rules: ['MATCH,DIRECT']");
    EXPECT_TRUE(is_told());
}

TEST_F(SubscriptionsTest, AreUsedWithoutNodesThatTheCoreRefuses) {
    home.write("profiles/p1.yaml", "{}");
    home.write("profiles/s1.js",
               "function main(c) { (c.proxies || []).forEach(n => n.tfo = true); return c; }");
    start_with_subscription(
        "option: {proxies: p1, script: s1}}, {uid: p1, type: proxies, file: p1.yaml}, "
        "{uid: s1, type: script, file: s1.js");
    auto const node = [](std::string_view name, std::string_view cipher) {
        return fmt::format("{{name: {}, type: ss, server: a, port: 1, cipher: {}, password: x}}", name,
                           cipher);
    };
    auto const good = node("good", "aes-128-gcm"), bad = node("bad", "none-such");
    auto const update = [&](std::string_view nodes) {
        server.answer({{.body = fmt::format("proxies: [{}]\nrules: ['DOMAIN,x,bad', 'MATCH,good']", nodes)}});
        program->ask({{"cmd", "update_profile"}, {"args", Mapping{{"index", "R1"}}}});
    };
    auto const nodes_in_use = [&] { return program->call("get_runtime_config")["proxies"].list()->size(); };
    update(bad + ", " + good + ", {name: chained, type: socks5, server: a, port: 1, dialer-proxy: good}");
    EXPECT_EQ(nodes_in_use(), 2);
    EXPECT_EQ(program->call("take_left_out_nodes_notice"), Value("bad"));
    update(bad + ", " + good + ", " + good);
    EXPECT_EQ(nodes_in_use(), 1);
    EXPECT_THAT(notice(), StartsWith("enhance::left_out_nodes"));
    EXPECT_EQ(program->call("take_left_out_nodes_notice"), Value("bad, good"));
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"], Value());

    // A new start knows it, and doesn't tell it again.
    program.reset();
    start();
    EXPECT_EQ(nodes_in_use(), 1);
    EXPECT_EQ(program->call("take_left_out_nodes_notice"), Value());

    // A node that the provider has mended is back.
    auto const with = [](std::string node, std::string_view more) {
        return node.insert(node.size() - 1, more);
    };
    update(with(good, ", udp: 'yes'") + ", " + node("bad", "aes-128-gcm"));
    EXPECT_EQ(nodes_in_use(), 1);
    update(good + ", " + node("bad", "aes-256-gcm"));
    EXPECT_EQ(nodes_in_use(), 2);

    // What is left must have a node, and what the user adds isn't left out.
    update(bad);
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"]["kind"], Value("updateRefused"));
    EXPECT_EQ(nodes_in_use(), 2);
    update(good);
    auto const saved =
        program->call("save_profile_file",
                      {{"index", "p1"}, {"fileData", fmt::format("prepend: [{}]", node("mine", "no"))}});
    EXPECT_EQ(saved["status"], Value("invalid"));
}

TEST_F(SubscriptionsTest, AreUsedWithoutRefusedNodesThatAScriptMakesAnewEachTime) {
    home.write("profiles/s1.js",
               "function main(c) { c.proxies.forEach(n => n.port = 1 + Math.floor(Math.random() * 65000)); "
               "return c; }");
    start_with_subscription("option: {script: s1}}, {uid: s1, type: script, file: s1.js");
    server.answer({{.body = "proxies: [{name: good, type: socks5, server: a, port: 1}, {name: bad, type: no, "
                            "server: a, port: 1}]\nrules: ['MATCH,good']"}});
    program->call("update_profile", {{"index", "R1"}});
    program.reset();
    start();
    EXPECT_EQ(program->call("get_runtime_config")["proxies"].list()->size(), 1);
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"], Value());
}

TEST_F(SubscriptionsTest, MayBeChangedWhileTheyDownload) {
    start_with_subscription("option: {update_interval: 60}");
    std::size_t downloads = 0;
    auto const refresh_during = [&](std::string_view command, Mapping patch) {
        server.hold(true);
        auto const refresh = begin("update_profile", {{"index", "R1"}});
        server.requests(++downloads);
        program->call(command, {{"index", "R1"}, {"profile", patch}});
        server.hold(false);
        return program->wait_for_answer(refresh)["err"]["detail"];
    };
    EXPECT_EQ(refresh_during("patch_profile", {{"url", server.url("/other")}}),
              Value("profile source changed during refresh"));
    EXPECT_EQ(home.read("profiles/R1.yaml"), with_node("old").body);

    EXPECT_EQ(refresh_during("patch_profile", {{"option", Mapping{{"update_interval", 90}}}}), Value());
    EXPECT_EQ(item("R1")["option"]["update_interval"], Value(90));
    EXPECT_EQ(program->wait_for_event("tolmo://timer-updated"), Value("R1"));

    EXPECT_EQ(refresh_during("delete_profile", {}), Value("failed to get the profile item \"uid:R1\""));
    EXPECT_EQ(file_count(), 2) << "those that all profiles share";
    EXPECT_EQ(program->call("get_next_update_time", {{"uid", "R1"}}), Value());
}

TEST_F(SubscriptionsTest, RefreshThemselvesWhenTheyAreDue) {
    start();  // the very first start raises short intervals to a day
    program.reset();
    server.hold(true);
    auto const now = std::time(nullptr);
    start_with_subscription(fmt::format("updated: {}, option: {{update_interval: 120}}", now - 3 * 3600));
    Value const payload = Mapping{{"uid", "R1"}};
    EXPECT_EQ(program->wait_for_event("profile-update-started"), payload);
    server.hold(false);
    EXPECT_EQ(program->wait_for_event("profile-update-completed"), payload);
    auto const updated = *item("R1")["updated"].integer();
    EXPECT_GE(updated, now);
    EXPECT_EQ(program->call("get_next_update_time", {{"uid", "R1"}}), Value(updated + 7200));
    EXPECT_TRUE(core_has("new"));

    server.answer({with_node("newer")});
    program->pass(10h);  // as when the machine sleeps
    program->wait_for_event("profile-update-completed");
    EXPECT_TRUE(core_has("newer"));
    EXPECT_EQ(server.requests().size(), 2u);

    server.hold(true);
    server.answer({with_node("newest")});
    program->pass(10h);
    server.requests(3);
    program->call("enhance_profiles");  // the timer's update comes within 300 ms of this one
    server.hold(false);
    program->wait_for_event("profile-update-completed");
    EXPECT_TRUE(core_has("newest"));
}

TEST_F(SubscriptionsTest, RefreshThemselvesSoonAfterTheLoginToANetwork) {
    TlsServer const login_page(4433);
    server.answer({{.status = 302, .headers = {{"Location", login_page.url()}}}});
    start_with_subscription("updated: 1, option: {update_interval: 1440}");
    program->wait_for_event("profile-update-completed");
    EXPECT_FALSE(core_has("new"));
    server.answer({with_node("new")});
    program->pass(61s);
    program->wait_for_event("profile-update-completed");
    EXPECT_TRUE(core_has("new"));
}

TEST_F(SubscriptionsTest, ComeFromLinks) {
    start();
    auto const open_link = [&](std::string_view more) {
        auto const url = http::percent_encode(server.url(fmt::format("/sub?token={}", token)));
        program->shell("open-link", {{"url", fmt::format("brask://install-config?{}url={}", more, url)}});
        answer_link(*program, true);
    };
    open_link("name=first&");
    EXPECT_EQ(notice(), "import_sub_url::ok ");
    auto const first = program->wait_for_event("profile-changed");
    EXPECT_EQ(item(first)["name"], Value("first"));
    while (!core_has("new")) program->wait_for_event("tolmo://refresh-brask-config");

    server.answer({with_node("second"), {.status = 404}});
    open_link("");
    EXPECT_EQ(notice(), "import_sub_url::ok ");
    EXPECT_NE(program->wait_for_event("profile-changed"), first);
    open_link("name=second&");
    auto const failure = program->wait_for_event("tolmo://notice-message");
    EXPECT_EQ((*failure.list())[0], "import_sub_url::error");
    EXPECT_EQ((*failure.list())[1], "failed to fetch remote profile with status 404 Not Found");
    EXPECT_EQ((*failure.list())[2]["values"]["link"], "second");
    EXPECT_EQ(program->call("get_profiles")["current"], first);
    EXPECT_FALSE(core_has("second"));
}

TEST_F(SubscriptionsTest, StopDownloadingAtAQuit) {
    server.hold(true);
    start_with_subscription("option: {timeout_seconds: 18446744073709551615}");
    auto const refresh = begin("update_profile", {{"index", "R1"}});
    server.requests(1);
    // A core that doesn't react keeps the program alive for a second.
    freeze(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>());
    program->send("exit_app");
    EXPECT_EQ(program->wait_for_answer(refresh)["err"]["detail"], Value("failed to fetch remote profile"));
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_EQ(server.requests().size(), 1u) << "no other route is tried";
}

TEST_F(SubscriptionsTest, HoldUpNoOtherCommandHoweverLarge) {
    auto const large = make_subscription();
    server.answer({{.body = large}});
    start();
    auto const import = begin("import_profile", {{"url", server.url()}});
    server.requests(1);
    EXPECT_EQ(program->call("get_profiles")["current"], Value());
    EXPECT_EQ(program->wait_for_answer(import)["err"], Value());
    EXPECT_TRUE(home.read("profiles/" +
                          item(program->wait_for_event("profile-changed"))["file"].text()->str()) == large);
}

}  // namespace
}  // namespace tolmo
