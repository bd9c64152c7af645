#include "core/manager/network_follower.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/selection/open_connections.h"
#include "data/core_boolean.h"
#include "data/json.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

NetworkFollower::NetworkFollower(Needs needs)
    : needs_(needs),
      name_servers_(std::bind_front(&NetworkFollower::follow_name_servers, this)),
      moves_(std::bind_front(&NetworkFollower::follow_move, this)) {}

// What began before the network has settled would be dead again.
void NetworkFollower::follow_move(NetworkMove move, Wait const& wait) {
    if (move != NetworkMove::ToOtherNetwork) return;
    if (auto changes = NetworkChanges::follow()) changes->wait_until_settled(Wait(wait, 10s));
    needs_.connections.end(OpenConnections::TunUdp);
}

// The core reads the system's name servers only at its start and every five minutes. Until then it would find no host in
// the new network, the nodes' servers included. With DNS settings it also reads them with its configuration. That ends no
// connection and leaves the TUN device, without which all traffic would go out directly.
CoreUpdate NetworkFollower::update_for_name_servers() const {
    auto const runtime = needs_.config.runtime.data();
    if (!needs_.manager.core_is_ready() || needs_.exiting || !runtime->config) return CoreUpdate::None;
    auto const dns = (*runtime->config)["dns"].untagged();
    if (!core_boolean(dns["enable"]).value_or(false)) return CoreUpdate::Restart;
    return write_json(dns).contains(R"("system)") ? CoreUpdate::Reload : CoreUpdate::None;
}

void NetworkFollower::follow_name_servers(Wait const& wait) {
    if (update_for_name_servers() == CoreUpdate::None) return;
    auto change = needs_.config.begin_change(wait);
    auto const update = update_for_name_servers();
    if (!change || update == CoreUpdate::None) return;
    auto const read = needs_.changes.make(change.take(), wait, [&](Change&) {
        return needs_.manager.apply_config_to_core(wait, {update, "the network has other name servers"});
    });
    if (!read) log_failure(LogCategory::Core, read.failure());
}

}  // namespace tolmo
