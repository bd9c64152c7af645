// What follows from the service's report of itself: whether it can be used, and which of the protocol's
// optional features it has.
//
//     auto verdict = check_service_compatibility(report);
//     if (verdict.kind != ProbeVerdict::Compatible) return fail("{}", verdict.text);
#pragma once

#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-service-ipc/records.h"

namespace tolmo {

struct ServiceProbeReport {
    Response<ProtocolInfo> version;
    // Of the selected core. Absent if the service wasn't asked, or doesn't list that core.
    std::optional<CoreAvailability> core_availability = {};
    bool has_update = false;  // the program brings another service or core than the installed one
};

enum class ProbeVerdict : std::uint8_t {
    Compatible = 1,
    Mismatch,     // only a reinstall helps
    Unavailable,  // the service fits, but can't run the selected core
};

struct CompatibilityVerdict {
    ProbeVerdict kind;
    std::string text = {};  // for the user
    std::optional<Fault> fault = {};
};

CompatibilityVerdict check_service_compatibility(ServiceProbeReport const& report);

struct ServiceCapabilities {
    bool staging = false;
    bool provider_sync = false;
    bool runtime_files = false;

    static ServiceCapabilities of(ProtocolVersion version);
};

}  // namespace tolmo
