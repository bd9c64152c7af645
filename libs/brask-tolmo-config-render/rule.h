// A rule of the core, in its parts.
//
//     parse_rule("GEOIP,CN,DIRECT,no-resolve", true).target             // "DIRECT"
//     parse_rule("AND,((NETWORK,udp),(DST-PORT,443)),Main", true).payload     // "((NETWORK,udp),(DST-PORT,443))"
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

struct Rule {
    std::string type;  // in capitals
    std::string payload, target;
    std::string options;  // ",no-resolve"

    std::string condition() const;  // without the target
    std::string text() const;
};

// `has_target`: a condition inside of another rule, or in a rule set, has none.
Rule parse_rule(std::string_view line, bool has_target);

}  // namespace tolmo
