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
std::string talk(Server const& server, std::string_view bytes) {
    auto connection = connect(fmt::format("127.0.0.1:{}", server.port()), "", Wait(1s)).take();
    EXPECT_EQ(send(connection.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL), bytes.size());
    shutdown(connection.get(), SHUT_WR);
    std::string received;
    for (std::array<char, 4096> piece; wait_ready(connection.get(), POLLIN, Wait(5s));) {
        auto size = recv(connection.get(), piece.data(), piece.size(), 0);
        if (size <= 0) break;
        received.append(piece.data(), size);
    }
    return received;
}

Server hello() {
    return {*Listener::tcp("127.0.0.1", 0), [](Incoming const& request, Wait const&) -> Answer {
                return {.headers = {{"X", request.target}}, .body = "hello " + request.body};
            }};
}

TEST(Server, AnswersWhatClientsSend) {
    auto server = hello();
    EXPECT_THAT(
        talk(server, "GET /a HTTP/1.1\r\nHost: x\r\n\r\nPOST /b HTTP/1.1\r\nContent-Length: 2\r\n\r\nyo"),
        StartsWith("HTTP/1.1 200 OK\r\nX: /a\r\nContent-Length: 6\r\n\r\nhello "
                   "HTTP/1.1 200 OK\r\nX: /b\r\nContent-Length: 8\r\n\r\nhello yo"));
    EXPECT_THAT(talk(server, "HEAD / HTTP/1.0\r\n\r\n"),
                EndsWith("Content-Length: 6\r\nConnection: close\r\n\r\n"));
    EXPECT_THAT(
        talk(server, "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nyo\r\n1\r\nu\r\n0\r\n\r\n"),
        EndsWith("hello you"));
    EXPECT_EQ(talk(server, ""), "");
    EXPECT_THAT(talk(server, "\x16\x03\x01 what?\r\n\r\n"), StartsWith("HTTP/1.1 400"));
}

TEST(Server, StopsWithoutWaitingForIdleClients) {
    auto server = std::unique_ptr<Server>(new Server(hello()));
    auto idle = connect(fmt::format("127.0.0.1:{}", server->port()), "", Wait(1s));
    ASSERT_TRUE(idle);
    auto begin = std::chrono::steady_clock::now();
    server.reset();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 100ms);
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

        auto successor = Listener::local(path);
        ASSERT_TRUE(successor) << successor.failure().full();
        {
            auto gone = std::move(*old);
        }
        EXPECT_TRUE(std::filesystem::exists(path)) << "the old listener took its successor's file along";
        EXPECT_TRUE(connect("localhost", path, Wait(1s)));
    }
    EXPECT_FALSE(std::filesystem::exists(path));

    ASSERT_TRUE(save_file_atomically(path, "somebody's text"));
    EXPECT_FALSE(Listener::local(path));
    EXPECT_TRUE(std::filesystem::exists(path));
}

}  // namespace
}  // namespace tolmo::http
