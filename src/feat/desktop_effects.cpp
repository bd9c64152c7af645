// What a change of the settings does to the desktop. No rollback of files takes that back.
#include "brask-tolmo-logging/log.h"
#include "context/product.h"
#include "feat/config_patch.h"
#include "ipc/system_proxy_error.h"
#include "platform/desktop_entry.h"

namespace tolmo {

// Reads the newest settings, a draft included, so the same steps serve to apply a draft and, once
// it is dropped, to restore the committed value. An unset switch counts as off.
Result<> ConfigPatcher::apply_auto_launch() {
    auto const name = ProductSettings().name;
    bool const enable = needs_.config.settings.latest()->enable_auto_launch.value_or(false);
    log_info(LogCategory::System, "Setting auto-launch enabled state to: {}", enable);
    if (enable) {
        TRY(add_autostart_entry(name).context("failed to register the {} task", name));
        log_info(LogCategory::Setup, "Registered the {} auto-launch task", name);
    } else if (TRY(remove_autostart_entry().context("failed to remove the {} task", name))) {
        log_info(LogCategory::Setup, "Removed the {} auto-launch task", name);
    }
    // Reached only when the entry was written or removed without failure, since TRY returns
    // earlier. A failed attempt therefore leaves nothing for undo_desktop_effects to take back.
    desktop_effects_ |= effects(SettingsEffect::AutoLaunch);
    return {};
}

Result<> ConfigPatcher::apply_system_proxy(ITolmo const& patch, Wait const& wait) {
    using enum FailedOperation;
    auto const wanted = patch.enable_system_proxy;
    // An absent value gives SystemProxyRestore, true gives SystemProxyEnable and false
    // SystemProxyDisable. undo_desktop_effects passes an empty patch and so gets the first.
    auto applied = needs_.apply_proxy_settings(wait, !wanted   ? SystemProxyRestore
                                                     : *wanted ? SystemProxyEnable
                                                               : SystemProxyDisable);
    // A change that was only partly applied has touched the desktop as well, so it is marked for
    // undoing although it is returned as a failure.
    if (applied || applied.failure().find<SystemProxyPartlyApplied>())
        desktop_effects_ |= effects(SettingsEffect::SystemProxy);
    return applied;
}

// The draft is gone by now, so running an effect again gives the desktop the committed values.
void ConfigPatcher::undo_desktop_effects(Wait const& wait) {
    // A failed undo is only logged, so that the second effect still gets its turn.
    auto report = [](std::string_view what, Result<> const& undone) {
        if (!undone)
            log_error(LogCategory::Config, "failed to restore {} after a failed settings change: {}", what,
                      undone.failure().full());
    };
    if (desktop_effects_ & effects(SettingsEffect::AutoLaunch)) report("auto-launch", apply_auto_launch());
    if (desktop_effects_ & effects(SettingsEffect::SystemProxy))
        report("the system proxy", apply_system_proxy({}, wait));
}

}  // namespace tolmo
