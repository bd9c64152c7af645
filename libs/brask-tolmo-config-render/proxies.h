// Proxies and the groups that name them.
#pragma once

#include "data/value.h"

namespace tolmo {

// The core wants a list under "alpn" of hysteria proxies, and subscriptions often give one text.
// Also lowercases the configuration's top-level keys.
void run_builtin_hy_alpn(Mapping& config);

// Nodes without the key "udp" carry UDP, as they do if they come as links. The core takes the missing key for "no", passes
// over the rules that lead to them, and connects UDP directly. "udp: false" stays, but not in lists that the core
// downloads: there it can only be told for all nodes at once, and only the provider's own "override" counts.
void let_nodes_carry_udp(Mapping& config);

// Removes from every group the members that nothing in the configuration defines: the core refuses
// to start with them. A group that uses a provider keeps its members, since they may come from there.
void prune_proxy_group_references(Mapping& config);

Value first_member(Mapping const& group);
// If a group has lost its first member, the name stays as its default. The core passes over it, and the window tells of it if
// the group connects directly now (core/selection/lost_nodes.h).
void keep_lost_default(Mapping& group, Value const& first);

// Does the same for the "proxy" of each tunnel.
void prune_tunnel_proxy_references(Mapping& config);

// Whether "use" has entries, or "include-all" and its like are on: the core takes `1`, too.
bool has_any(Value const& setting);
// Whether a group has members that its list doesn't name: those of providers, or all proxies.
bool has_unnamed_members(Value const& group);

// How much work the groups' members are for the core, which names them all whenever it is asked about its groups: the
// length of each name and 16 more. Few letters, "include-all", can stand for thousands. What a provider brings isn't
// known yet, so each counts for 10,000.
std::size_t weight_of_members(Mapping const& config);

}  // namespace tolmo
