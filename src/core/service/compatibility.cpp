#include "core/service/compatibility.h"

#include "brask-tolmo-service-ipc/routes.h"

namespace tolmo {

namespace {

std::optional<std::string> find_mismatch(Response<ProtocolInfo> const& reply) {
    if (reply.code != 0)
        return fmt::format("protocol query returned code {} ({}) while expecting epoch {}", reply.code,
                           reply.message, client_protocol.epoch);
    if (!reply.data) return "service did not report protocol information";
    auto const& service = *reply.data;
    if (service.build_version == required_service_build && speaks_our_protocol(service)) return std::nullopt;
    return fmt::format(
        "client requires service version {} with epoch {} revision >= {}, service reports epoch {} revision "
        "{} (build {})",
        required_service_build, client_protocol.epoch, minimum_service_revision, service.protocol.epoch,
        service.protocol.revision, service.build_version);
}

}  // namespace

CompatibilityVerdict check_service_compatibility(ServiceProbeReport const& report) {
    if (auto const mismatch = find_mismatch(report.version))
        return {
            ProbeVerdict::Mismatch,
            fmt::format("Service helper version or protocol mismatch: {}. Choose Reinstall to uninstall the "
                        "existing service and install the required version",
                        *mismatch)};
    auto const core = report.core_availability.value_or(core_availability::Missing{});
    if (std::holds_alternative<core_availability::Ready>(core)) return {ProbeVerdict::Compatible};
    if (auto const* rejected = std::get_if<core_availability::Rejected>(&core))
        return {ProbeVerdict::Unavailable, "approved core was rejected: " + rejected->reason,
                Fault{FaultKind::CoreNotApproved}};
    return {ProbeVerdict::Unavailable,
            "the selected approved core is missing or does not match; reinstall the service to repair it"};
}

ServiceCapabilities ServiceCapabilities::of(ProtocolVersion version) {
    if (version.epoch != client_protocol.epoch) return {};
    return {.staging = version.revision >= 2,
            .provider_sync = version.revision >= 3,
            .runtime_files = version.revision >= 6};
}

}  // namespace tolmo
