// Every way out of the program. Each turns the system proxy off and stops the core.
//
//     tasks.run([&](Wait const& wait) { app.quit.quit(wait); });     // never on the event loop's thread
//
// With unsaved edits in the page, a quit or restart does nothing but let the page ask, which then calls for it again.
// Both save the committed settings and profiles, after up to three seconds for a change under way. The end of the session
// saves nothing.
// A quit or restart whose core can't be stopped is called off: the page gets a notice, the desktop one too if the
// page is hidden, and the program goes on. So is one that would leave the desktop pointing at a core that has ended. The
// next one depends neither on the companion service's answer nor on the desktop's, and the end of the session can't be
// called off at all: `ProxyCleanup` then goes on after the program's end.
#pragma once

#include "base/locks.h"
#include "base/threads.h"

namespace tolmo {

class Config;
class Changes;
class CoreManager;
class Downloader;
class InstanceServer;
class PageEvents;
class ProxyControl;
class Shell;
class RunState;
class UnsavedEdits;
class Validator;
enum class NoticeStatus : std::uint8_t;
namespace corelink {
class Feeds;
}

// The code with which the event loop ends when the program is to start anew. No process exits with it.
inline constexpr int restart_exit_code = -1;

class Quit {
public:
    struct Needs {
        Shell& shell;
        std::atomic<bool>& exiting;
        UnsavedEdits& edits;
        PageEvents& events;
        Config& config;
        Changes& changes;
        corelink::Feeds& feeds;
        Validator& validator;
        RunState& run_state;
        ProxyControl& proxy;
        CoreManager& core_manager;
        InstanceServer& server;
        Downloader& downloader;
    };
    explicit Quit(Needs needs) : needs_(needs) {}

    // Returns false if it was called off, or if the page asks first. Otherwise the shell has been asked to exit.
    bool quit(Wait const& wait);
    void restart_app(Wait const& wait);
    // Whether the program is to end even if it is restarting. To be asked when the event loop has ended.
    bool is_final() const { return is_final_; }

    // To be called when the event loop has ended. Unless a quit or restart has cleaned up, does what can be
    // done in three seconds; it needs nothing of the loop.
    void on_exit();

private:
    bool exit_after_cleanup(NoticeStatus notice, int exit_code, Wait const& wait);
    Result<> interactive_exit_cleanup(Wait const& wait);
    bool session_ending_cleanup();
    void stop_core_and_clear_proxy_separately(Wait const& wait);
    void clear_proxy(Wait const& wait);
    bool proxy_may_be_on() const;

    Needs const needs_;
    TaskLock<LockRank::Quitting> quit_lock_;
    bool was_called_off_ = false;  // the latest quit or restart; under that lock
    std::atomic<bool> cleaned_up_ = false;
    std::atomic<bool> is_final_ = false;  // a quit has been asked for, and not called off
    Wait const loop_runs_;                // stopped when the event loop ends
    ThreadPool session_end_{"brask-tolmo-session-ending"};
};

}  // namespace tolmo
