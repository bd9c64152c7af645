#include "core/download.h"

#include <gmock/gmock.h>

#include "base/base64.h"
#include "config/config.h"
#include "tests/support/temporary_home.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using enum RequestProxyKind;
using testing::HasSubstr;
using testing::StartsWith;

class Download : public testing::Test {
protected:
    static std::string problem(auto const& result) { return result ? "none" : result.failure().full(); }

    TemporaryHome home;
    Wait wait{10min};
    Config config{[](std::string_view, Failure const&) {}};
    std::optional<Downloader::ProxyAddress> system_proxy;
    std::string roots = http::builtin_roots();
    Downloader downloader{{config, [this](Wait const&) { return system_proxy; }, [this] { return roots; }}};
};

TEST_F(Download, SendsTheLoginAsAHeaderAndOnlyToItsOwnServer) {
    WebServer other(
        {.status = 404, .headers = {{"Content-Type", "text/plain; charset=gbk"}}, .body = "\xCF\xE3"});
    WebServer server({.status = 302, .headers = {{"Location", other.url()}}});
    auto reply =
        downloader.http_get(fmt::format("http://m%C3%A9:p%40ss@127.0.0.1:{}/a b#c", server.port()), {}, wait);
    ASSERT_TRUE(reply) << problem(reply);
    EXPECT_EQ(reply->status, 404);
    EXPECT_EQ(reply->body, "香");
    auto const request = server.requests()[0];
    EXPECT_EQ(request.target, "/a%20b");
    EXPECT_EQ(*find(request.headers, "Authorization"), "Basic bcOpOnBAc3M=");
    EXPECT_FALSE(find(other.requests()[0].headers, "Authorization"));

    ASSERT_TRUE(downloader.http_get(other.url(), {.user_agent = "", .timeout_seconds = UINT64_MAX}, wait));
    EXPECT_EQ(*find(other.requests()[1].headers, "User-Agent"), "");
    EXPECT_FALSE(downloader.http_get(other.url(), {.user_agent = "é"}, wait));
}

TEST_F(Download, UnpacksTextsThatWereNotToBePacked) {
    auto const packed = *from_base64("H4sIAAAAAAACA0tMHAWjYBQMdwAAA9o4mugDAAA=");
    WebServer server({.headers = {{"Content-Encoding", "gzip"}}, .body = packed});
    auto const get = [&](std::uint64_t limit) {
        return downloader.http_get(server.url(), {.max_bytes = limit}, wait);
    };
    EXPECT_EQ(get(1000)->body, std::string(1000, 'a'));
    EXPECT_THAT(problem(get(999)), HasSubstr("exceeded the 999 byte limit"));
    server.answer({{.body = packed.substr(0, packed.size() - 9)}});
    EXPECT_THAT(problem(get(1000)), HasSubstr("invalid gzip file"));
    server.answer({{.body = packed.substr(0, packed.size() - 9)}, {.body = "plain"}});
    EXPECT_EQ(downloader.http_get(server.url(), {.accepts_gzip = true}, wait)->body, "plain");
}

TEST_F(Download, TakesTheRouteThatItIsGiven) {
    WebServer server({.body = "direct"}), core({.body = "core"}), desktop({.body = "desktop"});
    config.runtime_mixed_port_override = core.port();
    auto const get = [&](RequestProxyKind kind) {
        return downloader.http_get_bytes(server.url(), {.proxy_kind = kind, .timeout_seconds = 60}, wait)
            .value_or("failed");
    };
    EXPECT_EQ(get(System), "direct");
    system_proxy = {"127.0.0.1", desktop.port()};
    EXPECT_EQ(get(System), "desktop");
    EXPECT_EQ(get(Localhost), "core");
    EXPECT_EQ(get(None), "direct");
    system_proxy->host = "::ffff:127.0.0.1";
    EXPECT_EQ(get(System), "desktop");
}

TEST_F(Download, SaysHowFarItCame) {
    WebServer missing({.status = 404, .body = "a long page"}), odd({.status = 599}), four({.body = "1234"});
    WebServer circle({.status = 302, .headers = {{"Location", "/"}}});
    RawServer cut("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n1");
    for (auto const& [url, limit, text] : std::vector<std::tuple<std::string, std::uint64_t, std::string>>{
             {four.url(), 4, "none"},
             {four.url(), 3, "response exceeded the 3 byte limit"},
             {missing.url(), 3, "request failed with status 404 Not Found"},
             {odd.url(), 3, "request failed with status 599 <unknown status code>"},
             {cut.url(), 3, "Failed to read response body: "},
             {circle.url(), 3, "Request failed: "},
             {"no address", 3, "Request failed: "},
         })
        EXPECT_THAT(
            problem(downloader.http_get_bytes(url, {.timeout_seconds = 60, .max_bytes = limit}, wait)),
            StartsWith(text));
    EXPECT_EQ(circle.requests().size(), 11u);
}

TEST_F(Download, TriesTheBuiltInRootsWhereTheSystemsFail) {
    TlsServer server(4433);
    EXPECT_THAT(
        problem(downloader.http_get(server.url(), {}, wait)),
        StartsWith("static webpki roots fallback failed after platform TLS verifier failed: Request failed"));
    EXPECT_EQ(problem(downloader.http_get(server.url(), {.danger_accept_invalid_certs = true}, wait)),
              "none");
    roots += server.certificate();
    EXPECT_EQ(problem(downloader.http_get(server.url(), {}, wait)), "none");
    EXPECT_THAT(problem(downloader.http_get("https://127.0.0.1:4433/", {}, wait)), HasSubstr("subject name"));

    auto const old = TlsServer::legacy(4434);
    EXPECT_THAT(problem(downloader.http_get(old.url(), {}, wait)), StartsWith(LegacyTls().message()));
    EXPECT_THAT(problem(downloader.http_get("http://127.0.0.1:9/ssl", {}, wait)),
                StartsWith("Request failed"));
}

TEST_F(Download, IsCancelledWithAllOthers) {
    WebServer server;
    server.hold(true);
    ThreadPool pool("test");
    auto running = in_background(pool, [&] { return downloader.http_get(server.url(), {}, wait); });
    server.requests(1);
    downloader.cancel_all();
    EXPECT_TRUE(running.get(wait)->failure().find<Stopped>());
    server.hold(false);
    EXPECT_TRUE(downloader.http_get(server.url(), {}, wait));
}

}  // namespace
}  // namespace tolmo
