#include "feat/proxy_ports.h"

#include "brask-tolmo-logging/log.h"
#include "config/snapshot.h"
#include "core/manager/core_manager.h"
#include "core/notify/page_events.h"
#include "ipc/rollback_failure.h"

namespace tolmo {

namespace {

// A listener that is switched off needs a port too.
Result<> check_ports(ProxyPortSettings const& ports) {
    std::pair<std::string_view, std::uint16_t> const all[] = {{"mixed", ports.mixed_port},
                                                              {"SOCKS", ports.socks.port},
                                                              {"HTTP", ports.http.port},
                                                              {"redir", ports.redir.port},
                                                              {"TProxy", ports.tproxy.port}};
    for (auto [name, port] : all)
        if (port == 0) return fail("{} proxy port must be between 1 and 65535", name);
    return {};
}

}  // namespace

// One save. Unless it is committed, its drafts go and the session's fallback port comes back.
class ProxyPorts::Change {
public:
    Change(Needs const& needs, Mapping running, LayerTransaction drafts, Wait const& wait)
        : needs_(needs),
          wait_(wait),
          running_(std::move(running)),
          drafts_(std::move(drafts)),
          earlier_override_(needs.config.runtime_mixed_port_override.exchange(0)) {
        needs_.run_state.core_running = false;  // the PAC script would name a port that isn't open yet
    }
    ~Change() {
        discard();
        needs_.run_state.sync_core_running();
    }

    Result<SaveProxyPortsOutcome> save(ProxyPortSettings const& ports) {
        TRY(build_candidate(ports));
        if (auto const conflict = TRY(probe())) return SaveProxyPortsOutcome(*conflict);
        auto const yaml = TRY(validate_candidate());

        auto const snapshot = TRY(ConfigSnapshot::capture());
        if (auto written = needs_.generator.write_runtime_file(*yaml); !written) {
            if (auto restored = snapshot.restore(); !restored)
                return attach_rollback_failure(written.failure(), restored.failure());
            return written.failure().context("failed to persist candidate Runtime Configuration");
        }
        if (core_was_running_)
            if (auto restarted = needs_.manager.restart_core_inner(wait_); !restarted)
                return explain_failed_restart(restarted.failure(), snapshot);
        if (auto saved = save_documents(); !saved) {
            auto const restored = restore_proxy_port_state(snapshot);
            return restored ? saved.failure() : attach_rollback_failure(saved.failure(), restored.failure());
        }
        commit_layer_transaction(*std::exchange(drafts_, std::nullopt));
        return SaveProxyPortsOutcome(save_ports::Saved());
    }

private:
    bool core_runs() const { return needs_.run_state.get_running_mode() != RunningMode::NotRunning; }

    void discard() {
        if (std::exchange(drafts_, std::nullopt))
            needs_.config.runtime_mixed_port_override = earlier_override_;
    }

    Result<> build_candidate(ProxyPortSettings const& ports) {
        needs_.config.core_config.draft_mut([&](IBraskTemp& draft) {
            draft.patch_config({{"mixed-port", ports.mixed_port},
                                {"socks-port", ports.socks.port},
                                {"port", ports.http.port}});
        });
        needs_.config.settings.draft_mut([&](ITolmo& draft) {
            draft.tolmo_mixed_port = ports.mixed_port;
            draft.tolmo_socks_port = ports.socks.port;
            draft.tolmo_socks_enabled = ports.socks.enabled;
            draft.tolmo_port = ports.http.port;
            draft.tolmo_http_enabled = ports.http.enabled;
        });
        TRY(needs_.generator.generate_runtime_config(wait_).context(
            "failed to generate candidate proxy port configuration"));
        auto const candidate = needs_.config.runtime.latest()->config;
        if (!candidate) return fail("candidate Runtime Configuration is unavailable");
        candidate_ = *candidate;
        core_was_running_ = core_runs();
        return {};
    }

    Result<std::optional<probe_outcome::Conflict>> probe() const {
        return conflict_of(probe_listener_change(core_was_running_ ? std::optional(running_) : std::nullopt,
                                                 candidate_, wait_));
    }

    Result<std::shared_ptr<std::string const>> validate_candidate() const {
        auto yaml = TRY(needs_.generator.render_runtime_yaml().context(
            "failed to serialize candidate proxy port configuration"));
        auto const outcome = TRY(needs_.validator.validate_runtime_config(yaml, wait_)
                                     .context("failed to validate candidate proxy port configuration"));
        if (!outcome.is_valid())
            return fail("candidate proxy port configuration is invalid: {}", outcome.text());
        return yaml;
    }

    Result<> save_documents() const {
        auto& config = needs_.config;
        TRY(save_core_config(*config.core_config.latest())
                .context("failed to persist Application Merge Configuration"));
        return save_settings(*config.settings.latest()).context("failed to persist selected proxy ports");
    }

    // A port may have been taken between the probe and the restart.
    Result<SaveProxyPortsOutcome> explain_failed_restart(Failure const& failure,
                                                         ConfigSnapshot const& snapshot) {
        if (auto restored = restore_proxy_port_state(snapshot); !restored)
            return attach_rollback_failure(failure, restored.failure())
                .context("failed to activate the proxy port configuration");
        auto const conflict = TRY(probe());
        if (!conflict) return failure.context("failed to activate the proxy port configuration");
        log_warn(LogCategory::Config, "Proxy port became unavailable while Mihomo was restarting: {}",
                 failure.full());
        return SaveProxyPortsOutcome(*conflict);
    }

    Result<> restore_proxy_port_state(ConfigSnapshot const& snapshot) {
        discard();
        auto const files = snapshot.restore();
        if (!files) (void)needs_.generator.generate_runtime_file().ok();
        if (!core_was_running_) return files;
        auto core = core_runs() ? needs_.manager.restart_core_inner(wait_) : needs_.manager.start_core(wait_);
        if (core) return files;
        if (!files)
            core = core.failure().context(
                fmt::format("failed to restore configuration files: {}", files.failure().full()));
        return core.failure().context("failed to restore the previous core");
    }

    Needs const& needs_;
    Wait const& wait_;
    Mapping const running_;
    Mapping candidate_;
    std::optional<LayerTransaction> drafts_;
    std::uint16_t const earlier_override_;
    bool core_was_running_ = false;
};

Result<SaveProxyPortsOutcome> ProxyPorts::save_proxy_ports(Wait const& wait, ProxyPortSettings const& ports) {
    TRY(check_ports(ports));
    auto& config = needs_.config;
    auto const held = TRY(config.config_change_lock.lock(wait));
    auto const guard = TRY(needs_.updater.begin_update());
    auto const running = config.runtime.data()->config;
    if (!running) return fail("current Runtime Configuration is unavailable");
    auto drafts = TRY(begin_layer_transaction({&config.core_config, &config.settings, &config.runtime}));
    auto outcome = TRY(Change(needs_, *running, std::move(drafts), wait).save(ports));
    if (std::holds_alternative<save_ports::Saved>(outcome)) {
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
        needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
        log_info(LogCategory::Config, "Proxy port configuration applied and persisted");
    }
    return outcome;
}

}  // namespace tolmo
