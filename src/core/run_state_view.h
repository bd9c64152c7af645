// The run state as the page reads it. RunState (runstate/run_state.h) makes it.
//
// For a new fact, a member of RunFacts and its row in RunStateView are enough. It is set by
// `run_state.set<&RunFacts::nodes_unused>(true)`.
#pragma once

#include "config/runtime.h"
#include "config/tolmo.h"
#include "core/core_state.h"

namespace tolmo {

enum class ServiceHealthKind : std::uint8_t { Unknown, Ready, NotInstalled, VersionMismatch, Unavailable };
constexpr auto words(ServiceHealthKind) {
    using enum ServiceHealthKind;
    return std::array{
        word(Unknown, "unknown", "Unknown"),
        word(Ready, "ready", "Ready"),
        word(NotInstalled, "notInstalled", "NotInstalled"),
        word(VersionMismatch, "versionMismatch", "VersionMismatch"),
        word(Unavailable, "unavailable", "Unavailable"),
    };
}

// What waits for the user's authorisation.
enum class PendingAction : std::uint8_t { Install, Uninstall, Reinstall, ForceReinstall };
constexpr auto words(PendingAction) {
    using enum PendingAction;
    return std::array{
        word(Install, "install", "Install"),
        word(Uninstall, "uninstall", "Uninstall"),
        word(Reinstall, "reinstall", "Reinstall"),
        word(ForceReinstall, "forceReinstall", "ForceReinstall"),
    };
}

// What the core listens on beside its mixed port.
enum class CoreListener : std::uint8_t { Socks, Http, Controller };
constexpr auto words(CoreListener) {
    using enum CoreListener;
    return std::array{word(Socks, "socks"), word(Http, "http"), word(Controller, "controller")};
}

struct ClosedListener {
    CoreListener listener;
    std::uint16_t port = 0;

    bool operator==(ClosedListener const&) const = default;
    static constexpr auto fields = std::array{
        field<&ClosedListener::listener>("listener"),
        field<&ClosedListener::port>("port"),
    };
};

// A node that the user has chosen and the profile no longer has. The choice stays, for when the node is back. Also the first
// node of a group that connects directly without it.
struct LostNode {
    std::string group, node;
    std::string used;        // in its place
    bool is_direct = false;  // whether that connects directly

    bool operator==(LostNode const&) const = default;
    static constexpr auto fields = std::array{
        field<&LostNode::group>("group"),
        field<&LostNode::node>("node"),
        field<&LostNode::used>("used"),
        field<&LostNode::is_direct>("isDirect"),
    };
};

// A group in use that has no nodes.
struct EmptyGroup {
    std::string name;
    bool refuses = false;  // otherwise it connects directly

    bool operator==(EmptyGroup const&) const = default;
    static constexpr auto fields = std::array{
        field<&EmptyGroup::name>("name"),
        field<&EmptyGroup::refuses>("refuses"),
    };
};

// A list of nodes or rules that the core could not load.
struct MissingProvider {
    std::string name;
    std::string reason;  // in the core's words; empty if they are not known

    bool operator==(MissingProvider const&) const = default;
    static constexpr auto fields = std::array{
        field<&MissingProvider::name>("name"),
        field<&MissingProvider::reason>("reason"),
    };
};

// The core runs without what needs these files.
struct MissingGeoData {
    std::vector<std::string> files;
    std::optional<Fault> fault = {};  // why they can't be used; none while they are on their way

    bool operator==(MissingGeoData const&) const = default;
    static constexpr auto fields = std::array{
        field<&MissingGeoData::files>("files"),
        field<&MissingGeoData::fault>("fault").omitted(),
    };
};

// What RunState keeps, and the page gets as it is.
struct RunFacts {
    RunningMode mode = RunningMode::NotRunning;
    bool is_admin = false;
    bool op_in_flight = false;
    bool is_starting = false;
    bool tun_active = false;
    bool loading_providers = false;
    std::optional<ProfileProblem> profile_problem;
    std::vector<ClosedListener> closed_listeners;  // empty again without a core
    std::optional<std::string> missing_chain_node;
    bool nodes_unused = false;
    std::vector<LostNode> lost_nodes;
    std::vector<EmptyGroup> empty_groups;
    std::vector<MissingProvider> missing_providers;
    std::vector<MissingProvider> missing_rules;
    std::optional<MissingGeoData> missing_geo_data;
};

// The rest follows from what is known of the service and of the desktop: RunStateSnapshot::view().
struct RunStateView : RunFacts {
    ServiceHealthKind service = ServiceHealthKind::Unknown;
    std::optional<std::string> service_unavailable_reason;
    std::optional<Fault> service_fault;
    bool service_has_update = false;
    std::optional<PendingAction> pending_action;
    bool sidecar_allowed = false;
    bool service_usable = false;
    bool tun_capable = false;
    bool service_needs_attention = false;
    bool system_proxy_active = false;
    bool system_proxy_taken_away = false;
    bool system_proxy_ignored = false;

    static constexpr Rules rules{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};
    static constexpr auto fields = std::array{
        field<&RunStateView::mode>(),
        field<&RunStateView::service>(),
        field<&RunStateView::service_unavailable_reason>(),
        field<&RunStateView::service_fault>().omitted(),
        field<&RunStateView::service_has_update>().doc(
            " The installed service works, but isn't the one that this program brings."),
        field<&RunStateView::pending_action>(),
        field<&RunStateView::sidecar_allowed>(),
        field<&RunStateView::is_admin>(),
        field<&RunStateView::op_in_flight>(),
        field<&RunStateView::is_starting>().doc(" A core is being started or restarted."),
        field<&RunStateView::service_usable>(),
        field<&RunStateView::tun_capable>(),
        field<&RunStateView::service_needs_attention>(),
        field<&RunStateView::system_proxy_active>().doc(" The desktop's proxy points at the core."),
        field<&RunStateView::system_proxy_taken_away>().doc(
            " It did, until that was changed elsewhere, and it stays so until the switch is used or the "
            "program "
            "starts again. The switch counts as off."),
        field<&RunStateView::system_proxy_ignored>().doc(
            " It is active, but many programs connect directly: on Xfce, for example, they don't follow the "
            "desktop."),
        field<&RunStateView::tun_active>().doc(" The core has its TUN device."),
        field<&RunStateView::loading_providers>().doc(
            " The core refuses connections until it has tried its providers."),
        field<&RunStateView::profile_problem>().doc(" Why the core runs without the profile in use."),
        field<&RunStateView::closed_listeners>().doc(
            " Switched on, but the core can't have the port: mostly, another program uses it."),
        field<&RunStateView::missing_chain_node>().doc(
            " The user's chain is without effect, since the profile has no node of this name."),
        field<&RunStateView::nodes_unused>().doc(
            " The profile has nodes, but none of its rules leads to one."),
        field<&RunStateView::lost_nodes>().doc(" The profile no longer has these nodes, which the user has "
                                               "chosen, or with which a group began."),
        field<&RunStateView::empty_groups>().doc(
            " Their filters take none of the nodes. Empty while these are still missing."),
        field<&RunStateView::missing_providers>().doc(
            " Without these, some groups have no nodes and connect directly."),
        field<&RunStateView::missing_rules>().doc(
            " They would send sites through a node that the other rules may connect directly."),
        field<&RunStateView::missing_geo_data>().doc(" The profile's rules by country don't count yet."),
    };
};

// What the switch and the tray's tick show. A proxy that was taken away counts as off, so that one click brings it back.
inline bool system_proxy_is_on(ITolmo const& settings, RunStateView const& state) {
    return value_of<&ITolmo::enable_system_proxy>(settings) && !state.system_proxy_taken_away;
}

}  // namespace tolmo
