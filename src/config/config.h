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

// Further changes of the settings wait for one of their kind; during one of the core's configuration, those of the page
// are refused. All wait for what the program does by itself, such as writing a file or replacing a lost core.
enum class ChangeKind : std::uint8_t { Core, Settings, Own };

// A change that is refused, since another one is under way.
struct ChangeUnderWay {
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

    // One change at a time. The first function waits for the end of the one under way: for what must not be refused,
    // such as a click in the tray.
    Result<Change> begin_change(Wait const& wait, ChangeKind kind = ChangeKind::Core);
    // Fails with ChangeUnderWay unless that one ends within a moment.
    Result<Change> begin_change_soon(Wait const& wait);
    // Waits for another change of the settings, but fails in the same way during one of the core's configuration.
    Result<Change> begin_settings_change(Wait const& wait);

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
    ChangeLock change_lock_;
    std::atomic<ChangeKind> latest_change_ = ChangeKind::Core;
};

}  // namespace tolmo
