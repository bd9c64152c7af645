/*
 * Carries out one effect of a settings change by handing it to the hotkeys, the tray or
 * lightweight mode. Some effects take their values from the patch, others from the latest
 * settings. A failure goes back to the caller where the part concerned reports one.
 */
#include "feat/shell_effects.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/hotkey.h"
#include "core/lightweight.h"
#include "core/profile_timer.h"
#include "core/tray/tray.h"

namespace tolmo {

Result<> ShellEffects::apply(SettingsEffect effect, ITolmo const& patch, Wait const& wait) const {
    // Binds by position, so these names must keep the order of the fields in Needs.
    auto const& [config, hotkey, tray, lightweight, timer] = needs_;
    switch (effect) {
        case SettingsEffect::Hotkeys:
            return hotkey.update(*patch.hotkeys);
        case SettingsEffect::TrayMenu:
            return tray.update_menu(wait);
        case SettingsEffect::TrayIcon:
            return tray.update_icon(*config.settings.latest(), wait);
        case SettingsEffect::TrayTooltip:
            tray.update_tooltip(wait);
            return {};
        case SettingsEffect::TrayClickEvent:
            return tray.update_click_behavior();
        case SettingsEffect::LightweightMode:
            // An absent value isn't equal to true, so a patch without this setting leaves the
            // timer alone.
            if (patch.enable_auto_light_weight_mode == true) timer.init();  // unless the start-up has done so
            set_auto_lightweight_mode(patch);
            return {};
        default:
            std::unreachable();
    }
}

void ShellEffects::set_up_hotkeys() const { needs_.hotkey.setup(); }

void ShellEffects::set_auto_lightweight_mode(ITolmo const& settings) const {
    if (value_of<&ITolmo::enable_auto_light_weight_mode>(settings))
        needs_.lightweight.enable_auto_lightweight_mode();
    else
        needs_.lightweight.disable_auto_lightweight_mode();
}

}  // namespace tolmo
