// Changes of the settings and of the core's base configuration. Each is made as a whole: what is stored,
// what follows from it in the running program, and the files.
//
//     ITolmo patch;
//     patch.enable_system_proxy = true;
//     TRY(patcher.patch_tolmo(patch, wait));
//
// A change edits the layer's draft, applies the effects that its keys select (config/settings_effect.h), and
// commits. After a failure the draft is discarded, and the effects are applied again with the committed values. A port
// is changed in both documents (feat/port_patch.h).
#pragma once

#include "brask-tolmo-logging/logging_state.h"
#include "core/manager/changes.h"
#include "core/notify/page_events.h"
#include "ipc/command_failure.h"

namespace tolmo {

class AutoBackupManager;
class CoreManager;
class Hotkey;
class Lightweight;
class ProfileTimer;
class ServiceCore;
class Tray;
class UpdateControl;

class ConfigPatcher {
public:
    struct Needs {
        Config& config;
        Changes& changes;
        RuntimeUpdater& updater;
        PageEvents& events;
        LoggingState& logs;
        RunState& run_state;
        CoreManager& core_manager;
        ServiceCore& service_core;
        UpdateControl& updates;
        AutoBackupManager& auto_backup;
        Hotkey& hotkey;
        Tray& tray;
        Lightweight& lightweight;
        ProfileTimer& profile_timer;
    };
    explicit ConfigPatcher(Needs needs) : needs_(needs) {}

    // Waits for the change under way.
    Result<> patch_tolmo(ITolmo const& patch, Wait const& wait);
    // Flips a switch once the change under way has ended, and returns its new state.
    Result<bool> toggle(std::optional<bool> ITolmo::* flag, std::function<bool()> const& is_on,
                        Wait const& wait);
    // Makes the program follow the committed settings, which a larger change has put in the place of `earlier`.
    Result<> apply_stored_settings(Change& change, ITolmo const& earlier, Wait const& wait);
    // Refused while another update is under way.
    Result<> patch_brask_config(Mapping const& patch, Wait const& wait);

private:
    Result<> run_settings_update(Change& change, ITolmo const& patch, Wait const& wait);
    // After the commit: for what can't be taken back.
    void finish_settings_change(std::uint32_t effects_of_change, ITolmo const& patch);

    Result<> follow_committed_settings(Change const& change, std::uint32_t wanted, Wait const& wait);

    // In config_patcher_effects.cpp. The numbers are sets made by `effects()`.
    struct EffectsRequest {
        std::uint32_t wanted;
        std::uint32_t tolerated = 0;  // those whose failure is only logged
        bool goes_on_after_failure = false;
    };
    // Returns the first failure, if there was one.
    Result<> apply_effects(Change const& change, EffectsRequest const& request, ITolmo const& patch,
                           Wait const& wait);
    Result<> apply_settings_effect(Change const& change, SettingsEffect effect, ITolmo const& patch,
                                   Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
