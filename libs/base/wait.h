// Every wait in the program can end early. A function that may wait takes a `Wait const&` and passes it
// to each lock, request, child process and sleep below it.
//
//     Result<Reply> ask_core(Wait const& wait) {
//         Wait soon(wait, 2s);           // at most two seconds of the caller's time
//         auto lock = TRY(requests_.lock(soon));
//         return client_.get("/version", soon);
//     }
#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

#include "base/clock.h"
#include "base/failure.h"

namespace tolmo {

// Why something ended before it was done.
struct Stopped {
    std::string message() const { return "the operation was stopped"; }
};
struct TimedOut {
    std::string message() const { return "the operation timed out"; }
};

// How long a caller is willing to wait: until stop(), a deadline, or the end of an outer Wait,
// whichever comes first. All three arrive at the same stop token. `Instant::max()` is no deadline.
class Wait {
public:
    Wait() = default;
    explicit Wait(Duration limit) { limit_to(later(Clock::now(), limit)); }
    explicit Wait(Instant deadline) { limit_to(deadline); }
    explicit Wait(Wait const& outer) { follow(outer); }
    Wait(Wait const& outer, Duration limit) : Wait(outer, later(Clock::now(), limit)) {}
    Wait(Wait const& outer, Instant deadline) {
        follow(outer);
        limit_to(deadline);
    }
    Wait& operator=(Wait const&) = delete;

    // May be called from any thread, and also from a callback of the token.
    void stop() const { state_->source.request_stop(); }

    bool ended() const { return state_->source.stop_requested(); }
    // Whether it was a deadline, this one's or an outer one's, that ended it.
    bool timed_out() const { return ended() && state_->timed_out; }
    // Stopped or TimedOut; only once it has ended.
    Failure failure() const;

    std::stop_token token() const { return state_->source.get_token(); }

private:
    struct State {
        std::stop_source source;
        std::atomic<bool> timed_out = false;
    };
    struct PassOn {
        std::weak_ptr<State> outer;
        std::shared_ptr<State> inner;
        void operator()() const;
    };

    void follow(Wait const& outer);
    void limit_to(Instant deadline);

    std::shared_ptr<State> state_ = std::make_shared<State>();
    std::optional<std::stop_callback<PassOn>> outer_;
    Timer deadline_;
};

// Waits until `done()` holds or the wait ends, and returns whether it holds. A finished job wins over
// a passed deadline. `lock` guards what `done` reads; a thread that changes it notifies `changed`.
template <class Done>
bool wait_until(std::condition_variable_any& changed, std::unique_lock<std::mutex>& lock, Wait const& wait,
                Done done) {
    return changed.wait(lock, wait.token(), std::move(done));
}

// Sleeps; false if the wait ended before.
bool sleep_for(Duration time, Wait const& wait);

// A descriptor that becomes readable when the wait ends, to be polled beside sockets and pipes.
class WaitDescriptor {
public:
    explicit WaitDescriptor(Wait const& wait);
    ~WaitDescriptor();
    WaitDescriptor(WaitDescriptor const&) = delete;
    WaitDescriptor& operator=(WaitDescriptor const&) = delete;

    int get() const { return event_; }

private:
    struct Signal {
        int event;
        void operator()() const;
    };
    int event_;
    std::optional<std::stop_callback<Signal>> ended_;
};

// Waits until `descriptor` is ready for one of `events` (as in poll); false if the wait ended.
bool wait_ready(int descriptor, short events, Wait const& wait);

}  // namespace tolmo
