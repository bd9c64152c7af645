// The effects of a change on the running program and the desktop.
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "context/product.h"
#include "core/manager/core_manager.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/service_core.h"
#include "feat/config_patcher.h"
#include "feat/shell_effects.h"
#include "ipc/system_proxy_error.h"
#include "platform/desktop_entry.h"

namespace tolmo {

using enum SettingsEffect;

namespace {

Result<> update_auto_launch(ITolmo const& settings) {
    auto const name = ProductSettings().name;
    bool const enable = value_of<&ITolmo::enable_auto_launch>(settings);
    log_info(LogCategory::System, "Setting auto-launch enabled state to: {}", enable);
    if (enable) {
        TRY(add_autostart_entry().context("failed to register the {} task", name));
        log_info(LogCategory::Setup, "Registered the {} auto-launch task", name);
    } else if (TRY(remove_autostart_entry().context("failed to remove the {} task", name))) {
        log_info(LogCategory::Setup, "Removed the {} auto-launch task", name);
    }
    return {};
}

FailedOperation proxy_operation(ITolmo const& patch) {
    if (!patch.enable_system_proxy) return FailedOperation::SystemProxyRestore;
    return *patch.enable_system_proxy ? FailedOperation::SystemProxyEnable
                                      : FailedOperation::SystemProxyDisable;
}

}  // namespace

// In the order of SettingsEffect.
Result<> ConfigPatcher::apply_effects(Change const& change, EffectsRequest const& request,
                                      ITolmo const& patch, Wait const& wait) {
    Result<> first_failure;
    for (auto rest = request.wanted; rest != 0; rest &= rest - 1) {
        auto const effect = static_cast<SettingsEffect>(std::countr_zero(rest));
        auto const result = apply_settings_effect(change, effect, patch, wait);
        if (result) continue;
        if (request.tolerated & effects(effect)) {
            log_failure(LogCategory::Tray, result.failure());
            continue;
        }
        if (first_failure) first_failure = result;
        if (!request.goes_on_after_failure) break;
    }
    return first_failure;
}

ITolmo ConfigPatcher::with_substitutes(ITolmo settings) {
    auto const language = value_of<&ITolmo::language>(settings);
    settings.language = Text(resolve_supported_language(language).value_or(system_language()));
    if (!settings.hotkeys) settings.hotkeys.emplace();
    return settings;
}

// The draft is gone by now, so applying an effect again brings the program back to the committed value. The core and
// the desktop's proxy follow at the end of the change, and the tray's pictures and texts by themselves.
void ConfigPatcher::follow_committed_settings(Change const& change, std::uint32_t wanted, Wait const& wait) {
    auto const committed = with_substitutes(*needs_.config.settings.data());
    EffectsRequest const all{.wanted = wanted & effects(AutoLaunch, Language, Hotkeys, TrayClickEvent,
                                                        LightweightMode, AppLogLevel, LogFiles),
                             .tolerated = effects(TrayClickEvent),  // fails only without a tray
                             .goes_on_after_failure = true};
    if (auto const followed = apply_effects(change, all, committed, wait); !followed)
        log_error(LogCategory::Config, "the program does not follow its settings after a failed change: {}",
                  followed.failure().full());
}

// Runs within a change, so no effect may wait for another one.
Result<> ConfigPatcher::apply_settings_effect(Change const& change, SettingsEffect effect,
                                              ITolmo const& patch, Wait const& wait) {
    switch (effect) {
        case UpdateCoreConfig:
            return needs_.updater.follow_settings(change, wait);
        case AutoLaunch:
            return update_auto_launch(*needs_.config.settings.latest());
        case Language:
            set_language(*patch.language);
            break;
        case SystemProxy:
            return needs_.core_manager.apply_proxy_settings(ProxyReach::Everywhere, wait,
                                                            proxy_operation(patch));
        case Hotkeys:
        case TrayMenu:
        case TrayIcon:
        case TrayTooltip:
        case TrayClickEvent:
        case LightweightMode:
            return needs_.shell_effects.apply(effect, patch, wait);
        case AppLogLevel:
            needs_.logs.reload_tracing_filter(patch.get_log_level());
            break;
        case LogFiles: {
            auto const rotation = needs_.config.settings.latest()->log_rotation();
            TRY(needs_.logs.update_rotation(rotation));
            needs_.service_core.update_service_log_writer(rotation, wait);
            break;
        }
        case AutoBackup:  // follows the commit
            break;
    }
    return {};
}

}  // namespace tolmo
