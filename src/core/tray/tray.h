// Creates the tray icon, and keeps its menu, picture and tooltip up to date:
//
//     TRY(tray.update_menu(wait));    // returns when the tray shows the change
//     tray.refresh_soon();            // never waits
//
// One thread does one refresh at a time; the requests that come meanwhile merge into one more. That thread takes
// none of the program's locks, so callers may wait for it while they hold them. The event loop's thread must
// not. Without an icon, and while the program exits, the updates only log and succeed.
//
// AppServices has the tray repaint shortly after each change of the store or of the run state. So `update_menu` is only for
// answers that must come after the tray's change, and `refresh_soon` for what has changed in the core alone.
#pragma once

#include "base/threads.h"
#include "shell/shell.h"

namespace tolmo {

class Config;
struct ITolmo;
class RunState;
namespace corelink {
class Mihomo;
}

class Tray {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        corelink::Mihomo const& core;
        std::atomic<bool> const& exiting;
        std::string_view version;
        RunState const& run_state;
        std::function<bool()> is_in_lightweight_mode;
        std::function<void()> trim_memory_soon;
    };
    explicit Tray(Needs needs);
    ~Tray();

    // Creates the icon, still without menu and tooltip. After a failure, which is logged, there is no tray.
    void init();

    // Asks the core for its groups only if it has started or loaded a configuration since they were last told, as it
    // takes half a second for 10,000 nodes. If it doesn't answer within a second, the menu has none, and it is asked
    // again after growing pauses.
    Result<> update_menu(Wait const& wait);
    Result<> update_icon(ITolmo const& settings, Wait const& wait);
    void update_tooltip(Wait const& wait);
    // Logs its failures.
    void update_menu_and_icon(Wait const& wait);
    Result<> update_all(Wait const& wait);
    // Whether a left click opens the menu. Fails without an icon.
    Result<> update_click_behavior();

    // All three, after a short time in which further requests gather.
    void repaint_soon();
    // Repaints soon, with groups that are asked for in any case: nodes were chosen or tested, or the menu opens.
    void refresh_soon();
    // Repaints soon, with another node for this group.
    void show_choice_soon(std::string_view group, std::string_view node);

private:
    struct Parts;
    struct Refresh;
    class Painter;

    Result<> create();
    bool is_exiting(std::string_view skipped) const;
    bool is_missing(std::string_view part) const;
    Result<> refresh(Parts parts, Wait const& wait);
    void run(Wait const& wait);
    void gather(std::function<void()> const& add);

    Needs const needs_;
    std::atomic<bool> exists_ = false;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::shared_ptr<Refresh> next_;  // what waiting callers have asked for
    std::optional<Instant> due_;     // of what is to happen soon
    bool due_groups_ = false;        // whether the core is asked for its groups then
    std::map<Text, Text> due_choices_;
    LoopThread refresher_;
};

}  // namespace tolmo
