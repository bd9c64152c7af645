/*
 * Reads the rules and rule providers of a configuration, picks the rule for a connection, and
 * reports both as JSON. The constructor fills `rules_` and `providers_`. `match` and `all` only
 * read `rules_`, which nothing changes later, so they take no lock. Provider files can change
 * through `update_provider`, so `providers` holds `mutex_`, and the helpers for updates are handed
 * the same one.
 */
#include "standins/core/rules.h"

#include <algorithm>

#include <arpa/inet.h>
#include <fmt/ranges.h>

#include "data/json.h"
#include "data/yaml.h"
#include "standins/core/config.h"
#include "standins/core/rule_line.h"

namespace tolmo::standin {

namespace {
// "10.0.0.0/8" or "fc00::/7"
bool is_within(std::string const& range, std::string const& address) {
    auto slash = range.find('/');
    auto base = range.substr(0, slash);
    auto family = base.contains(':') ? AF_INET6 : AF_INET;
    std::array<unsigned char, 16> from{}, is{};
    // Both texts are parsed in the range's family, so a host name or an address of the other
    // family is in no range.
    if (inet_pton(family, base.c_str(), from.data()) != 1 ||
        inet_pton(family, address.c_str(), is.data()) != 1)
        return false;
    // Without a slash the range is a single address, of which all bits count.
    int bits = slash == range.npos ? (family == AF_INET ? 32 : 128) : std::atoi(range.c_str() + slash + 1);
    for (std::size_t i = 0; i < from.size() && bits > 0; ++i, bits -= 8) {
        auto mask = bits >= 8 ? 0xff : 0xff00 >> bits & 0xff;
        if ((from[i] ^ is[i]) & mask) return false;
    }
    return true;
}

bool fits(Rule const& rule, std::string const& host, std::uint16_t port) {
    auto const& [type, payload, target] = rule;
    if (type == "Match") return true;
    if (type == "Domain") return host == payload;
    if (type == "DomainSuffix") return host == payload || host.ends_with("." + payload);
    if (type == "DomainKeyword") return host.contains(payload);
    if (type == "IPCIDR") return is_within(payload, host);
    if (type == "DstPort") return payload == std::to_string(port);
    // A connection counts as TCP here. Types not named above, such as the logical ones, end here
    // too and don't fit.
    return type == "Network" && (payload == "tcp" || payload == "TCP");
}

// "((Domain,a.example) && (Network,udp))"
std::string shown_payload(RuleLine const& rule) {
    // The payload of a SUB-RULE is shown as it was written, so its condition isn't read.
    auto const conditions = rule.type == "SUB-RULE" ? std::vector<RuleLine>() : read_conditions(rule).take();
    if (conditions.empty()) return rule.payload;
    std::vector<std::string> texts;
    // A condition may be an AND, OR or NOT itself, hence the recursion.
    for (auto const& condition : conditions)
        texts.push_back(fmt::format("({},{})", *rule_type(condition.type), shown_payload(condition)));
    return fmt::format("({}{})", rule.type == "NOT" ? "!" : "",
                       fmt::join(texts, rule.type == "AND" ? " && " : " || "));
}

// Counts an inline payload first, and reads the file's text only without one. A "text" file has as
// many entries as line ends. For "mrs", and for YAML that can't be read, an empty value is
// searched.
std::size_t entries_in(ProviderFile const& file, std::string const& format) {
    if (!file.payload().empty()) return file.payload().size();
    auto text = file.text();
    if (format == "text") return std::ranges::count(text, '\n');
    auto read = format == "mrs" ? Value() : read_yaml(text).value_or({});
    return list_in(read, "payload").size();
}
}  // namespace

Rules::Rules(Value const& config, std::filesystem::path const& folder) {
    for (auto const& line : list_in(config, "rules")) {
        // A list item with nothing after its dash is null and makes no rule.
        if (line.is_null()) continue;
        auto rule = read_rule(text_of(line)).take();
        rules_.push_back({*rule_type(rule.type), shown_payload(rule), rule.target});
    }
    for (auto const& [name, provider] : mapping_in(config, "rule-providers"))
        providers_.emplace(text_of(name), Provider{provider, ProviderFile(provider, folder)});
}

Rule Rules::match(std::string const& host, std::uint16_t port) const {
    // The order of the configuration decides, as the first that fits wins.
    auto found = std::ranges::find_if(rules_, [&](Rule const& rule) { return fits(rule, host, port); });
    return found == rules_.end() ? Rule{"", "", "DIRECT"} : *found;
}

std::string Rules::all() const {
    List list;
    for (auto const& [type, payload, target] : rules_) {
        auto const size = type == "GeoSite" || type == "GeoIP" ? 1000 : -1;
        // `size()` is read before the item is appended, so the indexes start at 0.
        list.append(Mapping{
            {"index", list.size()}, {"type", type}, {"payload", payload}, {"proxy", target}, {"size", size}});
    }
    return write_json(Mapping{{"rules", list}});
}

std::string Rules::providers() const {
    static std::map<std::string, std::string> const behaviors{
        {"domain", "Domain"}, {"ipcidr", "IPCIDR"}, {"classical", "Classical"}};
    static std::map<std::string, std::string> const formats{{"text", "TextRule"}, {"mrs", "MrsRule"}};
    // `otherwise` also covers a missing setting: no behavior gives "Classical", no format
    // "YamlRule".
    auto named = [](auto const& names, std::string const& key, std::string const& otherwise) {
        auto found = names.find(key);
        return found == names.end() ? otherwise : found->second;
    };
    std::lock_guard guard(mutex_);
    Mapping all;
    for (auto const& [name, provider] : providers_) {
        auto format = text_in(provider.config, "format");
        all.set(
            name,
            Mapping{{"behavior", named(behaviors, text_in(provider.config, "behavior"), "Classical")},
                    {"format", provider.file.vehicle() == "Inline" ? "" : named(formats, format, "YamlRule")},
                    {"name", name},
                    {"ruleCount", entries_in(provider.file, format)},
                    {"type", "Rule"},
                    {"updatedAt", timestamp(provider.file.updated_at())},
                    {"vehicleType", provider.file.vehicle()}});
    }
    return write_json(Mapping{{"providers", all}});
}

Result<> Rules::update_provider(std::string const& name, Wait const& wait) {
    return update_file(providers_, mutex_, name, wait);
}

bool Rules::misses_files() const { return !without_file(providers_, mutex_).empty(); }

void Rules::fetch_missing(Wait const& wait) {
    // A failure is dropped, so that one provider doesn't keep the next from being fetched.
    for (auto const& name : without_file(providers_, mutex_)) (void)update_provider(name, wait);
}

}  // namespace tolmo::standin
