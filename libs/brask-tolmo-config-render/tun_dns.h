// The "tun" and "dns" sections: the TUN switch with the name resolution that it needs, and the
// user's own DNS settings over those of the profile.
#pragma once

#include "brask-tolmo-config-render/guard.h"
#include "data/value.h"

namespace tolmo {

// Writes the TUN switch. While it is on, names resolve to fake addresses, unless the profile says
// otherwise.
void prepare_tun_dns(Mapping& config, bool tun_enabled);

// For TUN mode on a machine whose programs ask a local resolver, which asks the core then. As a name server, "system" would lead
// the core back to itself, but for the names of the network's own domains: "+.office.example: system" stays.
void leave_out_system_servers(Mapping& config);

// Turns the core's DNS on, since a core with TUN gets all queries of the machine. Returns whether it was on.
bool ensure_dns_answers(Mapping& config);

// Applies the override document to "dns" and "hosts", and returns the applied entries. The
// document holds "dns" and "hosts", or the keys of "dns" themselves.
AcceptedOverride apply_dns_override(Mapping& config, Mapping document);

}  // namespace tolmo
