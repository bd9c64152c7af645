// Lightweight mode: the program without its window and the window's web process. The core, the tray and the
// hotkeys keep running.
//
//     lightweight.entry_lightweight_mode_internal(wait);
//     lightweight.show_window(wait);    // leaves the mode if it is on
//
// In automatic mode, closing the window starts a countdown that enters the mode.
#pragma once

#include "brask-tolmo-task/countdown.h"
#include "core/window/unsaved_edits.h"

namespace tolmo {

class Tray;

enum class LightweightState : std::uint8_t { Normal, Active, Exiting };

inline bool is_in_lightweight_mode(LightweightState state) { return state == LightweightState::Active; }

class Lightweight {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        WindowManager& windows;
        UnsavedEdits& edits;
        Tray& tray;
        // Owned outside, since the tray's thread reads it and outlives this object. Changes only on the event
        // loop's thread, in one step with the window's creation or destruction.
        std::atomic<LightweightState>& state;
    };
    explicit Lightweight(Needs needs);

    bool is_in_lightweight_mode() const { return tolmo::is_in_lightweight_mode(needs_.state); }

    // Both return whether this call changed the mode. With unsaved edits, the page asks first.
    bool entry_lightweight_mode_internal(Wait const& wait);
    bool exit_lightweight_mode(Wait const& wait);

    // Brings the window up in either mode.
    void show_window(Wait const& wait);
    void show_window_from_second_instance(Wait const& wait);

    // At the start: arms automatic mode, and enters the mode at a silent start.
    void setup_lightweight_mode();
    void enable_auto_lightweight_mode();
    void disable_auto_lightweight_mode();

    // Events of the main window. They never wait.
    void on_close_wanted();
    void on_focus_gained();
    void cancel_countdown() { countdown_.cancel(); }

private:
    bool enter_lightweight_state();
    bool leave_lightweight_state();
    void refresh_tray_lightweight_state(Wait const& wait) const;
    Duration lightweight_countdown() const;
    void on_lightweight_timer_expired(std::uint64_t generation, Wait const& wait);

    Needs const needs_;
    std::atomic<bool> armed_ = false;            // automatic mode is on
    std::atomic<std::uint64_t> generation_ = 0;  // disarming voids the countdowns of earlier generations
    Countdown countdown_;
};

}  // namespace tolmo
