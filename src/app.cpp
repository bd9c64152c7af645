#include "app.h"

#include <csignal>

#include <unistd.h>

#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "config/default_dns.h"
#include "config/profile_list.h"
#include "config/update_interval.h"
#include "core/window/main_window.h"
#include "feat/startup_runtime.h"
#include "platform/sockets.h"
#include "utils/dirs.h"
#include "utils/log_retention.h"
#include "utils/resources.h"

namespace tolmo {

namespace {

// Our own core, until the companion service runs it.
corelink::MihomoConfig core_settings() {
    auto socket = sidecar_socket();
    return {.protocol = corelink::Protocol::LocalSocket,
            .socket_path = socket ? std::optional(socket->string()) : std::nullopt};
}

void log_if_failed(Result<> const& step) {
    if (!step) log_failure(LogCategory::Setup, step.failure());
}

MainWindowLook look_of(ITolmo const& settings) {
    auto text = [](std::optional<Text> const& setting) {
        return setting ? std::optional(setting->str()) : std::nullopt;
    };
    return {.start_page = text(settings.start_page), .theme_mode = text(settings.theme_mode)};
}

}  // namespace

int run_program(Shell& shell, std::function<void()> const& last) {
    std::signal(SIGPIPE, SIG_IGN);  // a peer that has gone is a failed write, not our end
    auto app = std::make_unique<App>(shell);
    auto code = app->run();
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    app.reset();
    last();
    return code;
#else
    last();
    _exit(code);
#endif
}

App::App(Shell& shell)
    : shell_(shell),
      core_(core_settings()),
      commands_(context_.grants, services(),
                {
                    app_commands(),
                    config_commands(),
                    core_api_commands(),
                    dns_commands(),
                    listener_commands(),
                    network_commands(),
                    notice_commands(),
                    profile_commands(),
                    proxy_commands(),
                    runtime_commands(),
                    system_commands(),
                },
                pool_) {
    log_if_failed(home_is_ready_);
    if (auto started = start_logging(); !started)
        log_error(LogCategory::Setup, "Failed to init work dir/logger: {}", started.failure().full());
    if (home_is_ready_)
        tasks_.run([this](Wait const&) { clean_old_logs(config_.settings.data()->auto_log_clean); });
}

Result<> App::start_logging() {
    auto settings = config_.settings.latest();
    return logs_.init({.level = settings->get_log_level(),
                       .app_logs_dir = TRY(app_logs_dir()),
                       .sidecar_logs_dir = TRY(sidecar_logs_dir()),
                       .rotation = settings->log_rotation()});
}

void App::on_ready() {
    log_info(LogCategory::System, "应用就绪");
    tasks_.run([this](Wait const& wait) { resolve_setup(wait); });
}

// The start-up sequence. A step that fails is logged, and the next one follows.
void App::resolve_setup(Wait const& wait) {
    log_info(LogCategory::BraskTolmoNox, "Version: {}", context_.product.version);
    prepare_profiles(wait);
    open_window();
    prepare_files();
    prepare_runtime(wait);
    start_core(wait);
    shell_.started();
}

void App::prepare_profiles(Wait const& wait) {
    log_if_failed(migrate_profile_update_intervals(config_, wait));
    log_if_failed(add_shared_items(config_, wait));
}

void App::open_window() {
    auto const settings = config_.settings.data();
    set_language(resolve_supported_language(settings->language.value_or("")).value_or(system_language()));
    create_main_window(shell_, !settings->enable_silent_start.value_or(false), look_of(*settings));
}

void App::prepare_files() {
    auto home = app_home_dir();
    auto resources = app_resources_dir();
    if (home && resources) copy_shipped_resources(*resources, *home);
    if (auto dns = init_dns_config(); !dns)
        log_warn(LogCategory::Setup, "DNS config initialization failed: {}", dns.failure().message());
}

void App::prepare_runtime(Wait const& wait) {
    log_if_failed(prepare_runtime_config(config_, generator_, validator_, updater_, events_, wait));
    if (auto synced = dns_override_.sync_dns_override(wait); !synced)
        log_failure(LogCategory::Config, synced.failure());
    if (auto built = generator_.ensure_runtime_config_initialized(wait); !built)
        log_error(LogCategory::Setup, "Config init verification failed: {}", built.failure().full());
}

void App::start_core(Wait const& wait) {
    auto started = sidecar_.start_core_by_sidecar(wait);
    if (started) return events_.announce_refresh(TolmoEvent::RefreshProxy);
    log_error(LogCategory::Core, "core manager initialization failed: {}", started.failure().full());
    failures_.set_sidecar_failure(started.failure().full());
}

void App::on_page_loaded(Window& window) {
    if (window.settings().label == main_window) on_main_window_page_load(window);
}

// The program goes on without it; its place is then in the tray.
bool App::on_close_wanted(Window& window) {
    if (window.settings().label != main_window || exiting_) return true;
    window.hide();
    return false;
}

bool App::on_exit_wanted(std::optional<int> code) {
    if (code) return true;
    if (!exiting_) on_quit([] {});
    return false;
}

// Nothing refuses.
void App::on_quit(std::move_only_function<void()>) {
    tasks_.run([this](Wait const& wait) { quit(wait); });
}

void App::quit(Wait const& wait) {
    log_debug(LogCategory::System, "启动退出流程");
    exiting_ = true;
    // A core that hangs may hold up a change of the profiles for ever, but not our end.
    config_.save_all_drafts(Wait(wait, std::chrono::seconds(3)));
    shell_.exit(0);
}

void App::on_exit() {
    exiting_ = true;
    log_info(LogCategory::System, "Application exited");
    flush_logs();
}

Services App::services() {
    Services all;
    all.add(shell_);
    all.add(pool_);
    all.add(platform_);
    all.add(events_);
    all.add(notices_);
    all.add(failures_);
    all.add(discarded_keys_);
    all.add(core_);
    all.add(sidecar_);
    all.add(feeds_);
    all.add(config_);
    all.add(config_.runtime);
    all.add(selected_nodes_);
    all.add(node_switch_);
    all.add(mode_);
    all.add(validator_);
    all.add(updater_);
    all.add(patcher_);
    all.add(profile_switch_);
    all.add(chain_.files());
    all.add(core_logs_);
    return all;
}

// From libraries that know a notice only by its key.
void App::post_notice(std::string_view notice, std::string const& message) {
    if (auto status = parse<NoticeStatus>(notice)) events_.post_notice(*status, message);
}

}  // namespace tolmo
