// The user's own DNS settings, the file "dns_config.yaml": putting them into force, and choosing for which
// profiles they hold.
#pragma once

#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"
#include "enhance/profile_files.h"

namespace tolmo {

// Makes the core run with the settings as they are now. `apply` says whether they should be in use: only
// then must the file be there.
Result<> apply_dns_config(RuntimeUpdater& updater, PageEvents& events, Wait const& wait, bool apply);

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

// For the current profile; the page says which one it takes for that.
Result<DnsOverrideOutcome> set_dns_override(Config& config, ProfileFiles& files, RuntimeUpdater& updater,
                                            PageEvents& events, Wait const& wait, Text const& profile_uid,
                                            bool enabled, std::optional<std::string> const& confirmation);

}  // namespace tolmo
