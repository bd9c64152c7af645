// What a change of the settings brings about in the hotkeys, the tray and lightweight mode.
//
//     TRY(shell_effects.apply(SettingsEffect::Hotkeys, patch, wait));
#pragma once

#include "base/wait.h"
#include "config/settings_effect.h"

namespace tolmo {

class Config;
class Hotkey;
struct ITolmo;
class Lightweight;
class ProfileTimer;
class Tray;

class ShellEffects {
public:
    struct Needs {
        Config& config;
        Hotkey& hotkey;
        Tray& tray;
        Lightweight& lightweight;
        ProfileTimer& timer;
    };
    explicit ShellEffects(Needs needs) : needs_(needs) {}

    // One of the effects from Hotkeys to LightweightMode, while the latest settings hold the patch.
    Result<> apply(SettingsEffect effect, ITolmo const& patch, Wait const& wait) const;
    // When a draft that switches the hotkeys on or off has been committed or discarded.
    void set_up_hotkeys() const;

private:
    void set_auto_lightweight_mode(ITolmo const& settings) const;

    Needs const needs_;
};

}  // namespace tolmo
