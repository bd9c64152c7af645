/*
 * Destroys the main window to free memory while the program runs on, and builds it again when it
 * is wanted. If armed, a request to close the window starts a countdown, focus cancels it, and its
 * expiry enters the mode unless something is being edited or the window is still visible. Changes
 * of state run through `needs_.shell.ask`, and the tray's menu is refreshed after them.
 * `generation_` ties a countdown to the arming it was started under.
 */
#include "core/lightweight.h"

#include "base/saturated.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/tray/tray.h"
#include "platform/memory.h"

namespace tolmo {

// The callbacks hold `this`, so the object must stay where it is for as long as the countdown can
// call them.
Lightweight::Lightweight(Needs needs)
    : needs_(std::move(needs)),
      countdown_("lightweight",
                 {.accept = [this](std::uint64_t generation) { return generation == generation_; },
                  .length = [this](std::uint64_t) { return lightweight_countdown(); },
                  .expired = std::bind_front(&Lightweight::on_lightweight_timer_expired, this)}) {}

// The state is checked and changed within one call to the shell. If the shell gives no answer,
// that counts as not entered.
bool Lightweight::enter_lightweight_state() {
    auto enter = [&] {
        if (needs_.state != LightweightState::Normal) {
            log_debug(LogCategory::Lightweight, "无需进入轻量模式，跳过调用");
            return false;
        }
        // First: otherwise the end of the last window quits the program.
        needs_.state = LightweightState::Active;
        log_info(LogCategory::Lightweight, "轻量模式已开启");
        needs_.windows.destroy_main_window();
        // The page went with its window, so no edit is left to protect.
        needs_.edits.mark(false);
        return true;
    };
    bool const entered = needs_.shell.ask(enter).value_or(false);
    // Comes after the window is destroyed, since only then is its memory there to give back.
    if (entered) trim_memory();
    return entered;
}

bool Lightweight::leave_lightweight_state() {
    auto leave = [&] {
        if (needs_.state != LightweightState::Active) {
            log_debug(LogCategory::Lightweight, "轻量模式不在退出条件（可能已退出或正在退出），跳过调用");
            return false;
        }
        // While the window is being shown, both entering and leaving refuse this state, so a call
        // made meanwhile changes nothing.
        needs_.state = LightweightState::Exiting;
        log_info(LogCategory::Lightweight, "正在退出轻量模式");
        needs_.windows.show_main_window();
        // A countdown still running would soon take away the window that was just shown.
        countdown_.cancel();
        needs_.state = LightweightState::Normal;
        log_info(LogCategory::Lightweight, "轻量模式已关闭");
        return true;
    };
    return needs_.shell.ask(leave).value_or(false);
}

bool Lightweight::entry_lightweight_mode_internal(Wait const& wait) {
    // If the page asks first, nothing has changed yet: the state, the countdown and the tray stay
    // as they are.
    if (needs_.edits.page_asks_first(Leaving::entry_lightweight_mode, wait)) return false;
    bool const entered = enter_lightweight_state();
    if (entered) countdown_.cancel();
    refresh_tray_lightweight_state(wait);
    return entered;
}

bool Lightweight::exit_lightweight_mode(Wait const& wait) {
    bool const left = leave_lightweight_state();
    refresh_tray_lightweight_state(wait);
    return left;
}

// The window comes before the tray's refresh, which may wait for the core.
void Lightweight::show_window(Wait const& wait) {
    (void)needs_.shell.ask([&] {
        // Leaving the mode shows the window itself. If there was nothing to leave, it returns
        // false and the window is shown here.
        if (!leave_lightweight_state()) needs_.windows.show_main_window();
    });
    refresh_tray_lightweight_state(wait);
}

void Lightweight::show_window_from_second_instance(Wait const& wait) {
    log_info(LogCategory::Window, "Restoring the application window from a secondary instance");
    show_window(wait);
}

void Lightweight::refresh_tray_lightweight_state(Wait const& wait) const {
    // The state has changed already, so a failed refresh is only logged and leaves the caller's
    // result alone.
    if (auto updated = needs_.tray.update_menu(wait); !updated)
        log_warn(LogCategory::Lightweight, "更新托盘轻量模式状态失败: {}", updated.failure().message());
}

void Lightweight::setup_lightweight_mode() {
    // The newest settings may not be committed yet. The mode is armed only if both versions want
    // it, so one that is just being turned off isn't armed here.
    auto const settings = needs_.config.settings.data();
    if (value_of<&ITolmo::enable_auto_light_weight_mode>(*settings) &&
        value_of<&ITolmo::enable_auto_light_weight_mode>(*needs_.config.settings.latest()))
        enable_auto_lightweight_mode();
    if (!value_of<&ITolmo::enable_silent_start>(*settings)) return;
    // A window that exists now was asked for by a second start or a click, and stays.
    (void)needs_.shell.ask([&] {
        if (!needs_.shell.window(main_window)) enter_lightweight_state();
    });
    needs_.tray.refresh_soon();  // the tray may not exist yet
}

void Lightweight::enable_auto_lightweight_mode() {
    log_info(LogCategory::Lightweight, "开启自动轻量模式");
    // Starts no countdown yet; the next request to close the window does.
    armed_ = true;
}

void Lightweight::disable_auto_lightweight_mode() {
    log_info(LogCategory::Lightweight, "关闭自动轻量模式");
    bool const was_armed = armed_.exchange(false);
    // Makes countdowns of the old arming void. If `on_close_wanted` read generation 4 and saw
    // `armed_` still set, its start may come after the cancel below, but 4 no longer equals 5 and
    // is refused. If it read 5, it finds `armed_` cleared.
    ++generation_;
    countdown_.cancel();
    if (was_armed)
        for (auto listener : {"窗口关闭", "窗口焦点"})
            log_debug(LogCategory::Lightweight, "取消了{}监听", listener);
}

void Lightweight::on_close_wanted() {
    auto const generation = generation_.load();  // before `armed_`, which disarming changes first
    if (!armed_) return;
    countdown_.start(generation);
    log_info(LogCategory::Lightweight, "监听到关闭请求，开始轻量模式计时");
}

void Lightweight::on_focus_gained() {
    if (!armed_) return;
    countdown_.cancel();
    log_debug(LogCategory::Lightweight, "监听到窗口获得焦点，取消轻量模式计时");
}

Duration Lightweight::lightweight_countdown() const {
    // Read at each call rather than kept, so a changed number of minutes needs no new arming.
    auto const minutes = value_of<&ITolmo::auto_light_weight_minutes>(*needs_.config.settings.data());
    log_info(LogCategory::Timer, "Lightweight mode timer set, entering lightweight mode in {} minutes",
             minutes);
    return saturated<std::chrono::minutes>(minutes);
}

void Lightweight::on_lightweight_timer_expired(std::uint64_t generation, Wait const& wait) {
    // Checked again, since the mode may have been disarmed after the countdown was accepted.
    if (generation != generation_) return;
    if (needs_.edits.exist()) {
        log_info(LogCategory::Timer, "Lightweight mode waits, since something is being edited");
        // Begins a new countdown under the same generation, so disarming still ends it.
        return countdown_.start(generation);
    }
    // Without a tray, closing only minimizes the window, which is then the only way back. Not every desktop says that a
    // window is minimized, but it counts as visible.
    auto const is_way_back = [&] {
        auto const* window = needs_.shell.window(main_window);
        return window && window->visible();
    };
    // No new countdown starts here: the next request to close the window brings one.
    if (needs_.shell.ask(is_way_back).value_or(false)) return;
    log_info(LogCategory::Timer, "Lightweight mode timer expired, entering lightweight mode");
    // Enters directly, without the page's question that `entry_lightweight_mode_internal` puts
    // first. This countdown has run out, so there is none to cancel.
    enter_lightweight_state();
    refresh_tray_lightweight_state(wait);
}

}  // namespace tolmo
