// The nodes of subscriptions that this core refuses. It would refuse the whole configuration for one of them, so that is
// built without them. Another core may take them.
//
//     if (refused_nodes.find(config, generator.nodes_of_subscription(profiles), validator, wait))
//         TRY(generator.leave_out_anew({}, wait));
//     runtime.left_out_nodes = refused_nodes.leave_out(config, profiles);
#pragma once

#include <functional>
#include <mutex>
#include <set>
#include <string>

#include "base/threads.h"
#include "brask-tolmo-profile/profiles.h"
#include "data/value.h"

namespace tolmo {

class Validator;

class RefusedNodes {
public:
    struct Needs {
        std::function<std::string()> core_name;  // the chosen build of the core, by the latest settings
        ThreadPool& pool;
    };
    explicit RefusedNodes(Needs needs) : needs_(std::move(needs)) {}

    // Has the core look at the nodes alone, which it refuses one at a time. Returns whether it refuses any that wasn't known
    // yet. What the user has written, or has changed so that only now the core refuses it, is left to the check of the whole
    // configuration.
    bool find(Mapping const& config, List const& nodes_of_subscription, Validator const& validator,
              Wait const& wait);

    // Takes out those that are known, also from earlier runs of the program, unless no other node would be left. Returns
    // what to tell the user: their names, of which a long list has only the first.
    std::vector<std::string> leave_out(Mapping& config, IProfiles const& profiles);

private:
    using Digests = std::set<std::string, std::less<>>;
    Digests& known_for_this_core();
    void save() const;

    Needs const needs_;
    std::mutex mutex_;
    std::string core_;  // for which these are known
    Digests known_;
};

}  // namespace tolmo
