// The effects of a change on the running program and the desktop.
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "context/product.h"
#include "core/backup/auto_backup.h"
#include "core/hotkey.h"
#include "core/lightweight.h"
#include "core/manager/core_manager.h"
#include "core/profile_timer.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/service_core.h"
#include "core/tray/tray.h"
#include "feat/config_patcher.h"
#include "ipc/system_proxy_error.h"
#include "platform/desktop_entry.h"

namespace tolmo {

using enum SettingsEffect;

namespace {

// Both directions are carried out, so a switch that is off also takes away an entry left from
// before. A removal that returns false is a success too, and just isn't logged.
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

// Chooses the name under which a proxy failure is reported. The first test is for presence, not
// for the value: unset gives Restore, true gives Enable and false gives Disable.
FailedOperation proxy_operation(ITolmo const& patch) {
    if (!patch.enable_system_proxy) return FailedOperation::SystemProxyRestore;
    return *patch.enable_system_proxy ? FailedOperation::SystemProxyEnable
                                      : FailedOperation::SystemProxyDisable;
}

}  // namespace

// In the order of SettingsEffect.
Result<> ConfigPatcher::apply_effects(Change const& change, EffectsRequest const& request,
                                      ITolmo const& patch, Wait const& wait) {
    // Starts out as a success and is replaced only while it still is one, so later failures don't
    // hide the first.
    Result<> first_failure;
    // Takes the lowest set bit each time and then clears it. With `wanted` at binary 1010, effect
    // 1 is applied, `rest` becomes 1000, effect 3 follows, and `rest` is 0. Zero applies nothing
    // and succeeds.
    for (auto rest = request.wanted; rest != 0; rest &= rest - 1) {
        auto const effect = static_cast<SettingsEffect>(std::countr_zero(rest));
        auto const result = apply_settings_effect(change, effect, patch, wait);
        if (result) continue;
        // A tolerated failure neither stops the loop nor reaches the caller, even when
        // goes_on_after_failure is false.
        if (request.tolerated & effects(effect)) {
            log_failure(LogCategory::Tray, result.failure());
            continue;
        }
        if (first_failure) first_failure = result;
        // The effects after this one are then not applied, while those before it stay applied
        // until the caller undoes them.
        if (!request.goes_on_after_failure) break;
    }
    return first_failure;
}

// Brings the program in line with the latest settings: those of a change under way or, after it has failed, the committed
// ones. Runs within a change, so no effect may wait for another one.
Result<> ConfigPatcher::apply_settings_effect(Change const& change, SettingsEffect effect,
                                              ITolmo const& patch, Wait const& wait) {
    auto const settings = needs_.config.settings.latest();
    // Effects that can fail return their own result; the others break and end in the success at
    // the bottom.
    switch (effect) {
        case UpdateCoreConfig:
            return needs_.updater.follow_settings(change, wait);
        case AutoLaunch:
            return update_auto_launch(*settings);
        case Language:
            set_language(settings->get_language());
            break;
        // The only effect that looks at `patch`, and just to name the operation in a failure. The
        // others take their values from `settings`, so they work the same when old settings are
        // restored.
        case SystemProxy:
            return needs_.core_manager.apply_proxy_settings(ProxyReach::Everywhere, wait,
                                                            proxy_operation(patch));
        case Hotkeys:
            // An unset list is handed over as an empty one, so taking the key out of the settings
            // also reaches the hotkeys.
            return needs_.hotkey.update(settings->hotkeys.value_or(std::vector<Text>()));
        case GlobalHotkeys:
            needs_.hotkey.setup();
            break;
        case TrayMenu:
            return needs_.tray.update_menu(wait);
        case TrayIcon:
            return needs_.tray.update_icon(*settings, wait);
        case TrayTooltip:
            needs_.tray.update_tooltip(wait);
            break;
        case TrayClickEvent:
            return needs_.tray.update_click_behavior();
        case LightweightMode:
            // Switching off is an act of its own here, since an earlier change may have enabled
            // the mode.
            if (value_of<&ITolmo::enable_auto_light_weight_mode>(*settings)) {
                needs_.profile_timer.init();  // unless the start-up has done so
                needs_.lightweight.enable_auto_lightweight_mode();
            } else {
                needs_.lightweight.disable_auto_lightweight_mode();
            }
            break;
        case AppLogLevel:
            needs_.logs.reload_tracing_filter(settings->get_log_level());
            break;
        case LogFiles:
            // The program's own logs go first. If their rotation fails, the service's writer isn't
            // touched; otherwise both get the same rotation.
            TRY(needs_.logs.update_rotation(settings->log_rotation()));
            needs_.service_core.update_service_log_writer(settings->log_rotation(), wait);
            break;
        case AutoBackup:
            needs_.auto_backup.update_settings(AutoBackupSettings::from(*settings));
            break;
    }
    return {};
}

}  // namespace tolmo
