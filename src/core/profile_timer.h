// Refreshes each subscription at its own interval.
//
//     timer.init();       // once the program has started: overdue subscriptions are refreshed now
//     timer.refresh();    // after every change of the list of profiles
//
// Countdowns follow `Clock`, so they go on while the machine sleeps. An item has at most one automatic update at a time;
// the next one comes a whole interval after it has ended, whether it failed or not. Only what no server has answered, as
// without a network, is tried again within minutes. After an untrusted certificate, as in a network that wants a login
// first, the pause begins with a minute and doubles up to the interval.
// All functions but `stop` may be called from any thread and never wait.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/threads.h"

namespace tolmo {

class Config;
class PageEvents;
struct IProfiles;

// Fails an update for which no server was reached.
struct ServerNotReached {
    std::string text;
    std::string const& message() const { return text; }
};

struct TimerRow {
    std::uint64_t interval_minutes;
    std::uint64_t delay_seconds;  // until the first update
    bool operator==(TimerRow const&) const = default;
};
// By uid, for the items that update themselves. `now` is in Unix seconds. An item whose `updated` is 0 is
// due at once in the `initial` table, and after a whole interval in later ones.
std::map<std::string, TimerRow> build_timer_table(IProfiles const& profiles, std::uint64_t now, bool initial);

class ProfileTimer {
public:
    struct Needs {
        Config const& config;
        PageEvents& events;
        ThreadPool& pool;
        std::atomic<bool> const& resolve_done;  // an update waits up to 5 s for the end of the start-up
        std::function<Result<>(std::string const& uid, Wait const&)> update;
    };
    explicit ProfileTimer(Needs needs) : needs_(std::move(needs)), tasks_(needs_.pool) {}
    ~ProfileTimer() { stop(); }

    // Starts the countdowns. Only the first call counts.
    void init();
    // Follows the committed list. An item whose interval is unchanged keeps its countdown.
    void refresh();
    // For an item that has just been updated, by the user too: the next update comes a whole interval later. The
    // server may also have named a first interval.
    void on_updated(std::string const& uid);
    // The item's `updated` plus its interval, in Unix seconds; after a failure, when it is tried again.
    std::optional<std::int64_t> next_update_time(std::string const& uid) const;
    // The items whose latest automatic update has failed.
    std::vector<std::string> failed_updates() const;
    // Ends the countdowns for good, and cancels and awaits the running updates.
    void stop();

private:
    struct Entry {
        std::uint64_t interval_minutes = 0;
        Instant due = Instant::max();
        Timer timer;
        bool in_flight = false;
        bool has_failed = false;
        // The latest pause after each kind of failure that is tried again early. Any other outcome resets both.
        Duration unanswered_pause{}, untrusted_pause{};
        bool retired = false;  // it left the list during its update
    };
    // Shared with the timers' callbacks, which may outlast this object.
    struct Table {
        std::mutex mutex;
        std::map<std::string, Entry> entries;
        bool is_initialised = false;
        bool is_stopped = false;
    };

    // These three are called with the table's mutex held.
    void apply_timer_table(std::map<std::string, TimerRow> const& rows);
    void schedule_timer_task(std::string const& uid, Entry& entry, Duration delay);
    void start_timer_task(std::string const& uid);

    Result<> run_timer_task(std::string const& uid, Wait const& wait) const;
    void finish_timer_task(std::string const& uid, Result<> const& updated);

    Needs const needs_;
    std::shared_ptr<Table> const table_ = std::make_shared<Table>();
    Tasks tasks_;
};

}  // namespace tolmo
