// What it takes for a running core to go over to another configuration: as little as possible, since a reload
// interrupts new connections and forgets all delay tests, and a restart cuts the open connections too.
//
//     if (update_needed(*running, next).update == CoreUpdate::Patch) TRY(core.patch_base_config(patch_between(…), wait));
#pragma once

#include "data/enumeration.h"
#include "data/value.h"

namespace tolmo {

enum class CoreUpdate : std::uint8_t { None, Patch, Reload, Restart };
constexpr auto words(CoreUpdate) { return words_as_named<CoreUpdate>(); }

struct NeededUpdate {
    CoreUpdate update = CoreUpdate::None;
    std::string reason = {};  // for the log
};
NeededUpdate update_needed(Mapping const& running, Mapping const& next);

bool has_tun_device(Mapping const& config);
// Whether the core's TUN device goes or is replaced. Until there is another, all traffic leaves directly.
bool tun_device_changes(Mapping const& running, Mapping const& next);

// The body of a PATCH request, where that is all it takes.
Mapping patch_between(Mapping const& running, Mapping const& next);

// The patch for a core that reports these settings, though it was given the wanted ones. Only for settings that it takes
// singly.
Mapping patch_to_restore(Mapping const& reported, Mapping const& wanted);

}  // namespace tolmo
