// The configuration store: four layers of configuration, each a committed value with a draft.
//
//     auto language = config.settings.data()->language;
//
//     auto change = TRY(config.begin_change(wait));       // see config/change.h
//     config.settings.draft_mut([&](ITolmo& settings) { merge(settings, patch); });
//     TRY(change.commit());
//
// The list of profiles is edited by `edit_profiles` (config/profile_list.h), which needs no change of its own.
#pragma once

#include "base/user_file.h"
#include "config/change.h"
#include "config/layer.h"
#include "config/layer_files.h"
#include "config/runtime.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

struct UpdateUnderWay {
    std::string message() const { return "configuration update is already running"; }
};

class Config {
public:
    // Loads the layers from their files; see config/layer_files.h. `post_notice` announces what `documents` holds.
    explicit Config(PostNotice const& post_notice);

    DocumentNotices documents;

private:
    // Before the layers, since loading them is what the first save is compared with.
    WatchedFile watch(Result<std::filesystem::path> const& file);
    WatchedFile const core_config_file_;
    WatchedFile const settings_file_;
    WatchedFile const profiles_file_;

public:
    Layer<IBraskTemp> core_config;
    Layer<ITolmo> settings;
    Layer<IProfiles> profiles;
    Layer<IRuntime> runtime{IRuntime()};  // empty until it is first built

    // One change at a time, in the order of the calls. Fails only if `wait` ends first.
    Result<Change> begin_change(Wait const& wait);
    // For the page's calls of which a second one is refused: fails with UpdateUnderWay while one of them, or a change
    // from the next function, is under way or waits.
    Result<Change> begin_update(Wait const& wait);
    // Refuses them, but isn't refused itself.
    Result<Change> begin_update_after_others(Wait const& wait);

    // Changes, commits and saves the settings, with no effect on the running program. If the save fails, the
    // change stays in memory.
    Result<> change_settings(Change const&, std::function<void(ITolmo&)> const& edit);

    // The port that replaces a taken one until the program ends; 0 if none does.
    std::atomic<std::uint16_t> runtime_mixed_port_override = 0;
    // That of the runtime configuration, which the core is given. Before the first build, what is stored.
    std::uint16_t get_effective_mixed_port() const;

    // At the program's end: writes the committed values to their files, after the changes that are under
    // way. The draft of a change that outlasts `wait` is not saved: it may never have passed its check.
    void save_committed_layers(Wait const& wait);

private:
    UpdateLock update_lock_;
    ChangeLock change_lock_;
};

}  // namespace tolmo
