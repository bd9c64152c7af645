/*
 * Looks up a profile's DNS switch and stores what a build made of it. The write-back resolves the
 * setting again and goes on only if it still equals the one the build started from.
 */
#include "config/profile_dns.h"

namespace tolmo {

ProfileDnsSettings resolve_profile_dns_settings(ITolmo const& settings, std::string_view profile_uid) {
    auto entry = settings.profile_dns_settings.find(profile_uid);
    if (entry != settings.profile_dns_settings.end()) return entry->second;
    return {.enabled = value_of<&ITolmo::enable_dns_settings>(settings)};
}

bool write_back_dns_override_state(DnsOverrideState const& state, ITolmo& settings) {
    if (state.profile_uid.empty()) return false;
    auto const current = resolve_profile_dns_settings(settings, state.profile_uid);
    if (current.enabled != state.enabled || current.confirmation != state.confirmation) return false;

    // A confirmation is worth something only for the keys that the user has seen.
    bool still_holds = state.fingerprint && state.confirmation == state.fingerprint;
    ProfileDnsSettings outcome{.enabled = state.applied,
                               .confirmation = still_holds ? current.confirmation : std::nullopt};
    // An equal outcome is still stored if the profile had no entry. From then on the general
    // switch no longer decides for this profile.
    if (outcome == current && settings.profile_dns_settings.contains(state.profile_uid)) return false;
    settings.profile_dns_settings.insert_or_assign(Text(state.profile_uid), std::move(outcome));
    return true;
}

}  // namespace tolmo
