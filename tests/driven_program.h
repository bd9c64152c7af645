// The whole program without a display, started for a test with a home of its own:
//
//     DrivenProgram program;
//     program.call("patch_tolmo_config", {{"payload", Mapping{{"language", "zh"}}}});
//     EXPECT_EQ(program.call("get_tolmo_config")["language"], "zh");
//     program.wait_for_event("tolmo://refresh-tolmo-config");
//
// Whatever takes too long, or ends the program, throws, and so fails the test. So does a sanitizer's report in
// the program. Several threads may call at once.
#pragma once

#include <deque>
#include <map>
#include <thread>

#include "base/wait.h"
#include "data/value.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {

struct DriverOptions {
    std::vector<std::string> arguments{};
    std::map<std::string, std::string> environment{};  // besides the usual variables, or in their place
    std::vector<std::string> command{};  // that starts a driver, in place of the one beside the tests
};

class DrivenProgram {
public:
    // Declare the home's folder first, so that it outlives the program, which can then be started there again.
    explicit DrivenProgram(std::filesystem::path home, DriverOptions const& options = {});
    DrivenProgram();
    // Ends the program as a person would; kills it if that takes too long.
    ~DrivenProgram();

    // The result of a command. Throws if it is rejected.
    Value call(std::string_view command, Mapping arguments = {});
    // What a command is rejected with. Throws if it succeeds.
    Value call_in_vain(std::string_view command, Mapping arguments = {});
    // A request to the shell: shell("tray-click", {{"item", "tray_exit"}}).
    Value shell(std::string_view request, Mapping members = {});
    // Any line; gives the whole answer, which has "ok" or "err".
    Value ask(Mapping request) { return wait_for_answer(begin(std::move(request))); }
    // A request in two steps, for several requests at once. `begin` returns the id.
    std::uint64_t begin(Mapping request);
    Value wait_for_answer(std::uint64_t id);
    // A call whose answer isn't awaited.
    void send(std::string_view command, Mapping arguments = {});

    // The payload of the next event of this name, and the next message of this channel. Each is given
    // once; those that came before the call count too.
    Value wait_for_event(std::string_view name);
    Value wait_for_message(std::uint64_t channel);
    // The next thing that the program does to the desktop: {"shell":"dialog",…}
    Value wait_for_act(std::string_view kind);

    // Moves the program's clock ahead.
    void pass(std::chrono::seconds time) { shell("pass", {{"seconds", time.count()}}); }

    // Ends its input and gives the exit code; 128 and the signal if one ended it.
    int end();
    // Gives the exit code of a program that ends by itself.
    int wait_for_end();
    // What it has written and no function here has returned yet.
    std::vector<Value> other_lines();
    // Drops the events and channel messages so far, which slow a long run down.
    void discard_events();
    void kill();
    // Soon, while it is being called: those calls then throw.
    void kill_after(std::chrono::nanoseconds time);

    std::filesystem::path const& home() const { return home_; }
    pid_t pid() const { return pid_; }

private:
    void start(DriverOptions const& options);
    void write_line(std::string const& line);
    void read();
    Value take(std::string_view what, std::function<bool(Value const&)> const& is_wanted);
    int reap();

    std::optional<TemporaryFolder> own_home_;
    std::filesystem::path const home_;
    pid_t pid_ = 0;
    int input_ = -1, output_ = -1;
    std::mutex input_mutex_;
    std::atomic<std::uint64_t> last_id_ = 0;

    std::mutex mutex_;
    std::map<std::uint64_t, std::string> begun_;  // by id, for the message of a failed test
    std::condition_variable_any received_;
    std::deque<Value> lines_;
    bool ended_ = false;
    std::thread reader_, killer_;
};

// For the messages of failed tests.
void PrintTo(Value const& value, std::ostream* out);

}  // namespace tolmo
