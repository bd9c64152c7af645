#include "http/websocket.h"

#include <future>

#include <gmock/gmock.h>
#include <sys/socket.h>

#include "http/client.h"
#include "http/server.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::http {
namespace {

using namespace std::chrono_literals;
using Event = WebSocket::Event;

// A server whose connections run what the test gives.
class WebSocketTest : public testing::Test {
protected:
    WebSocket open(std::function<void(WebSocket&, Wait const&)> on_websocket) {
        server_.reset();
        server_.reset(new Server(*Listener::local(path_),
                                 [on_websocket](Incoming const& request, Wait const&) -> Answer {
                                     if (request.target != "/feed?level=info") return {.status = 404};
                                     return {.status = 426, .on_websocket = on_websocket};
                                 }));
        auto opened = WebSocket::open("ws://localhost/feed?level=info", path_, Wait(5min));
        if (!opened) throw std::runtime_error(opened.failure().full());
        return opened.take();
    }

    TemporaryFolder folder_;
    std::string const path_ = folder_.path() / "socket";
    std::unique_ptr<Server> server_;
};

Event next(WebSocket& socket) { return socket.next(Wait(5min)); }

TEST_F(WebSocketTest, CarriesMessagesOfAnySizeBothWays) {
    auto socket = open([](WebSocket& peer, Wait const& wait) {
        for (auto event = peer.next(wait); event.kind == Event::message; event = peer.next(wait))
            (void)peer.send(event.text + "!", wait);  // the last may be cancelled once it has arrived
    });
    for (std::size_t size : {0, 1, 125, 126, 65'535, 65'536, 20 << 20}) {
        std::string const text(size, 'x');
        ASSERT_TRUE(socket.send(text, Wait(5min)));
        auto event = next(socket);
        ASSERT_EQ(event.kind, Event::message) << event.text;
        ASSERT_EQ(event.text.size(), size + 1);
    }
}

TEST_F(WebSocketTest, GoesOnAfterAnEndedWait) {
    std::promise<void> has_waited;
    auto socket = open([&](WebSocket& peer, Wait const& wait) {
        EXPECT_EQ(peer.next(Wait(wait, 20ms)).kind, Event::waiting);
        has_waited.set_value();
        ASSERT_EQ(peer.next(wait).text, "go on");
        if (peer.send("done", wait)) peer.next(wait);
    });
    EXPECT_EQ(socket.next(Wait(20ms)).kind, Event::waiting);
    has_waited.get_future().wait();
    ASSERT_TRUE(socket.send("go on", Wait(5min)));
    EXPECT_EQ(next(socket).text, "done");
}

TEST_F(WebSocketTest, TellsTheWaysToEndApart) {
    std::promise<Event::Kind> seen;
    auto socket = open([&](WebSocket& peer, Wait const& wait) { seen.set_value(peer.next(wait).kind); });
    socket.send_close(1000, "Disconnected by client");
    socket.send_close(1000, "once more");
    EXPECT_EQ(next(socket).kind, Event::closed);
    socket.send_close(1000, "too late");
    EXPECT_EQ(next(socket).kind, Event::closed);
    EXPECT_EQ(seen.get_future().get(), Event::closed);

    auto broken = open([](WebSocket&, Wait const&) {});
    auto event = next(broken);
    EXPECT_EQ(event.kind, Event::failed);
    EXPECT_NE(event.text, "");

    auto refused = WebSocket::open("ws://localhost/elsewhere", path_, Wait(5min));
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.failure().message(), "HTTP error: 404 Not Found");
    auto absent = WebSocket::open("ws://localhost/", "/tmp/missing.sock", Wait(5min));
    EXPECT_EQ(absent.failure().find<NoReply>()->reason, NoReply::Reason::refused);
}

TEST(WebSocketPeer, EndsAConnectionInWhateverWay) {
    using namespace std::string_literals;
    struct Case {
        std::string sent;
        bool hangs_up;
        Event::Kind seen;
    };
    auto const close_frame = "\x88\x82\0\0\0\0\x03\xe8"s, not_utf8 = "\x81\x81\0\0\0\0\xff"s;
    for (auto const& [sent, hangs_up, seen] : std::vector<Case>{{close_frame, true, Event::closed},
                                                                {close_frame, false, Event::closed},
                                                                {not_utf8, false, Event::failed},
                                                                {"", true, Event::failed}}) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        Descriptor peer(ends[1]);
        Incoming const request{.method = "GET",
                               .target = "/",
                               .headers = {{"Host", "localhost"},
                                           {"Connection", "Upgrade"},
                                           {"Upgrade", "websocket"},
                                           {"Sec-WebSocket-Version", "13"},
                                           {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}}};
        auto socket = WebSocket::accept(Descriptor(ends[0]), request, Wait(5min)).take();
        ASSERT_EQ(::send(peer.get(), sent.data(), sent.size(), 0), sent.size());
        if (hangs_up) peer.close();
        auto event = next(socket);
        EXPECT_EQ(event.kind, seen) << event.text;
        EXPECT_EQ(event.code, seen == Event::closed ? 1000 : 0);
    }
}

// Both ends close at the same time, while messages are under way.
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
        });
        auto event = next(socket);
        while (event.kind == Event::message) event = next(socket);
        EXPECT_EQ(event.kind, Event::closed) << event.text;
    }
}

}  // namespace
}  // namespace tolmo::http
