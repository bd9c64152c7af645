/*
 * Runs the client against servers that the tests start themselves: on socket files, on ports that
 * the system picks and, for TLS, on two fixed ports. Where the request itself matters, the server
 * sends it back as the body, so a test can compare what arrived. Other handlers play redirects,
 * proxies, large bodies or silence. A Wait of five minutes only bounds a test that hangs; the
 * short ones are themselves under test.
 */
#include "http/client.h"

#include <cstdlib>
#include <future>

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>

#include "http/connect.h"
#include "http/cookie_jar.h"
#include "http/server.h"
#include "tests/support/web_servers.h"

namespace tolmo::http {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// Each call gives a new name in a folder that lasts until the program ends. No file is made, so a
// path used as it is has no server behind it.
std::string socket_path() {
    static TemporaryFolder const folder;
    static int count = 0;
    return folder.path() / std::to_string(++count);
}

// Answers with the request as it came in.
Answer mirror(Incoming const& request, Wait const&) {
    auto text = fmt::format("{} {}\n", request.method, request.target);
    for (auto const& [name, value] : request.headers) text += fmt::format("{}: {}\n", name, value);
    // The two names differ only in case, so a test can see that a lookup ignores case and which
    // header it returns.
    return {.headers = {{"X-Twice", "1"}, {"x-twice", "2"}}, .body = text + "\n" + request.body};
}

std::string url(Server const& server, std::string_view target = "/") {
    return fmt::format("http://127.0.0.1:{}{}", server.port(), target);
}

// Port 0 lets the system choose a free port, which url() then asks the server for.
Server tcp_server(Server::Handler handler) { return {*Listener::tcp("127.0.0.1", 0), std::move(handler)}; }

TEST(Client, SendsRequestsAsTheyStand) {
    struct Case {
        Request request;
        std::string arrives;
    };
    auto const path = socket_path();
    Server server(*Listener::local(path), mirror);
    // Whole requests are compared, so a header that libcurl adds unasked, such as Expect, would
    // show. The DELETE names port 9 in its URL but goes to the socket file, with the Host given in
    // its headers.
    for (auto const& [request, arrives] : std::vector<Case>{
             {{.url = "http://localhost/a/../%2E%2E/b%20c//?q=%26&r=a+b"},
              "GET /a/../%2E%2E/b%20c//?q=%26&r=a+b\nHost: localhost\nAccept: */*\n\n"},
             {{.method = "PUT", .url = "http://localhost/x", .body = "a\r\n"},
              "PUT /x\nHost: localhost\nAccept: */*\nContent-Length: 3\n\na\r\n"},
             {{.method = "POST", .url = "http://localhost/x"},
              "POST /x\nHost: localhost\nAccept: */*\nContent-Length: 0\n\n"},
             {{.method = "DELETE",
               .url = "http://127.0.0.1:9/x",
               .headers = {{"Host", "localhost"}, {"User-Agent", ""}, {"Content-Type", "application/json"}}},
              "DELETE /x\nHost: localhost\nAccept: */*\nUser-Agent: \nContent-Type: application/json\n\n"},
             {{.method = "PROPFIND",
               .url = "http://localhost",
               .headers = {{"Accept", "text/xml"}},
               .body = "<a/>"},
              "PROPFIND /\nHost: localhost\nAccept: text/xml\nContent-Length: 4\n\n<a/>"},
         }) {
        auto sent = request;
        sent.socket = path;
        auto reply = send(sent, Wait(5min));
        ASSERT_TRUE(reply) << reply.failure().full();
        EXPECT_EQ(reply->status, 200);
        EXPECT_EQ(reply->body, arrives);
        EXPECT_EQ(*find(reply->headers, "X-TWICE"), "1");
    }
}

TEST(Client, SaysWhyThereIsNoReply) {
    using enum NoReply::Reason;
    // The server is a temporary that ends with this statement, which leaves its port without a
    // listener.
    auto closed_port = tcp_server(mirror).port();
    auto dead = socket_path();
    {
        // bind() creates the file, and closing the descriptor leaves it there, so a client finds a
        // socket file on which nobody listens. The braces zero the rest of sun_path, which ends
        // the path.
        sockaddr_un address{.sun_family = AF_UNIX};
        dead.copy(address.sun_path, dead.size());
        Descriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
        ASSERT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    auto server = tcp_server([](Incoming const& request, Wait const&) -> Answer {
        if (request.target == "/loop") return {.status = 302, .headers = {{"Location", "/loop"}}};
        if (request.target == "/file")
            return {.status = 302, .headers = {{"Location", "file:///etc/passwd"}}};
        return {.body = std::string(1001, 'x')};
    });
    RawServer const closing("");
    struct Case {
        Request request;
        NoReply::Reason reason;
    };
    // A missing socket file counts as refused, just like one without a listener. With three
    // redirects allowed, /loop fails on the fourth, and the body of 1001 bytes is one over its
    // limit.
    for (auto const& [request, reason] : std::vector<Case>{
             {{.url = fmt::format("http://127.0.0.1:{}/secret", closed_port)}, refused},
             {{.url = "http://localhost/", .socket = dead}, refused},
             {{.url = "http://localhost/", .socket = socket_path()}, refused},
             {{.url = "http://no-such-host.invalid/secret"}, unknown_host},
             {{.url = "file:///etc/passwd"}, bad_request},
             {{.url = "http://127.0.0.1:secret/"}, bad_request},
             {{.url = url(server), .headers = {{"X", "a\r\nY: b"}}}, bad_request},
             {{.url = url(server, "/loop"), .redirects = 3}, too_many_redirects},
             {{.url = url(server, "/file"), .redirects = 3}, bad_request},
             {{.url = url(server), .largest_body = 1000}, too_large},
             {{.url = fmt::format("https://127.0.0.1:{}/", server.port())}, broken},
             {{.url = fmt::format("https://127.0.0.1:{}/", closing.port())}, broken},
         }) {
        auto reply = send(request, Wait(5min));
        ASSERT_FALSE(reply) << request.url;
        auto const* why = reply.failure().find<NoReply>();
        ASSERT_TRUE(why) << request.url << ": " << reply.failure().full();
        EXPECT_EQ(why->reason, reason) << request.url << ": " << reply.failure().full();
        // Three of the addresses have "secret" in their path or port, and the message must repeat
        // neither.
        EXPECT_THAT(reply.failure().full(), testing::Not(HasSubstr("secret")));
    }
}

TEST(Client, FollowsRedirectsAndUsesProxiesOnlyWhereAskedTo) {
    auto target = tcp_server(mirror);
    // Plays both an ordinary server and a proxy. The new address carries the method that came in,
    // and the body the target as it was received.
    auto proxy = tcp_server([&](Incoming const& request, Wait const&) -> Answer {
        return {.status = 302,
                .headers = {{"Location", url(target, "/" + request.method)}},
                .body = request.target};
    });
    // If this variable were heeded, `target` would mirror the request with status 200. The 302 and
    // the bare "/x" show that it went straight to `proxy`.
    setenv("http_proxy", url(target).c_str(), 1);
    auto direct = send({.url = url(proxy, "/x")}, Wait(5min));
    // This comes before the assertions because a failed ASSERT returns, which would leave the
    // variable set for later tests.
    unsetenv("http_proxy");
    ASSERT_TRUE(direct) << direct.failure().full();
    EXPECT_EQ(direct->status, 302);
    EXPECT_EQ(direct->body, "/x");

    // The path /POST tells which method came first, and the mirrored GET that the 302 changed it.
    // The two servers differ only in their port, which is enough to withhold the login.
    auto followed = send({.method = "POST",
                          .url = url(proxy),
                          .headers = {{"Authorization", "Basic secret"}},
                          .body = "b",
                          .redirects = 1},
                         Wait(5min));
    ASSERT_TRUE(followed) << followed.failure().full();
    EXPECT_EQ(followed->url, url(target, "/POST"));
    EXPECT_THAT(followed->body, testing::StartsWith("GET /POST\n"));
    EXPECT_THAT(followed->body, testing::Not(HasSubstr("secret"))) << "a login was sent on to another server";

    // This exempts all hosts from proxies of the environment, but the one named in the request
    // must still be used. A proxy receives the whole URL as its target, hence the expected body.
    setenv("no_proxy", "*", 1);
    auto proxied = send({.url = "http://elsewhere.example/a/../b", .proxy = url(proxy)}, Wait(5min));
    unsetenv("no_proxy");
    ASSERT_TRUE(proxied) << proxied.failure().full();
    EXPECT_EQ(proxied->body, "http://elsewhere.example/a/../b");
}

TEST(Client, RepeatsARedirectedPutWithItsBody) {
    auto server = tcp_server([](Incoming const& request, Wait const& wait) -> Answer {
        if (request.target == "/new") return mirror(request, wait);
        // The path names the status to answer with: "/307" without its slash gives 307.
        return {.status = std::stoi(request.target.substr(1)), .headers = {{"Location", "/new"}}};
    });
    for (auto const* status : {"/301", "/302", "/303", "/307", "/308"}) {
        auto reply =
            send({.method = "PUT", .url = url(server, status), .body = "all", .redirects = 1}, Wait(5min));
        ASSERT_TRUE(reply) << reply.failure().full();
        // mirror() puts a blank line before the body, so this ending shows that the body was sent
        // again.
        EXPECT_THAT(reply->body, AllOf(testing::StartsWith("PUT /new\n"), testing::EndsWith("\n\nall")))
            << status;
    }
}

TEST(Client, SharesCookiesThroughAJarWithTheirOwnHostAlone) {
    // One proxy plays all hosts, so the made-up names need no look-up. It sets a cookie with each
    // answer and returns the cookies it was sent.
    auto proxy = tcp_server([](Incoming const& request, Wait const&) -> Answer {
        auto const* cookie = find(request.headers, "Cookie");
        return {.headers = {{"Set-Cookie", "seen=1"}}, .body = cookie ? *cookie : "none"};
    });
    auto cookies_sent = [&](std::string address, CookieJar* jar) {
        return send({.url = address, .proxy = url(proxy), .cookies = jar}, Wait(5min)).take().body;
    };
    CookieJar jar, other_jar;
    // The order counts: this reply fills the jar from which the next request takes its cookie. The
    // later ones differ in host or jar and must find nothing.
    EXPECT_EQ(cookies_sent("http://a.example/", &jar), "none");
    EXPECT_EQ(cookies_sent("http://a.example/", &jar), "seen=1");
    EXPECT_EQ(cookies_sent("http://b.example/", &jar), "none");
    EXPECT_EQ(cookies_sent("http://a.example/", &other_jar), "none");
    EXPECT_EQ(cookies_sent("http://a.example/", nullptr), "none");
}

TEST(Client, HandsLargeBodiesOnPieceByPiece) {
    // At 40 MiB it stays below the default limit of 256 MiB, yet with a receive buffer of 256 KiB
    // it needs at least 160 pieces.
    std::string const body(40 << 20, 'x');
    auto server =
        tcp_server([&](Incoming const&, Wait const&) -> Answer { return {.status = 206, .body = body}; });
    std::size_t received = 0;
    auto reply = send({.url = url(server),
                       .on_body = [&](Reply const& head, std::string_view piece) -> Result<> {
                           EXPECT_EQ(head.status, 206);
                           EXPECT_EQ(*find(head.headers, "content-length"), std::to_string(body.size()));
                           received += piece.size();
                           return {};
                       }},
                      Wait(5min));
    ASSERT_TRUE(reply) << reply.failure().full();
    EXPECT_EQ(received, body.size());
    EXPECT_EQ(reply->body, "");

    // A 206 is unwanted here, so the transfer is cut off at the end of the head. That must count
    // as a success with an empty body.
    auto head =
        send({.url = url(server), .wants_body = [](int status) { return status != 206; }}, Wait(5min));
    ASSERT_TRUE(head) << head.failure().full();
    EXPECT_EQ(head->status, 206);
    EXPECT_EQ(head->body, "");

    // The callback's own failure has to come out, not libcurl's report of an aborted write.
    auto given_up = send(
        {.url = url(server), .on_body = [](auto&&...) -> Result<> { return fail("disk full"); }}, Wait(5min));
    ASSERT_FALSE(given_up);
    EXPECT_EQ(given_up.failure().full(), "disk full");

    // An exception is held back while libcurl's code is on the stack, and thrown again out of
    // send().
    auto mistaken = [](auto&&...) -> Result<> { throw std::logic_error("a mistake"); };
    EXPECT_THROW((void)send({.url = url(server), .on_body = mistaken}, Wait(5min)), std::logic_error);
}

TEST(Client, EndsWithItsWaitAtOnce) {
    auto silent = [](Incoming const& request, Wait const& wait) -> Answer {
        if (request.target == "/") sleep_for(1h, wait);
        return {.body = "late"};
    };
    auto path = socket_path();
    Server local(*Listener::local(path), silent);
    auto tcp = tcp_server(silent);
    for (Request const& request :
         {Request{.url = "http://localhost/", .socket = path}, Request{.url = url(tcp)}}) {
        Wait wait;
        auto reply = std::async(std::launch::async, [&] { return send(request, wait); });
        // Shows that the request hasn't ended by itself before stop() is called.
        EXPECT_EQ(reply.wait_for(100ms), std::future_status::timeout);
        wait.stop();
        EXPECT_TRUE(reply.get().failure().find<Stopped>());
        // The answer is an hour away, so here the Wait runs out. That gives TimedOut, where a stop
        // gives Stopped.
        EXPECT_TRUE(send(request, Wait(20ms)).failure().find<TimedOut>());
    }
}

TEST(Client, WaitsWhileAServersQueueIsFull) {
    auto path = socket_path();
    sockaddr_un address{.sun_family = AF_UNIX};
    path.copy(address.sun_path, path.size());
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
    ASSERT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // With a backlog of 0 Linux still queues one connection on such a socket. `first` takes that
    // place and nobody accepts it, so the next one has to wait.
    ASSERT_EQ(listen(socket.get(), 0), 0);
    auto first = connect("localhost", path, Wait(5min));
    ASSERT_TRUE(first);
    EXPECT_TRUE(connect("localhost", path, Wait(120ms)).failure().find<TimedOut>());

    auto reply = std::async(std::launch::async,
                            [&] { return send({.url = "http://localhost/", .socket = path}, Wait(5min)); });
    EXPECT_EQ(reply.wait_for(100ms), std::future_status::timeout);
    // The server takes over the socket that already listens. Once it accepts `first`, the queue
    // has room and the waiting request gets through.
    Server server(Listener(std::move(socket)), mirror);
    EXPECT_TRUE(reply.get());
}

TEST(Client, TrustsOnlyServersThatProveWhoTheyAre) {
    TlsServer const server(4433);
    auto const roots = server.certificate();
    struct Case {
        std::string host;
        Tls tls;
        bool trusted;
    };
    // The second and third case know the same root, but only "localhost" passes, since the name
    // must match the certificate as well. Without check_server neither is asked for.
    for (auto const& [host, tls, trusted] : std::vector<Case>{{"localhost", {}, false},
                                                              {"localhost", {.roots = roots}, true},
                                                              {"127.0.0.1", {.roots = roots}, false},
                                                              {"127.0.0.1", {.check_server = false}, true}}) {
        auto reply = send({.url = fmt::format("https://{}:4433/", host), .tls = tls}, Wait(5min));
        EXPECT_EQ(reply.ok(), trusted) << host;
        if (reply) continue;
        EXPECT_EQ(reply.failure().find<NoReply>()->reason, NoReply::Reason::tls) << reply.failure().full();
    }
}

TEST(Client, CanBeToldToStayOnHttps) {
    auto plain = tcp_server(mirror);
    TlsServer const server(4434, {"-HTTP"});
    auto const roots = server.certificate();
    // The text served is the whole answer, status line and headers included. It leads from https
    // to a plain http server.
    server.serve("away", "HTTP/1.0 302 Found\r\nContent-Length: 0\r\nLocation: " + url(plain) + "\r\n\r\n");
    for (bool stay : {false, true}) {
        Request away{
            .url = server.url("/away"), .redirects = 1, .stay_on_https = stay, .tls = {.roots = roots}};
        // The same redirect works when it is allowed, so the failure comes from stay_on_https
        // alone.
        EXPECT_EQ(send(away, Wait(5min)).ok(), !stay);
    }
}

}  // namespace
}  // namespace tolmo::http
