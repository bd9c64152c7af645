/*
 * Merges requests to repaint the tray and carries them out one after another on the refresher's
 * thread. Callers that need the result add their parts to `next_` in refresh() and sleep until
 * run() marks that refresh as done; the "soon" calls only leave a due time and some flags through
 * gather(). run() takes both under `mutex_`, then lets the Painter work without the lock. The
 * Painter hands each change to the event loop through the shell, so that loop must keep running
 * while a refresh is waited for. Nothing is accepted until create() has set `exists_`.
 */
#include "core/tray/tray.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/runstate/run_state.h"
#include "core/tray/tray_icon.h"
#include "core/tray/tray_menu.h"
#include "corelink/mihomo.h"

namespace tolmo {

namespace {
using namespace std::chrono_literals;
constexpr auto core_time_limit = 1s;
constexpr auto gathering_time = 200ms;
constexpr Duration shortest_retry_pause = 2s, longest_retry_pause = 60s;
}  // namespace

struct Tray::Parts {
    bool menu = false;
    bool groups = false;
    std::optional<ITolmo> icon;  // the settings that choose it
    bool tooltip = false;
    std::map<Text, Text> choices = {};  // nodes by their groups, newer than the groups that were fetched

    // Merges a later request into this one. Flags add up, and the later icon settings win.
    // `choices` is not merged: only the gathered requests have any, and run() puts those on the
    // left side.
    void add(Parts later) {
        menu |= later.menu;
        groups |= later.groups;
        if (later.icon) icon = std::move(later.icon);
        tooltip |= later.tooltip;
    }
};

// Shared by run() and all callers whose requests were merged. The results count only once `done`
// is set, which happens under the tray's mutex. `asked_at` is when the first of the merged
// requests came. A tooltip has no result.
struct Tray::Refresh {
    Parts parts;
    Instant asked_at = Clock::now();
    Result<> menu, icon;
    bool done = false;
};

// Carries out the refreshes, on the refresher's thread.
class Tray::Painter {
public:
    explicit Painter(Needs const& needs) : needs_(needs) {}

    // An empty `groups_of_` differs from every load, so resetting it makes the next menu ask the
    // core again.
    bool will_ask_core(Parts const& parts) const {
        return parts.groups || (parts.menu && groups_of_ != current_load());
    }

    // The menu comes last, since it may wait for the core.
    void paint(Refresh& refresh, Wait const& wait) {
        auto const& parts = refresh.parts;
        if (parts.icon) refresh.icon = paint_icon(*parts.icon);
        if (parts.tooltip) paint_tooltip();
        // Choices are applied only to groups that are kept. Freshly fetched groups come with the
        // core's own state, so an older choice must not overwrite it.
        if (will_ask_core(parts))
            fetch_groups(refresh.asked_at, wait);
        else
            for (auto& group : groups_)
                if (auto const choice = parts.choices.find(group.name); choice != parts.choices.end())
                    group.now = choice->second;
        if (parts.menu) refresh.menu = paint_menu();
    }

    // When to ask a core again that has missed its time: the longer it hangs, the later.
    Instant retry_at() const {
        // With no hang the refresher sleeps without a limit. Otherwise the pause equals the time
        // the core has been silent, within the two bounds. A core silent from second 0 misses its
        // time at 1 and is asked again at about 3 (the pause is raised to 2), at 8 (4 + 4) and at
        // 18 (9 + 9); later pauses stop growing at 60 seconds.
        if (!hangs_since_) return Instant::max();
        auto const now = Clock::now();
        return now + std::clamp(now - *hangs_since_, shortest_retry_pause, longest_retry_pause);
    }

private:
    // What the core's groups depend on: which core it is, and how often it has loaded a configuration.
    using Load = std::pair<Readiness, std::uint64_t>;

    // Fails only if the event loop has ended.
    Result<> hand_over(std::function<Result<>(TrayIcon&)> const& change) const {
        // The change's own failure ends here in the log. The result tells only whether the event
        // loop took the change, and paint_menu() reports just that.
        return needs_.shell.ask([&] {
            if (auto changed = change(needs_.shell.tray()); !changed)
                log_failure(LogCategory::Tray, changed.failure());
        });
    }

    Result<> paint_icon(ITolmo const& settings) {
        auto file = tray_icon_file(tray_icon_kind(needs_.run_state.snapshot_run_state().view()), settings);
        // The comparison includes the bytes, so a picture that was replaced under the same name is
        // still noticed.
        if (file == icon_) return {};
        auto icon = TRY(decode_tray_icon(file));
        (void)hand_over([&](TrayIcon& tray) { return tray.set_icon(std::move(icon)); });
        // Recorded only after the picture could be decoded: one that fails is tried again at the
        // next refresh instead of passing for shown.
        icon_ = std::move(file);
        return {};
    }

    void paint_tooltip() const {
        auto text = tray_tooltip(needs_.version, needs_.run_state.snapshot_run_state().view(),
                                 *needs_.config.profiles.latest());
        (void)hand_over([&](TrayIcon& tray) { return tray.set_tooltip(std::move(text)); });
    }

    Load current_load() const { return {needs_.run_state.readiness(), needs_.core.configuration_loads()}; }

    void fetch_groups(Instant asked_at, Wait const& wait) {
        // Stays empty on the paths that give no lasting answer: groups turned off, a failure other
        // than a timeout, or a core without groups. The next menu then comes back here, which is
        // also how switching the groups on again is noticed.
        groups_of_.reset();
        needs_.trim_memory_soon();  // the answer and the previous menu may be large
        // The old start of the hang is put back only if this request times out too. So any other
        // outcome ends the retries, and a repeated timeout keeps counting from the first one.
        auto const hung_since = std::exchange(hangs_since_, std::nullopt);
        if (needs_.config.settings.latest()->tray_proxy_groups_display_mode == "disable")
            return groups_.clear();
        // A request that has queued behind a hanging core has used up part of its time.
        auto const deadline = (hung_since ? asked_at : Clock::now()) + core_time_limit;
        // Behind a hanging core, a request made at 10.0 s whose turn comes at 10.7 s has 0.3 s
        // left, so waiting callers don't each add a full second.
        Wait const soon(wait, deadline);
        // Read before the request: if the core loads a configuration meanwhile, the remembered
        // load is already outdated and the next menu asks again. After a timeout the load is
        // remembered too, so that further menus don't wait for the hanging core; run() asks again
        // at retry_at().
        auto const load = current_load();
        auto const proxies = needs_.core.get_proxies(soon);
        // Only the missed time counts as a hang, not another failure such as a refused request.
        if (!proxies && soon.timed_out()) hangs_since_ = hung_since.value_or(asked_at);
        // A core that has only just started has none yet, not even its own.
        bool const has_loaded = proxies && !proxies->proxies.empty();
        // While it restarts, the menu keeps the groups: a node that is chosen then is used afterwards.
        if (has_loaded)
            groups_ = collect_tray_groups(*proxies, needs_.config.runtime.latest()->config);
        else if (!proxies && !needs_.run_state.snapshot_run_state().is_starting)
            groups_.clear();
        // A core that hangs is asked again later.
        if (hangs_since_ || (has_loaded && !groups_.empty())) groups_of_ = load;
    }

    Result<> paint_menu() const {
        auto const settings = needs_.config.settings.latest();
        auto const run_state = needs_.run_state.snapshot_run_state().view();
        TrayMenuState const state{
            .mode = needs_.config.core_config.latest()->get_mode().value_or("rule").str(),
            .system_proxy_on = system_proxy_is_on(*settings, run_state),
            .tun_on = value_of<&ITolmo::enable_tun_mode>(*settings),
            .tun_capable = run_state.tun_capable,
            .lightweight_on = needs_.is_in_lightweight_mode(),
            .loading_providers = run_state.loading_providers,
            .version = needs_.version};
        // Both menus are built from the same state, settings, profiles and groups, so they can
        // differ only through this flag.
        auto on_gnome = state;
        on_gnome.for_gnome = true;
        auto const profiles = needs_.config.profiles.latest();
        auto menu = build_tray_menu(state, *settings, *profiles, groups_);
        auto for_gnome = build_tray_menu(on_gnome, *settings, *profiles, groups_);
        if (auto set = hand_over(
                [&](TrayIcon& tray) { return tray.set_menu(std::move(menu), std::move(for_gnome)); });
            !set)
            return fail("Failed to dispatch tray menu update: {}", set.failure().message());
        log_debug(LogCategory::Tray, "托盘菜单更新成功");
        return {};
    }

    Needs const& needs_;
    std::vector<TrayGroup> groups_;
    std::optional<Load> groups_of_;  // none: the core is to be asked again
    TrayIconFile icon_;
    std::optional<Instant> hangs_since_;  // of a core whose last answer didn't come in time
};

// `refresher_` is the last member, so the mutex and the other members that run() uses exist before
// its thread starts and outlive it.
Tray::Tray(Needs needs)
    : needs_(std::move(needs)), refresher_("tray", [this](Wait const& wait) { run(wait); }) {}

Tray::~Tray() = default;

void Tray::init() {
    if (is_exiting("初始化")) return;
    log_info(LogCategory::Tray, "正在从AppHandle创建系统托盘");
    if (auto created = create())
        log_info(LogCategory::Tray, "System tray created successfully");
    else
        log_warn(LogCategory::Tray,
                 "System tray creation failed: {}, Application will continue running without tray icon",
                 created.failure().message());
}

Result<> Tray::create() {
    auto const settings = needs_.config.settings.data();
    auto icon = TRY(decode_tray_icon(
        tray_icon_file(tray_icon_kind(needs_.run_state.snapshot_run_state().view()), *settings)));
    TRY(needs_.shell.ask([&]() -> Result<> {
        TRY(needs_.shell.tray().create(std::move(icon)));
        return needs_.shell.tray().open_menu_on_click(settings->tray_event == "tray_menu");
    }));
    // Must precede refresh_soon(), because gather() drops requests while there is no icon.
    exists_ = true;
    refresh_soon();  // the start's own refresh waits for the core, which may take long
    return {};
}

bool Tray::is_exiting(std::string_view skipped) const {
    if (!needs_.exiting) return false;
    log_debug(LogCategory::Tray, "应用正在退出，跳过托盘{}", skipped);
    return true;
}

bool Tray::is_missing(std::string_view part) const {
    if (exists_) return false;
    log_warn(LogCategory::Tray, "Failed to update tray {}: tray not found", part);
    return true;
}

Result<> Tray::update_menu(Wait const& wait) {
    if (is_exiting("菜单更新") || is_missing("menu")) return {};
    return refresh({.menu = true}, wait);
}

Result<> Tray::update_icon(ITolmo const& settings, Wait const& wait) {
    if (is_exiting("图标更新") || is_missing("icon")) return {};
    return refresh({.icon = settings}, wait);
}

void Tray::update_tooltip(Wait const& wait) {
    if (is_exiting("提示更新") || is_missing("tooltip")) return;
    (void)refresh({.tooltip = true}, wait);
}

void Tray::update_menu_and_icon(Wait const& wait) {
    // Both updates have run before the loop looks at the first result, so a menu that fails
    // doesn't keep the icon from being updated.
    for (auto const& updated : {update_menu(wait), update_icon(*needs_.config.settings.data(), wait)})
        if (!updated) log_failure(LogCategory::Tray, updated.failure());
}

Result<> Tray::update_all(Wait const& wait) {
    if (is_exiting("局部更新")) return {};
    // Counts instead of stopping at the first hit, so that a missing tray is logged for each of
    // the three parts.
    if (std::ranges::count_if(std::array{"menu", "icon", "tooltip"},
                              std::bind_front(&Tray::is_missing, this)))
        return {};
    return refresh({.menu = true, .icon = *needs_.config.settings.data(), .tooltip = true}, wait);
}

Result<> Tray::update_click_behavior() {
    if (is_exiting("点击行为更新")) return {};
    if (!exists_) return fail("Failed to get main tray");
    bool const opens_menu = needs_.config.settings.latest()->tray_event == "tray_menu";
    // Goes straight to the event loop, past the refresher, since no painted part depends on it.
    return needs_.shell.ask([&] { return needs_.shell.tray().open_menu_on_click(opens_menu); });
}

void Tray::refresh_soon() {
    gather([this] { due_groups_ = true; });
}

void Tray::repaint_soon() {
    gather([] {});
}

void Tray::show_choice_soon(std::string_view group, std::string_view node) {
    gather([&] { due_choices_[group] = node; });
}

void Tray::gather(std::function<void()> const& add) {
    if (!exists_ || needs_.exiting) return;
    std::lock_guard guard(mutex_);
    // Runs under the mutex, since the callbacks change `due_groups_` and `due_choices_`, which
    // run() empties.
    add();
    // The first request sets the time and later ones don't move it, so a steady stream can't put
    // off the repaint: requests at 0, 150 and 190 ms are all painted at 200 ms.
    if (!due_) due_ = Clock::now() + gathering_time;
    changed_.notify_all();
}

// A caller gets only the failures of its own parts.
Result<> Tray::refresh(Parts parts, Wait const& wait) {
    // Noted before `parts` is moved away below.
    bool const wants_menu = parts.menu, wants_icon = parts.icon.has_value();
    std::unique_lock lock(mutex_);
    if (!next_) next_ = std::make_shared<Refresh>();
    // Needs its own pointer, as run() takes `next_` away before it paints. It also keeps the
    // results alive for whoever still waits. A caller whose wait ends first gets a failure, but
    // its parts are painted all the same.
    auto const refresh = next_;
    refresh->parts.add(std::move(parts));
    changed_.notify_all();
    if (!wait_until(changed_, lock, wait, [&] { return refresh->done; })) return wait.failure();
    // If both parts failed, the caller learns only of the menu.
    if (wants_menu) TRY(refresh->menu);
    return wants_icon ? refresh->icon : Result<>();
}

void Tray::run(Wait const& wait) {
    Painter painter(needs_);
    std::unique_lock lock(mutex_);
    for (;;) {
        // False means that the retry time has come or that the thread is to end. The first makes a
        // repaint with groups due at once; the second leaves the loop below.
        if (!wait_until(changed_, lock, Wait(wait, painter.retry_at()), [&] { return next_ || due_; })) {
            due_ = Clock::now();
            due_groups_ = true;
        }
        if (wait.ended()) return;
        // Lets gathered requests collect until they are due, but a waiting caller cuts this short.
        if (due_) wait_until(changed_, lock, Wait(wait, *due_), [&] { return next_ != nullptr; });
        // From here on new callers start another Refresh, so the parts of this one can be read
        // without the lock.
        auto const refresh = next_ ? std::exchange(next_, nullptr) : std::make_shared<Refresh>();
        lock.unlock();  // the run state calls the tray while it is locked itself
        bool const asks_core = painter.will_ask_core(refresh->parts);
        lock.lock();
        // A refresh that asks the core anyway takes the gathered requests along.
        if (due_ && (asks_core || Clock::now() >= *due_)) {
            // Otherwise `due_` stays set, and a later round paints the gathered requests. A
            // caller's tooltip 50 ms after a repaint_soon(), for example, is painted alone, and
            // the rest follows 150 ms later.
            due_.reset();
            Parts all{.menu = true,
                      .groups = std::exchange(due_groups_, false),
                      .icon = *needs_.config.settings.latest(),
                      .tooltip = true,
                      .choices = std::exchange(due_choices_, {})};
            // The caller's parts are added last, so icon settings passed to update_icon() win over
            // the latest stored ones.
            all.add(std::move(refresh->parts));
            refresh->parts = std::move(all);
        }
        lock.unlock();
        if (!run_contained([&] { painter.paint(*refresh, wait); }))
            refresh->menu = refresh->icon = fail("Tray menu update returned no result");
        lock.lock();
        // Set even after a failed run, or the callers would sleep on. The lock keeps the change
        // from slipping between a caller's check and its sleep.
        refresh->done = true;
        changed_.notify_all();
    }
}

}  // namespace tolmo
