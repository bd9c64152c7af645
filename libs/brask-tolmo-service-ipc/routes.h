// The service's protocol: its version, its headers and its routes, one row each.
//
//     auto reply = TRY(client.send(routes::status, credentials, &session, {}, wait));
#pragma once

#include <chrono>

#include "brask-tolmo-service-ipc/records.h"

namespace tolmo {

inline constexpr std::string_view required_service_build = "2.8.2";
inline constexpr ProtocolVersion client_protocol{.epoch = 2, .revision = 6};
inline constexpr std::uint16_t minimum_service_revision = 5;

// Whether this client and that service can talk to each other; the build doesn't count here.
inline bool speaks_our_protocol(ProtocolInfo const& service) {
    return service.protocol.epoch == client_protocol.epoch &&
           service.protocol.revision >= minimum_service_revision &&
           service.min_client_revision <= client_protocol.revision;
}

inline constexpr std::string_view protocol_header = "X-Brask-Tolmo-Service-Protocol";  // "2.6"
inline constexpr std::string_view digest_header = "X-Service-Digest";                  // "true" or "false"
inline constexpr std::string_view magic_header = "X-IPC-Magic";
// Tells a client of this protocol from a stray one. It is no secret.
inline constexpr std::string_view magic_phrase =
    "A quiet courier knocks twice at the harbour gate and waits until the keeper has lit both her lamps.";
static_assert(magic_phrase.size() == 99);

struct ServiceRoute {
    std::string_view method;
    std::string_view path;
    std::chrono::seconds limit = {};  // zero: the client's default
};

// An authenticated route: its body is a ServiceRequest<Payload>, its reply a Response<Data>.
template <class Payload, class Data>
struct Route : ServiceRoute {};

namespace routes {

using std::chrono::seconds;

// These three carry the phrase in place of credentials.
inline constexpr ServiceRoute magic{"GET", "/magic"};      // the reply isn't read
inline constexpr ServiceRoute version{"GET", "/version"};  // -> ProtocolInfo
// list of ExpectedCore -> InstallationStatus
inline constexpr ServiceRoute installation{"POST", "/installation", seconds(30)};

inline constexpr Route<NoData, ServiceStatusSnapshot> status{{"GET", "/status"}};
inline constexpr Route<NoData, std::vector<std::string>> logs{{"GET", "/brask/logs"}};
inline constexpr Route<NoData, std::string> log_snapshot{{"GET", "/brask/log-snapshot"}};  // hexadecimal
inline constexpr Route<StartBraskRequest, StartBraskResult> start{{"POST", "/brask/start", seconds(30)}};
inline constexpr Route<NoData, NoData> stop{{"DELETE", "/brask/stop", seconds(30)}};
inline constexpr Route<StageRuntimeRequest, StageRuntimeOutcome> stage_runtime{
    {"PUT", "/brask/stage-runtime", seconds(30)}};
inline constexpr Route<RuntimeFileRequest, RuntimeFileOutcome> runtime_file{
    {"GET", "/brask/runtime-file", seconds(15)}};
inline constexpr Route<SystemProxyRequest, ProxyApplyOutcome> system_proxy{{"PUT", "/system-proxy"}};
inline constexpr Route<ServiceWriterConfig, NoData> writer{{"PUT", "/writer"}};

}  // namespace routes

}  // namespace tolmo
