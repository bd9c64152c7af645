#include "feat/open_connections.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

std::vector<Text> OpenConnections::find(
    Wait const& wait, std::function<bool(corelink::Connection const&)> const& is_outdated) const {
    std::vector<Text> ids;
    auto const open = core_.get_connections(wait);
    if (!open)
        log_warn(LogCategory::Core, "Failed to read connections after switching proxy: {}",
                 open.failure().message());
    else if (open->connections)
        for (auto const& connection : *open->connections)
            if (is_outdated(connection)) ids.push_back(connection.id);
    return ids;
}

void OpenConnections::close(std::vector<Text> const& ids) {
    // Side by side, so that a slow one doesn't hold up the rest, but without a thread for each of thousands.
    constexpr std::size_t max_parallel = 16;
    std::array<std::vector<Text>, max_parallel> shares;
    for (std::size_t i = 0; i < ids.size(); ++i) shares[i % max_parallel].push_back(ids[i]);
    for (auto& share : shares)
        if (!share.empty())
            tasks_.run([this, share = std::move(share)](Wait const& wait) {
                for (auto const& id : share) {
                    if (wait.ended()) return;
                    if (auto closed = core_.close_connection(id, wait); !closed)
                        log_warn(LogCategory::Core, "Failed to close connection {} after switching proxy: {}",
                                 id, closed.failure().message());
                }
            });
}

}  // namespace tolmo
