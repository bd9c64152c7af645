// The companion service. README.md tells what it does, and for whom.
#include <csignal>

#include "base/files.h"
#include "base/print_error.h"
#include "platform/digest.h"
#include "platform/memory.h"
#include "platform/sockets.h"
#include "service/layout.h"
#include "service/servers.h"
#include "service/service_process.h"

namespace tolmo::service {
namespace {

Result<> serve() {
    TRY(drop_inherited_state());
    sigset_t ending;
    sigemptyset(&ending);
    for (auto signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&ending, signal);
    pthread_sigmask(SIG_BLOCK, &ending, nullptr);  // before there are other threads
    std::signal(SIGPIPE, SIG_IGN);

    if (!TRY(open_registered_service())) return fail("the service is not installed");
    TRY(make_folder(service_runtime_folder(), root, 0755));
    TRY(make_folder(log_folder(), root, 0700));
    auto const running = TRY(claim_service_pid_file());
    // Any user can spoil this file, and that must not keep the service from starting.
    if (auto created = open_legacy_execution_lock(); !created) print_error("{}\n", created.failure().full());

    LoopThread const tidying("tidying", tidy_up_after_killed_service);
    Sessions sessions;
    Endpoint const endpoint(sessions, sha256_hex(TRY(read_bytes("/proc/self/exe"))));
    auto const servers = TRY(Servers::open(endpoint));
    while (sigwaitinfo(&ending, nullptr) < 0) continue;

    servers->stop();
    auto const closed = sessions.close();  // and kept closed
    std::_Exit(0);                         // without waiting for connections, which a client can hold up
}

}  // namespace
}  // namespace tolmo::service

int main() {
    tolmo::keep_no_freed_memory();
    auto const served = tolmo::service::serve();
    if (!served) tolmo::print_error("{}\n", served.failure().full());
    return served ? 0 : 1;
}
