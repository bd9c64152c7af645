// Closes open connections of the core that a choice of the user has made outdated. The core itself leaves them alone.
//
//     auto const outdated = connections.find(wait, [](auto const& chain, bool is_direct) { return … });
//     connections.close(outdated);
//
//     auto const core = run_state.readiness();
//     …the core takes over another profile…
//     auto const outdated = connections.find_of_earlier_profile(core, wait);
//     …that profile is committed…
//     connections.close(outdated);
#pragma once

#include <functional>

#include "base/threads.h"
#include "config/config.h"
#include "core/runstate/run_state.h"
#include "corelink/mihomo.h"

namespace tolmo {

class OpenConnections {
public:
    OpenConnections(Config const& config, RunState const& run_state, corelink::Mihomo const& core,
                    ThreadPool& pool)
        : config_(config), run_state_(run_state), core_(core), tasks_(pool) {}

    // Judges a connection by its node and the groups that led there. One that goes directly has no real node.
    using IsOutdated = std::function<bool(std::vector<Text> const& chain, bool is_direct)>;
    // Their ids. The core's own requests aren't among them: it may be loading rules, and would go without for long. If the
    // core can't tell, that is logged, and there are none.
    std::vector<Text> find(Wait const& wait, IsOutdated const& is_outdated) const;
    // If the user wants them closed: those through a node of the committed configuration. A reload leaves them alone.
    // `before` is the core before the reload, since another one has none of them.
    std::vector<Text> find_of_earlier_profile(Readiness before, Wait const& wait) const;
    // In the background. A failure is logged.
    void close(std::vector<Text> const& ids);

private:
    Config const& config_;
    RunState const& run_state_;
    corelink::Mihomo const& core_;
    Tasks tasks_;
};

}  // namespace tolmo
