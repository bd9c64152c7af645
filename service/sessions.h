// What the service does for approved callers whose credentials have been checked: a method for each route.
// There is at most one session, and a start ends the one before it, whichever user owns that.
//
// Any thread may call. Starts, stops and stagings take turns; the other methods don't wait for them.
#pragma once

#include <memory>
#include <mutex>

#include "base/locks.h"
#include "base/unix_time.h"
#include "service/approved_cores.h"
#include "service/caller.h"
#include "service/supervised_core.h"

namespace tolmo::service {

class Sessions {
    using ChangeLock = TaskLock<LockRank::ServiceSessions>;

public:
    Result<StartBraskResult> start(Caller const&, StartBraskRequest const&, Wait const&);
    Result<NoData> stop(Caller const&, NoData const&, Wait const&);
    Result<StageRuntimeOutcome> stage_runtime(Caller const&, StageRuntimeRequest const&, Wait const&);

    Result<ServiceStatusSnapshot> status(Caller const&, NoData const&, Wait const&);
    Result<std::vector<std::string>> logs(Caller const&, NoData const&, Wait const&);
    Result<std::string> log_snapshot(Caller const&, NoData const&, Wait const&);
    Result<RuntimeFileOutcome> runtime_file(Caller const&, RuntimeFileRequest const&, Wait const&);
    Result<ProxyApplyOutcome> system_proxy(Caller const&, SystemProxyRequest const&, Wait const&);
    Result<NoData> writer(Caller const&, ServiceWriterConfig const&, Wait const&);

    // Whether a core runs, or is about to.
    bool is_busy() const;

    // Ends the session. While the result is kept, no other can begin.
    Result<ChangeLock::Held> close();

private:
    struct Session {
        Session(Caller owner, std::string core_path, ApprovedCore program, LogRotation rotation);
        bool is_owned_by(Caller const& caller) const;

        Caller const owner;  // with the credential that was agreed
        std::string const core_path;
        ApprovedCore const program;
        std::uint64_t const opened_at = unix_time();
        CoreLog log;
        SupervisedCore core;
    };

    std::shared_ptr<Session> current() const;
    // The session, if the caller owns it and presents its credential.
    Result<std::shared_ptr<Session>> proven_by(
        Caller const& caller, std::uint16_t if_wrong_token = service_code::not_active_owner) const;
    // The session, if the caller owns it, with or without its credential.
    Result<std::shared_ptr<Session>> owned_by(Caller const& caller) const;
    Result<std::uint64_t> open_session(ChangeLock::Held const&, Caller const&, StartBraskRequest const&,
                                       ApprovedCore const&, Wait const&);
    void end_session(ChangeLock::Held const&);

    ApprovedCores cores_;
    ChangeLock changes_;
    std::uint64_t last_generation_ = 0;  // under that lock

    mutable std::mutex mutex_;
    std::shared_ptr<Session> session_;
    bool is_starting_ = false;
    LogRotation rotation_;
};

}  // namespace tolmo::service
