// When the running core last updated each of its providers.
//
//     auto before = TRY(snapshot_core_providers(core, wait));
//     auto found = before.find({"rule-providers", "ads"});
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/wait.h"

namespace tolmo {

namespace corelink {
class Mihomo;
}

struct ProviderKey {
    std::string section;  // "proxy-providers" or "rule-providers"
    std::string name;
    auto operator<=>(ProviderKey const&) const = default;
};

// In nanoseconds since 1970; none for a provider that has never loaded.
using ProviderSnapshot = std::map<ProviderKey, std::optional<std::uint64_t>>;

Result<ProviderSnapshot> snapshot_core_providers(corelink::Mihomo const& core, Wait const& wait);

// An RFC 3339 time in nanoseconds since 1970; none if it is unreadable, earlier, or beyond 63 bits.
std::optional<std::uint64_t> read_update_time(std::string_view text);

}  // namespace tolmo
