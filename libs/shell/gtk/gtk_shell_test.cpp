/*
 * Drives a real GtkShell with pages served from memory. A test registers handlers in commands_ and
 * gives a script to run(), which opens the shell and blocks in its event loop. on_ready creates
 * the window, file() serves the script, and the page's calls arrive in on_call, which picks the
 * handler by name. The call "done" stores its argument and ends the loop, so results are compared
 * after the shell has gone.
 */
#include "shell/gtk/gtk_shell.h"

#include <gdk/gdkx.h>
#include <gmock/gmock.h>
#include <gtk/gtk.h>

#include "data/json.h"
#include "tests/support/process_usage.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// As JSON.
std::string long_text(std::size_t size) { return fmt::format("\"{:x>{}}\"", "", size); }

// Shows a page that consists of the given script, and lives until that calls "done".
class PageTest : public testing::Test, ShellEvents {
protected:
    Value run(std::string script) {
        script_ = std::move(script);
        auto shell = GtkShell::open({.name = "test",
                                     .files = [this](auto path) { return file(path); },
                                     .page_data = testing::TempDir(),
                                     .page_cache = testing::TempDir(),
                                     .languages = {"de-CH"}});
        EXPECT_TRUE(shell.ok()) << shell.failure().full();
        shell_ = std::move(*shell);
        {
            // The callback uses shell_, so the timer's scope closes before the shell is destroyed.
            // A script that hangs is ended with code 1, which fails the comparison with 0.
            Timer limit(Clock::now() + 60s, [this] { shell_->exit(1); });
            EXPECT_EQ(shell_->run(*this), 0) << "the page didn't finish in time";
        }
        shell_.reset();
        return done_;
    }

    std::unique_ptr<GtkShell> shell_;
    // By command name. A handler may move the answer out of the call and resolve it later, from
    // another thread too.
    std::map<std::string, std::function<void(PageCall&)>> commands_;
    std::vector<std::string> calls_;
    std::function<void(Window&)> on_failure_;
    // Runs before a file is looked up, so a test can interfere while the page loads.
    std::function<void()> on_request_ = [] {};

private:
    std::optional<PageFile> file(std::string_view path) {
        on_request_();
        if (path == "/page.js") return PageFile{"text/javascript", script_};
        if (path == "/frame") return PageFile{"text/html", ""};
        if (path != "/") return std::nullopt;
        return PageFile{
            "text/html",
            R"(<!doctype html><title>A page</title><script type="module" src="/page.js"></script>)"};
    }

    void on_ready() override {
        // The early script belongs to this window alone, so a page can tell by window.early
        // whether it is in "main".
        ASSERT_TRUE(
            shell_->create_window({.label = "main", .size = {600, 400}, .script = "window.early = true"})
                .ok());
    }

    void on_call(PageCall call) override {
        calls_.push_back(call.command);
        if (call.command == "done") {
            done_ = *read_json(call.arguments.data);
            call.answer.resolve({});
            shell_->exit(0);
        } else if (commands_.contains(call.command)) {
            commands_[call.command](call);
        } else {
            call.answer.reject({R"({"detail":"no such command"})"});
        }
    }

    void on_page_failed(Window& window) override { on_failure_(window); }

    std::string script_;
    Value done_;
};

TEST_F(PageTest, CallsTheProgramAndGetsItsAnswersAsTheyAre) {
    // Holds what could break on the way through scripts and C strings: characters beyond 16 bits,
    // an escaped zero, a quote and a closing script tag.
    std::string const names = "\"🇭🇰 香港 \\u0000 \\\" </script>\"";
    commands_["echo"] = [](PageCall& call) { call.answer.resolve(std::move(call.arguments)); };
    // 3 << 20 is 3145728 characters, above LivePage's limit of 1 << 20, so this answer reaches the
    // page as a file that it fetches. Bytes take that way at any size.
    commands_["large"] = [](PageCall& call) { call.answer.resolve({long_text(3 << 20)}); };
    // The length is given because the first byte is zero, at which a plain literal would end.
    commands_["bytes"] = [](PageCall& call) { call.answer.resolve({std::string("\0\xff", 2), true}); };
    auto said = run(R"(
        const { call } = window.__TOLMO_SHELL__;
        const failure = await call("missing", {}).catch((reason) => reason);
        done({
            early: window.early,
            language: navigator.language,
            echo: await call("echo", {name: )" +
                    names + R"(}),
            large: (await call("large", {})).length,
            sent: [...await call("echo", new Uint8Array([0, 200, 10]))],
            received: [...await call("bytes", {})],
            failure,
        });
        function done(said) { return call("done", said); })");
    EXPECT_EQ(
        write_json(said),
        R"({"early":true,"language":"de-CH","echo":{"name":)" + names +
            R"(},"large":3145728,"sent":[0,200,10],"received":[0,255],"failure":{"detail":"no such command"}})");
}

TEST_F(PageTest, HearsEventsAndChannelMessagesInTheirOrder) {
    // Declared outside the handler, so the thread is joined only when the test ends, not inside
    // the event loop that has to deliver its messages.
    std::jthread sender;
    commands_["listen"] = [&](PageCall& call) {
        shell_->emit("greeting", R"("hello")");
        // Events emitted while this mark lives carry the id of the call, here the 5 that the page
        // passes to call(). The greeting before it has no "call" field.
        CallInProgress const marked(call);
        shell_->emit("greeting", R"("again")");
        call.answer.resolve({});
        auto channel = *Channel::from(call.page, "__CHANNEL__:7");
        sender = std::jthread([=] {
            for (int i = 0; i < 3; ++i) channel.send(std::to_string(i), Wait(5min));
        });
    };
    // The page starts to hear only after the answer, and LivePage sends waiting events before an
    // answer. So both greetings are there first and have to be kept until hear() is called.
    auto heard = run(R"(
        const { call, hear } = window.__TOLMO_SHELL__;
        const heard = [];
        await call("listen", {}, 5);
        hear((messages) => {
            heard.push(...messages);
            if (heard.length === 5) call("done", heard);
        });)");
    EXPECT_EQ(write_json(heard),
              R"([{"event":"greeting","payload":"hello"},{"event":"greeting","payload":"again","call":5},)"
              R"({"channel":7,"message":0},{"channel":7,"message":1},{"channel":7,"message":2}])");
}

TEST_F(PageTest, KeepsNoMessageThatThePageHasTaken) {
    std::jthread sender;
    double grown_mib = 0;
    commands_["listen"] = [&](PageCall& call) {
        auto channel = *Channel::from(call.page, "__CHANNEL__:7");
        sender = std::jthread([&, channel, answer = std::move(call.answer)]() mutable {
            // With its quotes and wrapping, one message exceeds LivePage's room of 1 << 18 bytes,
            // so it is reported as taken only when the page is done with its batch.
            auto const message = long_text(1 << 18);
            auto send = [&](int count) {
                while (count-- > 0) EXPECT_TRUE(channel.send(message, Wait(5min)));
                return usage_of(getpid()).resident_mib;
            };
            // The first 20 messages let buffers reach their usual size. The next 100, of 256 KiB
            // each, make 25 MiB, which would show in the difference if they were kept.
            auto const before = send(20);
            grown_mib = send(100) - before;
            // Resolved after the measurement, since the page's "done" follows this answer and ends
            // the shell.
            answer.resolve({});
        });
    };
    run(R"(
        const { call, hear } = window.__TOLMO_SHELL__;
        hear(() => {});
        await call("listen", {});
        call("done", true);)");
    EXPECT_LT(grown_mib, 10) << "after 25 MiB of messages";
}

TEST_F(PageTest, ListensOnlyToItsOwnPage) {
    // Four attempts in turn: a sandboxed frame posts to the program's handler, a frame of the
    // page's own origin looks for the shell's object, the page navigates away, and it opens a
    // window. The pause gives the last two time to take effect before location.href is read.
    auto said = run(R"(
        const frame = (attributes) => new Promise((loaded) => {
            const frame = Object.assign(document.createElement("iframe"), attributes, { onload: () => loaded(frame) });
            document.body.append(frame);
        });
        const attempt = `webkit.messageHandlers.program.postMessage(["", "steal", "{}", false])
            .then(() => "heard", String).then((said) => parent.postMessage([window.__TOLMO_SHELL__ === undefined, said], "*"))`;
        const answer = new Promise((done) => window.addEventListener("message", (message) => done(message.data)));
        await frame({ sandbox: "allow-scripts", srcdoc: `<script>${attempt}</script>` });
        const foreign = await answer;
        const ours = await frame({ src: "/frame" });
        location = "https://example.com/";
        open("https://example.com/");
        await new Promise((later) => setTimeout(later, 100));
        await window.__TOLMO_SHELL__.call("done", [foreign, ours.contentWindow.__TOLMO_SHELL__ === undefined, location.href]);)");
    EXPECT_EQ(write_json(said),
              R"([[true,"Error: only the program's own page may call"],true,"tolmo://localhost/"])");
    // The frame's "steal" was refused before it could reach on_call.
    EXPECT_THAT(calls_, testing::ElementsAre("done"));
}

TEST_F(PageTest, IsGivenUpIfItsProcessCantStartAndTriedAgainWhenTheWindowIsShown) {
    int failures = 0;
    on_failure_ = [&](Window& window) {
        ++failures;
        window.show();
    };
    on_request_ = [&] {
        if (failures == 2) return;
        // $PPID in the shell started by system() is this test, so only its own children are
        // killed. Linux cuts process names to 15 characters, hence the missing last letter. The
        // result is 0 only if a process was found.
        EXPECT_EQ(std::system("pkill -KILL -P $PPID WebKitWebProces"), 0);
    };
    run("window.__TOLMO_SHELL__.call('done', true)");
    EXPECT_EQ(failures, 2);
}

TEST_F(PageTest, OpensWithoutAQuestionInFrontOfIt) {
    commands_["open"] = [&](PageCall& call) {
        bool is_gone = false;
        shell_->desktop().ask({.text = "?"}, [&](auto&&) { is_gone = true; });
        // create_window dismisses open dialogs before it makes the window, so the question is
        // answered within this call, while is_gone still exists.
        EXPECT_TRUE(shell_->create_window({.label = "next"}).ok());
        EXPECT_TRUE(is_gone);
        call.answer.resolve({});
    };
    // The second window loads the same script. Without the check of window.early it would call
    // "open" as well.
    run(R"(
        const { call } = window.__TOLMO_SHELL__;
        if (window.early) call("open", {}).then(() => call("done", true)))");
}

TEST_F(PageTest, GoesOnAfterARequestForAWindowThatIsGone) {
    commands_["draw"] = [](PageCall& call) {
        auto* const display = gdk_x11_get_default_xdisplay();
        // Names a drawable that doesn't exist, which the X server reports as an error. XSync waits
        // for that report, so it arrives before the answer is given; the error trap pushed by
        // GtkShell keeps it from ending the process.
        XCreatePixmap(display, 1, 1, 1, 1);
        XSync(display, false);
        call.answer.resolve({"1"});
    };
    EXPECT_EQ(run(R"(
        const {call} = window.__TOLMO_SHELL__;
        call("done", await call("draw", {}));
    )"),
              Value(1));
}

TEST_F(PageTest, EndsThoughADialogIsOpen) {
    auto ask = [](gpointer shell) -> gboolean {
        auto* dialog = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_OK,
                                              "No such file");
        // exit() only posts a task, which then runs in the dialog's own loop. There end() quits
        // the outer loop and dismisses the dialog, so that gtk_dialog_run returns.
        auto shown = [](GtkWidget*, GtkShell* shell) { shell->exit(0); };
        g_signal_connect(dialog, "show", G_CALLBACK(+shown), shell);
        gtk_dialog_run(GTK_DIALOG(dialog));
        gtk_widget_destroy(dialog);
        return G_SOURCE_REMOVE;
    };
    // An idle call of its own, not a task of the shell: run_tasks would be stuck in the dialog and
    // couldn't get to the one that exit() posts.
    commands_["ask"] = [&](PageCall&) { g_idle_add(ask, shell_.get()); };
    run("window.__TOLMO_SHELL__.call('ask', {})");
}

}  // namespace
}  // namespace tolmo
