// Failures that the page shows until a later success resolves them, even if no page was open when
// they arose. Every change is announced to the page, which then reads them again.
//
//     failures.record_pending_failure(FailedOperation::SystemProxyEnable, code, detail);
//     failures.resolve_operation_failures(FailedOperation::SystemProxyEnable);     // after a later success
#pragma once

#include "core/notify/page_events.h"
#include "ipc/command_failure.h"

namespace tolmo {

struct PendingFailure {
    std::string code;
    std::string detail;
    FailedOperation operation;
    std::uint64_t sequence;
    std::optional<Fault> fault = {};

    static constexpr Rules rules{.keys_read = Spelling::camelCase,
                                 .keys_written = Spelling::camelCase,
                                 .doc = " Latest unresolved failure for one stable code."};
    static constexpr auto fields = std::array{
        field<&PendingFailure::code>("code").doc(" Stable code used as the table key."),
        field<&PendingFailure::detail>("detail").doc(" Full diagnostic context chain."),
        field<&PendingFailure::operation>("operation"),
        field<&PendingFailure::sequence>("sequence")
            .doc(" Monotonic identity for repeated failures under the same code."),
        field<&PendingFailure::fault>("fault").omitted(),
    };
};

struct SidecarFailureSnapshot {
    std::uint64_t revision = 0;
    std::optional<std::string> detail;
    std::optional<Fault> fault = {};

    static constexpr Rules rules{
        .doc = " A removal has a revision too, so a delayed read cannot restore a resolved failure."};
    static constexpr auto fields = std::array{
        field<&SidecarFailureSnapshot::revision>("revision"),
        field<&SidecarFailureSnapshot::detail>("detail"),
        field<&SidecarFailureSnapshot::fault>("fault").omitted(),
    };
};

class PendingFailures {
public:
    explicit PendingFailures(PageEvents& events) : events_(events) {}

    // Keeps one failure for each code, the latest.
    void record_pending_failure(FailedOperation operation, std::string code, std::string detail,
                                std::optional<Fault> fault = {});
    // Under the code of the SystemProxyError in the chain, or the general one.
    void record_proxy_failure(FailedOperation operation, Failure const& failure);
    std::vector<PendingFailure> snapshot_pending_failures() const;  // the oldest first

    // To be called after a success. Removes the failures that it makes obsolete.
    void resolve_operation_failures(FailedOperation succeeded);
    void resolve_guard_failures();

    // Why the core couldn't go on as our own child.
    void set_sidecar_failure(Failure const& failure);
    void clear_sidecar_failure();
    SidecarFailureSnapshot sidecar_failure() const;

private:
    void resolve(std::function<bool(FailedOperation)> const& is_answered);
    void announce() { events_.emit_tolmo_event<&TolmoEventPayloads::pending_failures>(); }

    PageEvents& events_;
    std::mutex mutable mutex_;
    std::vector<PendingFailure> failures_;  // by sequence
    std::uint64_t last_sequence_ = 0;
    SidecarFailureSnapshot sidecar_;
};

}  // namespace tolmo
