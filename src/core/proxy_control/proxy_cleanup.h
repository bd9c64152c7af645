// Turns the desktop's proxy off should this process be killed while the desktop points at the core. Otherwise the
// user would have no network, and any program that opens the port next would get the traffic.
//
//     cleanup_.prepare("127.0.0.1:7897", wait);    // before the desktop is pointed there
//     cleanup_.cancel();                           // once its proxy is off
//
// This takes a process that outlives ours: a small program that waits for our end, brask-tolmo-proxy-cleanup. Should it be
// killed, it is started again. A power cut ends both, so the addresses are also kept in a file, for the next run.
#pragma once

#include "base/threads.h"
#include "platform/child.h"

namespace tolmo {

class ProxyCleanup {
public:
    ProxyCleanup() = default;
    ~ProxyCleanup();
    ProxyCleanup(ProxyCleanup const&) = delete;
    ProxyCleanup& operator=(ProxyCleanup const&) = delete;

    // The address before is cleaned up too, since the desktop may not have taken the new one yet. Ends the cleanup after
    // an earlier run, which would turn the proxy off again. A failure is only logged.
    void prepare(std::string const& address, Wait const& wait);
    void cancel();

    // Where the last run has sent clients, if neither it nor its cleanup came to turn the proxy off.
    static std::vector<std::string> addresses_of_last_run();

private:
    Result<> start(std::string const& address, Wait const& wait);
    void keep_running(Program const& program, Wait const& wait);

    std::string address_;
    std::shared_ptr<Child> process_;  // null unless prepared; replaced by the thread as long as there is one
    std::optional<LoopThread> restarts_;  // of the process; the last, since it uses that
};

}  // namespace tolmo
