#include "app_services.h"

#include "brask-tolmo-config-render/selector_node.h"
#include "brask-tolmo-logging/log.h"
#include "core/selection/group_nodes.h"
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
        if (!exiting) runtime_file.update_soon();
        repaint_tray();
    };
    config.core_config.on_settled(on_settled);
    config.settings.on_settled(on_settled);
    config.profiles.on_settled([this, on_settled] {
        if (!exiting) {
            auto const profiles = config.profiles.data();
            auto const choices = profiles->chosen_nodes(profiles->current.value_or(""));
            GroupDefaults const defaults(config.runtime.data()->config.value_or(Mapping()));
            run_state.keep_lost_nodes([&](LostNode const& lost) {
                auto const chosen = node_in(choices, lost.group);
                return (chosen ? chosen : defaults.named_for(lost.group)) == lost.node;
            });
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
        auto const status = parse<NoticeStatus>(notice);
        if (!status) return;
        events.post_notice_once_loaded(*status, problem.full(), fault_of(problem));
        // It may have sent something through a node that now goes out directly.
        if (*status == NoticeStatus::ConfigValidateScriptError)
            events.notify_if_page_is_hidden({DesktopNotice::ScriptFailed});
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
        .on_late_check = [this](std::shared_ptr<std::string const> yaml) { late_checks.finish(yaml); },
    };
}

Changes::Needs AppServices::changes_needs() {
    return {
        .config = config,
        .manager = core_manager,
        .updater = updater,
        .reconciler = reconciler,
        .connections = connections,
        .exiting = exiting,
        .on_end =
            [this] {
                dns_override.trigger();
                runtime_file.update_soon();
                trim_memory_soon();  // the previous configuration may have been large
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
                bool const is_ours = program.empty() || !ours || program.parent_path() == ours->parent_path();
                bool const can_show_window = events.has_page() || !shell.is_outdated();
                if ((is_ours && can_show_window) || edits.exist()) return false;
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
    auto const rebuild = [this](Wait const& wait) -> Result<> {
        return changes.make(TRY(config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
            TRY(updater.follow_settings(change, wait));
            return change.commit();
        });
    };
    return {.config = config,
            .run_state = run_state,
            .core = core,
            .downloader = downloader,
            .rebuild = rebuild,
            .end_connections = [this] { connections.end(OpenConnections::AllButLocal); }};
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
        .trim_memory_soon = trim_memory_soon,
    };
}

DesktopActions::Needs AppServices::actions_needs() {
    return {shell,       config,         events,      core,    run_state,    windows,
            edits,       service_core,   lightweight, changes, core_control, mode,
            node_choice, profile_switch, toggles,     quit,    outages,      pool};
}

}  // namespace tolmo
