#include "resolve.h"

#include "app_services.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "config/default_dns.h"
#include "config/profile_list.h"
#include "config/update_interval.h"
#include "core/window/main_window.h"
#include "feat/startup_runtime.h"
#include "utils/dirs.h"
#include "utils/resources.h"

namespace tolmo {

namespace {

void log_if_failed(Result<> const& step) {
    if (!step) log_failure(LogCategory::Setup, step.failure());
}

MainWindowLook look_of(ITolmo const& settings) {
    auto text = [](std::optional<Text> const& setting) {
        return setting ? std::optional(setting->str()) : std::nullopt;
    };
    return {.start_page = text(settings.start_page), .theme_mode = text(settings.theme_mode)};
}

void prepare_profiles(AppServices& app, Wait const& wait) {
    log_if_failed(migrate_profile_update_intervals(app.config, wait));
    log_if_failed(add_shared_items(app.config, wait));
}

void open_window(AppServices& app) {
    auto const settings = app.config.settings.data();
    set_language(resolve_supported_language(settings->language.value_or("")).value_or(system_language()));
    create_main_window(app.shell, !settings->enable_silent_start.value_or(false), look_of(*settings));
}

void prepare_files() {
    auto home = app_home_dir();
    auto resources = app_resources_dir();
    if (home && resources) copy_shipped_resources(*resources, *home);
    if (auto dns = init_dns_config(); !dns)
        log_warn(LogCategory::Setup, "DNS config initialization failed: {}", dns.failure().message());
}

void prepare_runtime(AppServices& app, Wait const& wait) {
    log_if_failed(
        prepare_runtime_config(app.config, app.generator, app.validator, app.updater, app.events, wait));
    if (auto synced = app.dns_override.sync_dns_override(wait); !synced)
        log_failure(LogCategory::Config, synced.failure());
    if (auto built = app.generator.ensure_runtime_config_initialized(wait); !built)
        log_error(LogCategory::Setup, "Config init verification failed: {}", built.failure().full());
}

void start_core(AppServices& app, Wait const& wait) {
    auto started = app.core_manager.start_core(wait);
    if (started) return app.events.announce_refresh(TolmoEvent::RefreshProxy);
    log_error(LogCategory::Core, "core manager initialization failed: {}", started.failure().full());
    app.failures.set_sidecar_failure(started.failure().full());
}

}  // namespace

void resolve_setup(AppServices& app, Wait const& wait) {
    log_info(LogCategory::BraskTolmoNox, "Version: {}", app.context.product.version);
    prepare_profiles(app, wait);
    open_window(app);
    prepare_files();
    prepare_runtime(app, wait);
    start_core(app, wait);
    app.shell.started();
}

}  // namespace tolmo
