/*
 * Asks the core for its rule providers and then its proxy providers, and files the update time of
 * each under its section and name. If either query fails there is no snapshot, so a caller never
 * takes half of one for the whole.
 */
#include "core/service/provider_snapshot.h"

#include <cctype>
#include <ctime>

#include "corelink/mihomo.h"

namespace tolmo {

std::optional<std::uint64_t> read_update_time(std::string_view rfc3339) {
    constexpr std::int64_t second = 1'000'000'000;
    std::string text(rfc3339);
    // RFC 3339 also allows a space or a lower-case t or z, but the format below has a literal T.
    if (text.size() > 10 && (text[10] == ' ' || text[10] == 't')) text[10] = 'T';
    if (text.ends_with('z')) text.back() = 'Z';

    std::tm time = {}, zone = {};
    char const* rest = strptime(text.c_str(), "%Y-%m-%dT%H:%M:%S", &time);
    if (!rest) return std::nullopt;
    std::int64_t fraction = 0;
    // Digits after the ninth add nothing, as unit has reached 0 by then.
    if (*rest == '.')
        for (auto unit = second / 10; std::isdigit(static_cast<unsigned char>(*++rest)); unit /= 10)
            fraction += (*rest - '0') * unit;
    rest = strptime(rest, "%z", &zone);
    if (!rest || *rest) return std::nullopt;

    // timegm reads the local time as UTC, so the offset is taken off: 12:00+08:00 becomes 04:00.
    std::int64_t const seconds = timegm(&time) - zone.tm_gmtoff;
    // Compares by division, as multiplying first could overflow.
    if (seconds < 0 || seconds > (INT64_MAX - fraction) / second) return std::nullopt;
    return seconds * second + fraction;
}

Result<ProviderSnapshot> snapshot_core_providers(corelink::Mihomo const& core, Wait const& wait) {
    auto const rules = core.get_rule_providers(wait);
    if (!rules) return fail("failed to query rule providers: {}", rules.failure().message());
    auto const proxies = core.get_proxy_providers(wait);
    if (!proxies) return fail("failed to query proxy providers: {}", proxies.failure().message());

    ProviderSnapshot snapshot;
    for (auto const& [name, provider] : rules->providers)
        snapshot[{"rule-providers", name.str()}] = read_update_time(provider.updated_at);
    for (auto const& [name, provider] : proxies->providers)
        snapshot[{"proxy-providers", name.str()}] = read_update_time(provider.updated_at.value_or(""));
    return snapshot;
}

}  // namespace tolmo
