/*
 * Narrows a refusal by the core down to the values at fault, by having the validator check
 * configurations that differ only in the values under suspicion. For the base configuration it
 * starts from the known values and adds the others back in groups, halving each group that is
 * refused. For the DNS override it compares the surroundings with and without it. Both ask through
 * refusal_of, where a check that fails counts as no refusal, so a validator that can't tell costs
 * the user nothing.
 */
#include "core/manager/refused_documents.h"

#include "base/white_space.h"
#include "brask-tolmo-config-render/tun_dns.h"
#include "brask-tolmo-logging/log.h"
#include "data/yaml.h"
#include "enhance/dns_override.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

constexpr auto longest_search = std::chrono::seconds(10);

// None if the core accepts it, or can't tell.
std::optional<std::string> refusal_of(Mapping const& config, Validator const& validator, Wait const& wait) {
    // Each check gets ten seconds at most, and less if the caller's wait ends sooner.
    auto const outcome = validator.check_part(config, Wait(wait, std::chrono::seconds(10)));
    if (!outcome || !std::holds_alternative<validation::Invalid>(*outcome)) return std::nullopt;
    auto const fault = outcome->fault();
    auto const said = fault->values.find("said");
    return said == fault->values.end() ? outcome->text() : said->second;
}

}  // namespace

UsableBase without_refused_values(IBraskTemp const& base, Mapping const& profile, Validator const& validator,
                                  Wait const& wait) {
    auto const problem_of = [&](Mapping config) {
        // The profile only fills in keys that the configuration lacks, so values of the base are
        // tested as they stand.
        for (auto const key : {"proxies", "proxy-groups", "proxy-providers", "rule-providers"})
            if (auto const* value = profile.find(key); value && !config.find(key)) config.set(key, *value);
        return refusal_of(config, validator, wait);
    };
    UsableBase usable{base.known_values()};
    // The base is returned whole if it has nothing but known values, or if the core takes it as it
    // is.
    if (usable.config == base.config || !problem_of(base.config)) return {base.config};
    if (!profile.empty() && problem_of(usable.config)) return {base.config};  // the profile's own fault
    std::vector<Entry> left;
    // Collects the entries that are unknown or differ from the known value. The spans below point
    // into this list, so it must not change during the search.
    for (auto const& entry : base.config)
        if (auto const* kept = usable.config.find(entry.key); !kept || *kept != entry.value)
            left.push_back(entry);
    // Most are good, and there can be many, as where a list has lost its indentation.
    Wait const limit(wait, longest_search);
    // With entries a, b, c and d, of which c is bad, the checks are abcd, ab, cd, c and d: five in
    // all, and only c is lost. The second half is pushed first, so that the first is taken first.
    // Accepted groups stay in the configuration for all later checks. Once the time is up,
    // whatever is still open is left out.
    for (std::vector<std::span<Entry const>> open{left}; !open.empty();) {
        auto const entries = open.back();
        open.pop_back();
        auto with_values = usable.config;
        for (auto const& [key, value] : entries) with_values.set(key, value);
        auto const problem =
            limit.ended() ? "the search for such values takes too long" : problem_of(with_values);
        if (!problem) {
            usable.config = std::move(with_values);
        } else if (entries.size() > 1 && !limit.ended()) {
            open.push_back(entries.subspan(entries.size() / 2));
            open.push_back(entries.first(entries.size() / 2));
        } else {
            for (auto const& [key, _] : entries)
                usable.lost.push_back({std::string(trimmed(write_yaml(key))), *problem});
        }
    }
    // Comes after the search, when it is settled which values are missing.
    close_lan_if_unlimited(usable.config, usable.lost);
    return usable;
}

void report_lost_values(UsableBase const& base, DocumentNotices& notices) {
    if (auto const file = brask_config_path(); file && !base.lost.empty())
        notices.add(DocumentNotice::of_lost_values(*file, base.lost));
}

bool turn_refused_dns_override_off(Config& config, Validator const& validator, Wait const& wait) {
    auto const runtime = config.runtime.latest();
    auto const file = dns_config_path();
    auto const settings = read_dns_override_file();
    if (!runtime->config || !runtime->dns_override || !runtime->dns_override->applied || !file || !settings)
        return false;
    auto without = surroundings_of_dns(*runtime);
    for (auto const key : {"dns", "hosts"}) without.remove(key);  // which hold the override already
    auto with = without;
    apply_dns_override(with, *settings);
    // The override is to blame only if the core refuses the configuration with it and not without
    // it. If both are refused, the fault lies elsewhere and the settings stay on.
    auto const problem = refusal_of(with, validator, wait);
    if (!problem || refusal_of(without, validator, wait)) return false;
    log_warn(LogCategory::Config, "The core refuses the DNS settings, so profile {} is used without them",
             runtime->dns_override->profile_uid);
    config.documents.add({DocumentProblem::Unreadable, shown(*file), {}, *problem, std::nullopt});
    // Turns it off for this one profile, in the draft. The caller has to build the configuration
    // again and commit.
    config.settings.draft_mut([&](ITolmo& draft) {
        draft.profile_dns_settings.insert_or_assign(Text(runtime->dns_override->profile_uid),
                                                    ProfileDnsSettings{.enabled = false});
    });
    return true;
}

}  // namespace tolmo
