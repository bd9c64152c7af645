/*
 * Splits rules and setting names at brackets, quotes, commas and colons, and maps the conditions
 * found to geo files and list names. for_each_condition hands out types in small letters, the form
 * that file_for compares with, and cuts each value with as_condition_value.
 */
#include "brask-tolmo-config-render/geo_conditions.h"

#include "base/ascii_lower.h"
#include "base/white_space.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

constexpr std::string_view ends_of_words = "(),:'\"";

}  // namespace

std::string_view geo_data::file_for(std::string_view type, std::string_view value, Mapping const& config) {
    if (type == "geosite") return sites;
    if (type == "ip-asn" || type == "src-ip-asn") return networks;
    if ((type != "geoip" && type != "src-geoip") || ascii_lower(value) == "lan") return "";
    return core_boolean(config["geodata-mode"]).value_or(false) ? addresses_as_list : addresses;
}

std::string geo_data::list_name(std::string_view value) {
    if (value.starts_with('!')) value.remove_prefix(1);
    return ascii_lower(value.substr(0, value.find('@')));
}

void for_each_condition(std::string_view rule,
                        std::function<void(std::string_view type, std::string_view value)> const& use) {
    std::string type;
    // A type set by a comma holds for one value, one set by a colon for the whole comma list after
    // it: "GEOIP,cn,DIRECT" gives only ("geoip", "cn"), but "rule-set:a,b" gives both a and b. The
    // type passed on is a view of a local string, so a callback that keeps it must copy it.
    for (bool has_more_values = false;;) {
        auto const word = as_condition_value(rule);
        // That is an option, and what stands before it a group, though it may be called "GeoIP".
        if (!type.empty() && word != "no-resolve") use(type, word);
        auto const end = rule.find_first_of(ends_of_words);
        if (end == rule.npos) return;
        if (rule[end] == ':' || (rule[end] == ',' && type.empty())) {
            type = ascii_lower(word.substr(word.find_last_of(" \t") + 1));  // "- GEOSITE" in a file
            has_more_values = rule[end] == ':';
        } else if (rule[end] != ',' || !has_more_values) {
            type.clear();
        }
        rule.remove_prefix(end + 1);
    }
}

std::string_view as_condition_value(std::string_view name) {
    return trimmed(name.substr(0, name.find_first_of(ends_of_words)));
}

}  // namespace tolmo
