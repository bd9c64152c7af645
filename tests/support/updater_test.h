// For tests of what changes the core's configuration, below the whole program:
//
//     class ProfileSwitchTest : public UpdaterTest {};
//     TEST_F(ProfileSwitchTest, …) { EXPECT_TRUE(changes.update_config(wait)->is_valid()); }
//
// The stand-in core checks configurations, but none runs: `apply` takes its place. Its file is written before.
#pragma once

#include <gmock/gmock.h>

#include "core/manager/changes.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/selection/selected_nodes_replay.h"
#include "corelink/mihomo.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"

namespace tolmo {

class UpdaterTest : public testing::Test {
protected:
    static void no_notice(std::string_view, std::string const&) {}

    // First, so that everything below is built and destroyed while the test's environment holds,
    // the thread pool included.
    TemporaryHome home;
    Wait wait;
    std::atomic<bool> exiting = false;
    RecordingShell shell;
    ThreadPool pool{"test"};
    PageEvents events{shell, exiting, pool};
    DiscardedKeysNotice discarded_keys{[] {}};
    LeftOutKeysNotice left_out_keys{[] {}};
    Config config{no_notice};
    EnhanceChain chain{no_notice, discarded_keys, left_out_keys};
    RuntimeGenerator generator{config, chain};
    Validator validator{{exiting, [] { return "tolmo-mihomo"; }, [](Wait const&) {}}};
    RunState run_state{{events, false}};
    corelink::Mihomo no_core{{.protocol = corelink::Protocol::LocalSocket}};
    SelectedNodesActivator activator;
    SelectedNodesReplay replay{{config, no_core, activator, events}};

    // A test may assign this and `on_end` at any time: the lambdas below capture `this` and look
    // them up on each call.
    std::function<Result<>()> apply = [] { return Result<>(); };
    std::function<void()> on_end = [] {};
    RuntimeUpdater updater{{config, generator, validator, run_state, replay,
                            [] { return CoreUpdate::Reload; },
                            [this](Wait const&) -> Result<> {
                                // If writing fails, TRY returns that failure and `apply` isn't
                                // called.
                                TRY(generator.write_runtime_file());
                                return apply();
                            },
                            [] { return std::nullopt; }}};
    Changes changes{{.config = config,
                     .updater = updater,
                     .exiting = exiting,
                     .core_is_ready = [] { return false; },
                     .keep_chosen_mode = [](Change&, Wait const&) {},
                     .reconcile = [](auto&&...) { return Result<>(); },
                     .on_end = [this] { on_end(); }}};
};

}  // namespace tolmo
