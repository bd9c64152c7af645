#include "core/manager/core_watch.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/listener.h"
#include "corelink/mihomo.h"
#include "data/json.h"
#include "platform/port_watch.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {
constexpr auto category = LogCategory::Core;
constexpr auto change_limit = 300ms;  // a core that hangs must not hold up each change of the settings

// Whether the core can't open it, mostly since another program has it.
bool is_taken(Value const& port, Mapping const& config) {
    auto const number = port.integer<std::uint16_t>();
    auto const scope = derive_listener_scope(config);
    return number && scope && std::ranges::any_of(*scope, [&](IpAddress const& ip) {
               return !try_listen({ip, *number}, ListenerTransport::Tcp);
           });
}
}  // namespace

CoreWatch::CoreWatch(Needs needs)
    : needs_(std::move(needs)),
      port_watch_("core-port-watch", std::bind_front(&CoreWatch::watch_port, this),
                  [](std::uint16_t port) { log_error(category, "the watch over port {} panicked", port); }) {}

void CoreWatch::watch_port(std::uint16_t port, Wait const& wait) {
    PortWatch const watch(port);
    needs_.on_port_end();  // it may have ended before
    while (watch.wait_for_end(wait)) {
        port_has_ended_ = true;
        // The core may be in the middle of more, such as a restart.
        for (auto const pause : {0ms, 300ms, 1000ms, 3000ms, 10000ms})
            if (sleep_for(pause, wait)) needs_.on_port_end();
    }
}

Mapping CoreWatch::find_changes(Wait const& wait) const {
    std::unique_lock lock(mutex_);
    auto const followed = followed_;
    lock.unlock();
    auto const committed = needs_.config.runtime.data()->config;
    if (!committed || !needs_.manager.core_is_ready() || followed != needs_.manager.core_stamp().readiness)
        return {};
    auto const reported = needs_.core.get_settings(Wait(wait, 1s));
    // A core that has only just started hasn't opened its ports yet; a patch would even take its TUN device away.
    if (!reported || corelink::tun_state((*reported)["tun"]) == corelink::TunState::Starting) return {};
    auto changes = patch_to_restore(*reported, *committed);
    for (std::string_view const name : {"socks-port", "port"})
        if (auto const* port = changes.find(name);
            port && (*reported)[name] == Value(0) && is_taken(*port, *committed))
            changes.remove(name);
    return changes;
}

bool CoreWatch::core_has_changed(bool counts_mode, Wait const& wait) const {
    auto changes = find_changes(wait);
    if (!counts_mode) changes.remove("mode");
    return !changes.empty();
}

void CoreWatch::follow_core() {
    auto const port = needs_.manager.core_is_ready() ? needs_.config.get_effective_mixed_port() : 0;
    std::lock_guard guard(mutex_);
    followed_ = needs_.manager.core_stamp().readiness;
    port_has_ended_ = false;
    if (std::exchange(port_, port) != port) port_watch_.set(port ? std::optional(port_) : std::nullopt);
}

void CoreWatch::keep_chosen_mode(Change& change, Wait const& wait) {
    if (!find_changes(wait).contains("mode")) return;
    auto const reported = needs_.core.get_settings(Wait(wait, 1s));
    if (!reported) return;
    auto const& mode = (*reported)["mode"];
    needs_.config.core_config.draft_mut([&](IBraskTemp& base) { base.config.set("mode", mode); });
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
        if (runtime.config) runtime.config->set("mode", mode);
    });
    if (auto const kept = change.commit(); !kept) {
        log_failure(category, kept.failure());
        change.discard();
    }
}

void CoreWatch::take_back_changes(Wait const& wait) {
    auto const changes = find_changes(Wait(wait, change_limit));
    if (changes.empty()) return;
    log_warn(category, "Another program has changed the core, which gets its settings back: {}",
             write_json(changes));
    if (auto restored = needs_.manager.restore_settings(changes, wait); !restored)
        log_failure(category, restored.failure());
}

}  // namespace tolmo
