// Whether the user's own DNS settings, the file "dns_config.yaml", take part in a build.
//
// A profile that brings DNS servers or policies of its own gets them overridden only after the user has
// agreed to exactly that: the confirmation is the fingerprint of those keys.
//
//     auto const fingerprint = TRY(profile_dns_fingerprint(profile_uid, profile));
//     if (build_dns_override_state(profile_uid, fingerprint, is_enabled, confirmation).applied) …
#pragma once

#include "base/failure.h"
#include "config/document_notices.h"
#include "config/runtime.h"

namespace tolmo {

// Of the servers and policies in the profile's "dns"; none if it has none. Fails on keys that no
// JSON text can carry.
Result<std::optional<std::string>> profile_dns_fingerprint(std::string_view profile_uid,
                                                           Mapping const& profile);

DnsOverrideState build_dns_override_state(std::string profile_uid, std::optional<std::string> fingerprint,
                                          bool enabled, std::optional<std::string> confirmation);

// The content of "dns_config.yaml".
Result<Mapping> read_dns_override_file();
// What it may refer to in the rest of a configuration. Without the nodes and rules, a check takes no time.
Mapping surroundings_of_dns(IRuntime const& runtime);
// Tells the user if it is there and can't be read: the core then runs without these settings.
void report_unreadable_dns_override(DocumentNotices& notices);

}  // namespace tolmo
