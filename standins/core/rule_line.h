// Rules as a configuration has them: "TYPE,PAYLOAD,TARGET,…" or "MATCH,TARGET".
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

namespace tolmo::standin {

struct RuleLine {
    std::string type, payload, target;
};
Result<RuleLine> read_rule(std::string_view line);
// Those in "((DOMAIN,a),(NETWORK,udp))" of AND, OR and NOT, and the one of a SUB-RULE. Other rules have none.
Result<std::vector<RuleLine>> read_conditions(RuleLine const& rule);
// "DOMAIN-SUFFIX" is "DomainSuffix" in the interface.
std::optional<std::string> rule_type(std::string const& type);

}  // namespace tolmo::standin
