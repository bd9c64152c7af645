// A rule of the core, in its parts.
//
//     parse_rule("GEOIP,CN,DIRECT,no-resolve").target             // "DIRECT"
//     parse_rule("AND,((NETWORK,udp),(DST-PORT,443)),Main").payload     // "((NETWORK,udp),(DST-PORT,443))"
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "data/value.h"

namespace tolmo {

struct Rule {
    std::string type;  // in capitals
    std::string payload, target;
    std::string options;  // ",no-resolve"
};

Rule parse_rule(std::string_view line);

// "Main" of the rule "MATCH,Main", which takes what no other rule is about.
std::optional<Text> target_of_match(Value const& rules);

}  // namespace tolmo
