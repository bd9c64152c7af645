// One timer that is started and cancelled from anywhere, and acts when its time is over.
#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <optional>

#include "base/threads.h"

namespace tolmo {

// A start comes with a token: it identifies the sender, and is passed to the rules.
struct CountdownRules {
    std::function<bool(std::uint64_t token)> accept;  // whether such a start still counts
    std::function<Duration(std::uint64_t token)> length;
    std::function<void(std::uint64_t token, Wait const&)> expired;
};

class Countdown {
public:
    Countdown(std::string name, CountdownRules rules,
              std::source_location started_at = std::source_location::current());

    // Has no effect on a countdown that is running: cancel that first.
    void start(std::uint64_t token) { command(token); }
    void cancel() { command(std::nullopt); }

private:
    struct Counting {
        std::uint64_t token;
        Instant deadline;
    };
    void command(std::optional<std::uint64_t> start);
    void run(Wait const& wait, std::source_location started_at);
    void obey(std::optional<std::uint64_t> start);

    CountdownRules const rules_;
    std::optional<Counting> counting_;  // the loop's own
    std::mutex mutex_;
    std::condition_variable_any commanded_;
    std::deque<std::optional<std::uint64_t>> commands_;  // a token to start with; without one, cancel
    LoopThread loop_;
};

}  // namespace tolmo
