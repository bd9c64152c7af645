/*
 * Opens the service's sockets and keeps them in step with the registration. One public socket is
 * for everybody, and each approved user and root get a server of their own that accepts only that
 * user. A watch on the state folder runs serve_approved_users again after a change, which adds the
 * servers still lacking. `mutex_` guards the table of these servers against the watching thread.
 */
#include "service/servers.h"

#include <poll.h>
#include <sys/inotify.h>

#include "base/folder.h"
#include "base/print_error.h"
#include "base/system_error.h"
#include "platform/sockets.h"

namespace tolmo::service {

namespace {

using namespace std::chrono_literals;

constexpr http::Limits public_limits{.largest_body = 64 << 10, .connections = 32, .time_limit = 2s};
constexpr http::Limits own_limits{
    .largest_body = 64 << 20, .largest_parallel_request = 1 << 20, .connections = 16, .time_limit = 10s};
constexpr http::Limits refused{.connections = 0};

Result<http::Listener> listen_for(uid_t user) {
    auto const file = service_socket(user);
    auto listener = TRY(http::Listener::local(file));
    if (lchown(file.c_str(), user, 0) != 0)
        return SystemError().context("failed to open {} to its user", file.native());
    return listener;
}

// What a killed service has left, perhaps for users who aren't approved any more: their programs would go on trying
// to connect there.
void remove_old_sockets() {
    for (auto const& file : list_folder(service_runtime_folder()).value_or({}))
        if (file.extension() == service_socket().extension()) unlink(file.c_str());
}

}  // namespace

Result<std::unique_ptr<Servers>> Servers::open(Endpoint const& endpoint) {
    // On the heap, so that the reference held by the watch stays valid when the pointer is
    // returned.
    std::unique_ptr<Servers> servers(new Servers(endpoint));
    remove_old_sockets();
    Descriptor changes(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    // The watch is set before the first reading of the registration, so a file moved in between
    // the two still causes another reading.
    if (!changes || inotify_add_watch(changes.get(), service_state_folder().c_str(), IN_MOVED_TO) < 0)
        return SystemError().context("failed to watch the registration");
    servers->serve_approved_users();
    // The last, since a client without a socket of its own turns to this one.
    servers->public_.emplace(TRY(http::Listener::local(service_socket(), 0666)),
                             std::bind_front(&Endpoint::answer_publicly, &endpoint),
                             [](auto&) { return public_limits; });
    servers->registration_watch_.emplace(
        "registration", [&servers = *servers, changes = std::move(changes)](Wait const& wait) {
            while (wait_ready(changes.get(), POLLIN, wait)) {
                // The events only serve as a signal: whichever file was moved in, the registration
                // is read again. Events that don't fit remain queued and wake the loop once more.
                std::array<char, 4096> events;
                (void)read(changes.get(), events.data(), events.size());
                servers.serve_approved_users();
            }
        });
    return servers;
}

void Servers::serve_approved_users() {
    std::vector<uid_t> users;
    if (auto const registration = open_registered_service(); registration && *registration)
        users.assign((*registration)->approved_users.begin(), (*registration)->approved_users.end());
    users.push_back(0);  // the last, since an installer asks there whether the service is ready
    std::lock_guard guard(mutex_);
    for (auto const user : users) {
        // Servers are only added here. A user who loses approval keeps the socket, but Endpoint
        // asks is_approved again for each request. This also skips a second 0 in the list.
        if (own_.contains(user)) continue;
        auto listener = listen_for(user);
        if (!listener) {
            print_error("{}\n", listener.failure().full());
            // One user's failure doesn't keep the others from being served; it is tried again at
            // the next change.
            continue;
        }
        own_.try_emplace(user, listener.take(), std::bind_front(&Endpoint::answer, &endpoint_),
                         [user](std::optional<http::Peer> const& peer) {
                             return peer && peer->uid == user ? own_limits : refused;
                         });
    }
}

void Servers::stop() {
    // Ended before the lock is taken, because its thread takes `mutex_` in serve_approved_users:
    // waiting for it with the mutex held would deadlock.
    registration_watch_.reset();
    std::lock_guard guard(mutex_);
    public_->stop();
    for (auto const& [user, server] : own_) server.stop();
}

}  // namespace tolmo::service
