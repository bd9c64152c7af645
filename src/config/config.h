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
    // Declared before the layers, whose loading makes the files' content known. A save keeps a copy of any other content,
    // and these tell of it.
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
    // For calls of the page that are refused instead of waiting for each other: fails with UpdateUnderWay while another
    // change from this function or the next one is under way or waits.
    Result<Change> begin_update(Wait const& wait);
    // Waits for such a change instead of failing, and makes begin_update() fail meanwhile.
    Result<Change> begin_update_after_others(Wait const& wait);

    // Changes, commits and saves the settings, with no effect on the running program. If the save fails, the
    // change stays in memory.
    Result<> change_settings(Change const&, std::function<void(ITolmo&)> const& edit);

    // The port that replaces a taken one until the program ends; 0 if none does.
    std::atomic<std::uint16_t> runtime_mixed_port_override = 0;
    // The port of the runtime configuration, which the core is given. Before the first build, what is stored.
    std::uint16_t get_effective_mixed_port() const;

    // At the program's end: writes the committed values to their files, after the changes that are under
    // way. The draft of a change that outlasts `wait` is not saved: it may never have passed its check.
    void save_committed_layers(Wait const& wait);

private:
    UpdateLock update_lock_;
    ChangeLock change_lock_;
};

}  // namespace tolmo
