#include "core/runstate/health.h"

#include "sysrelay/desktop_proxy.h"

namespace tolmo {

namespace {

template <class T>
DebugForm kind_with_reason(T const& value) {
    DebugForm form(name_of(value.kind));
    return value.kind == decltype(value.kind)::Unavailable ? std::move(form).with(value.reason) : form;
}

}  // namespace

DebugForm debug_form(ServiceHealth const& health) { return kind_with_reason(health); }
DebugForm debug_form(ServiceClassification const& classification) { return kind_with_reason(classification); }

RunStateView RunStateSnapshot::view() const {
    using enum ServiceHealthKind;
    bool const is_usable = health.kind == Ready && !op_in_flight;
    bool const is_proxy_active = system_proxy == SystemProxyState::Active;
    bool const is_faulty = health.kind == VersionMismatch || health.kind == Unavailable;
    RunStateView view{*this};
    view.service = health.kind;
    if (health.kind == Unavailable) view.service_unavailable_reason = health.reason;
    view.service_fault = health.fault;
    view.service_has_update = health.has_update;
    view.pending_action = pending;
    view.sidecar_allowed = sidecar_allowed;
    view.service_usable = is_usable;
    view.tun_capable = is_admin || is_usable;
    view.service_needs_attention = !op_in_flight && (pending || (!sidecar_allowed && is_faulty));
    view.system_proxy_active = is_proxy_active;
    view.system_proxy_taken_away = system_proxy == SystemProxyState::TakenAway;
    view.system_proxy_ignored = is_proxy_active && !tun_active && !browsers_follow_desktop_proxy();
    return view;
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
