// The configuration store: four layers of configuration, each a committed value with a draft.
//
//     auto language = config.settings.data()->language;
//
//     auto change = TRY(config.config_change_lock.lock(wait));       // one change at a time
//     auto layers = TRY(begin_layer_transaction({&config.settings, &config.runtime}));
//     config.settings.draft_mut([&](ITolmo& settings) { merge(settings, patch); });
//     …
//     TRY(save_settings(*config.settings.latest()));
//     commit_layer_transaction(std::move(layers));
//
// The list of profiles is changed by Draft::optimistic_edit instead.
//
// Locks that are held together are taken in this order:
//     1. profile_change_lock
//     2. config_change_lock
//     3. a layer's edit lock (in optimistic_edit)
//     4. RunState::lifecycle_lock
//     5. the mark of a service operation (only tried; current_run_state waits for its end)
//     6. ProxyControl's operation lock, then its write lock
//     7. the service client's handshake
//     8. short mutexes, under which no thread waits
// A ConfigUpdateGuard is taken before 4. Only wait_for_exclusive_update waits for one, and not under 2.
// Quit's and CoreUpgrade's locks come before all of them; UpdateControl's cache lock is held with none. A
// restore holds 1 while it patches the settings, so no effect of a setting may wait for 1.
// No lock is re-entrant.
#pragma once

#include "brask-tolmo-draft/draft.h"
#include "config/layer_files.h"
#include "config/runtime.h"

namespace tolmo {

// For a change of the list of profiles with all that it brings about, such as a switch.
using ProfileChangeLock = TaskLock<struct ProfileChange>;
// For a change of anything else that the core or the desktop has to follow.
using ConfigChangeLock = TaskLock<struct ConfigChange>;

class Config {
public:
    // Loads the layers from their files; see config/layer_files.h.
    explicit Config(PostNotice const& post_notice);

    Draft<IBraskTemp> core_config;
    Draft<ITolmo> settings;
    Draft<IProfiles> profiles;
    Draft<IRuntime> runtime{IRuntime()};  // empty until it is first built

    ProfileChangeLock profile_change_lock;
    ConfigChangeLock config_change_lock;

    // Changes, commits and saves the settings, with no effect on the running program. If the save fails, the
    // change stays in memory. Without the lock, another change's unfinished draft would be committed too.
    Result<> change_settings(ConfigChangeLock::Held const&, std::function<void(ITolmo&)> const& change);

    // The port that replaces a taken one until the program ends; 0 if none does.
    std::atomic<std::uint16_t> runtime_mixed_port_override = 0;
    // That of the runtime configuration, which the core is given. Before the first build, what is stored.
    std::uint16_t get_effective_mixed_port() const;

    // At the program's end: writes the committed values to their files, after the changes that are under
    // way. The draft of a change that outlasts `wait` is not saved: it may never have passed its check.
    void save_committed_layers(Wait const& wait);

private:
    std::shared_ptr<IBraskTemp const> const loaded_core_config_;
    std::shared_ptr<ITolmo const> const loaded_settings_;
    std::shared_ptr<IProfiles const> const loaded_profiles_;
};

}  // namespace tolmo
