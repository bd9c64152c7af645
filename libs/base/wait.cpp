/*
 * Brings the end of a wait to whatever is blocked on it. A deadline, an outer wait and a caller
 * all request a stop on one shared state, and a sleep or a poll is woken by that stop. The reason
 * is stored before the stop is requested, so whoever it wakes sees the right one.
 */
#include "base/wait.h"

#include <array>
#include <cerrno>
#include <system_error>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace tolmo {

Failure Wait::failure() const {
    if (timed_out()) return TimedOut{};
    return Stopped{};
}

void Wait::PassOn::operator()() const {
    if (auto state = outer.lock(); state && state->timed_out) inner->timed_out = true;
    inner->source.request_stop();
}

void Wait::follow(Wait const& outer) { outer_.emplace(outer.token(), PassOn{outer.state_, state_}); }

void Wait::limit_to(Instant deadline) {
    if (deadline == Instant::max()) return;
    deadline_ = Timer(deadline, [state = state_] {
        // A wait that was stopped earlier keeps its reason when the deadline passes later.
        if (state->source.stop_requested()) return;
        state->timed_out = true;
        state->source.request_stop();
    });
}

bool sleep_for(Duration time, Wait const& wait) {
    std::mutex mutex;
    std::condition_variable_any woken;
    std::unique_lock lock(mutex);
    Wait alarm(wait, time);
    // The condition never holds, so only the alarm ends this: after `time`, or with `wait`.
    woken.wait(lock, alarm.token(), [] { return false; });
    return !wait.ended();
}

WaitDescriptor::WaitDescriptor(Wait const& wait) : event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (event_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
    ended_.emplace(wait.token(), Signal{event_});
}

WaitDescriptor::~WaitDescriptor() {
    ended_.reset();  // first: the signal must not reach a descriptor number that has been reused
    close(event_);
}

void WaitDescriptor::Signal::operator()() const { eventfd_write(event, 1); }

bool wait_ready(int descriptor, short events, Wait const& wait) {
    std::optional<WaitDescriptor> ended;
    try {
        ended.emplace(wait);
    } catch (std::system_error const&) {
        // Too many files are open for now. That must not end a server's loop, so it looks at `wait` at intervals.
    }
    // poll ignores an entry with a negative descriptor.
    std::array<pollfd, 2> polled{{{descriptor, events, 0}, {ended ? ended->get() : -1, POLLIN, 0}}};
    for (;;) {
        int const count = poll(polled.data(), polled.size(), ended ? -1 : 50);
        // If both are ready, the descriptor wins over the ended wait.
        if (count > 0 || (count == 0 && wait.ended())) return polled[0].revents != 0;
        if (count < 0 && errno != EINTR) return false;
    }
}

}  // namespace tolmo
