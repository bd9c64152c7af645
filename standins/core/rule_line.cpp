/*
 * Splits a rule's line into type, payload and target, and takes logic rules apart into their
 * conditions. read_conditions() works on a rule from read_rule() and calls it again for each
 * condition, one level at a time; nested logic rules are left to the caller. Neither looks up
 * whether a type exists: that is what rule_type() tells.
 */
#include "standins/core/rule_line.h"

#include <algorithm>
#include <map>

#include <fmt/ranges.h>

#include "base/white_space.h"
#include "standins/core/config.h"

namespace tolmo::standin {

namespace {
// The texts in parentheses, with all that stands within them.
std::vector<std::string_view> in_parentheses(std::string_view text) {
    // These are views into `text`, which has to outlive them.
    std::vector<std::string_view> found;
    std::size_t begin = 0;
    int depth = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Only the outermost pair counts: "(a,(b)),(c)" gives "a,(b)" and "c".
        if (text[i] == '(' && depth++ == 0) begin = i + 1;
        if (text[i] == ')' && --depth == 0) found.push_back(text.substr(begin, i - begin));
    }
    return found;
}
}  // namespace

Result<RuleLine> read_rule(std::string_view line) {
    std::vector<std::string> parts;
    for (auto const text : split(line, ',')) parts.emplace_back(trimmed(text));
    // Types may be written in either case; the comparisons below and the table in rule_type()
    // expect capitals. The cast is needed because toupper() isn't defined for negative values.
    for (auto& c : parts[0]) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    // Payloads of these types can contain commas themselves, so their target is the last part and
    // not the third.
    constexpr std::string_view with_commas[] = {
        "AND", "OR", "NOT", "SUB-RULE", "DOMAIN-REGEX", "PROCESS-NAME-REGEX", "PROCESS-PATH-REGEX"};
    RuleLine rule{parts[0], "", ""};
    if (rule.type == "MATCH") {
        if (parts.size() > 1) rule.target = parts[1];
    } else if (std::ranges::find(with_commas, rule.type) != std::end(with_commas) && parts.size() > 1) {
        rule.target = parts.back();
        // Puts the payload together again: "AND,((DOMAIN,a.com),(NETWORK,udp)),Proxy" falls into
        // six parts, and the middle four become "((DOMAIN,a.com),(NETWORK,udp))". White space next
        // to the commas is gone by then. With only two parts the payload is empty.
        rule.payload = fmt::format("{}", fmt::join(parts.begin() + 1, parts.end() - 1, ","));
    } else if (parts.size() > 2) {
        rule.payload = parts[1];
        rule.target = parts[2];
    }
    // Lines with too few parts end up here as well: "DOMAIN,a.com" matches no branch above and
    // leaves the target empty.
    if (rule.target.empty()) return fail("format invalid");
    return rule;
}

Result<std::vector<RuleLine>> read_conditions(RuleLine const& rule) {
    bool const is_sub_rule = rule.type == "SUB-RULE";
    // An empty list and not a failure, so that callers can pass any rule.
    if (!is_sub_rule && rule.type != "AND" && rule.type != "OR" && rule.type != "NOT")
        return std::vector<RuleLine>();
    // A sub-rule has a single condition in one pair of parentheses. The second pair gives it the
    // shape of the logic rules: "(DOMAIN,a.com)" becomes "((DOMAIN,a.com))", and the unwrapping
    // below works for both.
    auto const payload = is_sub_rule ? fmt::format("({})", rule.payload) : rule.payload;
    if (!payload.starts_with('(') || !payload.ends_with(')')) return fail("payload format error");
    if (std::ranges::count(payload, '(') != std::ranges::count(payload, ')'))
        return fail("format error is missing )");
    auto texts = in_parentheses(payload);
    // A single text is normally the outer pair around the conditions:
    // "((DOMAIN,a.com),(NETWORK,udp))" first gives "(DOMAIN,a.com),(NETWORK,udp)", and this second
    // pass gives the two conditions.
    if (texts.size() == 1) texts = in_parentheses(texts[0]);
    std::vector<RuleLine> conditions;
    // read_rule() fails without a target, so each text gets one that nobody uses. It also keeps a
    // nested logic rule whole, whose last part would otherwise be taken for the target.
    for (auto const text : texts)  // which have no target themselves
        conditions.push_back(TRY(read_rule(fmt::format("{},DIRECT", text))));
    if ((is_sub_rule || rule.type == "NOT") && conditions.size() != 1)
        return fail("{} rule must contain one rule", is_sub_rule ? "Sub-Rule" : "not");
    return conditions;
}

// Expects the type in capitals, as read_rule() leaves it, and returns nothing for an unknown one.
// Two types can share a name: IP-CIDR and IP-CIDR6 are both "IPCIDR".
std::optional<std::string> rule_type(std::string const& type) {
    static std::map<std::string, std::string> const types{{"DOMAIN", "Domain"},
                                                          {"DOMAIN-SUFFIX", "DomainSuffix"},
                                                          {"DOMAIN-KEYWORD", "DomainKeyword"},
                                                          {"DOMAIN-REGEX", "DomainRegex"},
                                                          {"DOMAIN-WILDCARD", "DomainWildcard"},
                                                          {"GEOSITE", "GeoSite"},
                                                          {"GEOIP", "GeoIP"},
                                                          {"SRC-GEOIP", "SrcGeoIP"},
                                                          {"IP-ASN", "IPASN"},
                                                          {"SRC-IP-ASN", "SrcIPASN"},
                                                          {"IP-CIDR", "IPCIDR"},
                                                          {"IP-CIDR6", "IPCIDR"},
                                                          {"SRC-IP-CIDR", "SrcIPCIDR"},
                                                          {"IP-SUFFIX", "IPSuffix"},
                                                          {"SRC-IP-SUFFIX", "SrcIPSuffix"},
                                                          {"SRC-PORT", "SrcPort"},
                                                          {"DST-PORT", "DstPort"},
                                                          {"IN-PORT", "InPort"},
                                                          {"DSCP", "DSCP"},
                                                          {"IN-USER", "InUser"},
                                                          {"IN-NAME", "InName"},
                                                          {"IN-TYPE", "InType"},
                                                          {"PROCESS-NAME", "ProcessName"},
                                                          {"PROCESS-PATH", "ProcessPath"},
                                                          {"PROCESS-NAME-REGEX", "ProcessNameRegex"},
                                                          {"PROCESS-PATH-REGEX", "ProcessPathRegex"},
                                                          {"PROCESS-NAME-WILDCARD", "ProcessNameWildcard"},
                                                          {"PROCESS-PATH-WILDCARD", "ProcessPathWildcard"},
                                                          {"MATCH", "Match"},
                                                          {"RULE-SET", "RuleSet"},
                                                          {"NETWORK", "Network"},
                                                          {"UID", "Uid"},
                                                          {"REMATCH-NAME", "RematchName"},
                                                          {"SUB-RULE", "SubRules"},
                                                          {"AND", "AND"},
                                                          {"OR", "OR"},
                                                          {"NOT", "NOT"}};
    auto found = types.find(type);
    if (found == types.end()) return std::nullopt;
    return found->second;
}

}  // namespace tolmo::standin
