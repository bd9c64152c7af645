/*
 * Checks what Mihomo sends and what it makes of the replies, against an HTTP server in the same
 * process. A test first sets the one reply that FixedCore gives to everything, then calls Mihomo,
 * and then looks at the noted requests or at the result. Three tests share a fixture that talks
 * over a socket in a temporary folder, one uses TCP, and the last builds requests without sending
 * them.
 */
#include "corelink/mihomo.h"

#include <gmock/gmock.h>

#include "http/server.h"
#include "tests/support/log_capture.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::corelink {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A core that answers every request in the same way and notes what it was asked.
class FixedCore {
public:
    // Under the lock, the handler keeps the headers of the latest request only and adds a line to
    // `asked`. A request without a body leaves that line ending in a space, so the expected lines
    // below end in one too.
    explicit FixedCore(http::Listener listener)
        : server_(std::move(listener), [this](http::Incoming const& request, Wait const&) {
              std::lock_guard guard(mutex_);
              headers = request.headers;
              asked.push_back(fmt::format("{} {} {}", request.method, request.target, request.body));
              return answer;
          }) {}

    std::uint16_t port() const { return server_.port(); }

    http::Answer answer;
    std::vector<std::string> asked;
    http::Headers headers;

private:
    std::mutex mutex_;
    // Declared last, so that it starts after the fields its handler uses exist, and is destroyed
    // before them.
    http::Server server_;
};

class OverSocket : public testing::Test {
protected:
    // The answer's body, or the failure's message.
    std::string ask(std::string_view command, Mapping const& arguments = {}) {
        // An empty string thus means success without a result, and a failure shows by its wording
        // alone.
        auto answer = core.ask(endpoint(command), arguments, Wait());
        return answer ? *answer : answer.failure().message();
    }

    // The order of these members matters: the socket's path needs the folder, the server listens
    // at that path, and the folder is destroyed last.
    TemporaryFolder folder;
    std::string const socket = folder.path() / "core.sock";
    FixedCore fixed{http::Listener::local(socket).take()};
    // The secret is set so that a test can show that it isn't sent over the socket.
    Mihomo core{{.protocol = Protocol::LocalSocket, .socket_path = socket, .secret = "unused"}};
};

// Names in a path lose even "-" and "." to escapes, so that ".." can't climb and "/" can't start a
// new segment. Values in a query are form-encoded instead, with "+" for a space.
TEST_F(OverSocket, EveryNameStaysInItsPlace) {
    fixed.answer.body = "{}";
    ask("get_proxy_by_name", {{"proxyName", "a-b/../é?"}});
    ask("healthcheck_node_in_provider",
        {{"providerName", ".."}, {"proxyName", "HK 01"}, {"testUrl", "http://a/b c&d"}, {"timeout", 0}});
    // An empty address is still sent, as "url=". The timeout is the largest 32-bit number. The
    // query's order is the endpoint's own: here the timeout comes first, above it came last,
    // though the arguments were listed alike.
    ask("delay_proxy_by_name", {{"proxyName", "x"}, {"testUrl", ""}, {"timeout", 4294967295}});
    ask("select_node_for_group", {{"groupName", "My Group"}, {"node", "HK \"01\""}});
    ask("reload_config", {{"force", false}, {"configPath", "C:\\é"}});
    ask("upgrade_core", {{"channel", "auto"}, {"force", true}});
    ask("patch_base_config", {{"data", Mapping{{"mode", "rule"}}}});
    // With a "%" in the name, letters and digits are escaped as well: "E8b" becomes "%45%38%62",
    // while "HK 01" above keeps its own.
    ask("get_proxy_by_name", {{"proxyName", "%E8b"}});
    ask("close_connection", {{"connectionId", "0a1b-x"}});
    // Ids of connections are escaped more sparingly: "-" and "." stay, but "/", "?" and the line
    // break don't.
    ask("close_connection", {{"connectionId", "../configs?a\n"}});
    EXPECT_THAT(
        fixed.asked,
        ElementsAre(
            "GET /proxies/a%2Db%2F%2E%2E%2F%C3%A9%3F ",
            "GET /providers/proxies/%2E%2E/HK%2001/healthcheck?url=http%3A%2F%2Fa%2Fb+c%26d&timeout=0 ",
            "GET /proxies/x/delay?timeout=4294967295&url= ",
            R"(PUT /proxies/My%20Group {"name":"HK \"01\""})", R"(PUT /configs?force=false {"path":"C:\\é"})",
            "POST /upgrade?channel=auto&force=true ", R"(PATCH /configs {"mode":"rule"})",
            "GET /proxies/%25%45%38%62 ", "DELETE /connections/0a1b-x ",
            "DELETE /connections/..%2Fconfigs%3Fa%0A "));

    fixed.asked.clear();
    // Escaping by that rule would leave these three as they are, and they name no single entry in
    // a path. They are refused before anything is sent, which the cleared list proves.
    for (auto id : {"", ".", ".."})
        EXPECT_EQ(ask("close_connection", {{"connectionId", id}}),
                  fmt::format("Connection not found for the given id: {}", id));
    EXPECT_THAT(fixed.asked, ElementsAre());
}

TEST_F(OverSocket, RefusalsSayWhatTheCoreSays) {
    constexpr std::string_view undecodable = "error decoding response body";
    struct {
        int status;
        // `message` is what the helper returns. For a timed-out delay_proxy_by_name that is the
        // reply's body, passed on as a success if it can be decoded; with an empty body the same
        // status is a failure. A restart's reply is dropped unread.
        std::string_view body, command, message;
    } const cases[] = {
        {404, R"({"message":"x","more":1})", "get_proxies", "Failed Response, x"},
        {300, "{}", "restart", "Failed Response, "},
        {400, R"({"message":"Get \"https://a/?token=hush\": EOF"})", "get_proxies",
         R"(Failed Response, Get "https://a/?token=***": EOF)"},
        {500, "oops", "flush_dns", "Failed Response, flush dns cache failed, error decoding response body"},
        {500, R"({"message":5})", "get_group_by_name",
         "Failed Response, get group[HK 01] failed, error decoding response body"},
        {504, R"({"message":"Timeout"})", "delay_group", "Failed Response, Timeout"},
        {504, R"({"message":"Timeout"})", "delay_proxy_by_name", R"({"message":"Timeout"})"},
        {504, "", "delay_proxy_by_name",
         "Failed Response, delay proxy[HK 01] failed, error decoding response body"},
        {200, "oops", "restart", ""},
    };
    LogCapture log;
    for (auto const& [status, body, command, message] : cases) {
        fixed.answer = {.status = status, .body = std::string(body)};
        // Each command gets both names, whether it uses them or not.
        EXPECT_EQ(ask(command, {{"groupName", "HK 01"}, {"proxyName", "HK 01"}}), message);
    }
    // Exactly one line: of all the cases, only the timeout that was turned into a success is
    // logged.
    EXPECT_THAT(log.lines(),
                ElementsAre("DEBUG delay proxy[HK 01], mark it timeout, response error message: Timeout"));

    // Valid JSON of the wrong shape: the short message stays general, and only the full one names
    // the expected type.
    fixed.answer = {.body = "[]"};
    auto version = core.get_version(Wait());
    EXPECT_EQ(version.failure().message(), undecodable);
    EXPECT_THAT(version.failure().full(), HasSubstr("expected struct MihomoVersion"));
}

TEST_F(OverSocket, SettingsCountFromTheNextRequestOn) {
    fixed.answer.body = R"({"version":"v1"})";
    EXPECT_EQ(core.get_version(Wait())->version, "v1");
    EXPECT_EQ(*http::find(fixed.headers, "Host"), "localhost");
    EXPECT_EQ(*http::find(fixed.headers, "Content-Type"), "application/json");
    EXPECT_EQ(http::find(fixed.headers, "Authorization"), nullptr);

    // The server still listens at the old path, so a failure that names the new one shows that the
    // change took effect.
    core.update_socket_path(folder.path() / "other.sock");
    EXPECT_THAT(core.get_version(Wait()).failure().message(), HasSubstr("other.sock"));
}

TEST(OverNetwork, RequestsCarryTheSecret) {
    // Port 0 lets the system choose a free one, which port() then tells.
    FixedCore fixed(http::Listener::tcp("127.0.0.1", 0).take());
    fixed.answer.status = 204;
    Mihomo core({.port = fixed.port()});
    EXPECT_TRUE(core.close_all_connections(Wait()));
    EXPECT_EQ(http::find(fixed.headers, "Authorization"), nullptr);
    EXPECT_EQ(*http::find(fixed.headers, "Host"), "localhost");

    core.update_secret("a b");
    EXPECT_TRUE(core.close_all_connections(Wait()));
    EXPECT_EQ(*http::find(fixed.headers, "Authorization"), "Bearer a b");
    core.update_secret("é");
    EXPECT_EQ(core.close_all_connections(Wait()).failure().message(), "failed to parse header value");
    // The secret is still the one that can't be sent, so this message also shows that the host is
    // looked at first.
    core.update_controller({}, fixed.port());
    EXPECT_EQ(core.close_all_connections(Wait()).failure().message(), "Missing external_host parameter");
    // Only the first two calls reached the server; the other two failed while their requests were
    // being built.
    EXPECT_THAT(fixed.asked, testing::SizeIs(2));
}

TEST(Requests, AreOnlyOfTheKindsThatTheCoreKnows) {
    // The doubled slash is reduced to one, and the address comes from the defaults of
    // MihomoConfig.
    EXPECT_EQ(build_request({}, "GET", "//version")->url, "http://127.0.0.1:9090/version");
    EXPECT_EQ(build_request({}, "HEAD", "/version").failure().message(), "The HEAD method not supported");
    EXPECT_EQ(build_request({.protocol = Protocol::LocalSocket}, "GET", "/").failure().message(),
              "Missing socket_path parameter");
}

}  // namespace
}  // namespace tolmo::corelink
