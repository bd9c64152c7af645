#include "startup.h"

#include "app_services.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "config/default_dns.h"
#include "config/profile_list.h"
#include "config/update_interval.h"
#include "enhance/dns_override.h"
#include "feat/startup_script.h"
#include "platform/desktop_entry.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Setup;

void log_if_failed(Result<> const& step) {
    if (!step) log_failure(category, step.failure());
}

// A full disk had no room for the record, without which a second start can't reach this instance.
void publish_instance(InstanceRecord const& record, Wait const& wait) {
    auto const file = home_path(HomeEntry::InstanceRecord);
    auto const is_published = [&] {
        auto const stored = read_instance_record(*file);
        return (stored && stored->token == record.token) || write_instance_record(*file, record).ok();
    };
    while (file && !is_published() && sleep_for(std::chrono::seconds(10), wait)) {
    }
}

class Startup {
public:
    Startup(AppServices& app, Tasks& tasks, Wait const& wait) : app_(app), tasks_(tasks), wait_(wait) {}

    void run() {
        static constexpr Step phases[] = {
            &Startup::log_version,
            &Startup::migrate_update_intervals,
            &Startup::run_users_script,
            &Startup::prepare_config_store,
            &Startup::open_main_window,
            &Startup::detect_service,
            &Startup::init_dns_override_file,
            &Startup::check_runtime_config,
            &Startup::start_core_and_updater,
            &Startup::post_setup,
            &Startup::announce_core_config,
            &Startup::refresh_tray,
            &Startup::finish,
        };
        for (auto phase : phases) run_contained([&] { (this->*phase)(); });
    }

private:
    using Step = void (Startup::*)();

    // `post_setup` waits for its end.
    void spawn(std::function<void()> step) {
        spawned_.push_back(
            in_background(app_.pool, [step = std::move(step)] { return run_contained(step); }));
    }

    void log_version() { log_info(LogCategory::BraskTolmoNox, "Version: {}", app_.context.product.version); }

    void migrate_update_intervals() { log_if_failed(migrate_profile_update_intervals(app_.config, wait_)); }

    void run_users_script() {
        auto const script = value_of<&ITolmo::startup_script>(*app_.config.settings.data()).str();
        log_if_failed(run_startup_script(script, tasks_, wait_));
    }

    void prepare_config_store() {
        if (auto added = add_shared_items(app_.config, wait_); !added) return log_if_failed(added);
        set_language(app_.config.settings.data()->get_language());
        store_is_ready_ = true;
    }

    // The user's programs wait for the core, which needn't wait for the window.
    void open_main_window() {
        spawn([this] {
            // The user has asked for the window if this start has ended another instance.
            app_.windows.create_main_window(
                app_.instance.is_successor ||
                !value_of<&ITolmo::enable_silent_start>(*app_.config.settings.data()));
            app_.links.on_window_opened();
        });
    }

    // Takes a second on a busy machine, so the window is open by then. The user's changes wait for it: they may start the
    // core, and the service decides how.
    void detect_service() {
        auto const change = app_.config.begin_change(wait_);
        app_.service_mode.detect_service_health(wait_);
    }

    void init_dns_override_file() {
        if (auto dns = init_dns_config(); !dns)
            log_warn(category, "DNS config initialization failed: {}", dns.failure().message());
        report_unreadable_dns_override(app_.config.documents);
    }

    void check_runtime_config() {
        if (!store_is_ready_) return;
        app_.sidecar.end_leftover_core(wait_);
        auto const prepared = app_.core_control.prepare_runtime_config(wait_);
        if (!prepared) return log_if_failed(prepared);
        if (auto synced = app_.dns_override.sync_dns_override(wait_); !synced)
            log_failure(LogCategory::Config, synced.failure());
    }

    void start_core_and_updater() {
        spawn([this] { init_core_manager(); });
        app_.updates.spawn_silent_updater();
    }

    void init_core_manager() {
        auto const start = std::move(start_);
        auto const started = app_.core_control.init(wait_);
        if (started) return app_.events.announce_refresh(TolmoEvent::RefreshProxy);
        log_error(category, "core manager initialization failed: {}", started.failure().full());
        // The start may have failed before it took over the core that was launched early.
        if (auto const held = app_.run_state.lifecycle_lock.lock(wait_)) app_.sidecar.end_early_core(*held);
        app_.events.post_notice(NoticeStatus::CoreStartError, "");
    }

    // These come up beside the core's start. One that waits doesn't hold up the others.
    void post_setup() {
        // This may take until the program ends, so it must not use this object.
        tasks_.run([&record = app_.instance.record](Wait const& wait) { publish_instance(record, wait); });
        spawn([this] { app_.tray.init(); });
        spawn([this] { app_.profile_timer.init(); });
        spawn([this] { app_.hotkey.setup(); });
        spawn([this] { app_.lightweight.setup_lightweight_mode(); });
        spawn([this] { init_auto_backup(); });
        spawn([this] { follow_autostart_entry(); });
        // Without a limit: they use this object, and each ends with `wait_`.
        for (auto& step : spawned_) step.get(Wait());
    }

    void init_auto_backup() {
        if (auto const change = app_.config.begin_change(wait_))
            app_.auto_backup.resume_schedule(AutoBackupSettings::from(*app_.config.settings.latest()));
    }

    // Since the last run, the program may have been moved, or its entry removed in the desktop's settings.
    void follow_autostart_entry() {
        auto const change = app_.config.begin_change(wait_);
        if (!change || !value_of<&ITolmo::enable_auto_launch>(*app_.config.settings.data())) return;
        switch (autostarted_program()) {
            case AutostartedProgram::This:
                return;
            case AutostartedProgram::Other:
                return log_if_failed(add_autostart_entry());
            case AutostartedProgram::None:
                log_if_failed(app_.config.change_settings(
                    *change, [](ITolmo& settings) { settings.enable_auto_launch = false; }));
                app_.events.announce_refresh(TolmoEvent::RefreshTolmo);
        }
    }

    void announce_core_config() { app_.events.announce_refresh(TolmoEvent::RefreshBrask); }

    void refresh_tray() {
        log_if_failed(app_.tray.update_menu(wait_));  // fetches the groups
        log_if_failed(app_.tray.update_all(wait_));
    }

    void finish() {
        app_.resolve_done = true;
        app_.outages.check_soon();
        app_.shell.started();
    }

    AppServices& app_;
    Tasks& tasks_;
    Wait const& wait_;
    bool store_is_ready_ = false;
    RunState::Start start_ = app_.run_state.begin_start();  // the window opens before the core's start
    std::vector<Pending<bool>> spawned_;
};

}  // namespace

void resolve_setup(AppServices& app, Tasks& tasks, Wait const& wait) {
    Span span("resolve_setup");
    Startup(app, tasks, wait).run();
}

}  // namespace tolmo
