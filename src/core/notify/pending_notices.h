// Facts that the user must learn even if no page was open when they arose. Each is announced to the
// page, and waits here until a page has taken it.
//
//     notices.set_service_repair_notice();
//     if (notices.take_service_repair_notice()) …     // true once
#pragma once

#include "brask-tolmo-faults/fault.h"
#include "core/notify/page_events.h"
#include "data/record.h"

namespace tolmo {

namespace service_fallback {
struct Unavailable {};
struct CoreRejected {
    std::string reason;
    static constexpr auto fields = std::array{field<&CoreRejected::reason>("reason").unnamed()};
};
struct NotAutoStarted {};
}  // namespace service_fallback

struct ServiceFallbackNotice : std::variant<service_fallback::Unavailable, service_fallback::CoreRejected,
                                            service_fallback::NotAutoStarted> {
    using variant::variant;
    static constexpr Rules rules{
        .keys_written = Spelling::camelCase,
        .tag = "kind",
        .content = "reason",
        .doc = " Why the Service was unavailable when the core fell back to Sidecar."};

    static ServiceFallbackNotice from(std::string reason, std::optional<Fault> const& fault);
};

class PendingNotices {
public:
    explicit PendingNotices(PageEvents& events) : events_(events) {}

    // The service refuses to start the core: the data folder belongs to another user. `remedy` is
    // the command that gives it back.
    void set_service_owner_notice(std::optional<std::string> remedy);
    std::optional<std::string> take_service_owner_notice();

    // The service must be repaired before it starts the core.
    void set_service_repair_notice();
    bool take_service_repair_notice();

    // The core runs as our own child, because the service couldn't run it.
    void set_service_fallback_notice(std::string reason, std::optional<Fault> const& fault);
    std::optional<ServiceFallbackNotice> take_service_fallback_notice();

    // The service runs the core: none of the three is true any more.
    void clear_service_notices();

    // The DNS override was switched off without the user's doing.
    void set_dns_override_notice();
    bool take_dns_override_notice();

private:
    template <class T>
    void set(T& slot, T value, NoticeStatus status);
    template <class T>
    T take(T& slot);

    PageEvents& events_;
    std::mutex mutex_;
    std::optional<std::string> owner_;
    std::optional<ServiceFallbackNotice> fallback_;
    bool repair_ = false;
    bool dns_override_ = false;
};

}  // namespace tolmo
