// One of the user's edit layers for a profile: a merge document, a script or an edit list.
#pragma once

#include <memory>
#include <string>

#include "brask-tolmo-config-render/edit_lists.h"
#include "data/value.h"

namespace tolmo {

enum class ChainType { Merge, Script, Rules, Proxies, Groups };

// Only the member that belongs to its type is filled.
struct ChainItem {
    std::string uid;
    ChainType type;
    Mapping merge{};
    std::string script{};
    SeqMap edits{};
};

// Shared between the builds that use it and the cache of loaded files.
using ChainItemHandle = std::shared_ptr<ChainItem const>;

}  // namespace tolmo
