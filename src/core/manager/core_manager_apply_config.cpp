#include <set>

#include "base/threads.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "config/selected_core.h"
#include "core/manager/core_manager.h"
#include "core/manager/moved_lists.h"
#include "core/manager/provider_watch.h"
#include "core/selection/chosen_nodes.h"
#include "core/service/owner_watch.h"
#include "core/service/service_core.h"
#include "core/service/service_files.h"
#include "core/validate/geo_data.h"
#include "corelink/mihomo.h"
#include "data/content.h"
#include "enhance/runtime_generator.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;
using namespace stage_attempt;

constexpr auto category = LogCategory::Core;

// A request without an answer may have been carried out, so it is asked once more before a core is replaced.
StageAttempt stage_with_confirmation(ServiceCore& service, LifecycleLock::Held const& held,
                                     StageRuntimeRequest const& runtime, Wait const& wait) {
    constexpr auto confirm_within = std::chrono::seconds(5);
    Span span("stage_with_confirmation");
    span.record("confirm_within", confirm_within);
    span.record("asks", 1);
    auto const first = service.stage_runtime_by_service(held, runtime, wait);
    auto const* unanswered = std::get_if<Failed>(&first);
    if (!unanswered) return first;

    log_warn(category, "Staging did not answer ({}); asking once more before replacing the core",
             unanswered->message);
    span.record("asks", 2);
    Wait const soon(wait, confirm_within);
    auto const second = service.stage_runtime_by_service(held, runtime, soon);
    auto const* again = std::get_if<Failed>(&second);
    if (!again) return second;
    if (soon.timed_out()) return Failed{unanswered->message + "; the second ask did not answer either"};
    return Failed{fmt::format("{}; asked again: {}", unanswered->message, again->message)};
}

StageAttempt try_stage_runtime(ServiceCore& service, LifecycleLock::Held const& held,
                               StageRuntimeRequest const& runtime, Wait const& wait) {
    return service.supports_staging() ? stage_with_confirmation(service, held, runtime, wait)
                                      : NotAttempted();
}

struct ReplaceCore {};
using StageDecision = std::variant<Staged, ReplaceCore, Refused>;

StageDecision decide_after_stage(StageAttempt const& attempt) {
    if (auto const* staged = std::get_if<Staged>(&attempt)) return *staged;
    if (auto const* refused = std::get_if<Refused>(&attempt)) return *refused;
    if (auto const* declined = std::get_if<RestartRequired>(&attempt))
        log_info(category, "Service declined to stage the runtime ({}); replacing the core instead",
                 debug_text(declined->reason));
    if (auto const* rejected = std::get_if<Rejected>(&attempt))
        log_warn(category, "Service refused to stage the runtime ({}); replacing the core instead",
                 rejected->message);
    if (auto const* failed = std::get_if<Failed>(&attempt))
        log_warn(category, "Failed to stage the service runtime, replacing the core instead: {}",
                 failed->message);
    return ReplaceCore();
}

bool has_wireguard_nodes(Mapping const& config) {
    return std::ranges::any_of(list_in(config["proxies"]), [](Value const& node) {
        return node.untagged()["type"].untagged() == Value("wireguard");
    });
}

}  // namespace

// What the core runs with

CoreStamp CoreManager::core_stamp() const {
    return {needs_.run_state.readiness(), needs_.core.configuration_orders()};
}

std::string_view CoreManager::selected_build() const {
    return selected_core(*needs_.config.settings.latest());
}

CoreManager::TakenConfig CoreManager::taken_config() const {
    std::lock_guard guard(mutex_);
    return taken_;
}

std::optional<Mapping> CoreManager::running_config() const {
    return needs_.run_state.get_running_mode() == RunningMode::NotRunning ? std::nullopt
                                                                          : taken_config().config;
}

bool CoreManager::was_given_last(Mapping const& config) const {
    auto const taken = taken_config();
    return taken.config && taken.stamp == core_stamp() && taken.build == selected_build() &&
           same_in_order(*taken.config, config);
}

void CoreManager::record_running_config() {
    auto config = needs_.generator.latest_config();
    std::lock_guard guard(mutex_);
    taken_ = {config ? std::optional(config.take()) : std::nullopt, std::string(selected_build()),
              core_stamp()};
}

Result<CoreUpdate> CoreManager::needed_update() const {
    return choose_update(TRY(needs_.generator.latest_config())).update;
}

bool CoreManager::has_old_geo_data() const {
    auto const present = describe_geo_data_in_use();
    std::lock_guard guard(mutex_);
    return geo_data_at_start_ != present;
}

NeededUpdate CoreManager::choose_update(Mapping const& next) const {
    using enum CoreUpdate;
    auto const taken = taken_config();
    if (!core_is_ready()) return {Restart, "none runs with the new configuration"};
    if (!taken.config || taken.stamp.readiness != needs_.run_state.readiness())
        return {Restart, "it is unknown what it runs with"};
    if (taken.build != selected_build()) return {Restart, "another build of it is set"};
    if (has_old_geo_data()) return {Restart, "there are other geo data than it has read"};
    auto needed = update_needed(*taken.config, next);
    if (taken.stamp != core_stamp() && needed.update < Reload)
        return {Reload, "another order may have changed anything that a reload brings back"};
    return needed;
}

// Changing it

Result<> CoreManager::apply_config_to_core(Wait const& wait, NeededUpdate const& at_least) {
    needs_.owner_watch.check_service(wait);
    auto const applied = update_or_start_core(at_least, wait);
    // The core that the user starts next will have it.
    if (!applied && applied.failure().find<CoreOfAnotherOwner>()) return {};
    return applied;
}

Result<> CoreManager::update_or_start_core(NeededUpdate const& at_least, Wait const& wait) {
    Span span("apply_config_to_core");
    auto const next = TRY(needs_.generator.latest_config());
    auto needed = std::ranges::max(choose_update(next), at_least, {}, &NeededUpdate::update);
    auto& update = needed.update;
    bool const core_was_ready = core_is_ready();
    auto const running = taken_config().config;  // known if no restart is needed
    if (update == CoreUpdate::Patch && !try_patch(patch_between(*running, next), wait))
        update = CoreUpdate::Reload;
    if (update == CoreUpdate::None && core_hangs(wait)) needed = {CoreUpdate::Restart, "it doesn't answer"};
    if (update == CoreUpdate::Reload && !same_in_order((*running)["proxy-groups"], next["proxy-groups"]) &&
        hangs_over_its_groups(wait))
        needed = {CoreUpdate::Restart, "its groups keep it busy"};
    if (update == CoreUpdate::Reload && loads_lists_for_long(wait))
        needed = {CoreUpdate::Restart, "it still loads the lists that it has"};
    if (update == CoreUpdate::Reload && keeps_wireguard_tunnel(*running, next, wait))
        needed = {CoreUpdate::Restart, "its WireGuard tunnel would go on beside the next one"};
    span.record("update", text_of(update));
    if (update >= CoreUpdate::Reload) {
        needs_.chosen_nodes.keep_choices_of_panels(wait);  // the file names them
        if (running) let_earlier_lists_stand_in(*running, next);
        // Before the core is touched: a full disk must not cost a working one.
        auto const file = TRY(needs_.generator.write_runtime_file());
        if (update == CoreUpdate::Reload && tun_device_changes(*running, next))
            needs_.run_state.set_tun_active(false);  // until the core is known to have its next device
        if (update == CoreUpdate::Restart) {
            TRY(restart_core_inner(wait, needed.reason).context("failed to apply the configuration"));
        } else {
            log_info(category, "Reloading the core: {}", needed.reason);
            TRY(reload_core(next, file, wait));
            if (tun_device_is_busy(next, wait)) TRY(restart_core_inner(wait, "its TUN device is still busy"));
        }
    }
    // The files that the configuration names may have changed all the same. The service's core has copies of them.
    if (update == CoreUpdate::None && needs_.run_state.get_running_mode() == RunningMode::Service) {
        TRY(needs_.generator.write_runtime_file());
        if (auto const updated = update_services_copy(wait); !updated)
            log_failure(category, updated.failure());
    }
    // A core that has just been started may be given another port; one that loses its port has not taken the change.
    // What it runs with then counts as unknown, so that the next configuration is a reload, which opens the port again.
    if (core_was_ready && update != CoreUpdate::None) TRY(check_mixed_port_is_open(wait));
    record_running_config();
    return {};
}

Result<> CoreManager::reload_core(Mapping const& next, path const& file, Wait const& wait) {
    TRY(use_geo_data(next));
    return needs_.run_state.get_running_mode() == RunningMode::Service ? apply_config_by_service(file, wait)
                                                                       : reload_or_restart(wait);
}

// A reload is answered once the core has its device or has failed to get one. The one before can stay busy for a
// minute, but it ends with its core.
bool CoreManager::tun_device_is_busy(Mapping const& config, Wait const& wait) const {
    using namespace std::chrono_literals;
    if (!has_tun_device(config) || !needs_.run_state.snapshot_run_state().view().tun_capable) return false;
    auto const open = needs_.core.get_open_listeners(Wait(wait, 1s));
    return open && open->tun == corelink::TunState::Missing;
}

Result<> CoreManager::patch_core(Mapping const& patch, Wait const& wait) {
    auto const before = needs_.generator.latest_config();
    bool const is_known = before && runs_with(*before);
    TRY(needs_.core.patch_base_config(patch, wait));
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
        if (!runtime.config) return;
        for (auto const& [key, value] : patch) runtime.config->set(key, value);
    });
    if (is_known) record_running_config();
    return {};
}

Result<> CoreManager::restore_settings(Mapping const& settings, Wait const& wait) {
    auto const before = core_stamp();
    TRY(needs_.core.patch_base_config(settings, wait));
    auto const after = core_stamp();
    std::lock_guard guard(mutex_);
    if (taken_.stamp == before) taken_.stamp = after;
    return {};
}

bool CoreManager::try_patch(Mapping const& patch, Wait const& wait) {
    auto const patched = needs_.core.patch_base_config(patch, wait);
    if (!patched)
        log_warn(category, "The core did not take a patch, so it reloads its configuration: {}",
                 patched.failure().message());
    return patched.ok();
}

Result<> CoreManager::reload_running_core(Wait const& wait) {
    needs_.providers.on_reload_began();
    auto const reloaded = reload_unless_core_hangs(wait);
    needs_.providers.on_reload_ended();
    return reloaded;
}

// The core reads its configuration and then loads its providers. It downloads nothing else: without geo data, the configuration
// refers to none, and the page of "external-ui" is ordered apart.
Duration CoreManager::reload_limit() const {
    Duration limit = std::chrono::seconds(30);
    if (auto const next = needs_.config.runtime.latest(); next->config)
        limit += longest_provider_load(*next->config);
    return limit;
}

bool CoreManager::core_hangs(Wait const& wait) const {
    auto const version =
        retry({.attempts = 2}, wait, [&](Attempt&) { return needs_.core.get_version(wait); });
    return !version && !wait.ended();
}

// The pattern by which a group chooses its nodes can keep the core busy for ever. A reload doesn't end that.
bool CoreManager::hangs_over_its_groups(Wait const& wait) const {
    Wait const soon(wait, std::chrono::seconds(2));
    return !needs_.core.get_groups(soon) && soon.timed_out();
}

// A reload begins only once the core has loaded all lists that it has: with some, that takes minutes.
bool CoreManager::loads_lists_for_long(Wait const& wait) const {
    Wait const soon(wait, std::chrono::seconds(3));
    while (needs_.run_state.snapshot_run_state().loading_providers)
        if (!sleep_for(std::chrono::milliseconds(50), soon)) return true;
    return false;
}

// After a reload, a tunnel in use goes on for minutes beside the next one with the same key, and the server answers only one of
// them at a time. While TUN mode stays on, that is the lesser evil: during a restart, all traffic would leave directly.
bool CoreManager::keeps_wireguard_tunnel(Mapping const& running, Mapping const& next,
                                         Wait const& wait) const {
    bool const tun_stays = has_tun_device(running) && !tun_device_changes(running, next);
    bool const has_own = has_wireguard_nodes(running);
    bool const may_have_others = running["proxy-providers"].untagged().mapping();
    if (tun_stays || (!has_own && !may_have_others)) return false;
    Wait const soon(wait, std::chrono::seconds(2));
    auto const open = needs_.core.get_connections(soon);
    if (!open) return false;
    std::set<Text> used;
    for (auto const& connection : open->connections.value_or(std::vector<corelink::Connection>()))
        if (!connection.chains.empty()) used.insert(connection.chains.front());
    if (used.empty()) return has_own;  // a connection may just have ended
    // One by one, since the core needs seconds to tell of all nodes if many groups have them.
    return std::ranges::any_of(used, [&](Text const& name) {
        auto const node = needs_.core.get_proxy_by_name(name, soon);
        return node && node->type == corelink::ProxyType::WireGuard;
    });
}

// A core that hangs mostly answers nothing else either, which shows sooner than a reload that takes too long.
Result<> CoreManager::reload_unless_core_hangs(Wait const& wait) {
    using namespace std::chrono_literals;
    Wait const until_hang(wait, reload_limit());
    LoopThread const hang_watch("core-hang-watch", [&](Wait const& loading) {
        for (int unanswered = 0; unanswered < 2;) {
            if (!sleep_for(1s, loading)) return;
            unanswered = needs_.core.get_version(loading) ? 0 : unanswered + 1;
        }
        until_hang.stop();
    });
    constexpr bool and_ports = true;
    constexpr auto started_with = "";  // the core takes no other file from outside of its folder
    auto const reloaded = needs_.core.reload_config(and_ports, started_with, until_hang);
    if (!reloaded && until_hang.ended() && !wait.ended()) return fail("the core doesn't answer");
    return reloaded;
}

Result<> CoreManager::reload_or_restart(Wait const& wait) {
    Span span("reload_or_restart");
    auto const reloaded = reload_running_core(wait);
    if (reloaded) {
        span.record("outcome", "reloaded");
        return {};
    }
    log_warn(category, "Failed to apply configuration by mihomo api, restart core to apply it, error msg: {}",
             reloaded.failure().message());
    auto const restarted = restart_core_inner(wait, "it has not loaded its configuration");
    if (restarted) {
        span.record("outcome", "restarted");
        return {};
    }
    log_error(category, "Failed to restart core: {}", restarted.failure().full());
    return restarted.failure().context("failed to apply the configuration");
}

// A service that hangs would hold up the staging of the configuration and then the stop of the core, and might carry out
// both once it wakes. A service that has ended passes: the stop notices that, and another core is started.
Result<> CoreManager::check_service_answers(Wait const& wait) const {
    using namespace std::chrono_literals;
    auto const answer = needs_.client.get_service_version(Wait(wait, 4s));
    if (answer || confirm_service_stopped()) return {};
    return answer.failure().context("the companion service does not answer, so the core runs on unchanged");
}

// If its disk has no room for new files, for example, the service couldn't start a core with them either. Another build that it
// refuses can still run without it.
Result<> CoreManager::hand_over_before_restart(LifecycleLock::Held const& held, Wait const& wait) {
    bool const is_same_build = taken_config().build == selected_build();
    if (!core_is_ready() || !is_same_build || !needs_.service_core.supports_staging()) return {};
    TRY(use_geo_data(TRY(needs_.generator.latest_config())));
    auto const runtime = TRY(needs_.service_core.prepare_service_runtime_stage(TRY(runtime_config_path())));
    auto const attempt = needs_.service_core.stage_runtime_by_service(held, runtime, wait);
    if (auto const* refused = std::get_if<Refused>(&attempt)) return Failure(refused->message);
    return {};
}

Result<> CoreManager::apply_config_by_service(path const& file, Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (needs_.run_state.get_running_mode() != RunningMode::Service)
        return fail("core mode changed while applying service configuration");
    Span span("apply_config_by_service");
    span.record("path", file.native());
    // What can't be handed over can't be started either, so a failure must leave the running core alone.
    auto const runtime = TRY(needs_.service_core.prepare_service_runtime_stage(file));
    TRY(check_service_answers(wait));
    auto const decision = decide_after_stage(try_stage_runtime(needs_.service_core, held, runtime, wait));
    if (auto const* refused = std::get_if<Refused>(&decision)) {
        log_warn(category, "Service refused the runtime, leaving the core running: {}", refused->message);
        return Failure(refused->message);
    }
    if (std::holds_alternative<Staged>(decision)) {
        auto const reloaded = reload_running_core(wait);
        if (reloaded) {
            span.record("outcome", "staged");
            needs_.service_files.request_provider_cache_sync(provider_sync_delay);
            return {};
        }
        log_warn(category, "Failed to reload the staged service runtime, replacing the core instead: {}",
                 reloaded.failure().message());
    }
    TRY(replace_core_by_service(held, file, wait));
    span.record("outcome", "replaced");
    return {};
}

Result<> CoreManager::update_services_copy(Wait const& wait) {
    if (needs_.run_state.get_running_mode() != RunningMode::Service) return {};
    auto const call = ++copies_wanted_;
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (needs_.run_state.get_running_mode() != RunningMode::Service || copies_made_ >= call) return {};
    auto const latest_call = copies_wanted_.load();  // before the files are read
    auto const runtime = TRY(needs_.service_core.prepare_service_runtime_stage(TRY(runtime_config_path())));
    if (!needs_.service_core.supports_staging()) return {};
    TRY(check_service_answers(wait));
    Wait const soon(wait, std::chrono::seconds(2));
    auto const attempt = needs_.service_core.stage_runtime_by_service(held, runtime, soon);
    if (!std::holds_alternative<Staged>(attempt))
        return fail("the companion service has not taken the files that have changed");
    copies_made_ = latest_call;
    return {};
}

Result<> CoreManager::replace_core_by_service(LifecycleLock::Held const& held, path const& file,
                                              Wait const& wait) {
    TRY(stop_core_for_next(held, wait));
    TRY(check_no_other_owner_has_core(wait));
    TRY(start_core_by_service_with_config(held, file, wait));
    return core_is_ready() ? Result<>() : fail("core did not become ready after start");
}

}  // namespace tolmo
