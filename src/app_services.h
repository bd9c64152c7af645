// Every long-lived service of the program, in the order of construction: each may use those above it, and
// is destroyed before them. Only app*.cpp and startup.cpp include this.
//
// The folders of src/core include each other only in this order, too. No service is global. Beside caches, only the log, the
// language, the clock and what is known of the user's documents (base/user_file.h) belong to the process.
//
//     Registered<BraskMode> mode{registry, {config, core, events, pool}};    // commands can ask for it
//     RuntimeGenerator generator{config, chain};                             // no command takes it
#pragma once

#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/logging_state.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "brask-tolmo-task/watch_task.h"
#include "config/app_home.h"
#include "config/selected_core.h"
#include "context/app_context.h"
#include "core/backup/auto_backup.h"
#include "core/download.h"
#include "core/geo_data_download.h"
#include "core/hotkey.h"
#include "core/instance/instance_server.h"
#include "core/lightweight.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/manager/dashboard_download.h"
#include "core/manager/late_checks.h"
#include "core/manager/mixed_port_fallback.h"
#include "core/manager/network_follower.h"
#include "core/manager/provider_watch.h"
#include "core/manager/reconciler.h"
#include "core/manager/runtime_file.h"
#include "core/manager/runtime_updater.h"
#include "core/manager/sidecar.h"
#include "core/manager/tun_watch.h"
#include "core/manager/usable_runtime.h"
#include "core/notify/page_events.h"
#include "core/notify/pending_failures.h"
#include "core/notify/pending_notices.h"
#include "core/outage_notices.h"
#include "core/profile_timer.h"
#include "core/proxy_control/proxy_control.h"
#include "core/selection/chosen_nodes.h"
#include "core/selection/open_connections.h"
#include "core/service/owner_sessions.h"
#include "core/service/service_core.h"
#include "core/service/service_files.h"
#include "core/service/service_mode.h"
#include "core/tray/tray.h"
#include "core/update/update_control.h"
#include "core/validate/geo_data_files.h"
#include "core/validate/refused_nodes.h"
#include "core/validate/validator.h"
#include "core/window/window_manager.h"
#include "corelink/feeds.h"
#include "enhance/runtime_generator.h"
#include "feat/brask_mode.h"
#include "feat/config_patcher.h"
#include "feat/core_control.h"
#include "feat/core_upgrade.h"
#include "feat/deep_link.h"
#include "feat/desktop_actions.h"
#include "feat/dns.h"
#include "feat/dns_override_sync.h"
#include "feat/icons.h"
#include "feat/node_choice.h"
#include "feat/node_tests.h"
#include "feat/profile.h"
#include "feat/profile_switch.h"
#include "feat/proxy_ports.h"
#include "feat/quit.h"
#include "feat/restore.h"
#include "feat/service_commands.h"
#include "feat/subscriptions.h"
#include "feat/toggles.h"
#include "feat/update_install.h"
#include "feat/webdav_backup.h"
#include "ipc/services.h"
#include "platform/memory.h"
#include "shell/shell.h"
#include "utils/home_entries.h"

namespace tolmo {

struct AppServices {
    AppServices(Shell& shell, Instance& instance, AppContext context, std::optional<LaunchedCore> early_core);
    ~AppServices();

    // What all others use.
    Services registry;
    Shell& shell;
    Instance& instance;
    Registered<AppContext> context;
    Registered<PublisherSettings> publisher{registry, context.product.publisher};
    LoggingState logs;
    Registered<ThreadPool> pool{registry, "brask-tolmo-runtime"};
    std::atomic<bool> exiting = false;
    std::atomic<bool> app_ready = false;     // the event loop runs
    std::atomic<bool> resolve_done = false;  // the start-up sequence is over
    // For the services above the tray, which outlive it. Never waits.
    std::function<void()> const refresh_tray = [this] {
        if (!exiting) tray.refresh_soon();
    };
    std::function<void()> const repaint_tray = [this] {
        if (!exiting) tray.repaint_soon();
    };
    Registered<Platform> platform{registry, context.product.version};
    // Large configurations leave freed memory behind. It goes back to the system once nothing has happened for a
    // while, since the next switch of profiles would have to page it in again.
    WatchTask<std::monostate> memory_trim{"memory-trim",
                                          [](std::monostate, Wait const& current) {
                                              if (sleep_for(std::chrono::seconds(10), current)) trim_memory();
                                          },
                                          [](std::monostate) {}};
    std::function<void()> const trim_memory_soon = [this] { memory_trim.set(std::monostate()); };

    // core/notify: what the page is told.
    Registered<PageEvents> events{registry, shell, exiting, pool};
    Registered<PendingNotices> notices{registry, events};
    Registered<PendingFailures> failures{registry, events};
    Registered<DiscardedKeysNotice> discarded_keys{
        registry, [this] { announce_keys_notice(NoticeStatus::EnhanceDiscardedKeys); },
        home_path(HomeEntry::ToldDiscardedKeys).value_or("")};
    Registered<LeftOutKeysNotice> left_out_keys{
        registry, [this] { announce_keys_notice(NoticeStatus::EnhanceLeftOutKeys); },
        home_path(HomeEntry::ToldLeftOutKeys).value_or("")};
    Registered<LeftOutNodesNotice> left_out_nodes{
        registry, [this] { announce_keys_notice(NoticeStatus::EnhanceLeftOutNodes); },
        home_path(HomeEntry::ToldLeftOutNodes).value_or("")};

    // config, enhance: the store, and what builds the core's configuration from it.
    Result<> const home_is_ready = init_app_home();  // before the store reads its files there
    Registered<Config> config{registry, notice_poster()};
    EnhanceChain chain{notice_poster()};
    RefusedNodes refused_nodes{
        {[this] { return std::string(selected_core(*config.settings.latest())); }, pool}};
    RuntimeGenerator generator{config, chain, leave_out_missing_geo_data,
                               std::bind_front(&RefusedNodes::leave_out, &refused_nodes)};
    DnsOverrideSync dns_override{config, events, notices};

    // corelink: the core's interface and its output.
    Registered<CoreLogBuffer> core_logs{registry};
    Registered<corelink::Mihomo> core{registry, core_settings()};
    Registered<corelink::Feeds> feeds{registry, core, pool};

    // core/runstate
    Registered<RunState> run_state{registry, run_state_needs()};

    // core/validate, core/selection
    Registered<Validator> validator{registry, validator_needs()};
    OpenConnections connections{config, core, pool};
    Registered<ChosenNodes> chosen_nodes{registry,
                                         {config, core, run_state, events, connections, pool,
                                          [this](auto group, auto node) {
                                              if (!exiting) tray.show_choice_soon(group, node);
                                          },
                                          [this] {
                                              if (!exiting) late_checks.look_at_groups();
                                          }}};

    // core/window
    WindowManager windows{{shell, config, events, [this] { lightweight.cancel_countdown(); },
                           [this] { hand_offs.run(start_successor); }}};
    Registered<UnsavedEdits> edits{registry, windows, events};

    // The connection to the companion service.
    ServiceClient service_client{service_ipc_config};
    OwnerSessions owner_sessions;

    // core/proxy_control
    Registered<ProxyControl> proxy{registry,
                                   {config, failures, run_state, exiting, instance.record.port, [this] {
                                        notify_desktop_event(shell, {DesktopNotice::SystemProxyMissed});
                                    }}};

    // core/service
    ServiceMode service_mode{{service_client, run_state, config, core, refresh_tray}};
    OwnerWatch owner_watch{
        {service_client, owner_sessions, run_state, proxy, core, events, refresh_tray, [this] {
             if (!exiting) reconciler.replace_lost_core();
         }}};
    Registered<ServiceCore> service_core{
        registry, {service_client, owner_sessions, owner_watch, service_mode, run_state, config, notices}};
    Registered<ServiceFiles> service_files{registry,
                                           {service_client, owner_sessions, run_state, config, core}};

    // core/manager
    Sidecar sidecar;
    DashboardDownload dashboard{{config, core}};
    Registered<ProviderWatch> providers{
        registry,
        {config, run_state, core, core_logs, service_core, events, dashboard, chosen_nodes, refresh_tray}};
    Registered<CoreManager> core_manager{
        registry,
        {run_state, config, generator, core, core_logs, sidecar, service_client, owner_sessions, service_mode,
         owner_watch, service_core, service_files, proxy, chosen_nodes, providers, events, failures, notices,
         exiting}};
    RuntimeUpdater updater{{config, generator, validator, refused_nodes, discarded_keys, left_out_keys,
                            left_out_nodes, run_state, core_manager}};
    MixedPortFallback port_fallback{{config, run_state, service_mode, sidecar, core, events}};
    UsableRuntime usable_runtime{{config, run_state, generator, updater, events}};
    Reconciler reconciler{{config, run_state, generator, updater, usable_runtime, core_manager, owner_watch,
                           port_fallback, proxy, chosen_nodes, core, events, exiting}};
    RuntimeFile runtime_file{{config, run_state, generator, core_manager, exiting}};
    Registered<Changes> changes{registry, changes_needs()};
    TunWatch tun_watch{{config, run_state, core, events, owner_watch, reconciler}};
    NetworkFollower network_follower{{config, core_manager, changes, core, connections, pool, exiting}};
    OutageNotices outages{{config, run_state, failures, events, [this] { return resolve_done && !exiting; }}};
    LateChecks late_checks{
        {config, validator, core, updater, usable_runtime, changes, events, pool, resolve_done}};

    // core/download, core/profile_timer
    Registered<Downloader> downloader{registry, downloader_needs()};
    Registered<ProfileTimer> profile_timer{registry, profile_timer_needs()};

    Registered<GeoDataDownload> geo_data{registry, geo_data_needs()};

    // core/tray, core/hotkey, core/lightweight
    std::atomic<LightweightState> lightweight_state = LightweightState::Normal;
    Registered<Tray> tray{registry, tray_needs()};
    Registered<Hotkey> hotkey{
        registry, {shell, config, [this](HotkeyFunction function) { actions.on_hotkey(function); }}};
    Registered<Lightweight> lightweight{registry, {shell, config, windows, edits, tray, lightweight_state}};

    // core/backup
    AutoBackupManager auto_backup{config};

    // core/update
    Registered<UpdateControl> updates{registry, {config, context.product, pool}};

    // feat: what the user does.
    Registered<CoreControl> core_control{registry,
                                         {config, run_state, core_manager, updater, validator, usable_runtime,
                                          reconciler, changes, port_fallback, events, failures}};
    Registered<ServiceCommands> service_commands{
        registry, {config, changes, core_manager, run_state, reconciler, core_control}};
    Registered<ProxyPorts> ports{registry, {config, run_state, changes, updater, events}};
    Registered<NodeChoice> node_choice{registry, {config, core, chosen_nodes, events, tray, connections}};
    Registered<NodeTests> node_tests{registry, config, core, tray, pool};
    Registered<BraskMode> mode{registry,
                               {config, changes, core_manager, chosen_nodes, connections, events, tray}};
    Registered<ConfigPatcher> patcher{
        registry,
        {config, changes, updater, events, logs, run_state, core_manager, service_core, updates, auto_backup,
         hotkey, tray, lightweight, profile_timer}};
    Registered<DnsSettings> dns{registry, {config, chain.files(), changes, updater, validator, events}};
    Registered<ProfileSwitch> profile_switch{registry, {config, changes, updater, events}};
    Registered<Profiles> profiles{
        registry, {config, generator, validator, changes, updater, profile_timer, tray, events, auto_backup}};
    Registered<Subscriptions> subscriptions{
        registry, {config, generator, downloader, changes, profile_timer, events, core}};
    Registered<BackupRestore> restore{registry,
                                      {config, changes, updater, usable_runtime, reconciler, patcher,
                                       port_fallback, chosen_nodes, profile_timer, events}};
    Registered<Icons> icons{registry, downloader};
    Registered<WebDavBackups> webdav_backups{registry, {config, restore, context.product}};
    Registered<UpdateInstall> update_install{registry, {config, updates, shell, pool}};
    Registered<CoreUpgrade> core_upgrade{
        registry, {config, publisher, downloader, run_state, service_mode, core_control, events, exiting}};
    Toggles toggles{{config, core, patcher, failures, events, outages, run_state}};
    Registered<DeepLinks> links{registry, links_needs()};

    // core/instance: after all that a request may reach.
    Tasks hand_offs{pool};
    Registered<InstanceServer> server{registry, server_needs()};
    Registered<Quit> quit{registry,
                          {shell, exiting, edits, events, config, changes, feeds, validator, run_state, proxy,
                           core_manager, server, downloader}};

    // What the tray and the hotkeys do: last, since that may be anything.
    DesktopActions actions{actions_needs()};

private:
    // Needs with callbacks are built in app_services.cpp.
    PostNotice notice_poster();
    static corelink::MihomoConfig core_settings();
    RunState::Needs run_state_needs();
    // KeysNotice has logged which keys they are.
    void announce_keys_notice(NoticeStatus kind) {
        events.emit_tolmo_event<&TolmoEventPayloads::notice>({kind, ""});
    }
    Validator::Needs validator_needs();
    Changes::Needs changes_needs();
    DeepLinks::Needs links_needs();
    InstanceServer::Needs server_needs();
    Downloader::Needs downloader_needs();
    ProfileTimer::Needs profile_timer_needs();
    GeoDataDownload::Needs geo_data_needs();
    Tray::Needs tray_needs();
    DesktopActions::Needs actions_needs();
};

}  // namespace tolmo
