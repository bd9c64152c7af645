/*
 * Runs the program's smaller commands one by one against servers, files and network devices that
 * the tests set up themselves. The fixture gives each test a fresh home, a started program and a
 * web server. A test sends a command and then checks its answer along with the traces it leaves:
 * requests at the server, files in the home or the state that the shell shows. Refusals are
 * compared word for word in most places, since their text is what the user gets to see.
 */
#include <csignal>

#include <gmock/gmock.h>

#include "base/base64.h"
#include "http/client.h"
#include "http/connect.h"
#include "http/encoding.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class SmallCommands : public testing::Test {
protected:
    void SetUp() override { program.shell("started"); }
    void set(Mapping settings) { program.call("patch_tolmo_config", {{"payload", std::move(settings)}}); }
    std::string refusal(std::string_view command, Mapping arguments = {}) {
        return program.call_in_vain(command, std::move(arguments))["detail"].text()->str();
    }

    // The home must be declared before the program, which is constructed from its path and, being
    // destroyed first, never outlives it.
    ProgramHome home;
    DrivenProgram program{home.path()};
    WebServer server;
};

TEST_F(SmallCommands, TestTheDelayOfAnAddress) {
    // A delay of 10000 stands for failure, so a success has to stay below it. The command itself
    // doesn't fail in either case.
    auto const delay = [&](std::string url) { return *program.call("test_delay", {{"url", url}}).integer(); };
    EXPECT_THAT(delay(server.url("/x")), testing::AllOf(testing::Ge(1), testing::Lt(10000)));
    auto const request = server.requests()[0];
    // The path "/x" is dropped on the direct way; the next test shows that it is kept when the
    // request goes through the core.
    EXPECT_EQ(request.method + " " + request.target, "HEAD /");
    EXPECT_EQ(*find(request.headers, "Host"), "127.0.0.1");
    EXPECT_LT(delay(RawServer("").url()), 10000) << "hanging up is a sign of life";

    TlsServer const untrusted(4433);
    // An empty address, a scheme without a web server, a port where nobody listens and a
    // certificate that isn't trusted all give the same number.
    for (auto const& url : std::vector<std::string>{"", "mailto:me", "http://127.0.0.1:9/", untrusted.url()})
        EXPECT_EQ(delay(url), 10000) << url;

    server.hold(true);
    auto const silent = program.begin({{"cmd", "test_delay"}, {"args", Mapping{{"url", server.url()}}}});
    // Waits until the held request has arrived, the first one having come from the start of this
    // test. If the ten seconds passed earlier, the request might not have begun and its time limit
    // wouldn't be tested.
    server.requests(2);
    program.pass(10s);
    EXPECT_EQ(program.wait_for_answer(silent)["ok"], Value(10000));
}

TEST_F(SmallCommands, TestTheDelayThroughTheCoreWhileTheSystemProxyIsOn) {
    set({{"enable_system_proxy", true}});
    // The test's server takes the core's place.
    ::kill(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>(), SIGKILL);
    // The killed core may keep the port for a moment. The listener made here is dropped at once,
    // which leaves the port free for the server below.
    ASSERT_TRUE(eventually([] { return http::Listener::tcp("127.0.0.1", 7897).ok(); }));
    WebServer core({}, 7897);
    EXPECT_LT(*program.call("test_delay", {{"url", "http://host:81/x\r\nCookie:a"}}).integer(), 10000);
    auto const request = core.requests(1)[0];
    // A proxy is sent the whole address. The line break is taken out of it, so "Cookie:a" ends up
    // in the target and can't become a header of its own.
    EXPECT_EQ(request.method + " " + request.target, "HEAD http://host:81/xCookie:a");
    EXPECT_EQ(*find(request.headers, "Host"), "host:81");

    core.answer({{.status = 502}});  // so the real one says that it can't reach the site
    EXPECT_EQ(program.call("test_delay", {{"url", "http://host"}}), Value(10000));
}

// Below the command, which trusts only public roots.
TEST_F(SmallCommands, TimeATlsHandshakeThroughTheCoresTunnel) {
    TlsServer const secure(4436);
    auto const connect = [&](std::string const& proxy) {
        return http::connect_tls("localhost:4436", proxy, {.roots = secure.certificate()}, Wait(5min));
    };
    // The second proxy has nobody listening. That it fails although the server itself can be
    // reached shows that the connection doesn't quietly bypass the proxy.
    EXPECT_TRUE(connect("http://127.0.0.1:7897"));
    EXPECT_FALSE(connect("http://127.0.0.1:9"));
}

TEST_F(SmallCommands, CopyALineThatSendsAShellThroughTheCore) {
    auto const copied = [&] {
        program.call("copy_brask_env");
        return program.shell("state")["clipboard"].text()->str();
    };
    server.answer({{.body = "hello"}});
    // curl adds the port it connected to after the body. With "hello 7897" the page came by way of
    // the core, whereas a direct request would print the server's own port.
    auto const script = fmt::format("{}\ncurl -s -w ' %{{remote_port}}' {}", copied(), server.url());
    EXPECT_EQ(
        run_program({.path = "bash", .arguments = {"-c", script}, .knows_our_environment = false}, Wait(5min))
            ->out,
        "hello 7897\n");

    set({{"env_type", "powershell"}});
    EXPECT_EQ(copied(),
              R"($env:HTTP_PROXY="http://127.0.0.1:7897"; $env:HTTPS_PROXY="http://127.0.0.1:7897")");
    set({{"env_type", "nushell"}, {"proxy_host", "h"}});
    EXPECT_EQ(copied(), R"(load-env { http_proxy: "http://h:7897", https_proxy: "http://h:7897" })");
    set({{"env_type", "zsh"}});
    EXPECT_EQ(refusal("copy_brask_env"), "Invalid environment variable format: zsh");
    set({{"env_type", "bash"}, {"proxy_host", "h; reboot"}});
    // The line is meant to be pasted into a shell, where the text after the semicolon would run as
    // a second command.
    EXPECT_EQ(refusal("copy_brask_env"), "Invalid proxy host: \"h; reboot\"");
}

TEST_F(SmallCommands, DownloadAnIconOnce) {
    auto const icon = [&](std::string_view name) {
        return Mapping{{"url", server.url("/i?key=SECRET")}, {"name", name}};
    };
    server.answer({{.body = "\xEF\xBB\xBF <!DOCTYPE HTML><svg/>"}});
    // The body contains an svg tag, but the HTML doctype before it decides, even behind a byte
    // order mark and a space. The message hides the value of the query.
    EXPECT_EQ(refusal("download_icon_cache", icon("a.svg")),
              "Downloaded content is not a valid image: " + server.url("/i?key=***"));
    for (auto name : {"../x", "a\\b", "a..b", " ", ".", "C:"})
        EXPECT_EQ(refusal("download_icon_cache", icon(name)), "invalid icon cache file name") << name;
    // Starts like a picture and then goes on without end, in pieces of 65536 bytes: the limit of
    // 2097152 is reached after about 32 of them.
    RawServer endless("HTTP/1.1 200 OK\r\n\r\n<svg>", std::string(1 << 16, ' '));
    EXPECT_EQ(refusal("download_icon_cache", {{"url", endless.url()}, {"name", "a.svg"}}),
              "response exceeded the 2097152 byte limit");
    EXPECT_FALSE(exists(home / "icons"));

    // The byte 0xFF isn't valid UTF-8, so the file must be stored as bytes and not pass through
    // text. The status 404 doesn't matter as long as the body is a picture.
    std::string const svg = "<?xml version='1.0'?>\xFF<svg/>";
    server.answer({{.status = 404, .body = svg}});
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(program.call("download_icon_cache", icon(" a.svg ")),
                  Value((home / "icons/cache/a.svg").string()));
    EXPECT_EQ(home.read("icons/cache/a.svg"), svg);
    // One request was for the HTML page and one for the picture. The second download of "a.svg"
    // was answered from the cache, and the refused names never reached the server.
    EXPECT_EQ(server.requests().size(), 2u);
}

TEST_F(SmallCommands, KeepOnlyTheNewestIcons) {
    // The files are named by their age in hours, so 1 is the newest and 30 the oldest.
    auto const file = [&](int age) { return home / fmt::format("icons/cache/{}", age); };
    for (int age = 1; age <= 30; ++age) {
        home.write(fmt::format("icons/cache/{}", age), "");
        resize_file(file(age), 2 << 20);
        // Has to come after the resizing, which would set the time to now.
        last_write_time(file(age), std::filesystem::file_time_type::clock::now() - std::chrono::hours(age));
    }
    server.answer({{.body = "<svg/>"}});
    program.call("download_icon_cache", {{"url", server.url()}, {"name", "new"}});
    EXPECT_EQ(home.read("icons/cache/new"), "<svg/>");
    // Thirty files of 2 MiB make 60 MiB. The download leaves the 24 newest of them, 48 MiB, beside
    // the new icon.
    for (int age = 1; age <= 30; ++age) EXPECT_EQ(exists(file(age)), age <= 24) << age;
}

TEST_F(SmallCommands, DrawAnIconFromAnywhere) {
    std::string const svg =
        "<svg xmlns='http://www.w3.org/2000/svg' width='2' height='1'><path d='M0 0h2v1H0z'/></svg>";
    // Asks without expecting success, since the cases below look at "bytes" as well as "err".
    auto const draw = [&](std::string const& source) {
        return program.ask(
            {{"cmd", "draw_picture"}, {"args", Mapping{{"source", source}, {"least", 48}, {"most", 48}}}});
    };
    auto const drawn = draw(svg)["bytes"];
    EXPECT_THAT(drawn.text()->str(), testing::StartsWith("iVBORw0KGgo"));
    server.answer({{.body = svg}});
    auto encoded = to_base64(svg);
    while (encoded.ends_with('=')) encoded.pop_back();  // as many pages write it
    // The same picture as bare text with blanks around it, in base64, percent-encoded and behind
    // an address must give exactly the same bytes.
    for (auto const& source : {" " + svg + "\n", "data:image/svg+xml;base64," + encoded,
                               "data:image/svg+xml;utf8," + http::percent_encode(svg), server.url("/icon")})
        EXPECT_EQ(draw(source)["bytes"], drawn) << source;
    // Data that holds no picture gives empty bytes and no error, unlike the refused address below.
    EXPECT_EQ(draw("data:text/html,<html>")["bytes"], "");
    EXPECT_EQ(draw("data:")["bytes"], "");
    auto const refused = draw("file:///etc/passwd")["err"]["detail"];
    EXPECT_THAT(refused.text()->str(),  // libcurl's words, which depend on its version
                testing::MatchesRegex(R"(Request failed: Protocol "file" .*disabled.*)"));
}

TEST_F(SmallCommands, KeepThePickedIcon) {
    // The previous and the current mark go into the file names: "tun" with "1" becomes "tun-1",
    // and the icon with the previous mark is replaced.
    auto const pick = [&](std::string_view file, std::string_view previous, std::string_view current) {
        return Mapping{
            {"path", (home / file).string()},
            {"iconInfo", Mapping{{"name", "tun"}, {"previous_t", previous}, {"current_t", current}}}};
    };
    auto const png = from_base64(
                         "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAAB"
                         "JRU5ErkJggg==")
                         .take();
    home.write("picture", png);
    // The extra byte at the end tells this picture from the first one, so that the last copy can
    // be recognised.
    home.write("picture.png", png + "2");
    home.write("text.png", "text");
    EXPECT_EQ(program.call("copy_icon_file", pick("picture", "", "1")),
              Value((home / "icons/tun-1.ico").string()));
    EXPECT_EQ(refusal("copy_icon_file", pick("missing.png", "1", "2")), "file not found");
    // The previous mark also becomes part of a path, that of a file to remove, so it mustn't lead
    // out of the icons folder.
    EXPECT_EQ(refusal("copy_icon_file", pick("picture", "/../../picture", "2")),
              "invalid icon cache file name");
    // Source and target are the same file here. Removing the old icon before reading the source
    // would lose it; its content is checked after the next refusal, which mustn't harm it either.
    program.call("copy_icon_file", pick("icons/tun-1.ico", "1", "1"));
    EXPECT_THAT(refusal("copy_icon_file", pick("text.png", "1", "1")), HasSubstr("image"));
    EXPECT_EQ(home.read("icons/tun-1.ico"), png);
    program.call("copy_icon_file", pick("picture.png", "1", "2"));
    EXPECT_EQ(home.read("icons/tun-2.png"), png + "2");
    // The old icon goes although its extension differs from that of the new one.
    EXPECT_FALSE(exists(home / "icons/tun-1.ico"));
}

TEST_F(SmallCommands, DescribeTheMachine) {
    NEEDS_OWN_MACHINE;
    EXPECT_EQ(program.call("get_system_hostname").text()->str() + "\n", sh(home.path(), "uname -n"));
    EXPECT_EQ(program.call("get_network_interfaces"), List()) << "the loopback device doesn't count";

    // Both ends lie in the tests' own network. Only a pair that is up is connected.
    sh(home.path(),
       "ip link add near address 02:00:00:00:00:01 type veth peer far && ip link set near addrgenmode none "
       "up && "
       "ip address add 192.0.2.1/24 dev near label near:1 && ip link set far up");
    // Both ends of the pair count, but the label "near:1" isn't a device of its own.
    EXPECT_TRUE(eventually([&] { return program.call("get_network_interfaces").list()->size() == 2; }));
    auto const described = program.call("get_network_interfaces_info");
    sh(home.path(), "ip link delete near");
    // The whole entry is compared, so a further address would break it. That is why the device was
    // made without an automatic IPv6 address, and the labelled address must appear under "near".
    EXPECT_EQ(
        std::ranges::count(*described.list(),
                           Value(Mapping{{"name", "near"},
                                         {"addr", List::of(Mapping{{"V4", Mapping{{"ip", "192.0.2.1"}}}})},
                                         {"mac_addr", "02:00:00:00:00:01"}})),
        1)
        << testing::PrintToString(described);
}

TEST_F(SmallCommands, ToggleTheDeveloperTools) {
    // The same command opens the tools the first time and closes them the second.
    for (bool const shown : {true, false}) {
        program.call("open_devtools");
        EXPECT_EQ((*program.shell("state")["windows"].list())[0]["devtools"], shown);
    }
}

TEST_F(SmallCommands, OpenTheProgramsFolders) {
    for (auto const& [command, folder] : std::vector<std::pair<std::string, std::filesystem::path>>{
             {"open_app_dir", (home / "logs").parent_path()},
             {"open_logs_dir", home / "logs"},
             {"open_core_dir", sibling_program("tolmo-mihomo")->parent_path()},
         }) {
        program.call(command);
        // Nothing is really opened: the folder is read from the "open" act that the program hands
        // over.
        EXPECT_EQ(program.wait_for_act("open")["target"], Value(folder.string()));
    }
    EXPECT_EQ(refusal("invoke_uwp_tool"), "enableLoopback exe not found");
}

}  // namespace
}  // namespace tolmo
