#include "feat/quit.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/download.h"
#include "core/instance/instance_server.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/notify/page_events.h"
#include "core/proxy_control/proxy_control.h"
#include "core/validate/validator.h"
#include "core/window/unsaved_edits.h"
#include "corelink/feeds.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

// A core that hangs may hold up a change of the configuration for ever, but not the quit.
constexpr auto save_limit = 3s;
constexpr auto session_stop_limit = 2s;
constexpr auto last_stop_limit = 800ms;  // the service finishes a stop whose answer is no longer awaited
constexpr auto session_cleanup_limit = 3000ms;

}  // namespace

bool Quit::quit(Wait const& wait) {
    log_debug(LogCategory::System, "启动退出流程");
    if (needs_.edits.page_asks_first(Leaving::exit_app, wait)) return false;
    is_final_ = true;
    return exit_after_cleanup(NoticeStatus::AppQuitCoreStopFailed, 0, wait);
}

void Quit::restart_app(Wait const& wait) {
    log_debug(LogCategory::System, "启动重启应用流程");
    if (needs_.edits.page_asks_first(Leaving::restart_app, wait)) return;
    exit_after_cleanup(NoticeStatus::AppRestartCoreStopFailed, restart_exit_code, wait);
}

bool Quit::exit_after_cleanup(NoticeStatus notice, int exit_code, Wait const& wait) {
    // If the session ends meanwhile, its clean-up needs the locks that this one may hold.
    Wait const while_loop_runs(wait);
    std::stop_callback const give_way(loop_runs_.token(), [&] { while_loop_runs.stop(); });
    bool const core_ran = needs_.run_state.get_running_mode() != RunningMode::NotRunning;
    {
        // One at a time: a quit that is called off must not clear `exiting` under another one.
        auto const held = quit_lock_.lock(wait);
        if (!held) return false;
        if (cleaned_up_) return true;

        needs_.exiting = true;
        needs_.core_manager.end_start_wait();  // the start at launch holds the lock that saving needs
        auto const cleaned = interactive_exit_cleanup(while_loop_runs);
        log_info(LogCategory::System,
                 "Interactive cleanup complete - core stopped: {0}, all cleanup successful: {0}",
                 cleaned.ok());
        log_info(LogCategory::System, "资源清理完成，退出代码: {}", cleaned ? 0 : 1);
        if (cleaned) {
            cleaned_up_ = true;
            needs_.server.shutdown_embedded_server();
            needs_.shell.exit(exit_code);
            return true;
        }
        is_final_ = false;
        needs_.exiting = false;  // first, since events are dropped while it is set
        // on_exit() may have set it just before the line above.
        if (loop_runs_.ended()) needs_.exiting = true;
        needs_.run_state.publish_run_state();  // a stop can fail although the core has gone
        needs_.events.post_notice(notice, cleaned.failure());
        needs_.events.notify_if_page_is_hidden({DesktopNotice::AppQuitFailed});
    }
    // The core may run on, now without the desktop's proxy, or it may be gone.
    needs_.changes.restore_agreement(core_ran, while_loop_runs);
    return false;
}

Result<> Quit::interactive_exit_cleanup(Wait const& wait) {
    needs_.downloader.cancel_all();
    needs_.config.save_committed_layers(Wait(wait, save_limit));
    log_debug(LogCategory::System, "Stopping core for interactive quit or restart");
    Result<> stopped;
    if (was_called_off_) {
        // A service that hangs or a desktop that refuses may do so for ever, so each can call off only one quit.
        clear_proxy(Wait(wait, 3s));
        if (is_final_ && needs_.proxy.may_be_on()) {
            // When a program ends, GNOME 48 takes back what it has told while it had a window.
            needs_.shell.post([&shell = needs_.shell] {
                if (auto* window = shell.window(main_window)) window->destroy();
            });
            sleep_for(500ms, wait);
            notify_desktop_event(needs_.shell, {DesktopNotice::SystemProxyLeftOn});
            sleep_for(1s, wait);  // else the program may end before the desktop has it
        }
        stopped = needs_.core_manager.end_core(wait);
    } else {
        stopped = needs_.core_manager.stop_core(wait, "the program ends");
        if (stopped && proxy_may_be_on()) clear_proxy(wait);
    }
    was_called_off_ = !stopped;
    if (!stopped)
        log_warn(LogCategory::Window,
                 "Controlled core stop failed; interactive quit or restart must remain cancelled: {}",
                 stopped.failure().full());
    return stopped;
}

void Quit::on_exit() {
    loop_runs_.stop();
    needs_.exiting = true;
    needs_.validator.remove_unfinished_check();
    if (cleaned_up_) return;  // `exiting` wouldn't tell: the session may end in the middle of a quit
    Wait const limit(session_cleanup_limit);
    if (auto stopped = in_background(session_end_, [this] { return session_ending_cleanup(); }).get(limit))
        log_info(LogCategory::System,
                 "Unpreventable session-ending best-effort cleanup returned - core stopped: {0}, all cleanup "
                 "successful: {0}",
                 *stopped);
    else
        log_warn(LogCategory::System,
                 "Session-ending cleanup abandoned; exiting without it: still running after {} ms",
                 session_cleanup_limit.count());
}

// Returns whether the core was stopped.
bool Quit::session_ending_cleanup() {
    log_info(LogCategory::System, "Starting bounded session-ending best-effort cleanup");
    Wait const whole(session_cleanup_limit);
    Wait const for_stop(session_stop_limit);
    needs_.downloader.cancel_all();
    needs_.feeds.clear_all_ws_connections();
    auto const stopped = needs_.core_manager.stop_core(for_stop, "the session ends");
    if (!stopped && for_stop.timed_out())
        log_warn(
            LogCategory::Window,
            "Session-ending best-effort core stop timed out after {} seconds; OS or session exit is already "
            "in progress",
            session_stop_limit.count());
    else if (!stopped)
        log_warn(LogCategory::Window,
                 "Session-ending best-effort core stop failed; OS or session exit is already in progress: {}",
                 stopped.failure().full());
    if (!stopped)
        stop_core_and_clear_proxy_separately(whole);
    else if (proxy_may_be_on())
        clear_proxy(whole);
    log_info(LogCategory::System,
             "Session-ending best-effort cleanup finished - core stopped: {0}, all cleanup successful: {0}",
             stopped.ok());
    return stopped.ok();
}

// A sidecar dies with this process, so the desktop must not keep pointing at it; the service's core would outlive
// the session, TUN included. Either step may hang, so they run in parallel.
void Quit::stop_core_and_clear_proxy_separately(Wait const& wait) {
    auto stopping = in_background(session_end_, [this] {
        return needs_.run_state.get_running_mode() == RunningMode::NotRunning
                   ? Result<>()
                   : needs_.core_manager.stop_core_leaving_proxy(Wait(last_stop_limit));
    });
    clear_proxy(wait);
    if (auto const stopped = stopping.get(wait); stopped && !*stopped)
        log_warn(LogCategory::Core, "failed to stop the core at exit: {}", stopped->failure().full());
}

// A stop that finds no core clears nothing, but a failed clear or a killed run may have left the proxy on.
bool Quit::proxy_may_be_on() const {
    return needs_.proxy.may_be_on() || value_of<&ITolmo::enable_system_proxy>(*needs_.config.settings.data());
}

void Quit::clear_proxy(Wait const& wait) {
    if (auto cleared = needs_.proxy.clear_with_retry(wait); !cleared)
        log_warn(LogCategory::Core, "failed to clear the system proxy at exit: {}", cleared.failure().full());
}

}  // namespace tolmo
