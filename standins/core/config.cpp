#include "standins/core/config.h"

#include <algorithm>
#include <regex>
#include <set>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "data/json.h"
#include "data/yaml.h"

namespace tolmo::standin {

namespace {
constexpr std::array<std::string_view, 6> built_in{"DIRECT", "REJECT",     "REJECT-DROP",
                                                   "PASS",   "COMPATIBLE", "GLOBAL"};
constexpr std::array<std::string_view, 5> group_types{"select", "url-test", "fallback", "load-balance",
                                                      "relay"};

// The real core's expressions can do more than std::regex, so those with "(?" or "\p" are trusted.
bool is_expression(std::string pattern) {
    if (pattern.starts_with("(?i)")) pattern.erase(0, 4);
    if (pattern.contains("(?") || pattern.contains("\\p")) return true;
    try {
        std::regex{pattern};
        return true;
    } catch (std::regex_error const&) {
        return false;
    }
}

bool has_members(Value const& group) {
    for (auto key : {"include-all", "include-all-proxies", "include-all-providers"})
        if (group[key].boolean(false)) return true;
    return !list_in(group, "proxies").empty() || !list_in(group, "use").empty();
}

class Check {
public:
    Check(Value const& config, std::filesystem::path const& folder) : config_(config), folder_(folder) {}

    Result<> run() {
        TRY(ports());
        TRY(mode());
        TRY(names());
        TRY(providers("proxy-providers"));
        TRY(providers("rule-providers"));
        TRY(groups());
        return rules();
    }

private:
    Result<> ports() const {
        for (auto key : {"port", "socks-port", "mixed-port", "redir-port", "tproxy-port"})
            if (auto const& port = config_[key]; !port.is_null() && !port.integer<std::uint16_t>())
                return fail("{} {} is not a port", key, write_json(port));
        return {};
    }

    Result<> mode() const {
        auto const mode = ascii_lower(text_in(config_, "mode"));
        if (mode.empty() || mode == "rule" || mode == "global" || mode == "direct") return {};
        return fail("invalid mode: {}", mode);
    }

    Result<> names() {
        names_.insert(built_in.begin(), built_in.end());
        int position = 0;
        for (auto const& proxy : list_in(config_, "proxies")) {
            auto name = text_in(proxy, "name");
            if (name.empty() || text_in(proxy, "type").empty())
                return fail("proxy {}: missing name or type", position);
            if (!names_.insert(name).second) return fail("proxy {} is the duplicate name", name);
            ++position;
        }
        for (auto const& group : list_in(config_, "proxy-groups")) {
            auto name = text_in(group, "name");
            if (name.empty()) return fail("proxy group: missing name");
            if (name != "GLOBAL" && !names_.insert(name).second)
                return fail("proxy group {}: the duplicate name", name);
        }
        return {};
    }

    Result<> providers(std::string_view kind) const {
        for (auto const& [name, provider] : mapping_in(config_, kind))
            if (auto path = text_in(provider, "path"); !path.empty())
                TRY(file_in(folder_, path).context("{} {}", kind, text_of(name)));
        return {};
    }

    Result<> groups() {
        auto known_providers = mapping_in(config_, "proxy-providers");
        for (auto const& group : list_in(config_, "proxy-groups")) {
            auto name = text_in(group, "name");
            if (std::ranges::find(group_types, text_in(group, "type")) == group_types.end())
                return fail("proxy group {}: unsupported type {}", name, text_in(group, "type"));
            if (!has_members(group)) return fail("proxy group {}: `use` or `proxies` missing", name);
            if (auto filter = text_in(group, "filter"); !is_expression(filter))
                return Panic{fmt::format("regexp2: Compile(`{}`): error parsing regexp", filter)};
            for (auto const& member : list_in(group, "proxies")) {
                auto known = text_of(member);
                if (known == "GLOBAL" || !names_.contains(known))
                    return fail("proxy group {}: '{}' not found", name, known);
                members_[name].push_back(known);
            }
            for (auto const& provider : list_in(group, "use"))
                if (!known_providers.find(text_of(provider)))
                    return fail("proxy group {}: provider '{}' not found", name, text_of(provider));
        }
        for (auto const& [name, members] : members_) {
            std::set<std::string> path;
            if (leads_back(name, path)) return fail("loop is detected in ProxyGroup, please check: {}", name);
        }
        return {};
    }

    bool leads_back(std::string const& name, std::set<std::string>& path) {
        if (harmless_.contains(name) || !members_.contains(name)) return false;
        if (!path.insert(name).second) return true;
        for (auto const& member : members_[name])
            if (leads_back(member, path)) return true;
        path.erase(name);
        harmless_.insert(name);
        return false;
    }

    Result<> rules() const {
        auto sets = mapping_in(config_, "rule-providers");
        int position = 0;
        for (auto const& entry : list_in(config_, "rules")) {
            auto text = text_of(entry);
            auto rule = TRY(read_rule(text).context("rules[{}] [{}] error", position, text));
            if (!rule_type(rule.type))
                return fail("rules[{}] [{}] error: unsupported rule type: {}", position, text, rule.type);
            if (rule.type != "SUB-RULE" && !names_.contains(rule.target))
                return fail("rules[{}] [{}] error: proxy [{}] not found", position, text, rule.target);
            if (rule.type == "RULE-SET" && !sets.find(rule.payload))
                return fail("rules[{}] [{}] error: rule set [{}] not found", position, text, rule.payload);
            ++position;
        }
        return {};
    }

    Value const& config_;
    std::filesystem::path const& folder_;
    std::set<std::string, std::less<>> names_;
    std::map<std::string, std::vector<std::string>> members_;
    std::set<std::string> harmless_;
};
}  // namespace

Result<Value> read_config(std::filesystem::path const& file, std::filesystem::path const& folder) {
    auto text = TRY(read_bytes(file).context("failed to read {}", file.string()));
    auto config = TRY(apply_merge_keys(TRY(read_yaml(text).context("yaml syntax error"))));
    if (!config.mapping()) return fail("the configuration is not a mapping");
    TRY(Check(config, folder).run());
    return config;
}

List list_in(Value const& config, std::string_view key) {
    auto const* list = config[key].list();
    return list ? *list : List();
}

Mapping mapping_in(Value const& config, std::string_view key) {
    auto const* mapping = config[key].mapping();
    return mapping ? *mapping : Mapping();
}

std::string text_of(Value const& value) {
    if (value.text()) return value.text()->str();
    return value.is_number() ? write_json(value) : "";
}

std::string text_in(Value const& mapping, std::string_view key) { return text_of(mapping[key]); }

Result<std::filesystem::path> file_in(std::filesystem::path const& folder, std::string const& path) {
    auto home = folder.lexically_normal(), file = (folder / path).lexically_normal();
    auto relative = file.lexically_relative(home);
    if (relative.empty() || *relative.begin() == "..")
        return fail("path is not subpath of home directory: {}", path);
    return file;
}

Result<RuleLine> read_rule(std::string_view line) {
    auto trim = [](std::string_view text) {
        while (text.starts_with(' ')) text.remove_prefix(1);
        while (text.ends_with(' ')) text.remove_suffix(1);
        return std::string(text);
    };
    std::vector<std::string> parts;
    int depth = 0;  // the commas of AND,((A,b),(C,d)),TARGET don't count
    std::size_t begin = 0;
    for (std::size_t i = 0; i <= line.size(); ++i) {
        if (i < line.size() && line[i] == '(') ++depth;
        if (i < line.size() && line[i] == ')') --depth;
        if (i < line.size() && (line[i] != ',' || depth > 0)) continue;
        parts.push_back(trim(line.substr(begin, i - begin)));
        begin = i + 1;
    }
    if (parts[0] == "MATCH" && parts.size() >= 2) return RuleLine{parts[0], "", parts[1]};
    if (parts.size() < 3) return fail("format invalid");
    return RuleLine{parts[0], parts[1], parts[2]};
}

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
                                                          {"SUB-RULE", "SubRules"},
                                                          {"AND", "AND"},
                                                          {"OR", "OR"},
                                                          {"NOT", "NOT"}};
    auto found = types.find(type);
    if (found == types.end()) return std::nullopt;
    return found->second;
}

}  // namespace tolmo::standin
