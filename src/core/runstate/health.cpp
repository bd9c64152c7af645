#include "core/runstate/health.h"

namespace tolmo {

namespace {

std::string with_reason(std::string_view name, bool has_reason, std::string const& reason) {
    return has_reason ? fmt::format("{}({})", name, debug_text(reason)) : std::string(name);
}

}  // namespace

std::optional<PendingAction> ServiceClassification::action() const {
    if (kind < InstallRequired || kind > ForceReinstallRequired) return std::nullopt;
    return static_cast<PendingAction>(kind - InstallRequired);
}

std::string format_as(ServiceHealth const& health) {
    return with_reason(name_of(health.kind), health.kind == ServiceHealthKind::Unavailable, health.reason);
}

std::string format_as(ServiceClassification const& classification) {
    return with_reason(name_of(classification.kind),
                       classification.kind == ServiceClassification::Unavailable, classification.reason);
}

std::string format_as(StoredService const& service) {
    return fmt::format("StoredService {{ health: {}, pending: {}, sidecar_allowed: {} }}",
                       format_as(service.health),
                       service.pending ? fmt::format("Some({})", name_of(*service.pending)) : "None",
                       service.sidecar_allowed);
}

RunStateView RunStateSnapshot::view() const {
    using enum ServiceHealthKind;
    bool const is_usable = health.kind == Ready && !op_in_flight;
    bool const is_faulty = health.kind == VersionMismatch || health.kind == Unavailable;
    return {
        .mode = mode,
        .service = health.kind,
        .service_unavailable_reason =
            health.kind == Unavailable ? std::optional(health.reason) : std::nullopt,
        .pending_action = pending,
        .sidecar_allowed = sidecar_allowed,
        .is_admin = is_admin,
        .op_in_flight = op_in_flight,
        .service_usable = is_usable,
        .tun_capable = is_admin || is_usable,
        .service_needs_attention = !op_in_flight && (pending || (!sidecar_allowed && is_faulty)),
    };
}

ServiceClassification RunStateSnapshot::classification() const {
    using Class = ServiceClassification;
    if (pending) return {static_cast<Class::Kind>(Class::InstallRequired + std::to_underlying(*pending))};
    if (sidecar_allowed) return {Class::SidecarAllowed};
    constexpr Class::Kind by_health[] = {Class::Checking, Class::Ready, Class::NotInstalled,
                                         Class::NeedsReinstall, Class::Unavailable};
    return {by_health[std::to_underlying(health.kind)], health.reason};
}

bool RunStateSnapshot::tun_cannot_work() const {
    using enum ServiceHealthKind;
    if (is_admin || op_in_flight || pending || health.kind == Unknown || health.kind == Ready) return false;
    return health.kind == NotInstalled || sidecar_allowed;
}

}  // namespace tolmo
