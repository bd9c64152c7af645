/*
 * Tests the driver from outside, through real pipes, with Echo as the program behind it. start()
 * runs the driver and its event loop on a second thread and returns once Echo is set up. The tests
 * then write request lines and compare the lines that come back, in order. Closing the input makes
 * the driver quit, which ends the loop and yields the exit code.
 */
#include "shell/headless/driver.h"

#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// A program that gives calls back as it got them.
struct Echo : ShellEvents {
    explicit Echo(Shell& shell) : shell(shell) {}

    void on_ready() override {
        if (with_window) shell.create_window({.label = "main"}).take();
        shell.started();
    }
    // "keep" stores the call with its answer still open. "close" destroys the window and then goes
    // on to the last line, so it is answered like an echo.
    void on_call(PageCall call) override {
        if (call.command == "keep") return kept.push_back(std::move(call));
        if (call.command == "refuse") return call.answer.reject({R"({"detail":"no"})"});
        if (call.command == "close") shell.window("main")->destroy();
        if (call.command == "url") return call.answer.resolve({"\"" + call.url + " " + call.window + "\""});
        call.answer.resolve(call.arguments);
    }
    bool on_exit_wanted(std::optional<int> code) override { return code.has_value(); }
    void on_quit(std::move_only_function<void()> refused) override {
        // Drops the calls still held, and their open answers, before the program exits.
        kept.clear();
        quits ? shell.exit(0) : refused();
    }

    Shell& shell;
    bool with_window = true;
    bool quits = true;
    std::vector<PageCall> kept;
};

// The driver on a thread of its own, with pipes for its input and output.
class DriverTest : public ::testing::Test {
protected:
    void start(std::function<void(Echo&)> set_up = [](Echo&) {}) {
        int in[2], out[2];
        // The single | makes both calls run, and the result is 0 only if both succeeded.
        ASSERT_EQ(pipe(in) | pipe(out), 0);
        input_ = in[1];
        output_ = fdopen(out[0], "r");
        std::promise<void> is_set_up;
        program_ = std::thread([this, &is_set_up, set_up, in = in[0], out = out[1]] {
            {
                // The inner scope destroys the driver before its descriptors are closed, since it
                // needs them open for as long as it lives.
                Driver driver(in, out);
                Echo echo(driver.shell());
                set_up(echo);
                is_set_up.set_value();
                exit_code_ = driver.shell().run(echo);
            }
            ::close(in);
            ::close(out);
        });
        // The thread refers to the promise on this stack frame, so start() must not return before
        // it is set.
        is_set_up.get_future().get();
    }
    void send(std::string line) {
        line += '\n';
        ASSERT_EQ(write(input_, line.data(), line.size()), static_cast<ssize_t>(line.size()));
    }
    std::string receive() {
        char* line = nullptr;
        std::size_t room = 0;
        // The size includes the line feed, which is cut off. At the end of the output getline
        // gives -1, and the result is an empty text.
        auto size = getline(&line, &room, output_);
        std::string text(line, size > 0 ? size - 1 : 0);
        free(line);
        return text;
    }
    std::string ask(std::string line) {
        send(std::move(line));
        return receive();
    }
    // The program's thread writes exit_code_, so it is read only after the join.
    int end() {
        ::close(std::exchange(input_, -1));
        program_.join();
        return exit_code_;
    }
    void TearDown() override {
        // A test may have called end() itself, after which there is no thread left to join.
        if (program_.joinable()) end();
        fclose(output_);
    }

private:
    int input_ = -1;
    FILE* output_ = nullptr;
    int exit_code_ = -1;
    std::thread program_;
};

TEST_F(DriverTest, AnswersEveryLineThatHasAnId) {
    start();
    struct {
        char const *request, *answer;
    } const cases[] = {
        {R"({"id":1,"cmd":"echo","args":{"b":[1,2.5],"a":"é"}})", R"({"id":1,"ok":{"b":[1,2.5],"a":"é"}})"},
        {R"({"id":"x","cmd":"echo","unknown":true})", R"({"id":"x","ok":{}})"},
        {R"({"id":3,"cmd":"refuse"})", R"({"id":3,"err":{"detail":"no"}})"},
        {R"({"id":4,"cmd":"echo","bytes":"AAEC/w=="})", R"({"id":4,"ok":null,"bytes":"AAEC/w=="})"},
        {R"({"id":5,"cmd":"url"})", R"({"id":5,"ok":"tolmo://localhost/ main"})"},
        {R"({"id":6,"cmd":"url","window":"other","origin":"https://example.com"})",
         R"({"id":6,"ok":"https://example.com other"})"},
        {R"({"id":7,"shell":"started"})", R"({"id":7,"ok":null})"},
        {R"({"id":8,"shell":"dance"})", R"({"id":8,"err":"unknown request \"dance\""})"},
        {R"({"id":9})", R"({"id":9,"err":"a request has a text \"cmd\" or \"shell\""})"},
    };
    // An answer to this line would be the first thing the loop below receives, and would fail its
    // first case.
    send(R"({"cmd":"echo"})");  // no id, no answer
    for (auto const& [request, answer] : cases) EXPECT_EQ(ask(request), answer);
    EXPECT_THAT(ask("nonsense"), ::testing::StartsWith(R"({"err":)"));
    EXPECT_EQ(end(), 0);
}

TEST_F(DriverTest, AnswersWhatWasAskedBeforeTheEndOfItsInput) {
    start();
    send(R"({"id":1,"cmd":"echo"})");
    EXPECT_EQ(end(), 0);
    // The answer can still be read although the program has gone: a pipe keeps what was written
    // until it is read.
    EXPECT_EQ(receive(), R"({"id":1,"ok":{}})");
}

TEST_F(DriverTest, EndsWithOneWhenTheProgramRefusesToQuit) {
    start([](Echo& echo) { echo.quits = false; });
    // The end of the input makes the driver ask to quit, Echo calls refused(), and run() then
    // returns 1 instead of 0.
    EXPECT_EQ(end(), 1);
}

TEST_F(DriverTest, WithoutAWindowCallsFailAndEventsAreLost) {
    start([](Echo& echo) { echo.with_window = false; });
    EXPECT_EQ(ask(R"({"id":1,"cmd":"echo"})"), R"({"id":1,"err":"there is no main window"})");
}

TEST_F(DriverTest, ASlowReaderHoldsUpOnlyChannels) {
    std::promise<Echo*> started;
    start([&](Echo& echo) { started.set_value(&echo); });
    auto* echo = started.get_future().get();
    send(R"({"cmd":"keep"})");
    // This was sent after "keep", so its answer shows that the kept call has arrived and `kept` is
    // not empty.
    ASSERT_EQ(ask(R"({"id":1,"shell":"started"})"), R"({"id":1,"ok":null})");
    // `kept` belongs to the program's thread, so the page is fetched there through ask().
    Channel channel(*echo->shell.ask([&] { return echo->kept.back().page; }), 7);

    // A run of 1,048,576 digits is one valid JSON number, so it can serve as the payload
    // unchanged.
    std::string const large(1 << 20, '1');
    echo->shell.emit("tolmo://large", large);  // more than the pipe holds
    // The large event blocks the output, so the send gives up after 20 ms. Its message stays in
    // the queue all the same and arrives below, right after the event.
    EXPECT_FALSE(channel.send("1", Wait(20ms)));
    EXPECT_EQ(receive(), fmt::format(R"({{"event":"tolmo://large","payload":{}}})", large));
    EXPECT_EQ(receive(), R"({"channel":7,"message":1})");
    // The line break inside the JSON arrives as a space, because one message must stay on one
    // line.
    EXPECT_TRUE(channel.send("[1,\n2]", Wait()));
    EXPECT_EQ(receive(), R"({"channel":7,"message":[1, 2]})");

    // With the window go its channels and events.
    EXPECT_EQ(ask(R"({"id":2,"cmd":"close"})"), R"({"id":2,"ok":{}})");
    // Wait() sets no limit, so this also checks that a send to a closed page fails instead of
    // waiting forever.
    EXPECT_FALSE(channel.send("3", Wait()));
    echo->shell.emit("tolmo://lost", "1");
    // Receiving this answer next shows that the event before it was never written.
    EXPECT_EQ(ask(R"({"id":3,"cmd":"echo"})"), R"({"id":3,"err":"there is no main window"})");
}

}  // namespace
}  // namespace tolmo
