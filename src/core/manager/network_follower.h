// Brings the running core along when the machine moves to another network. By itself, it would go on with the earlier name
// servers for up to five minutes, and in TUN mode with dead UDP connections for one. When there is a network again, or for the
// first time, the core would take the nodes for dead until its next tests, which are as far away.
//
//     NetworkFollower network_follower{{config, core_manager, changes, core, connections, pool, exiting}};
//
// Its TCP connections are ended where its process is known (platform/stale_connections.h).
#pragma once

#include "brask-tolmo-task/triggered_task.h"
#include "platform/name_servers.h"
#include "platform/network_moves.h"

namespace tolmo {

class Changes;
class Config;
class CoreManager;
enum class CoreUpdate : std::uint8_t;
class OpenConnections;
namespace corelink {
class Mihomo;
}

class NetworkFollower {
public:
    struct Needs {
        Config& config;
        CoreManager& manager;
        Changes& changes;
        corelink::Mihomo const& core;
        OpenConnections& connections;
        ThreadPool& pool;
        std::atomic<bool> const& exiting;
    };
    explicit NetworkFollower(Needs needs);

private:
    void follow_name_servers(Wait const& wait);
    void follow_move(NetworkMove move, Wait const& wait);
    void test_dead_lists(Wait const& wait) const;
    CoreUpdate update_for_name_servers() const;

    Needs const needs_;
    NameServerWatch name_servers_;
    TriggeredTask tests_;
    NetworkMoveWatch moves_;
};

}  // namespace tolmo
