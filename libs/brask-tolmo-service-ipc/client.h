// The client of the companion service: HTTP over its local socket, one connection for each request.
//
//     ServiceClient client({.default_timeout = 1s, .max_retries = 20, .retry_delay = 500ms});
//     auto reply = TRY(client.send(routes::status, credentials, nullptr, {}, wait));
//     if (reply.code != 0) return fail("{}", reply.message);
//
// No byte goes to a process that isn't the registered service. A failure to connect is repeated while the service
// runs or is about to. A request that may have arrived is sent again only if it changes nothing: those without
// credentials, up to four times after a time-out.
// Any thread may call.
#pragma once

#include <atomic>

#include "base/locks.h"
#include "brask-tolmo-service-ipc/routes.h"
#include "http/headers.h"

namespace tolmo {

struct IpcConfig {
    std::chrono::milliseconds default_timeout{50};  // for a route without a limit of its own
    std::size_t max_retries = 8;
    std::chrono::milliseconds retry_delay{150};
    static constexpr auto fields = std::array{
        field<&IpcConfig::default_timeout>(),
        field<&IpcConfig::max_retries>(),
        field<&IpcConfig::retry_delay>(),
    };
};

class ServiceClient {
public:
    explicit ServiceClient(IpcConfig config) : config_(config) {}

    Result<Response<ProtocolInfo>> get_service_version(Wait const& wait);
    // `digest` asks the service to compare the digests that are given.
    Result<InstallationStatus> inspect_service_installation(std::vector<ExpectedCore> const& cores,
                                                            bool digest, Wait const& wait);
    // Whether a sidecar may start: the service is idle or stopped, and no core runs but `own_core`. Takes at most a second.
    Result<> check_sidecar_handoff_allowed(Wait const& wait, pid_t own_core = 0);

    // Fails if there is no readable reply; judging its code and data is up to the caller.
    template <class Payload, class Data>
    Result<Response<Data>> send(Route<Payload, Data> const& route, ServiceCredentials const& credentials,
                                SessionCredential const* session, std::type_identity_t<Payload> payload,
                                Wait const& wait) {
        ServiceRequest<Payload> const request{credentials, session ? std::optional(*session) : std::nullopt,
                                              std::move(payload)};
        return read_json<Response<Data>>(TRY(send_authenticated(route, write_json(request), wait)));
    }

private:
    // These return the reply's body.
    Result<std::string> send_authenticated(ServiceRoute const& route, std::string_view json,
                                           Wait const& wait);
    Result<std::string> send_service_request(ServiceRoute const& route, http::Headers headers,
                                             std::optional<std::string> body, Wait const& wait);
    Result<std::string> exchange(ServiceRoute const& route, http::Headers headers,
                                 std::optional<std::string> body, Wait const& wait) const;
    // Returns the number of the handshake in force, making one if need be.
    Result<std::uint64_t> connect_service_ipc(Wait const& wait);

    IpcConfig const config_;
    TaskLock<LockRank::ServiceHandshake> handshake_lock_;
    std::uint64_t handshakes_ = 0;              // under that lock
    std::atomic<std::uint64_t> connected_ = 0;  // 0 before the first handshake and after a transport failure
};

}  // namespace tolmo
