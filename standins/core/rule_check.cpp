/*
 * Decides whether a rule can be used, and for a logic rule does the same with each condition
 * inside it. The checks run in a fixed order and the first failure is returned, so the order
 * decides which message a rule with several faults gets.
 */
#include "standins/core/rule_check.h"

#include "base/ascii_lower.h"
#include "base/files.h"
#include "standins/core/downloads.h"
#include "standins/core/expressions.h"
#include "standins/core/values.h"

namespace tolmo::standin {

namespace {

std::string read_geo_sites(std::filesystem::path const& folder) {
    for (auto const name : {"GeoSite.dat", "geosite.dat"})
        if (auto lists = read_bytes(folder / name)) return lists.take();
    // An empty text makes check_rule() skip the search for the list.
    return "";
}

}  // namespace

Result<> check_rule(RuleLine const& rule, Value const& config, std::filesystem::path const& folder) {
    auto const& [type, payload, _] = rule;
    if (type != "MATCH" && payload.empty()) return fail("missing subsequent parameters: {}", type);
    if (!rule_type(type)) return fail("unsupported rule type: {}", type);
    if (type == "RULE-SET" && config["rule-providers"][payload].is_null())
        return fail("rule set [{}] not found", payload);
    // Has to come before the lists are read, as it may bring the file that they are in.
    if (ascii_lower(payload) != "lan") TRY(fetch_geo_data(type, config, folder));
    auto const lists = type == "GEOSITE" ? read_geo_sites(folder) : "";
    // The file isn't parsed: the name only has to occur somewhere in its bytes, in either case.
    if (!lists.empty() && !ascii_lower(lists).contains(ascii_lower(payload)))
        return fail("list {} not found in GeoSite.dat", payload);
    if (auto const fault = type.ends_with("-REGEX") ? fault_in(payload) : ""; !fault.empty())
        return fail("{}", fault);
    // Other than logic rules have no conditions, which ends the recursion.
    for (auto const& condition : TRY(read_conditions(rule))) {
        if (condition.type == "MATCH" || condition.type == "SUB-RULE")
            return fail("unsupported rule type [{}] on logic rule", condition.type);
        TRY(check_rule(condition, config, folder));
    }
    return check_values("rule " + type, Mapping{{"payload", payload}});
}

}  // namespace tolmo::standin
