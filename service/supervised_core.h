// One user's core, kept running: it is started again whenever it ends, until that has happened five times within a
// minute.
//
//     SupervisedCore core(user, "tolmo-mihomo", log);
//     core.set_fake_addresses(fake_addresses(yaml));
//     TRY(core.start(TRY(acquire_core_execution_lock()), wait));
//     …
//     core.stop();
#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "base/threads.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/records.h"
#include "platform/address.h"
#include "platform/child.h"
#include "service/core_log.h"
#include "service/privileges.h"

namespace tolmo::service {

class SupervisedCore {
public:
    SupervisedCore(User user, std::string name, CoreLog& log)
        : user_(user), name_(std::move(name)), log_(log) {}
    ~SupervisedCore() { stop(); }

    // Returns once the core's socket is open. Keeps the lock until the core has ended for good.
    Result<> start(CoreExecutionLock lock, Wait const& wait);
    // SIGTERM, so that the core can take down TUN and its routes; after three seconds SIGKILL. Returns when
    // the lock is free. Not to be called by two threads at once.
    void stop();

    // Those of the configuration that the core has or is about to get.
    void set_fake_addresses(std::vector<IpPrefix> ranges);

    // The fields about the core; any thread may call.
    ServiceStatusSnapshot status() const;

private:
    Result<std::shared_ptr<Child>> launch();
    Result<> wait_for_socket(Wait const& wait);
    void supervise(Result<std::shared_ptr<Child>> core, Wait const& wait);
    // False if the core is not to be started again.
    bool record_end(std::string const& reason);

    User const user_;
    std::string const name_;
    CoreLog& log_;

    mutable std::mutex mutex_;
    ServiceStatusSnapshot status_;
    std::shared_ptr<Child> child_;
    std::vector<IpPrefix> fake_addresses_;
    std::deque<Instant> recent_ends_;
    bool stopping_ = false;

    std::optional<LoopThread> supervisor_;
};

}  // namespace tolmo::service
