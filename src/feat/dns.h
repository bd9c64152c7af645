// The user's own DNS settings, the file "dns_config.yaml": puts them into force, and chooses for which
// profiles they hold.
//
//     auto outcome = TRY(dns.set_dns_override(wait, profile_uid, true, confirmation));
//     if (auto* ask = std::get_if<dns_override::ConfirmationRequired>(&outcome)) …
#pragma once

#include "core/manager/changes.h"
#include "core/notify/page_events.h"
#include "enhance/profile_files.h"

namespace tolmo {

namespace dns_override {

struct Applied {};
// The profile brings DNS servers or policies of its own. `source` names them: with it as confirmation, they
// are overridden.
struct ConfirmationRequired {
    Text source;
    static constexpr auto fields = std::array{field<&ConfirmationRequired::source>("source")};
};

}  // namespace dns_override

struct DnsOverrideOutcome : std::variant<dns_override::Applied, dns_override::ConfirmationRequired> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "status"};
};

class DnsSettings {
public:
    struct Needs {
        Config& config;
        ProfileFiles& files;
        Changes& changes;
        RuntimeUpdater& updater;
        Validator& validator;
        PageEvents& events;
    };
    explicit DnsSettings(Needs needs) : needs_(needs) {}

    // Whether the core would take the settings, be they in use or not. Geo data that can't be had is no fault of theirs.
    Result<ValidationOutcome> validate_dns_config(Wait const& wait) const;

    // Makes the core run with the settings as they are now. `apply` says whether they should be in use: only
    // then must the file be there.
    Result<> apply_dns_config(Wait const& wait, bool apply);

    // For the current profile; the page says which one it takes for that.
    Result<DnsOverrideOutcome> set_dns_override(Wait const& wait, Text const& profile_uid, bool enabled,
                                                std::optional<std::string> const& confirmation);

private:
    Result<DnsOverrideOutcome> set_within(Change& change, Text const& profile_uid, bool enabled,
                                          std::optional<std::string> const& confirmation, Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
