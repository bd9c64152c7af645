/*
 * Compares what the running core reports with the committed configuration, and keeps or reverses
 * the difference. follow_core() notes which start of the core the comparison holds for;
 * find_changes() asks the core for its settings and gives the patch back to the committed ones,
 * and the public methods for changes build on it. Beside them, port_watch_ runs watch_port(),
 * which speaks up through the two callbacks alone. mutex_ guards the notes that both sides share
 * and is released before a request goes out, so a slow core never blocks note_restart().
 */
#include "core/manager/core_watch.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/listener_probe.h"
#include "core/service/owner_watch.h"
#include "corelink/mihomo.h"
#include "data/json.h"
#include "http/client.h"
#include "platform/port_watch.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {
constexpr auto category = LogCategory::Core;
constexpr auto change_limit = 300ms;  // a core that hangs must not hold up each change of the settings

// The address must parse, as the result is used unchecked. find_closed_listeners() comes here only
// with a controller that isn't empty.
SocketAddress controller_address(Mapping const& config) {
    return *SocketAddress::parse(BraskInfo::from_config(config).server);
}

// A configuration may leave these out. The mixed port isn't among them, since port_watch_ looks
// after it.
constexpr std::pair<std::string_view, CoreListener> optional_ports[] = {{"socks-port", CoreListener::Socks},
                                                                        {"port", CoreListener::Http}};

// Whether the core lacks this port and can't open it, mostly since another program has it.
bool is_taken(std::string_view key, Mapping const& reported, Mapping const& wanted) {
    // A port that is missing or unreadable counts as 0, thus as switched off. With 7891 wanted and
    // 0 reported, 7891 is tried at each address of the scope until one fails. A port that the core
    // does have is never tried, since the core itself would make that fail.
    auto const port = parse_port(wanted[key]).value_or(0);
    auto const scope = derive_listener_scope(wanted);
    return port && reported[key] == Value(0) && scope &&
           std::ranges::any_of(
               *scope, [&](IpAddress const& ip) { return !try_listen({ip, port}, ListenerTransport::Tcp); });
}
}  // namespace

// port_watch_ is the last member of the class, so it is destroyed first, while the mutex and the
// notes that watch_port() uses still exist.
CoreWatch::CoreWatch(Needs needs)
    : needs_(std::move(needs)),
      port_watch_("core-port-watch", std::bind_front(&CoreWatch::watch_port, this),
                  [](std::uint16_t port) { log_error(category, "the watch over port {} panicked", port); }) {}

void CoreWatch::watch_port(std::uint16_t port, Wait const& wait) {
    // When to look at the core after its port has closed: several times, since this may be the beginning of something
    // longer, such as a restart.
    static constexpr Duration pauses[] = {0ms, 300ms, 1s, 3s, 10s, 1min};
    // The connection is tried only after the watch is set up, so that a port that was already
    // closed by then is noticed too.
    PortWatch const watch(port);
    if (refuses_connections({*IpAddress::parse("127.0.0.1"), port}, wait)) needs_.on_port_end();
    // It starts at the last pause, the minute between two looks at a quiet core. When the port
    // ends, the pauses begin anew: on_port_end() is called at once and after about 0.3, 1.3, 4.3
    // and 14.3 seconds, then the minutes return. Another end in between starts the series again.
    for (auto const* next = std::end(pauses) - 1; !wait.ended();) {
        Wait const pause(wait, *next);
        if (watch.wait_for_end(pause)) {
            note_restart();
            next = pauses;
        } else if (pause.timed_out() && next == std::end(pauses) - 1) {
            // A request also fails when the watch is called off, which says nothing about the
            // core.
            if (!needs_.core.get_version(wait) && !wait.ended()) needs_.on_silence();
        } else if (pause.timed_out()) {
            needs_.on_port_end();
            ++next;
        }
    }
}

bool CoreWatch::has_port_again(Wait const& wait) const {
    std::unique_lock lock(mutex_);
    // Copied under the lock, which is then released, as the connection attempt can take time. A
    // port that hasn't ended since follow_core() gives false without an attempt.
    auto const port = port_;
    lock.unlock();
    return port_has_ended_ && port && !refuses_connections({*IpAddress::parse("127.0.0.1"), port}, wait);
}

// Forgetting the controller's answer makes the next look ask for it at full length, even if the
// manager's stamp is still the same.
void CoreWatch::note_restart() {
    std::lock_guard guard(mutex_);
    port_has_ended_ = true;
    asked_at_controller_ = {};
}

Mapping CoreWatch::find_changes(Wait const& wait) const {
    std::unique_lock lock(mutex_);
    auto const followed = followed_;
    lock.unlock();
    auto const committed = needs_.config.runtime.data()->config;
    // Settings are compared only with the start of the core that follow_core() has noted. Before
    // that call, a difference may just mean that the core hasn't been given everything yet.
    if (!committed || !needs_.manager.core_is_ready() || followed != needs_.manager.core_stamp().readiness)
        return {};
    auto const reported = get_settings_once_started(wait);
    if (!reported) return {};
    auto changes = patch_to_restore(*reported, *committed);
    // A patch can't open a port that another program holds. Left in, it would count as a change at
    // each look.
    for (auto const& [key, _] : optional_ports)
        if (is_taken(key, *reported, *committed)) changes.remove(key);
    if (changes.empty()) return {};
    // Another data folder's core answers at the same socket, and keeps its own settings.
    needs_.owner_watch.check_service(wait);
    // The core may have been replaced during the requests, and the patch would then rest on the
    // answers of its predecessor.
    return followed == needs_.manager.core_stamp().readiness ? changes : Mapping();
}

// A core that has only just started hasn't opened its ports yet; a patch would even take its TUN device away.
std::optional<Mapping> CoreWatch::get_settings_once_started(Wait const& wait) const {
    // No answer within a second and a TUN device still starting give the same empty result, so
    // callers can't take either for a core without changes.
    auto const reported = needs_.core.get_settings(Wait(wait, 1s));
    bool const has_started =
        reported && corelink::tun_state((*reported)["tun"]) != corelink::TunState::Starting;
    return has_started ? std::optional(*reported) : std::nullopt;
}

// Listeners without their port

std::optional<std::vector<ClosedListener>> CoreWatch::find_closed_listeners(Wait const& wait) {
    // An empty optional means that nothing could be learned; an empty list means that no wanted
    // port is lacking. The caller must keep these apart, or a silent core would clear its earlier
    // findings.
    auto const committed = needs_.config.runtime.data()->config;
    if (!committed || !needs_.manager.core_is_ready()) return std::nullopt;
    auto const* controller = (*committed)["external-controller"].text();
    bool const wants_controller = controller && !controller->empty();
    std::vector<ClosedListener> closed;
    if (!wants_controller && !committed->contains("socks-port") && !committed->contains("port"))
        return closed;

    auto const reported = get_settings_once_started(wait);
    if (!reported) return std::nullopt;
    for (auto const& [key, listener] : optional_ports)
        if (is_taken(key, *reported, *committed))
            closed.push_back({listener, *parse_port((*committed)[key])});
    if (wants_controller && !controller_is_open(*committed, wait))
        closed.push_back({CoreListener::Controller, controller_address(*committed).port});
    return closed;
}

// The core opens it only at its start, and reports nothing of it.
bool CoreWatch::controller_is_open(Mapping const& config, Wait const& wait) {
    // The stamp is read before the request. If the core is replaced meanwhile, the answer is filed
    // under the old one, and the new core is asked afresh.
    auto const core = needs_.manager.core_stamp().readiness;
    std::unique_lock lock(mutex_);
    bool const is_known = asked_at_controller_ == core;
    if (is_known && controller_is_open_) return true;
    lock.unlock();
    // A core not yet asked gets up to ten attempts within 3 seconds, since it may still be opening
    // the port. One known to lack it gets a single attempt within 300 ms.
    Wait const soon(wait, is_known ? change_limit : 3s);  // another program there may never answer
    bool const is_open = retry_until_done({.attempts = is_known ? 1u : 10u, .delay = 50ms}, soon,
                                          [&] { return core_answers_at_controller(config, soon); });
    lock.lock();
    asked_at_controller_ = core;
    // This asks wait, not soon: running out of its own time counts as closed, but being called off
    // by the caller doesn't.
    return controller_is_open_ = is_open || wait.ended();
}

// Another core may have the controller's port, but not the mixed port of this one.
bool CoreWatch::core_answers_at_controller(Mapping const& config, Wait const& wait) const {
    auto const address = controller_address(config);
    http::Request const request{
        .url = fmt::format("http://{}/configs", address.text()),
        .headers = {{"Authorization", "Bearer " + BraskInfo::from_config(config).secret.value_or("")}},
        // Another user's program must not learn the secret.
        .check_peer = [&](pid_t, uid_t) { return check_own_server(address); }};
    auto const reply = http::send(request, wait);
    auto const settings = reply ? read_json(reply->body) : reply.failure();
    return settings && (*settings)["mixed-port"] == Value(needs_.core.get_mixed_port(wait).value_or(0));
}

// If only the mode differs and it isn't to count, the patch is empty once it is removed, and the
// answer is no.
bool CoreWatch::core_has_changed(bool counts_mode, Wait const& wait) const {
    auto changes = find_changes(wait);
    if (!counts_mode) changes.remove("mode");
    return !changes.empty();
}

void CoreWatch::follow_core() {
    auto const port = needs_.manager.core_is_ready() ? needs_.config.get_effective_mixed_port() : 0;
    std::lock_guard guard(mutex_);
    followed_ = needs_.manager.core_stamp().readiness;
    port_has_ended_ = false;
    // The same port leaves the watch running with its pauses. Only another one sets it anew, and
    // 0, for a core that isn't ready, ends it.
    if (std::exchange(port_, port) != port) port_watch_.set(port ? std::optional(port_) : std::nullopt);
}

void CoreWatch::keep_chosen_mode(Change& change, Wait const& wait) {
    if (!find_changes(wait).contains("mode")) return;
    // find_changes() holds the committed mode, as it is a patch back. The mode that the user chose
    // must be read from the core.
    auto const reported = needs_.core.get_settings(Wait(wait, 1s));
    if (!reported) return;
    auto const& mode = (*reported)["mode"];
    needs_.config.core_config.draft_mut([&](IBraskTemp& base) { base.config.set("mode", mode); });
    // The runtime configuration must get the mode as well, since find_changes() compares with
    // that; otherwise take_back_changes() would undo the choice.
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
        if (runtime.config) runtime.config->set("mode", mode);
    });
    if (auto const kept = change.commit(); !kept) {
        log_failure(category, kept.failure());
        change.discard();
    }
}

void CoreWatch::take_back_changes(Wait const& wait) {
    // The short limit holds for the look alone; the patch itself may use all of the caller's time.
    auto const changes = find_changes(Wait(wait, change_limit));
    if (changes.empty()) return;
    log_warn(category, "The core differs from its settings, and gets these back: {}", write_json(changes));
    if (auto restored = needs_.manager.restore_settings(changes, wait); !restored)
        log_failure(category, restored.failure());
}

}  // namespace tolmo
