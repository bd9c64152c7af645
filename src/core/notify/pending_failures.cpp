/*
 * Keeps a list of failures and, apart from it, one sidecar failure, both guarded by mutex_. A
 * change is made under the lock and announced after its release, so a page that reads again finds
 * the new state. Which failures a success removes is decided by a test that resolve() applies to
 * each entry.
 */
#include "core/notify/pending_failures.h"

#include "ipc/system_proxy_error.h"

namespace tolmo {

using enum FailedOperation;

void PendingFailures::record_pending_failure(FailedOperation operation, std::string code, std::string detail,
                                             std::optional<Fault> fault) {
    {
        std::lock_guard guard(mutex_);
        auto old = std::ranges::find(failures_, code, &PendingFailure::code);
        if (old != failures_.end()) {
            // Switching back after a failed switch is still about that switch.
            if (operation == SystemProxyRestore && old->operation != SystemProxyGuard)
                operation = old->operation;
            failures_.erase(old);
        }
        // The replacement goes to the end with a higher number, which keeps the list sorted by
        // sequence: A1, B2 becomes B2, A3.
        failures_.push_back(
            {std::move(code), std::move(detail), operation, ++last_sequence_, std::move(fault)});
    }
    announce();
}

void PendingFailures::record_proxy_failure(FailedOperation operation, Failure const& failure) {
    // Used when the chain holds no SystemProxyError. All such failures share this one code, so the
    // latest replaces the one before.
    SystemProxyError const general{SystemProxyErrorKind::SystemCallFailed};
    auto const* error = failure.find<SystemProxyError>();
    record_pending_failure(operation, std::string((error ? *error : general).code()), failure.full(),
                           fault_of(failure));
}

std::vector<PendingFailure> PendingFailures::snapshot_pending_failures() const {
    std::lock_guard guard(mutex_);
    return failures_;
}

void PendingFailures::resolve(std::function<bool(FailedOperation)> const& is_answered) {
    std::unique_lock lock(mutex_);
    // The test runs while mutex_ is held, so it must not call back into this object.
    auto removed =
        std::erase_if(failures_, [&](auto const& failure) { return is_answered(failure.operation); });
    lock.unlock();
    if (removed) announce();
}

void PendingFailures::resolve_operation_failures(FailedOperation succeeded) {
    resolve([succeeded](FailedOperation failed) {
        // Guard failures are left to resolve_guard_failures(). Of the others, a successful restore
        // removes only failed restores, while a successful enable or disable removes them all.
        if (failed == SystemProxyGuard || succeeded == SystemProxyGuard) return false;
        return succeeded != SystemProxyRestore || failed == SystemProxyRestore;
    });
}

void PendingFailures::resolve_guard_failures() {
    resolve([](FailedOperation failed) { return failed == SystemProxyGuard; });
}

void PendingFailures::set_sidecar_failure(Failure const& failure) {
    {
        std::lock_guard guard(mutex_);
        sidecar_ = {sidecar_.revision + 1, failure.full(), fault_of(failure)};
    }
    announce();
}

void PendingFailures::clear_sidecar_failure() {
    {
        std::lock_guard guard(mutex_);
        // Without a failure there is no new revision and no event, so repeated calls cost the page
        // nothing.
        if (!sidecar_.detail) return;
        sidecar_ = {sidecar_.revision + 1, std::nullopt};
    }
    announce();
}

SidecarFailureSnapshot PendingFailures::sidecar_failure() const {
    std::lock_guard guard(mutex_);
    return sidecar_;
}

}  // namespace tolmo
