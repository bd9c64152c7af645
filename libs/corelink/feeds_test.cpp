/*
 * Runs Feeds against a small server on a local socket, whose side of each WebSocket is a `talk`
 * function given by the test. SlowPage stands at the other end and holds every message until the
 * test takes it, which makes a busy page reproducible. `talk` runs apart from the test's own
 * thread, so the two meet through promises, latches and semaphores. Those are declared before
 * `core`, so that the server is destroyed while they still exist.
 */
#include "corelink/feeds.h"

#include <future>
#include <latch>
#include <semaphore>

#include <gmock/gmock.h>
#include <poll.h>

#include "http/server.h"
#include "tests/support/log_capture.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::corelink {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using Event = http::WebSocket::Event;

// A page that takes messages only when the test does.
class SlowPage : public Page {
public:
    // Only queues the message. As `taken` isn't called here, the feed regards the page as busy
    // until take() is called.
    void deliver(std::uint64_t, std::string json, std::move_only_function<void(bool)> taken) override {
        std::lock_guard guard(mutex_);
        waiting_.emplace_back(std::move(json), std::move(taken));
        changed_.notify_all();
    }

    std::string take() {
        std::unique_lock lock(mutex_);
        // Gives up with a text that no test expects, so a lost message fails the comparison
        // instead of blocking forever.
        if (!wait_until(changed_, lock, Wait(5min), [&] { return !waiting_.empty(); })) return "nothing came";
        auto [json, taken] = std::move(waiting_.front());
        waiting_.pop_front();
        // Tells the sender that there is room again, which lets a waiting feed fetch its next
        // message.
        taken(true);
        return json;
    }
    std::size_t waiting() {
        std::lock_guard guard(mutex_);
        return waiting_.size();
    }

private:
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<std::pair<std::string, std::move_only_function<void(bool)>>> waiting_;
};

class FeedsTest : public testing::Test {
protected:
    using Talk = std::function<void(http::WebSocket&, Wait const&)>;

    // A core whose feeds run `talk`. Destroy it before anything that `talk` captures.
    http::Server serve(Talk talk) {
        // The listener exists before this returns, so a test can open a feed right away.
        return {http::Listener::local(socket_).take(),
                [talk = std::move(talk)](http::Incoming const&, Wait const&) {
                    return http::Answer{.on_websocket = talk};
                }};
    }
    // Gives the id or the error's message in one string, so tests can compare either.
    std::string open(std::string_view command, Mapping const& arguments = {}) {
        auto id = feeds.open(endpoint(command), arguments, Channel(page, 7), Wait(5min));
        return id ? *id : id.failure().message();
    }
    // Whether the feed has gone, or goes soon.
    bool ends(std::string const& id) {
        // Tries for about five seconds, 500 times 10 ms. Each try that still finds the feed sends
        // it a close frame, so this also asks the feed to end and doesn't merely watch it.
        for (int i = 0; i < 500; ++i, std::this_thread::sleep_for(10ms))
            if (!feeds.ws_disconnect(id, {}, Wait())) return true;
        return false;
    }

    TemporaryFolder folder_;
    std::string const socket_ = folder_.path() / "core.sock";
    ThreadPool pool_{"test"};
    Mihomo core_{{.protocol = Protocol::LocalSocket, .socket_path = socket_}};

    std::shared_ptr<SlowPage> page = std::make_shared<SlowPage>();
    // Declared last and so destroyed first: its tasks use the page, the core and the pool above.
    Feeds feeds{core_, pool_};
};

TEST_F(FeedsTest, FetchAMessageOnlyOnceThePageHasTakenTheLast) {
    std::atomic<int> sent = 0;
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        // Larger than the socket buffers.
        std::string message(1 << 20, 'x');
        // The quotes make it a JSON string, which reaches the page unchanged and with its full
        // size.
        message.front() = message.back() = '"';
        while (peer.send(message, wait)) ++sent;
    });
    auto id = open("ws_connections");
    // A UUID has 36 characters; an error message would show up here.
    ASSERT_EQ(id.size(), 36u) << id;
    for (int i = 0; i < 3; ++i) EXPECT_EQ(page->take().size(), 1u << 20);
    // Gives a feed that reads ahead the time to betray itself.
    std::this_thread::sleep_for(50ms);
    EXPECT_LE(page->waiting(), 1u);
    // Three messages were taken and one may wait at the page; the rest is leeway for what the
    // socket holds or is being read.
    EXPECT_LE(sent, 6);
    feeds.clear_all_ws_connections();
}

TEST_F(FeedsTest, SayWhereASlowPageMissesLogLines) {
    // `go_on` keeps the last line back until the test has emptied the page, so that it isn't
    // dropped too.
    std::promise<void> all_sent, go_on;
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        auto const line = fmt::format(R"({{"type":"info","payload":"{}"}})", std::string(1000, 'x'));
        for (int i = 0; i < 3000; ++i) EXPECT_TRUE(peer.send(line, wait));
        all_sent.set_value();
        go_on.get_future().wait();
        // The test may end before this returns.
        (void)peer.send(R"({"type":"info","payload":"later"})", wait);
        peer.next(wait);
    });
    open("ws_logs", {{"level", "info"}});
    all_sent.get_future().wait();  // so the feed has read all but what the socket holds
    // Each line has 1028 bytes, so 1021 of them pass the limit of 1 << 20 and the notice follows:
    // about 1022 messages, though 3000 lines were sent.
    auto const waiting = page->waiting();
    EXPECT_GT(waiting, 1000u);
    EXPECT_LT(waiting, 1100u);
    // Starts at 1 to leave the last waiting message, which is the notice.
    for (std::size_t i = 1; i < waiting; ++i) EXPECT_THAT(page->take(), HasSubstr("xxx"));
    EXPECT_THAT(page->take(), HasSubstr("missing"));
    go_on.set_value();
    // The rest from the socket may have come while the page took the others.
    auto message = page->take();
    while (message.contains("xxx") || message.contains("missing")) message = page->take();
    EXPECT_THAT(message, HasSubstr("later"));
}

TEST_F(FeedsTest, TellThePageWhenTheyBreak) {
    std::promise<void> go_on;
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        // The first is a record written as an array, whose only element is the list of two
        // connections. The second isn't JSON and arrives as a string.
        for (auto text : {"[[1,2]]", "plain"}) EXPECT_TRUE(peer.send(text, wait));
        // Keeps the connection up until the log is being captured. Returning without a close frame
        // then breaks it.
        go_on.get_future().wait();
    });
    auto id = open("ws_connections_count");
    EXPECT_EQ(page->take(), R"({"count":2})");
    EXPECT_EQ(page->take(), R"("plain")");
    LogCapture log;
    go_on.set_value();
    EXPECT_THAT(page->take(), testing::StartsWith(R"("Websocket error: )"));
    EXPECT_TRUE(ends(id));
    EXPECT_THAT(log.lines(), testing::Contains(testing::StartsWith("WARN websocket error: ")));
}

TEST_F(FeedsTest, EndSilentlyOnTheCoresCloseFrame) {
    auto core = serve([](http::WebSocket& peer, Wait const& wait) {
        peer.send_close(1000, "");
        // Waits for the feed's answer, so that the core doesn't hang up right after its own frame.
        peer.next(wait);
    });
    EXPECT_TRUE(ends(open("ws_traffic")));
    EXPECT_EQ(page->waiting(), 0u);
}

TEST_F(FeedsTest, EndWhenTheCoreAnswersOurCloseFrame) {
    std::promise<Event::Kind> heard;
    auto core =
        serve([&](http::WebSocket& peer, Wait const& wait) { heard.set_value(peer.next(wait).kind); });
    auto id = open("ws_memory");
    // Begins before the disconnect, or the line about the end could be missed.
    LogCapture log;
    EXPECT_TRUE(feeds.ws_disconnect(id, {}, Wait()));
    EXPECT_EQ(heard.get_future().get(), Event::closed);
    EXPECT_TRUE(ends(id));
    EXPECT_THAT(log.lines(), testing::Contains(fmt::format("DEBUG connection [{}] closed", id)));
    // Once the feed has erased itself, its id is unknown.
    EXPECT_EQ(feeds.ws_disconnect(id, {}, Wait()).failure().message(),
              "Connection not found for the given id: " + id);
}

TEST_F(FeedsTest, EndSilentlyIfTheCoreHangsUpOnOurCloseFrame) {
    auto core = serve([](http::WebSocket& peer, Wait const&) {
        // Waits until the close frame has arrived but leaves it unread, so the core hangs up
        // without an answer. The frame comes from ends().
        pollfd frame{peer.descriptor(), POLLIN, 0};
        EXPECT_EQ(poll(&frame, 1, 5000), 1);
    });
    auto id = open("ws_memory");
    LogCapture log;
    EXPECT_TRUE(ends(id));
    EXPECT_EQ(page->waiting(), 0u);
    EXPECT_THAT(log.lines(), testing::Contains(fmt::format("DEBUG connection [{}] stream ended", id)));
}

TEST_F(FeedsTest, SendTheCloseFrameEvenIfForcedAtOnce) {
    std::counting_semaphore<> heard(0);
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        // The code tells a received close frame from a connection that merely broke.
        if (peer.next(wait).code == 1000) heard.release();
    });
    // With 0 ms the cancellation follows right behind the frame; many rounds make it likelier that
    // a lost frame shows.
    for (int round = 0; round < 50; ++round) {
        ASSERT_TRUE(feeds.ws_disconnect(open("ws_memory"), 0ms, Wait()));
        ASSERT_TRUE(heard.try_acquire_for(5min)) << round;
    }
}

TEST_F(FeedsTest, EndByForceIfTheCoreIgnoresOurCloseFrame) {
    std::latch done(1);
    // Neither reads nor answers, so only force can end the feed. The latch is released at the end
    // to let the server finish.
    auto core = serve([&](http::WebSocket&, Wait const&) { done.wait(); });
    auto id = open("ws_memory");
    auto begin = std::chrono::steady_clock::now();
    EXPECT_TRUE(feeds.ws_disconnect(id, 60ms, Wait()));
    EXPECT_GE(std::chrono::steady_clock::now() - begin, 60ms);
    EXPECT_TRUE(ends(id));
    done.count_down();
}

TEST_F(FeedsTest, EndAtOnceThoughTheCoreHangs) {
    std::latch wakes(1);
    std::counting_semaphore<> broken(0);
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        wakes.wait();
        if (peer.next(wait).kind == Event::failed) broken.release();
    });
    std::vector<std::string> ids;
    // The same command twice gives two feeds with ids of their own.
    for (auto command : {"ws_memory", "ws_traffic", "ws_connections", "ws_connections"})
        ids.push_back(open(command));
    feeds.clear_all_ws_connections();
    // The ids are unknown at once, though the core hasn't yet noticed anything.
    for (auto const& id : ids) EXPECT_FALSE(feeds.ws_disconnect(id, {}, Wait()));
    wakes.count_down();
    // Each of the four connections was broken off without a close frame, so the core's read fails
    // instead of reporting a close.
    for (auto const& id : ids) EXPECT_TRUE(broken.try_acquire_for(5min)) << id;
}

TEST_F(FeedsTest, EndWithThePage) {
    std::counting_semaphore<> broken(0);
    auto core = serve([&](http::WebSocket& peer, Wait const& wait) {
        if (peer.next(wait).kind == Event::failed) broken.release();
    });
    auto id = open("ws_traffic");
    page->end();
    EXPECT_TRUE(broken.try_acquire_for(5min));
    EXPECT_TRUE(ends(id));
    // With a page that has ended, opening fails without waiting for the five minutes.
    EXPECT_FALSE(feeds.open(endpoint("ws_traffic"), {}, Channel(page, 7), Wait(5min)));
}

TEST_F(FeedsTest, SayWhyTheyCantBeOpened) {
    // Nothing has created the socket file yet, so the system error is part of the text.
    EXPECT_EQ(open("ws_traffic"),
              fmt::format("Failed Response, Failed to connect to named pipe: {}, No such file or directory",
                          socket_));
    // Now the core answers but refuses the upgrade, which is worded as an HTTP error without the
    // socket's path.
    http::Server core(http::Listener::local(socket_).take(),
                      [](http::Incoming const&, Wait const&) { return http::Answer{.status = 401}; });
    EXPECT_EQ(open("ws_traffic"), "Websocket error: HTTP error: 401 Unauthorized");
}

TEST(FeedAddress, HoldsTheSecretOnlyOverTheNetwork) {
    MihomoConfig config{.secret = "a b&"};
    // Both leading slashes go, and the token is placed before the query's own parameters.
    EXPECT_EQ(*build_ws_url(config, "//logs?level=debug"),
              "ws://127.0.0.1:9090/logs?token=a%20b%26&level=debug");
    config.protocol = Protocol::LocalSocket;
    // Over the local socket the secret is left out and the query keeps its "?".
    EXPECT_EQ(*build_ws_url(config, "/logs?level=debug"), "ws://localhost/logs?level=debug");
    EXPECT_EQ(*build_ws_url({}, "/traffic"), "ws://127.0.0.1:9090/traffic?token=");
    // An absent host is an error, whereas an absent port would become 9090.
    EXPECT_EQ(build_ws_url({.host = {}}, "/traffic").failure().message(), "Missing external_host parameter");
}

}  // namespace
}  // namespace tolmo::corelink
