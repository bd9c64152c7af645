// The program: creates its services in order, connects them, and follows what the desktop tells it.
// It is the same with and without a display; only the shell differs.
#pragma once

#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/logging_state.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "config/app_home.h"
#include "context/app_context.h"
#include "core/manager/apply_config.h"
#include "core/manager/sidecar.h"
#include "core/notify/page_events.h"
#include "core/notify/pending_failures.h"
#include "core/notify/pending_notices.h"
#include "core/selection/selected_nodes_activator.h"
#include "core/validate/validator.h"
#include "corelink/feeds.h"
#include "enhance/runtime_generator.h"
#include "feat/brask_mode.h"
#include "feat/config_patch.h"
#include "feat/dns_override_sync.h"
#include "feat/node_switch.h"
#include "feat/profile_switch.h"
#include "ipc/dispatch.h"
#include "shell/shell.h"

namespace tolmo {

class App final : private ShellEvents {
public:
    explicit App(Shell& shell);

    // Gives the exit code.
    int run() { return shell_.run(*this); }
    void flush_logs() { logs_.flush_log_writers(); }

private:
    void on_ready() override;
    void on_call(PageCall call) override { commands_.handle(std::move(call)); }
    bool on_exit_wanted(std::optional<int> code) override;
    void on_quit(std::move_only_function<void()> refused) override;
    void on_exit() override;
    bool on_close_wanted(Window& window) override;
    void on_page_loaded(Window& window) override;

    // The start, in its order.
    Result<> start_logging();
    void resolve_setup(Wait const& wait);
    void prepare_profiles(Wait const& wait);
    void open_window();
    void prepare_files();
    void prepare_runtime(Wait const& wait);
    void start_core(Wait const& wait);

    void quit(Wait const& wait);

    Services services();
    void post_notice(std::string_view notice, std::string const& message);

    // Each may use those above it.
    Shell& shell_;
    AppContext const context_;
    LoggingState logs_;
    ThreadPool pool_{"brask-tolmo-runtime"};
    std::atomic<bool> exiting_ = false;
    Platform platform_{context_.product.version};

    // What the page is told.
    PageEvents events_{shell_, exiting_, pool_};
    PendingNotices notices_{events_};
    PendingFailures failures_{events_};
    DiscardedKeysNotice discarded_keys_{
        [this] { events_.post_notice(NoticeStatus::EnhanceDiscardedKeys, ""); }};
    PostNotice const post_notice_{
        [this](std::string_view notice, std::string const& message) { post_notice(notice, message); }};

    // The store, and what the core's configuration is built with.
    Result<> const home_is_ready_{init_app_home()};  // before the store reads its files there
    Config config_{post_notice_};
    EnhanceChain chain_{post_notice_, discarded_keys_};
    RuntimeGenerator generator_{config_, chain_};
    DnsOverrideSync dns_override_{config_, events_, notices_};

    // The core.
    CoreLogBuffer core_logs_;
    corelink::Mihomo core_;
    corelink::Feeds feeds_{core_, pool_};
    Sidecar sidecar_{{config_, generator_, core_, logs_, core_logs_, pool_}};
    Validator validator_{{
        .exiting = exiting_,
        .core_name =
            [this] { return config_.settings.latest()->brask_core.value_or(core_builds.front()).str(); },
        .prepare_files = [](Wait const&) {},
    }};
    RuntimeUpdater updater_{{
        .config = config_,
        .generator = generator_,
        .validator = validator_,
        .exiting = exiting_,
        .apply_config_to_core =
            [this](auto const& file, Wait const& wait) {
                auto applied = apply_config_to_core(core_, sidecar_, file, wait);
                if (applied) failures_.clear_sidecar_failure();
                return applied;
            },
        .on_end = [this] { dns_override_.trigger(); },
    }};

    // What the user does.
    SelectedNodesActivator selected_nodes_;
    NodeSwitch node_switch_{{config_, core_, selected_nodes_, events_, pool_}};
    BraskMode mode_{{config_, core_, events_, pool_}};
    ConfigPatcher patcher_{{config_, generator_, updater_, events_, logs_}};
    ProfileSwitch profile_switch_{{config_, updater_, selected_nodes_, events_}};
    CommandDispatch commands_;
    Tasks tasks_{pool_};
};

// Runs the program in this shell to its end; `last` is called when nothing else will be. Returns
// only in builds that look for what was not given back: there everything is destroyed in order.
// Otherwise the process ends at once, without waiting for its threads.
int run_program(Shell& shell, std::function<void()> const& last);

}  // namespace tolmo
