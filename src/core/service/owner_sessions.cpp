#include "core/service/owner_sessions.h"

namespace tolmo {

void OwnerSessions::store_owner_session(OwnerSession session) {
    std::lock_guard guard(mutex_);
    session_ = std::move(session);
}

Result<OwnerSession> OwnerSessions::current_owner_session() const {
    std::lock_guard guard(mutex_);
    if (!session_) return fail("service owner session is not active");
    return *session_;
}

void OwnerSessions::clear_owner_session() {
    std::lock_guard guard(mutex_);
    session_.reset();
}

bool OwnerSessions::is_current(SessionCredential const& credential) const {
    std::lock_guard guard(mutex_);
    return session_ && session_->credential == credential;
}

ServiceCapabilities OwnerSessions::capabilities() const {
    std::lock_guard guard(mutex_);
    return session_ ? session_->capabilities : ServiceCapabilities();
}

}  // namespace tolmo
