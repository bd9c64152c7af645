#include "http/websocket.h"

#include <future>

#include <gmock/gmock.h>

#include "base/temporary_folder.h"
#include "http/client.h"
#include "http/server.h"

namespace tolmo::http {
namespace {

using namespace std::chrono_literals;
using Event = WebSocket::Event;

// A server whose connections talk as the test wants.
class WebSocketTest : public testing::Test {
protected:
    WebSocket open(std::function<void(WebSocket&, Wait const&)> talk) {
        server_.reset();
        server_.reset(
            new Server(*Listener::local(path_), [talk](Incoming const& request, Wait const&) -> Answer {
                if (request.target != "/feed?level=info") return {.status = 404};
                return {.status = 426, .talk = talk};
            }));
        auto opened = WebSocket::open("ws://localhost/feed?level=info", path_, Wait(5s));
        if (!opened) throw std::runtime_error(opened.failure().full());
        return opened.take();
    }

    TemporaryFolder folder_;
    std::string const path_ = folder_.path() / "socket";
    std::unique_ptr<Server> server_;
};

Event next(WebSocket& socket) { return socket.next(Wait(5s)); }

TEST_F(WebSocketTest, CarriesMessagesOfAnySizeBothWays) {
    auto socket = open([](WebSocket& peer, Wait const& wait) {
        for (auto event = peer.next(wait); event.kind == Event::message; event = peer.next(wait))
            ASSERT_TRUE(peer.send(event.text + "!", wait));
    });
    for (std::size_t size : {0, 1, 125, 126, 65'535, 65'536, 20 << 20}) {
        std::string const text(size, 'x');
        ASSERT_TRUE(socket.send(text, Wait(5s)));
        auto event = next(socket);
        ASSERT_EQ(event.kind, Event::message) << event.text;
        ASSERT_EQ(event.text.size(), size + 1);
    }
}

TEST_F(WebSocketTest, GoesOnAfterAnEndedWait) {
    auto socket = open([](WebSocket& peer, Wait const& wait) {
        ASSERT_EQ(peer.next(Wait(wait, 20ms)).kind, Event::waiting);
        ASSERT_EQ(peer.next(wait).text, "go on");
        if (peer.send("done", wait)) peer.next(wait);
    });
    auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(socket.next(Wait(50ms)).kind, Event::waiting);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 100ms);
    ASSERT_TRUE(socket.send("go on", Wait(5s)));
    EXPECT_EQ(next(socket).text, "done");
}

TEST_F(WebSocketTest, TellsTheWaysToEndApart) {
    std::promise<Event::Kind> seen;
    auto listen = [&](WebSocket& peer, Wait const& wait) { seen.set_value(peer.next(wait).kind); };
    {
        auto socket = open(listen);
        socket.send_close(1000, "Disconnected by client");
        socket.send_close(1000, "once more");
        EXPECT_EQ(next(socket).kind, Event::closed);
        EXPECT_EQ(next(socket).kind, Event::ended);
        socket.send_close(1000, "too late");
        EXPECT_EQ(next(socket).kind, Event::ended);
        EXPECT_EQ(seen.get_future().get(), Event::closed);
    }
    {
        auto socket = open([](WebSocket& peer, Wait const& wait) {
            peer.send_close(1001, "");
            peer.next(wait);
        });
        EXPECT_EQ(next(socket).kind, Event::closed);
    }
    {
        auto socket = open([](WebSocket& peer, Wait const&) { peer.shutdown(); });
        auto event = next(socket);
        EXPECT_EQ(event.kind, Event::failed);
        EXPECT_NE(event.text, "");
    }
    {
        auto socket = open([](WebSocket& peer, Wait const& wait) { peer.next(wait); });
        auto cut = std::async(std::launch::async, [&] { socket.shutdown(); });
        EXPECT_EQ(next(socket).kind, Event::ended);
    }
    auto refused = WebSocket::open("ws://localhost/elsewhere", path_, Wait(5s));
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.failure().message(), "HTTP error: 404 Not Found");
    auto absent = WebSocket::open("ws://localhost/", "/tmp/nobody.sock", Wait(5s));
    EXPECT_EQ(absent.failure().find<NoReply>()->reason, NoReply::Reason::refused);
}

// Both ends say good-bye, again and again, while messages are under way and a third thread cuts the line.
TEST_F(WebSocketTest, SurvivesEndsThatMeet) {
    for (int round = 0; round < 200; ++round) {
        auto socket = open([round](WebSocket& peer, Wait const& wait) {
            for (int sent = 0; sent < round % 7; ++sent)
                if (!peer.send(std::string(1000 * round, 'x'), wait)) return;
            if (round % 3 != 0) peer.send_close(1000, "");
            while (peer.next(wait).kind <= Event::bytes) continue;
        });
        auto closing = std::async(std::launch::async, [&] {
            socket.send_close(1000, "");
            socket.send_close(1000, "");
            if (round % 5 == 0) socket.shutdown();
        });
        auto event = next(socket);
        while (event.kind == Event::message) event = next(socket);
        EXPECT_THAT(event.kind, testing::AnyOf(Event::closed, Event::ended)) << event.text;
    }
}

}  // namespace
}  // namespace tolmo::http
