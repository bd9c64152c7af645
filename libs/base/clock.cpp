/*
 * Reads the system's boot time plus an offset that tests can raise, and runs timer callbacks from
 * one sorted map. A single detached thread sleeps on a timerfd armed for the earliest deadline,
 * then takes out and calls whatever is due. A Timer holds only the key of its entry, with which
 * its destructor cancels it. One mutex guards the map and the arming, but is free while a callback
 * runs.
 */
#include "base/clock.h"

#include <cerrno>
#include <system_error>

#include <sys/timerfd.h>
#include <time.h>
#include <unistd.h>

#include "base/threads.h"

namespace tolmo {

namespace {

// In nanoseconds. Clock::now() adds it and arm() subtracts it, since the system's timer knows
// nothing of the jump.
std::atomic<Duration::rep> passed{0};

// Keeps every deadline of the process on one timer of the system.
class Deadlines {
public:
    static Deadlines& get() {
        // Lives until the process ends: a deadline may be cancelled by the very last destructor.
        static auto* deadlines = new Deadlines;
        return *deadlines;
    }

    std::uint64_t add(Instant when, std::function<void()> call) {
        std::lock_guard guard(mutex_);
        // Counting from 1 leaves 0 for a Timer without an entry. The id also keeps equal deadlines
        // apart.
        auto id = ++last_id_;
        auto entry = calls_.emplace(Key{when, id}, std::move(call)).first;
        if (entry == calls_.begin()) arm();
        return id;
    }

    void remove(Instant when, std::uint64_t id) {
        std::function<void()> call;  // destroyed after the lock is free: it may own anything
        std::lock_guard guard(mutex_);
        // Removing the first entry leaves the timer armed; the thread then wakes, finds nothing
        // due and arms it for the next.
        if (auto entry = calls_.find(Key{when, id}); entry != calls_.end()) {
            call = std::move(entry->second);
            calls_.erase(entry);
        }
    }

    void time_passed() {
        std::lock_guard guard(mutex_);
        arm();
    }

private:
    using Key = std::pair<Instant, std::uint64_t>;

    Deadlines() : timer_(timerfd_create(CLOCK_BOOTTIME, TFD_CLOEXEC)) {
        if (timer_ < 0) throw std::system_error(errno, std::generic_category(), "timerfd_create");
        std::thread([this] { run(); }).detach();
    }

    // Sets the system's timer to the earliest deadline; called with the lock held.
    void arm() {
        if (calls_.empty()) return;
        // A deadline that a jump has overtaken gives an instant in the past, so the absolute timer
        // fires at once.
        auto due = std::max((calls_.begin()->first.first - Instant{}).count() - passed.load(),
                            Duration::rep{1});  // 0 would switch the timer off
        itimerspec spec{};
        spec.it_value = {.tv_sec = due / 1'000'000'000, .tv_nsec = due % 1'000'000'000};
        timerfd_settime(timer_, TFD_TIMER_ABSTIME, &spec, nullptr);
    }

    void run() {
        set_thread_name("clock");
        for (;;) {
            std::uint64_t times = 0;
            if (read(timer_, &times, sizeof times) < 0 && errno != EINTR) return;
            std::unique_lock lock(mutex_);
            while (!calls_.empty() && calls_.begin()->first.first <= Clock::now()) {
                // Taken out before the lock is released, so a remove() from now on finds nothing.
                // The callback is run and destroyed unlocked, as it may add or cancel timers
                // itself.
                auto call = std::move(calls_.extract(calls_.begin()).mapped());
                lock.unlock();
                call();
                call = nullptr;
                lock.lock();
            }
            arm();
        }
    }

    int timer_;
    std::mutex mutex_;
    std::map<Key, std::function<void()>> calls_;
    std::uint64_t last_id_ = 0;
};

}  // namespace

Instant Clock::now() {
    timespec time{};
    clock_gettime(CLOCK_BOOTTIME, &time);
    return Instant(std::chrono::seconds(time.tv_sec) + Duration(time.tv_nsec) + Duration(passed.load()));
}

void Clock::pass(Duration ahead) {
    passed += ahead.count();
    Deadlines::get().time_passed();
}

Timer::Timer(Instant when, std::function<void()> call)
    : id_(Deadlines::get().add(when, std::move(call))), when_(when) {}

Timer::~Timer() {
    if (id_) Deadlines::get().remove(when_, id_);
}

Timer::Timer(Timer&& other) noexcept : id_(std::exchange(other.id_, 0)), when_(other.when_) {}

Timer& Timer::operator=(Timer&& other) noexcept {
    // The old deadline moves into `other` and is cancelled when that is destroyed.
    std::swap(id_, other.id_);
    std::swap(when_, other.when_);
    return *this;
}

}  // namespace tolmo
