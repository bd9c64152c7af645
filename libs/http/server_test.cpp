/*
 * Runs real servers on the loopback address or on socket files in a temporary folder, and checks
 * what their clients see. Where the bytes themselves matter, exchange() sends them raw; elsewhere
 * the library's own client sends whole requests, or bare connections just stay silent. The long
 * waits are bounds for a failing run, since a passing check goes on as soon as the expected event
 * comes. Limits are chosen by a callback for each new connection, so tests can change them while
 * the server runs. The last test takes a listener without a server and follows its socket file
 * from creation to removal.
 */
#include "http/server.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include "base/files.h"
#include "http/client.h"
#include "http/connect.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::http {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::StartsWith;

// Sends bytes as they stand and gives back all that comes until the server hangs up.
std::string exchange(Server const& server, std::string_view bytes) {
    auto connection = connect(fmt::format("127.0.0.1:{}", server.port()), "", Wait(5min)).take();
    EXPECT_EQ(send(connection.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL), bytes.size());
    // Tells the server that no further request will come. Without it, an HTTP/1.1 connection would
    // stay open for the next one, and the loop below would sit out its wait.
    shutdown(connection.get(), SHUT_WR);
    std::string received;
    for (std::array<char, 4096> piece; wait_ready(connection.get(), POLLIN, Wait(5min));) {
        auto size = recv(connection.get(), piece.data(), piece.size(), 0);
        // 0 is the server's orderly end, a negative size an error such as a reset; what came
        // before is returned either way.
        if (size <= 0) break;
        received.append(piece.data(), size);
    }
    return received;
}

Server hello() {
    // The braces build the server right in the caller's storage, as it can be neither copied nor
    // moved. Port 0 lets the system choose a free one.
    return {*Listener::tcp("127.0.0.1", 0), [](Incoming const& request, Wait const&) -> Answer {
                return {.headers = {{"X", request.target}}, .body = "hello " + request.body};
            }};
}

TEST(Server, AnswersWhatClientsSend) {
    auto server = hello();
    // Both requests go out at once and must be answered in order on one connection. The lengths
    // are those of "hello " (6) and "hello yo" (8).
    EXPECT_THAT(
        exchange(server, "GET /a HTTP/1.1\r\nHost: x\r\n\r\nPOST /b HTTP/1.1\r\nContent-Length: 2\r\n\r\nyo"),
        StartsWith("HTTP/1.1 200 OK\r\nX: /a\r\nContent-Length: 6\r\n\r\nhello "
                   "HTTP/1.1 200 OK\r\nX: /b\r\nContent-Length: 8\r\n\r\nhello yo"));
    // HEAD gets the length that the body would have, but no body, hence the check of the very end.
    EXPECT_THAT(exchange(server, "HEAD / HTTP/1.0\r\n\r\n"),
                EndsWith("Content-Length: 6\r\nConnection: close\r\n\r\n"));
    EXPECT_THAT(
        exchange(server,
                 "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nyo\r\n1\r\nu\r\n0\r\n\r\n"),
        EndsWith("hello you"));
    // A client that leaves without a word gets no answer, not even a 400.
    EXPECT_EQ(exchange(server, ""), "");
    EXPECT_THAT(exchange(server, "\x16\x03\x01 what?\r\n\r\n"), StartsWith("HTTP/1.1 400"));
}

TEST(Server, StopsWithoutWaitingForIdleClients) {
    // `std::make_unique` would need to move the server; `new` builds it in place from the returned
    // value.
    auto server = std::unique_ptr<Server>(new Server(hello()));
    auto idle = connect(fmt::format("127.0.0.1:{}", server->port()), "", Wait(5min));
    ASSERT_TRUE(idle);
    // `idle` is still open here, so this would hang if the destructor waited for the client to
    // leave.
    server.reset();
}

TEST(Server, HoldsEachPeerToItsLimits) {
    TemporaryFolder folder;
    auto const path = (folder.path() / "socket").string();
    // Atomic because the server's accepting thread reads it. A new value holds for connections
    // made after the change.
    std::atomic<Duration> time_limit{1h};
    Server server(
        *Listener::local(path, 0666),
        [](Incoming const& request, Wait const&) -> Answer {
            return {.body = std::to_string(request.peer->uid), .hang_up = request.target == "/rude"};
        },
        [&](std::optional<Peer> const&) {
            return Limits{.largest_body = 4, .connections = 8, .time_limit = time_limit};
        });
    // The umask, often 022, would turn this into 0644 if it were left to apply.
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0666));
    auto post = [&](std::string const& target, std::string body) {
        return send(
            {.method = "POST", .url = "http://localhost" + target, .body = std::move(body), .socket = path},
            Wait(5min));
    };
    // The kernel reports the effective user of the client, which is this very process. Four bytes
    // just fit the limit, five don't.
    EXPECT_EQ(post("/", "1234")->body, std::to_string(geteuid()));
    EXPECT_EQ(post("/", "12345")->status, 400);
    EXPECT_FALSE(post("/rude", ""));

    time_limit = 50ms;
    EXPECT_TRUE(wait_ready(connect("localhost", path, Wait(5min))->get(), POLLIN, Wait(5min)))
        << "silent, so closed";

    // With the short limit still in force, the idle connections below would be closed for their
    // silence and not for their number.
    time_limit = 1h;
    std::vector<Descriptor> idle;
    for (int i = 0; i < 9; ++i) idle.push_back(connect("localhost", path, Wait(5min)).take());
    EXPECT_TRUE(wait_ready(idle.back().get(), POLLIN, Wait(5min))) << "one too many";
    idle.clear();
    // The server may need a moment to notice that the idle clients are gone, and refuses new
    // connections until then.
    for (Wait const wait(10min); !post("/", "");) ASSERT_TRUE(sleep_for(5ms, wait));
}

TEST(Server, ServesLargeRequestsOneAfterTheOther) {
    TemporaryFolder const folder;
    auto const path = (folder.path() / "socket").string();
    std::atomic<int> large = 0, most = 0;
    Server const server(
        *Listener::local(path),
        [&](Incoming const& request, Wait const& wait) -> Answer {
            if (request.body.size() < 1000) return {};
            // `large` counts the handlers that hold a large request right now, `most` keeps its
            // peak.
            most = std::max<int>(most, ++large);
            // Holds the turn long enough for another large request to overlap if the server let
            // it.
            sleep_for(20ms, wait);
            --large;
            return {};
        },
        [](auto&) { return Limits{.largest_parallel_request = 100'000, .time_limit = 10s}; });
    auto const post = [&](std::size_t size) {
        return send({.method = "POST",
                     .url = "http://localhost/",
                     .body = std::string(size, 'x'),
                     .socket = path},
                    Wait(5min))
            .ok();
    };
    {
        // The threads are joined at the end of this block, so `most` is read after the last
        // answer.
        std::vector<std::jthread> clients;
        for (int i = 0; i < 8; ++i) clients.emplace_back([&] { EXPECT_TRUE(post(1'000'000)); });
        // Far below the 100'000 bytes from which requests take turns.
        EXPECT_TRUE(post(10));
    }
    EXPECT_EQ(most, 1);
}

TEST(Server, ClosesTheLongestIdleConnectionForANewOne) {
    Server server(
        *Listener::tcp("127.0.0.1", 0),
        [](Incoming const&, Wait const&) -> Answer { return {.body = "hello"}; },
        [](auto const&) { return Limits{.connections = 3, .replace_idle = true}; });
    auto const address = fmt::format("127.0.0.1:{}", server.port());
    std::vector<Descriptor> idle;
    // These fill the limit of 3, so the request below is a fourth connection and costs the oldest
    // one its place.
    for (int i = 0; i < 3; ++i) idle.push_back(connect(address, "", Wait(5min)).take());
    EXPECT_EQ(exchange(server, "GET / HTTP/1.1\r\n\r\n").substr(0, 12), "HTTP/1.1 200");
    EXPECT_TRUE(wait_ready(idle[0].get(), POLLIN, Wait(5min)));
    // Nothing should arrive here, so this wait runs to its end and is kept short.
    EXPECT_FALSE(wait_ready(idle[1].get(), POLLIN, Wait(10ms)));
}

TEST(Listener, OwnsItsSocketFile) {
    TemporaryFolder folder;
    auto path = (folder.path() / "socket").string();
    struct stat status{};
    {
        auto old = Listener::local(path);
        ASSERT_TRUE(old) << old.failure().full();
        ASSERT_EQ(stat(path.c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, 0600);

        // Takes over the path while the old listener still lives, as when a new process replaces a
        // running one.
        auto successor = Listener::local(path);
        ASSERT_TRUE(successor) << successor.failure().full();
        {
            // Ends the old listener at the inner brace, while its successor goes on.
            auto gone = std::move(*old);
        }
        EXPECT_TRUE(std::filesystem::exists(path)) << "the old listener took its successor's file along";
        EXPECT_TRUE(connect("localhost", path, Wait(5min)));
    }
    EXPECT_FALSE(std::filesystem::exists(path));

    // A file that isn't a socket must neither be replaced nor removed.
    ASSERT_TRUE(save_file_atomically(path, "an ordinary file"));
    EXPECT_FALSE(Listener::local(path));
    EXPECT_TRUE(std::filesystem::exists(path));
}

}  // namespace
}  // namespace tolmo::http
