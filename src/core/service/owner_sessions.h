// The session by which this program owns the service's core, and the counter that makes sure that a lost
// core is handled once.
//
//     auto const seen = sessions.owner_generation();
//     auto const session = TRY(sessions.current_owner_session());
//     …                                    // the service answers that the session is gone
//     if (sessions.claim(seen)) …          // no start, stop or other request came first
#pragma once

#include <atomic>
#include <mutex>

#include "core/service/compatibility.h"

namespace tolmo {

struct OwnerSession {
    SessionCredential credential;
    ServiceCapabilities capabilities;
};

class OwnerSessions {
public:
    void store_owner_session(OwnerSession session);
    Result<OwnerSession> current_owner_session() const;
    void clear_owner_session();
    bool is_current(SessionCredential const& credential) const;
    // All false without a session.
    ServiceCapabilities capabilities() const;

    // Moves on with every start, stop and claimed loss. It isn't the generation that the service gives.
    std::uint64_t owner_generation() const { return generation_; }
    std::uint64_t advance() { return ++generation_; }
    // Moves the counter from `seen` to `seen + 1`; false if it has moved meanwhile.
    bool claim(std::uint64_t seen) { return generation_.compare_exchange_strong(seen, seen + 1); }

private:
    mutable std::mutex mutex_;
    std::optional<OwnerSession> session_;
    std::atomic<std::uint64_t> generation_ = 0;
};

}  // namespace tolmo
