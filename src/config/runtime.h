// The configuration that the core runs with, and what was learned while it was built.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/files.h"
#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-profile-script/script_run.h"
#include "data/enumeration.h"
#include "data/record.h"

namespace tolmo {

// Whether the user's DNS settings took part in a build, and why.
struct DnsOverrideState {
    std::optional<std::string> fingerprint;   // of the profile's own DNS keys, if it has any
    std::optional<std::string> confirmation;  // the fingerprint for which the user agreed
    std::string profile_uid;                  // empty without a current profile
    bool applied = false;
    bool enabled = false;
};

// The proxies that the user has chained. Every build takes it over until the user ends it; it isn't stored.
struct ProxyChain {
    List names;  // from the first hop to the exit node
    std::optional<std::string>
        missing{};  // a name that this configuration lacks, which leaves the chain without effect
};

enum class ProfileProblemKind : std::uint8_t {
    Refused,
    BeingChecked,   // the core takes it over once the check has passed
    UpdateRefused,  // the core runs with the profile's text before its last update
};
constexpr auto words(ProfileProblemKind) {
    using enum ProfileProblemKind;
    return std::array{word(Refused, "refused"), word(BeingChecked, "beingChecked"),
                      word(UpdateRefused, "updateRefused")};
}

// Why the core runs without the current profile's text.
struct ProfileProblem {
    std::string reason;
    ProfileProblemKind kind = ProfileProblemKind::Refused;
    std::optional<Fault> fault = {};

    bool operator==(ProfileProblem const&) const = default;
    static constexpr auto fields = std::array{
        field<&ProfileProblem::reason>("reason"),
        field<&ProfileProblem::kind>("kind"),
        field<&ProfileProblem::fault>("fault").omitted(),
    };
};

struct IRuntime {
    std::optional<Mapping> config;  // none before the first build
    Mapping whole;  // the same with the nodes that the core refuses, and all that needs missing geo data
    // The top-level keys of the profile and its items, lowercased.
    std::set<std::string> present_keys;
    ItemLogs item_logs;
    // What KeysNotice tells of, once this configuration is used.
    std::vector<std::string> discarded_keys, left_out_keys, left_out_nodes;
    NodeUse node_use;
    bool has_script = false;  // of the user's, so another build may give something else
    std::optional<DnsOverrideState> dns_override;
    std::optional<ProxyChain> chain;
    std::optional<ProfileProblem> profile_problem;
    // The files without which the configuration has been built. They are there if the core has refused it with them.
    std::set<std::string> missing_geo_data;
    std::optional<Fault> geo_data_fault;
    std::map<std::filesystem::path, FileStamp> sources;  // the profile's files as the build has read them
};

}  // namespace tolmo
