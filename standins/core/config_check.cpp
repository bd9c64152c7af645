#include "standins/core/config_check.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include <fmt/ranges.h>

#include "base/files.h"
#include "base/white_space.h"
#include "data/yaml.h"
#include "standins/core/config.h"
#include "standins/core/expressions.h"
#include "standins/core/fields.h"
#include "standins/core/names_check.h"
#include "standins/core/node_check.h"
#include "standins/core/rule_check.h"
#include "standins/core/settings_check.h"
#include "standins/core/values.h"

namespace tolmo::standin {

namespace {
constexpr std::string_view built_in[] = {"DIRECT", "REJECT",    "REJECT-DROP",
                                         "PASS",   "PASS-RULE", "COMPATIBLE"};
constexpr std::string_view without_dialer[] = {"direct", "dns", "reject", "rematch"};

bool is_one_of(std::string_view value, auto const& known) {
    return std::ranges::find(known, value) != std::end(known);
}

class Check {
public:
    Check(Value const& config, std::filesystem::path const& folder)
        : config_(config), folder_(folder), providers_(mapping_in(config, "proxy-providers")) {}

    Result<> run() {
        TRY(check_settings(config_));
        TRY(page());
        TRY(nodes());
        TRY(group_names());
        for (auto const& [name, provider] : providers_)
            TRY(proxy_provider(text_of(name), provider)
                    .context("parse proxy provider {} error", text_of(name)));
        TRY(groups());
        TRY(dialers());
        for (auto const& [name, provider] : mapping_in(config_, "rule-providers"))
            TRY(rule_provider(provider));
        TRY(listeners());
        TRY(all_rules());
        TRY(check_hosts(config_));
        TRY(check_dns(config_, folder_));
        TRY(tunnels());
        return check_sniffer(config_, folder_);
    }

private:
    Result<> page() const {
        TRY(path_in(config_, "external-ui"));
        std::filesystem::path const name = text_in(config_, "external-ui-name");
        if (name.is_absolute() || name.lexically_normal().string().starts_with(".."))
            return fail("external UI name is not local: {}", name.string());
        return {};
    }

    Result<> nodes() {
        names_.insert(std::begin(built_in), std::end(built_in));
        int position = 0;
        for (auto const& node : list_in(config_, "proxies")) {
            TRY(check_node(node).context("proxy {}", position++));
            auto const name = text_in(node, "name");
            if (!names_.insert(name).second) return fail("proxy {} is the duplicate name", name);
        }
        return {};
    }

    // Leaves the groups in `ordered_groups_`, each after its members.
    Result<> group_names() {
        int position = 0;
        for (auto const& group : list_in(config_, "proxy-groups")) {
            if (!group["name"].text()) return fail("proxy group {}: missing name", position);
            ++position;
        }
        for (auto const& group : list_in(config_, "proxy-groups")) {
            auto const name = text_in(group, "name");
            TRY(check_fields("group", group).context("ProxyGroup {}", name));
            if (!groups_.emplace(name, group).second)
                return fail("ProxyGroup {}: duplicate group name", name);
        }
        for (auto const& group : list_in(config_, "proxy-groups")) {
            std::vector<std::string> path;
            if (leads_back(text_in(group, "name"), path))
                return fail("loop is detected in ProxyGroup, please check following ProxyGroups: [{}]",
                            fmt::join(path, " "));
        }
        return {};
    }

    bool leads_back(std::string const& name, std::vector<std::string>& path) {
        auto const group = groups_.find(name);
        if (group == groups_.end() || harmless_.contains(name)) return false;
        if (auto const begin = std::ranges::find(path, name); begin != path.end()) {
            path.erase(path.begin(), begin);
            return true;
        }
        path.push_back(name);
        for (auto const& member : list_in(group->second, "proxies"))
            if (leads_back(text_of(member), path)) return true;
        path.pop_back();
        harmless_.insert(name);
        ordered_groups_.push_back(group->second);
        return false;
    }

    Result<> proxy_provider(std::string const& name, Value const& provider) const {
        if (name == "default") return fail("can not defined a provider called `default`");
        TRY(check_fields("proxy provider", provider));
        for (auto const& [key, shown] : {std::pair("filter", "filter"), {"exclude-filter", "excludeFilter"}})
            if (auto const fault = fault_in(text_in(provider, key)); !fault.empty())
                return fail("invalid {} regex: {}", shown, fault);
        TRY(check_values("proxy provider", provider));
        if (text_in(provider, "type") != "inline") return path_in(provider, "path");
        int position = 0;
        for (auto const& node : list_in(provider, "payload"))
            TRY(check_node(node).context("proxy {} error", position++));
        return position > 0 ? Result<>() : fail("file doesn't have any proxy");
    }

    Result<> path_in(Value const& entry, std::string_view key) const {
        auto const path = text_in(entry, key);
        if (!path.empty()) TRY(file_in(folder_, path));
        return {};
    }

    Result<> groups() {
        int position = 0;
        for (auto const& group : ordered_groups_) {
            TRY(check_group(group).context("proxy group[{}]", position++));
            auto const name = text_in(group, "name");
            if (!names_.insert(name).second) return fail("proxy group {}: the duplicate name", name);
        }
        names_.insert("GLOBAL");
        return {};
    }

    Result<> check_group(Value const& group) const {
        auto const name = text_in(group, "name"), type = text_in(group, "type");
        if (name.empty() || type.empty()) return fail("format error");
        for (auto const key : {"filter", "exclude-filter"})
            if (auto const fault = fault_in(text_in(group, key)); !fault.empty())
                return Panic{fmt::format("regexp2: Compile(`{}`): {}", text_in(group, key), fault)};
        auto const instead = text_in(group, "empty-fallback");
        if (!instead.empty() && (!names_.contains(instead) || groups_.contains(instead)))
            return fail("{}: empty fallback proxy '{}' not found", name, instead);
        auto const uses_all = [&](auto... keys) { return (group[keys].boolean(false) || ...); };
        auto const members = list_in(group, "proxies"), use = list_in(group, "use");
        if (members.empty() && use.empty() && !uses_all("include-all", "include-all-proxies") &&
            (!uses_all("include-all-providers") || providers_.empty()))
            return fail("{}: `use` or `proxies` missing", name);
        if (!uses_all("include-all", "include-all-providers"))
            for (auto const& provider : use)
                if (!providers_.find(text_of(provider)))
                    return fail("{}: '{}' not found", name, text_of(provider));
        for (auto const& member : members)
            if (!names_.contains(text_of(member))) return fail("{}: '{}' not found", name, text_of(member));
        if (!members.empty() && providers_.find(name)) return fail("{}: duplicate provider name", name);
        TRY(check_values("group", group));
        if (!find_fields("group " + type)) return {};
        TRY(check_fields("group " + type, group));
        return check_values("group " + type, group);
    }

    Result<> dialers() const {
        std::map<std::string, std::string> dialers;
        for (auto const& node : list_in(config_, "proxies"))
            if (auto const dialer = text_in(node, "dialer-proxy");
                !dialer.empty() && !is_one_of(text_in(node, "type"), without_dialer)) {
                auto const name = text_in(node, "name");
                if (!names_.contains(dialer))
                    return fail("proxy [{}] dialer-proxy [{}] not found", name, dialer);
                dialers[name] = dialer;
            }
        for (auto const& [name, _] : dialers) {
            std::set<std::string> path;
            for (auto next = dialers.find(name); next != dialers.end(); next = dialers.find(next->second))
                if (!path.insert(next->first).second)
                    return fail("proxy [{}] has circular dialer-proxy dependency", name);
        }
        return {};
    }

    Result<> rule_provider(Value const& provider) const {
        TRY(check_fields("rule provider", provider));
        TRY(check_values("rule provider", provider));
        return path_in(provider, "path");
    }

    Result<> listeners() const {
        int position = 0;
        for (auto const& listener : list_in(config_, "listeners")) {
            auto const* type = listener["type"].text();
            if (!type) return fail("proxy {}: missing type", position);
            auto const row = "listener " + type->str();
            if (!find_fields(row)) return fail("proxy {}: unsupport proxy type: {}", position, *type);
            TRY(check_fields(row, listener).context("proxy {}", position));
            TRY(check_values("listener", listener).context("proxy {}", position));
            ++position;
        }
        return {};
    }

    Result<> all_rules() const {
        auto const sub_rules = mapping_in(config_, "sub-rules");
        for (auto const& [name, _] : sub_rules)
            TRY(rules(list_in(sub_rules, text_of(name)), fmt::format("sub-rules[{}]", text_of(name)),
                      sub_rules));
        return rules(list_in(config_, "rules"), "rules", sub_rules);
    }

    Result<> rules(List const& list, std::string_view where, Mapping const& sub_rules) const {
        int position = 0;
        for (auto const& entry : list) {
            if (entry.is_null()) continue;
            auto const text = text_of(entry);
            TRY(rule(text, sub_rules).context("{}[{}] [{}] error", where, position++, text));
        }
        return {};
    }

    Result<> rule(std::string_view text, Mapping const& sub_rules) const {
        auto const rule = TRY(read_rule(text));
        bool const is_sub_rule = rule.type == "SUB-RULE";
        if (!names_.contains(rule.target) && !(is_sub_rule && sub_rules.find(rule.target)))
            return fail("{} [{}] not found", is_sub_rule ? "sub-rule" : "proxy", rule.target);
        return check_rule(rule, config_, folder_);
    }

    // "tcp,LISTEN,TARGET,PROXY", the last may be missing; or a mapping.
    Result<> tunnels() const {
        for (auto const& tunnel : list_in(config_, "tunnels")) {
            auto const text = text_of(tunnel);
            auto const parts = split(text, ',');
            if (!tunnel.mapping() && parts.size() != 3 && parts.size() != 4)
                return fail("invalid tunnel config {}", text);
            auto const proxy = parts.size() == 4 ? std::string(trimmed(parts[3])) : text_in(tunnel, "proxy");
            if (!proxy.empty() && !names_.contains(proxy)) return fail("tunnel proxy {} not found", proxy);
        }
        return {};
    }

    Value const& config_;
    std::filesystem::path const& folder_;
    Mapping const providers_;
    std::set<std::string, std::less<>> names_;  // of what a group or rule may name
    std::map<std::string, Value> groups_;
    std::vector<Value> ordered_groups_;
    std::set<std::string> harmless_;  // groups that don't lead back to themselves
};
}  // namespace

Result<> check_config(Value const& config, std::filesystem::path const& folder) {
    return Check(config, folder).run();
}

Result<Value> read_config(std::filesystem::path const& file, std::filesystem::path const& folder) {
    auto text = TRY(read_bytes(file).context("failed to read {}", file.string()));
    if (text.empty()) return fail("configuration file {} is empty", file.string());
    auto config = TRY(apply_merge_keys(TRY(read_core_yaml(text).context("yaml"))));
    if (config.is_null()) config = Mapping();
    if (!config.mapping()) return fail("yaml: unmarshal errors: cannot unmarshal into config.RawConfig");
    TRY(check_config(config, folder));
    return config;
}

}  // namespace tolmo::standin
