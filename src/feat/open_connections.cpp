#include "feat/open_connections.h"

#include <set>

#include "brask-tolmo-logging/log.h"

namespace tolmo {

namespace {

// The built-in ones, and those of the configuration.
std::set<Text> direct_nodes(IRuntime const& runtime) {
    std::set<Text> names{"DIRECT", "COMPATIBLE"};
    auto const* nodes = runtime.config ? (*runtime.config)["proxies"].untagged().list() : nullptr;
    for (auto const& node : nodes ? *nodes : List())
        if (auto const* name = node.untagged()["name"].untagged().text();
            name && node.untagged()["type"].untagged() == "direct")
            names.insert(*name);
    return names;
}

}  // namespace

std::vector<Text> OpenConnections::find(Wait const& wait, IsOutdated const& is_outdated) const {
    std::vector<Text> ids;
    auto const open = core_.get_connections(wait);
    if (!open)
        log_warn(LogCategory::Core, "Failed to read connections after switching proxy: {}",
                 open.failure().message());
    if (!open || !open->connections) return ids;
    auto const direct = direct_nodes(*config_.runtime.data());
    for (auto const& one : *open->connections)
        if (one.metadata.type != corelink::InboundType::Inner && !one.chains.empty() &&
            is_outdated(one.chains, direct.contains(one.chains.front())))
            ids.push_back(one.id);
    return ids;
}

std::vector<Text> OpenConnections::find_of_earlier_profile(Readiness before, Wait const& wait) const {
    bool const closes = value_of<&ITolmo::auto_close_connection>(*config_.settings.data());
    if (!closes || run_state_.readiness() != before) return {};
    return find(wait, [](auto const&, bool is_direct) { return !is_direct; });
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
