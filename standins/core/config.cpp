#include "standins/core/config.h"

#include <algorithm>
#include <map>

#include "base/files.h"
#include "data/json.h"
#include "data/yaml.h"
#include "standins/core/config_check.h"

namespace tolmo::standin {

Result<Value> read_config(std::filesystem::path const& file, std::filesystem::path const& folder) {
    auto text = TRY(read_bytes(file).context("failed to read {}", file.string()));
    if (text.empty()) return fail("configuration file {} is empty", file.string());
    auto config = TRY(apply_merge_keys(TRY(read_core_yaml(text).context("yaml"))));
    if (config.is_null()) config = Mapping();
    if (!config.mapping()) return fail("yaml: unmarshal errors: not a mapping");
    TRY(check_config(config, folder));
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
        return fail("path is not subpath of home directory or SAFE_PATHS: {} \n allowed paths: [{}]",
                    file.string(), folder.string());
    return file;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (auto end = text.find(separator); end != text.npos; end = text.find(separator)) {
        parts.push_back(text.substr(0, end));
        text.remove_prefix(end + 1);
    }
    parts.push_back(text);
    return parts;
}

Result<RuleLine> read_rule(std::string_view line) {
    std::vector<std::string> parts;
    for (auto text : split(line, ',')) {
        while (text.starts_with(' ')) text.remove_prefix(1);
        while (text.ends_with(' ')) text.remove_suffix(1);
        parts.emplace_back(text);
    }
    for (auto& c : parts[0]) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    constexpr std::string_view with_commas[] = {
        "AND", "OR", "NOT", "SUB-RULE", "DOMAIN-REGEX", "PROCESS-NAME-REGEX", "PROCESS-PATH-REGEX"};
    RuleLine rule{parts[0], "", ""};
    if (rule.type == "MATCH") {
        if (parts.size() > 1) rule.target = parts[1];
    } else if (std::ranges::find(with_commas, rule.type) != std::end(with_commas) && parts.size() > 1) {
        rule.target = parts.back();
        rule.payload = fmt::format("{}", fmt::join(parts.begin() + 1, parts.end() - 1, ","));
    } else if (parts.size() > 2) {
        rule.payload = parts[1];
        rule.target = parts[2];
    }
    if (rule.target.empty()) return fail("format invalid");
    return rule;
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
