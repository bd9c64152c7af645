/*
 * Decides whether the user's DNS file takes part in a build, and reads that file. The fingerprint
 * of a profile's own DNS keys is compared with the stored confirmation, and the file is wanted
 * only if the two agree and the override is switched on. The other functions supply the context
 * for a check and tell the user about a file that can't be read.
 */
#include "enhance/dns_override.h"

#include "base/files.h"
#include "base/user_file.h"
#include "base/white_space.h"
#include "brask-tolmo-config-render/keys.h"
#include "data/json.h"
#include "data/yaml.h"
#include "platform/digest.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

// Numbers, booleans, null and tagged values don't count as content, nor do blank text and empty
// collections.
bool has_content(Value const& value) {
    return (value.text() && !is_blank(*value.text())) || (value.list() && !value.list()->empty()) ||
           (value.mapping() && !value.mapping()->empty());
}

}  // namespace

// Hashes the uid, a zero byte as separator, and the covered keys as JSON. Sorting the keys first
// makes their order in the profile irrelevant, and including the uid ties a confirmation to one
// profile.
Result<std::optional<std::string>> profile_dns_fingerprint(std::string_view profile_uid,
                                                           Mapping const& profile) {
    // Looks through a tag on "dns" itself; the values below keep theirs.
    auto const& dns = profile["dns"].untagged();
    Mapping covered;
    for (auto key : dns_fingerprint_keys)
        if (has_content(dns[key])) covered.set(key, dns[key]);
    if (covered.empty()) return std::nullopt;
    // Stored confirmations depend on every byte of this.
    return sha256_hex(
        fmt::format("{}{}{}", profile_uid, '\0', write_json(with_sorted_keys(TRY(json_form(covered))))));
}

DnsOverrideState build_dns_override_state(std::string profile_uid, std::optional<std::string> fingerprint,
                                          bool enabled, std::optional<std::string> confirmation) {
    // Without a fingerprint there is nothing to agree to, so even an outdated confirmation does no
    // harm. This has to be worked out before the return statement moves both strings away.
    bool agreed = !fingerprint || confirmation == fingerprint;
    return {.fingerprint = std::move(fingerprint),
            .confirmation = std::move(confirmation),
            .profile_uid = std::move(profile_uid),
            .applied = enabled && agreed,
            .enabled = enabled};
}

Result<Mapping> read_dns_override_file() {
    // Merge keys are resolved before the check for a mapping. An empty file gets through the
    // parsing and is refused only by that check.
    auto settings = TRY(apply_merge_keys(TRY(read_core_yaml(TRY(read_text(TRY(dns_config_path())))))));
    if (!settings.mapping()) return fail("the DNS settings are no mapping");
    return *settings.mapping();
}

Mapping surroundings_of_dns(IRuntime const& runtime) {
    Mapping config;
    // Keys that the configuration lacks are left out instead of being set to null. Without any
    // configuration the result is empty.
    for (auto key : {"ipv6", "dns", "hosts", "rule-providers", "geodata-mode", "geodata-loader", "geox-url"})
        if (auto const* value = runtime.config ? runtime.config->find(key) : nullptr) config.set(key, *value);
    return config;
}

void report_unreadable_dns_override(DocumentNotices& notices) {
    auto const file = dns_config_path();
    auto const settings = read_dns_override_file();
    if (settings || !file || is_missing(*file)) return;
    // If this fails, the notice still goes out, only without the path of a copy.
    auto const aside = set_aside(*file, "unreadable");
    notices.add({DocumentProblem::Unreadable,
                 shown(*file),
                 {},
                 settings.failure().full(),
                 aside ? std::optional(shown(aside->copy)) : std::nullopt});
}

}  // namespace tolmo
