/*
 * Sends requests to the service as HTTP over its socket and reads the answers. Requests go through
 * send_service_request(), which first makes sure of a handshake and then calls exchange(), where
 * socket, time limit and repeats are chosen. `connected_` holds the number of the handshake in
 * force, or 0 for none; a failed request sets it to 0, and the next one shakes hands again.
 */
#include "brask-tolmo-service-ipc/client.h"

#include "base/files.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "brask-tolmo-task/retry.h"
#include "data/json.h"
#include "http/client.h"
#include "platform/sockets.h"
#include "tracing-marlow/event.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view log_target = "brask_tolmo_service_ipc::client";

http::Header protocol() {
    return {std::string(protocol_header),
            fmt::format("{}.{}", client_protocol.epoch, client_protocol.revision)};
}
http::Header magic() { return {std::string(magic_header), std::string(magic_phrase)}; }

// An approved user has a socket that others can't fill. An older service has only the public one.
std::filesystem::path find_socket() {
    auto own = service_socket(geteuid());
    return is_missing(own) ? service_socket() : own;
}

// A service that has just started on a busy machine can take some seconds to answer.
constexpr std::size_t tries_of_question = 5;

// Whether it does no harm if a request arrives twice.
bool only_asks(ServiceRoute const& route) {
    // A route that isn't listed counts as one that changes something and isn't repeated after a
    // timeout.
    return route.path == routes::magic.path || route.path == routes::version.path ||
           route.path == routes::installation.path;
}

bool is_service_expected() {
    // A query that fails counts as "not expected", just like one that reports a problem.
    auto const problem = query_windows_service_status();
    return problem && !*problem;
}

}  // namespace

Result<Response<ProtocolInfo>> ServiceClient::get_service_version(Wait const& wait) {
    return read_json<Response<ProtocolInfo>>(TRY(send_service_request(routes::version, {magic()}, {}, wait)));
}

Result<InstallationStatus> ServiceClient::inspect_service_installation(std::vector<ExpectedCore> const& cores,
                                                                       bool digest, Wait const& wait) {
    http::Headers headers{protocol(), magic(), {std::string(digest_header), digest ? "true" : "false"}};
    auto const body =
        TRY(send_service_request(routes::installation, std::move(headers), write_json(cores), wait));
    auto reply = TRY(read_json<Response<InstallationStatus>>(body));
    // A request that got through can still be refused: the code in the reply decides, not the
    // exchange alone.
    if (reply.code != 0) return fail("installation inspection rejected: {} ({})", reply.message, reply.code);
    if (!reply.data) return fail("service omitted installation status");
    return *std::move(reply.data);
}

Result<> ServiceClient::check_sidecar_handoff_allowed(Wait const& wait, pid_t own_core) {
    std::optional<InstallationStatus> status;
    // A failed inspection isn't returned. It leaves `status` empty, and the service must then be
    // confirmed as stopped; an answer must instead speak our protocol and report no busy core.
    // Both ways end with the check for a running core.
    if (is_service_expected())
        if (auto answer = inspect_service_installation({}, false, Wait(wait, 1s))) status = answer.take();
    if (!status) {
        // If the caller's own wait is over, the silence says nothing about the service.
        if (wait.ended()) return wait.failure();
        TRY(confirm_service_stopped());
    } else if (!speaks_our_protocol(status->protocol)) {
        return fail("service upgrade is required before Sidecar handoff");
    } else if (status->core_busy) {
        return fail("the service has an active or recovering core session")
            .with(Fault{FaultKind::ServiceBusy});
    }
    return ensure_no_running_core(own_core);
}

Result<std::string> ServiceClient::send_authenticated(ServiceRoute const& route, std::string_view json,
                                                      Wait const& wait) {
    auto const body = with_sorted_keys(TRY(read_json(json)));
    return send_service_request(route, {protocol()}, write_json(body), wait);
}

Result<std::string> ServiceClient::send_service_request(ServiceRoute const& route, http::Headers headers,
                                                        std::optional<std::string> body, Wait const& wait) {
    // Moves headers and body away, so it can run only once; repeats happen within exchange().
    auto const ask = [&]() -> Result<std::string> {
        // Kept for the comparison below: if this request began under handshake 3 and fails when 4
        // is in force, 3 doesn't match and 4 stays.
        auto handshake = TRY(connect_service_ipc(wait));
        auto reply = exchange(route, std::move(headers), std::move(body), wait);
        // A late failure must not undo a newer handshake.
        if (!reply && !wait.ended()) connected_.compare_exchange_strong(handshake, 0);
        return reply;
    };
    auto reply = ask();
    // A stop is no fault of the service and passes unchanged. Any other failure, of the handshake
    // or the request, is marked as silence.
    if (reply || reply.failure().find<Stopped>()) return reply;
    return reply.failure().with(Fault{FaultKind::ServiceSilent});
}

Result<std::uint64_t> ServiceClient::connect_service_ipc(Wait const& wait) {
    // Held for the whole handshake, so that one caller performs it while others wait and then find
    // it done.
    auto const lock = TRY(handshake_lock_.lock(wait));
    if (auto const handshake = connected_.load()) return handshake;

    log_event(LogLevel::Debug, log_target, "Connecting to IPC at {}", find_socket().native());
    log_event(LogLevel::Debug, log_target, "Using config: {}", debug_text(config_));
    // Calls exchange() directly, since send_service_request() would come back here and wait for
    // the lock that is already held.
    if (auto reply = exchange(routes::magic, {magic()}, {}, wait); !reply) {
        if (wait.ended()) return wait.failure();
        auto failure = fail("Failed to connect to IPC server: {}", reply.failure().full());
        log_event(LogLevel::Warn, log_target, "{}", failure.message());
        return failure;
    }
    // A new number each time lets a late failure be told from one of the current handshake.
    connected_ = ++handshakes_;
    return handshakes_;
}

Result<std::string> ServiceClient::exchange(ServiceRoute const& route, http::Headers headers,
                                            std::optional<std::string> body, Wait const& wait) const {
    headers.insert(headers.begin(), {{"Host", "localhost"}, {"User-Agent", "pipewick/0.1"}});
    if (body) headers.push_back({"Content-Type", "application/json"});
    http::Request request{.method = std::string(route.method),
                          .url = fmt::format("http://localhost{}", route.path),
                          .headers = std::move(headers),
                          .body = std::move(body),
                          .check_peer = verify_service_pipe_server};
    // A route whose limit is 0 takes the configured one. It holds for a single attempt, while
    // `wait` spans them all.
    Duration const limit = route.limit > 0s ? Duration(route.limit) : Duration(config_.default_timeout);
    // The configured number counts repeats: 2 allows three attempts.
    auto reply = retry({.attempts = config_.max_retries + 1, .delay = config_.retry_delay}, wait,
                       [&](Attempt& attempt) {
                           // Looked up for each attempt, as the user's own socket may appear in
                           // between.
                           request.socket = find_socket();
                           auto reply = http::send(request, Wait(wait, limit));
                           if (reply || wait.ended()) return reply;
                           // After a timeout the request may have arrived, so only questions are
                           // sent again, up to five tries if the configuration allows as many. A
                           // refused connection has delivered nothing, so any route may be
                           // repeated while the service is expected to run. Other failures end the
                           // attempts.
                           bool const may_repeat =
                               reply.failure().find<TimedOut>()
                                   ? only_asks(route) && attempt.index + 1 < tries_of_question
                                   : http::is_connection_refused(reply.failure()) && is_service_expected();
                           attempt.give_up = !may_repeat;
                           return reply;
                       });
    return TRY(std::move(reply)).body;
}

}  // namespace tolmo
