/*
 * Turns an HTTP request into a JSON reply. A few public routes are answered directly; the others
 * need an approved user and a supported protocol, and then go through a table that pairs each
 * route with a method of Sessions. A table entry parses the body and checks its credentials before
 * it calls the method. Failures travel up as Result and become a code and message in one place,
 * answer_with.
 */
#include "service/endpoint.h"

#include <algorithm>
#include <thread>

#include "base/number.h"
#include "brask-tolmo-service-ipc/routes.h"

namespace tolmo::service {

namespace {

bool is_for(ServiceRoute const& route, http::Incoming const& request) {
    return request.method == route.method && request.target == route.path;
}

// A missing header reads as an empty one.
std::string_view header(http::Incoming const& request, std::string_view name) {
    auto const* value = http::find(request.headers, name);
    return value ? *value : std::string_view();
}

// For "2.5", the 2 must equal our epoch and the 5 be at least `min_client_revision`, so newer
// revisions of the same epoch pass. A version without a point, and so a missing header, is denied.
Result<> check_protocol(http::Incoming const& request) {
    auto const version = header(request, protocol_header);
    auto const point = version.find('.');
    auto const ours = service_version();
    if (point != version.npos &&
        parse_decimal<std::uint16_t>(version.substr(0, point)) == ours.protocol.epoch &&
        parse_decimal<std::uint16_t>(version.substr(point + 1)) >= ours.min_client_revision)
        return {};
    return Denial{bad_request, "the client's protocol is not supported"};
}

template <class Data>
std::string success(Data data) {
    return write_json(Response<Data>{.message = "Success", .data = std::move(data)});
}

template <class Body>
Result<Body> read_body(http::Incoming const& request) {
    return or_deny(bad_request, read_json<Body>(request.body));
}

struct Handler {
    ServiceRoute route;
    std::function<Result<std::string>(Sessions&, http::Incoming const&, User, Wait const&)> reply;
};

// Ends the wait when the client hangs up: the core of a start whose answer is lost could never be stopped.
class WhileAwaited {
public:
    WhileAwaited(http::Incoming const& request, Wait const& outer)
        : wait(outer), watch_([this, &request] {
              if (request.wait_for_hang_up(done_)) wait.stop();
          }) {}
    // Wakes the watching thread when the method has returned first. Without this, the join in the
    // destructor of `watch_` would last until the client hangs up.
    ~WhileAwaited() { done_.stop(); }

    Wait const wait;

private:
    Wait const done_;
    // Declared last: the thread starts once `wait` and `done_` exist, and is joined before they
    // are destroyed.
    std::jthread const watch_;
};

// The only way to a method of Sessions leads through the check of the credentials.
template <class Payload, class Data>
Handler handler(Route<Payload, Data> const& route,
                Result<Data> (Sessions::*method)(Caller const&, Payload const&, Wait const&)) {
    return {route,
            [method](Sessions& sessions, http::Incoming const& request, User peer,
                     Wait const& wait) -> Result<std::string> {
                auto const body = TRY(read_body<ServiceRequest<Payload>>(request));
                TRY(check_credentials(peer, body.credentials));
                // The user comes from the connection, not from the body. The folder is the one
                // whose owner and token were just checked.
                Caller const caller{peer, body.credentials.app_data_dir, body.session};
                // Only a start is cut short by a hang-up; the other methods get the outer wait and
                // run on. The reply is built before `awaited` is destroyed, so the watch covers
                // the whole call.
                if constexpr (std::is_same_v<Payload, StartBraskRequest>) {
                    WhileAwaited const awaited(request, wait);
                    return success(TRY((sessions.*method)(caller, body.payload, awaited.wait)));
                }
                return success(TRY((sessions.*method)(caller, body.payload, wait)));
            }};
}

Handler const handlers[] = {
    handler(routes::status, &Sessions::status),
    handler(routes::logs, &Sessions::logs),
    handler(routes::log_snapshot, &Sessions::log_snapshot),
    handler(routes::start, &Sessions::start),
    handler(routes::stop, &Sessions::stop),
    handler(routes::stage_runtime, &Sessions::stage_runtime),
    handler(routes::runtime_file, &Sessions::runtime_file),
    handler(routes::system_proxy, &Sessions::system_proxy),
    handler(routes::writer, &Sessions::writer),
};

// Any user may make these requests. They carry `magic_phrase` in place of credentials.
bool is_public(http::Incoming const& request) {
    return is_for(routes::magic, request) || is_for(routes::version, request) ||
           is_for(routes::installation, request);
}

// Once it is read, a body of many small records takes many times its size. So only the requests that bring a
// configuration may have a large one.
bool is_too_large(http::Incoming const& request) {
    // A body of exactly 65536 bytes still passes.
    constexpr std::size_t largest_without_configuration = 64 << 10;
    bool const brings_configuration =
        is_for(routes::start, request) || is_for(routes::stage_runtime, request);
    return !brings_configuration && request.body.size() > largest_without_configuration;
}

Denial not_approved() {
    return {service_code::unauthorized, "the service was not installed for this user; reinstall it"};
}

http::Answer answer_with(Result<std::string> body) {
    if (!body) {
        auto const* denial = body.failure().find<Denial>();
        // `denial` points into the failure that `body` holds, so the text must be complete before
        // the assignment replaces it. From here on `body` has a value, which the take() below
        // relies on.
        body = write_json(
            Response<NoData>{denial ? denial->code : service_code::other_failure, body.failure().full()});
    }
    return {.headers = {{"Content-Type", "application/json"}}, .body = body.take()};
}

}  // namespace

http::Answer Endpoint::answer(http::Incoming const& request, Wait const& wait) const {
    // A public request without the phrase gets no reply at all, not even an error. Other requests
    // go on without it, as their credentials are checked later.
    if (!request.peer || (is_public(request) && header(request, magic_header) != magic_phrase))
        return {.hang_up = true};
    return answer_with(reply(request, {request.peer->uid, request.peer->gid}, wait));
}

http::Answer Endpoint::answer_publicly(http::Incoming const& request, Wait const& wait) const {
    // Here the other routes are refused to approved users too, without a look at the registration.
    return is_public(request) ? answer(request, wait) : answer_with(not_approved());
}

// The order matters. Size comes first, before any body is parsed. The public routes precede the
// approval, so that a user who isn't approved can learn about the installation, and precede the
// protocol check, so that a client of any protocol can ask for our version. As approval comes
// before the route lookup, other users get the same refusal for known and unknown routes.
Result<std::string> Endpoint::reply(http::Incoming const& request, User peer, Wait const& wait) const {
    if (is_too_large(request)) return Denial{bad_request, "the request is too large"};
    if (is_for(routes::magic, request)) return success(NoData());
    if (is_for(routes::version, request)) return success(service_version());
    if (is_for(routes::installation, request)) return success(TRY(inspect_installation(request, peer)));
    if (!is_approved(peer.uid)) return not_approved();
    auto const found =
        std::ranges::find_if(handlers, [&](Handler const& one) { return is_for(one.route, request); });
    if (found == std::end(handlers)) return Denial{bad_request, "there is no such route"};
    TRY(check_protocol(request));
    return found->reply(sessions_, request, peer, wait);
}

Result<InstallationStatus> Endpoint::inspect_installation(http::Incoming const& request, User peer) const {
    auto expected = TRY(read_body<std::vector<ExpectedCore>>(request));
    // Unless the client asks for digests by this header, inspect_cores gets none to compare.
    if (header(request, digest_header) != "true")
        for (auto& core : expected) core.sha256.reset();
    auto cores = TRY(inspect_cores(expected));
    // This leads the user's program to offer a reinstall, which approves the user.
    if (!is_approved(peer.uid))
        for (auto& core : cores) core.availability = core_availability::Missing{};
    return InstallationStatus{service_sha256_, service_version(), std::move(cores), sessions_.is_busy()};
}

}  // namespace tolmo::service
