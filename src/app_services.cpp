#include "app_services.h"

#include "brask-tolmo-logging/log.h"
#include "platform/folders.h"
#include "platform/sockets.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

// How long a start and a later change wait for the core's check of the configuration.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr auto longest_check_at_start = 60s, longest_check = 60s;  // a sanitizer makes everything slow
#else
constexpr auto longest_check_at_start = 3s, longest_check = 20s;
#endif

}  // namespace

AppServices::AppServices(Shell& shell, Instance& instance, AppContext context,
                         std::optional<LaunchedCore> early_core)
    : shell(shell),
      instance(instance),
      context(registry, std::move(context)),
      sidecar({run_state, config, generator, core, service_client, proxy, logs, core_logs, pool},
              std::move(early_core)) {
    registry.add(shell);
    registry.add(config.runtime);
    auto const on_settled = [this] {
        if (!exiting) runtime_file.trigger();
        repaint_tray();
    };
    config.core_config.on_settled(on_settled);
    config.settings.on_settled(on_settled);
    config.profiles.on_settled([this, on_settled] {
        if (!exiting) {
            auto const profiles = config.profiles.data();
            run_state.keep_lost_nodes(
                [&](LostNode const& lost) { return profiles->chosen_node(lost.group) == lost.node; });
        }
        on_settled();
    });
    config.runtime.on_settled([this, on_settled] {
        if (!exiting) {
            auto const runtime = config.runtime.data();
            run_state.set<&RunFacts::profile_problem>(runtime->profile_problem);
            run_state.set<&RunFacts::nodes_unused>(runtime->node_use.leaves_nodes_unused);
            run_state.set<&RunFacts::missing_chain_node>(runtime->chain ? runtime->chain->missing
                                                                        : std::nullopt);
            geo_data.check_soon();
        }
        on_settled();
    });
}

// Stops the services whose tasks call one that is declared below them.
AppServices::~AppServices() {
    profile_timer.stop();
    server.shutdown_embedded_server();
    hand_offs.stop();
}

// For the libraries that know a notice only by its key. The store and the first build run long before there is a page.
PostNotice AppServices::notice_poster() {
    return [this](std::string_view notice, Failure const& problem) {
        if (auto status = parse<NoticeStatus>(notice))
            events.post_notice_once_loaded(*status, problem.full(), fault_of(problem));
    };
}

// Our own core, until the companion service runs it.
corelink::MihomoConfig AppServices::core_settings() {
    auto socket = sidecar_socket();
    return {.protocol = corelink::Protocol::LocalSocket,
            .socket_path = socket ? std::optional(socket->string()) : std::nullopt};
}

RunState::Needs AppServices::run_state_needs() {
    return {
        .events = events,
        .is_admin = platform.is_administrator(),
        .on_publish =
            [this] {
                if (exiting) return;  // the services below may be destroyed by now
                reconciler.on_run_state_changed();
                outages.check_soon();
                repaint_tray();
            },
    };
}

Validator::Needs AppServices::validator_needs() {
    return {
        .exiting = exiting,
        .core_name = [this] { return std::string(selected_core(*config.settings.latest())); },
        .prepare_files =
            [this](Wait const& wait) { service_files.prepare_validation_files_by_service(wait); },
        .time_limit = [this] { return resolve_done ? longest_check : longest_check_at_start; },
        .on_late_check =
            [this](std::shared_ptr<std::string const> yaml) {
                auto const profile = config.profiles.latest()->current;
                late_checks.run([this, yaml, profile](Wait const& wait) {
                    finish_late_check(*yaml, profile.value_or("").str(), wait);
                });
            },
    };
}

// If the core runs without the current profile's text meanwhile, it now goes over to it. What else was refused for now,
// such as a switch to another profile, the user tries again.
void AppServices::finish_late_check(std::string const& yaml, std::string const& profile, Wait const& wait) {
    auto outcome = validator.finish_late_check(yaml, wait);
    while (!resolve_done && sleep_for(std::chrono::milliseconds(100), wait)) continue;
    auto change = config.begin_change(wait);
    if (!change) return;
    bool const is_awaited =
        config.profiles.data()->current == profile && usable_runtime.awaits_check_of_profile();
    auto const is_refused = [&] { return outcome && std::holds_alternative<validation::Invalid>(*outcome); };
    if (is_awaited && is_refused()) {
        ProfileProblem const problem{.reason = outcome->text(), .fault = outcome->fault()};
        auto const followed = changes.make(change.take(), wait, [&](Change& change) {
            return usable_runtime.follow_late_refusal(change, yaml, problem, wait);
        });
        events.announce_refresh(TolmoEvent::RefreshBrask);
        if (!followed) log_failure(LogCategory::Config, followed.failure());
        return;
    }
    if (is_awaited && outcome) {
        outcome = changes.update_config_after(change.take(), wait);
        events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    if (!outcome) return log_failure(LogCategory::Config, outcome.failure());
    if (is_refused() && why_unused(*outcome).kind != ProfileProblemKind::BeingChecked)
        events.post_notice(NoticeStatus::ConfigValidateError, blamed_on(profile, outcome->failure()));
}

void AppServices::update_runtime_file(Wait const& wait) {
    auto change = config.begin_change(wait);  // waits for one under way, whose draft would be written
    auto const mode = run_state.get_running_mode();
    if (!change || exiting || !config.runtime.data()->config) return;
    auto const file = runtime_config_path();
    auto const before = file ? stamp_of(*file).value_or({}) : FileStamp();
    auto const written = generator.write_runtime_file();
    if (!written) return log_failure(LogCategory::Config, written.failure());
    if (mode != RunningMode::NotRunning) remember_run(config, mode);
    bool const is_new = stamp_of(*written).value_or({}) != before;
    {
        auto const released = change.take();  // ends the change, since the service may be slow
    }
    if (is_new)
        if (auto const updated = core_manager.update_services_copy(wait); !updated)
            log_failure(LogCategory::Service, updated.failure());
}

Changes::Needs AppServices::changes_needs() {
    return {
        .config = config,
        .manager = core_manager,
        .updater = updater,
        .reconciler = reconciler,
        .exiting = exiting,
        .on_end =
            [this] {
                dns_override.trigger();
                runtime_file.trigger();
                memory_trim.trigger();  // the previous configuration may have been large
            },
    };
}

DeepLinks::Needs AppServices::links_needs() {
    return {.events = events,
            .show_window =
                [this](Wait const& wait) {
                    if (lightweight.is_in_lightweight_mode())
                        lightweight.show_window(wait);
                    else
                        windows.show_main_window();
                },
            .subscriptions = subscriptions,
            .pool = pool};
}

InstanceServer::Needs AppServices::server_needs() {
    return {
        .instance = instance,
        .config = config,
        .app_ready = app_ready,
        .exiting = exiting,
        .core_running = run_state.core_running,
        .accept_activation = [this](std::string token) { shell.accept_activation(std::move(token)); },
        .gives_way_to =
            [this](std::filesystem::path const& program) {
                auto const ours = own_program();
                if (!ours || program.parent_path() == ours->parent_path() || edits.exist()) return false;
                hand_offs.run([this](Wait const& wait) { quit.quit(wait); });
                return true;
            },
        .show_window =
            [this] {
                hand_offs.run([this](Wait const& wait) {
                    // After an update by hand, the window that comes up is the new version's. After a move, the
                    // desktop's entries follow.
                    if (own_program_has_changed() && !edits.exist()) return quit.restart_app(wait);
                    lightweight.show_window_from_second_instance(wait);
                    if (!sidecar.core_file_has_changed(wait)) return;
                    if (auto const restarted =
                            core_control.restart_core(wait, "its program has been replaced");
                        !restarted)
                        log_error(LogCategory::Core, "the core could not be restarted: {}",
                                  restarted.failure().full());
                });
            },
        .open_link = [this](std::string link) { links.open(std::move(link)); },
    };
}

Downloader::Needs AppServices::downloader_needs() {
    return {.config = config,
            .system_proxy = [this](Wait const& wait) -> std::optional<Downloader::ProxyAddress> {
                auto const desktop = proxy.current(wait);
                if (!desktop || !desktop->fixed.enable) return std::nullopt;
                return Downloader::ProxyAddress{desktop->fixed.host, desktop->fixed.port};
            }};
}

ProfileTimer::Needs AppServices::profile_timer_needs() {
    return {config, events, pool, resolve_done, [this](std::string const& uid, Wait const& wait) {
                return subscriptions.update_profile(wait, uid, std::nullopt, UpdateKind::Automatic);
            }};
}

GeoDataDownload::Needs AppServices::geo_data_needs() {
    auto const rebuild = [this](NeededUpdate const& at_least, Wait const& wait) -> Result<> {
        return changes.make(TRY(config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
            TRY(updater.follow_settings(change, wait));
            if (at_least.update != CoreUpdate::None) TRY(core_manager.apply_config_to_core(wait, at_least));
            return change.commit();
        });
    };
    return {config, run_state, core, downloader, rebuild, [this] { chosen_nodes.look_soon(); }};
}

Tray::Needs AppServices::tray_needs() {
    return {
        .shell = shell,
        .config = config,
        .core = core,
        .exiting = exiting,
        .version = context.product.version,
        .run_state = run_state,
        .is_in_lightweight_mode = [this] { return is_in_lightweight_mode(lightweight_state); },
        .trim_memory_soon = [this] { memory_trim.trigger(); },
    };
}

DesktopActions::Needs AppServices::actions_needs() {
    return {shell,       config,         events,      core,    run_state,    windows,
            edits,       service_core,   lightweight, changes, core_control, mode,
            node_choice, profile_switch, toggles,     quit,    outages,      pool};
}

}  // namespace tolmo
