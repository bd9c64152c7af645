/*
 * Holds a slot for each kind of notice, filled by set() and emptied by take(). Setting a slot also
 * posts a notice with an empty message, so the page has to take the slot to learn the details. A
 * second set before the take replaces the first value.
 */
#include "core/notify/pending_notices.h"

namespace tolmo {

ServiceFallbackNotice ServiceFallbackNotice::from(std::string reason, std::optional<Fault> const& fault) {
    using namespace service_fallback;
    // Only this case keeps the reason. No fault, a fault without a kind, or one of a kind not
    // named here ends as Unavailable.
    if (fault && fault->kind == FaultKind::CoreNotApproved) return CoreRejected{std::move(reason)};
    if (fault && fault->kind == FaultKind::ServiceNotAutoStarted) return NotAutoStarted();
    return Unavailable();
}

// The announcement comes last: a page that receives it finds the notice.
template <class T>
void PendingNotices::set(T& slot, T value, NoticeStatus status) {
    {
        std::lock_guard guard(mutex_);
        slot = std::move(value);
    }
    events_.post_notice(status, "");
}

template <class T>
T PendingNotices::take(T& slot) {
    std::lock_guard guard(mutex_);
    // T() is false or an empty optional. Reading and resetting under one lock lets only one of two
    // callers get the notice.
    return std::exchange(slot, T());
}

void PendingNotices::set_service_owner_notice(std::optional<std::string> remedy) {
    set(owner_, std::move(remedy), NoticeStatus::ServiceCoreAppDataNotOwned);
}
std::optional<std::string> PendingNotices::take_service_owner_notice() { return take(owner_); }

void PendingNotices::set_service_repair_notice() {
    set(repair_, true, NoticeStatus::ServiceCoreRepairRequired);
}
bool PendingNotices::take_service_repair_notice() { return take(repair_); }

void PendingNotices::set_service_fallback_notice(std::string reason, std::optional<Fault> const& fault) {
    set(fallback_, std::optional(ServiceFallbackNotice::from(std::move(reason), fault)),
        NoticeStatus::ServiceCoreSidecarFallback);
}
std::optional<ServiceFallbackNotice> PendingNotices::take_service_fallback_notice() {
    return take(fallback_);
}

void PendingNotices::clear_service_notices() {
    std::lock_guard guard(mutex_);
    // The DNS slot stays as it is, since it doesn't depend on the service, and no event goes out.
    fallback_.reset();
    repair_ = false;
    owner_.reset();
}

void PendingNotices::set_dns_override_notice() {
    set(dns_override_, true, NoticeStatus::DnsOverrideAutoDisabled);
}
bool PendingNotices::take_dns_override_notice() { return take(dns_override_); }

}  // namespace tolmo
