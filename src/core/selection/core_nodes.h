// Reading and choosing nodes of a core that may have only just started. Each call takes at most ten seconds.
//
//     auto const groups = TRY(wait_for_core_groups(core, wait));
//     TRY(select_group_node_with_timeout(core, "Auto", "Tokyo", wait));
#pragma once

#include "config/config.h"
#include "corelink/mihomo.h"

namespace tolmo {

// Asks again until the core answers. The list of all nodes would be much longer.
Result<corelink::Proxies> wait_for_core_groups(corelink::Mihomo const& core, Wait const& wait);

Result<> select_group_node_with_timeout(corelink::Mihomo const& core, std::string_view group,
                                        std::string_view node, Wait const& wait);

// For the global mode: with its built-in default, everything or nothing would go through the core. A choice that
// the current profile remembers stays, unless its node is gone. Returns the node, if another one is chosen now.
Result<std::optional<Text>> move_global_off_default(Config const& config, corelink::Mihomo const& core,
                                                    Wait const& wait);

}  // namespace tolmo
