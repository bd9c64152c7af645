#include "standins/core/config_check.h"

#include <algorithm>
#include <map>
#include <regex>
#include <set>
#include <string>
#include <vector>

#include "base/ascii_lower.h"
#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/fields.h"
#include "standins/core/node_check.h"

namespace tolmo::standin {

namespace {
constexpr std::string_view built_in[] = {"DIRECT", "REJECT",    "REJECT-DROP",
                                         "PASS",   "PASS-RULE", "COMPATIBLE"};
constexpr std::string_view group_types[] = {"select", "url-test", "fallback", "load-balance"};
constexpr std::string_view without_dialer[] = {"direct", "dns", "reject", "rematch"};
constexpr std::string_view vehicles[] = {"http", "file", "inline"};

bool is_one_of(std::string_view value, auto const& known) {
    return std::ranges::find(known, value) != std::end(known);
}

// The real core's expressions can do more than std::regex, so those with "(?", "\p" or "{" are trusted.
bool is_expression(std::string pattern) {
    if (pattern.starts_with("(?i)")) pattern.erase(0, 4);
    if (pattern.contains("(?") || pattern.contains("\\p") || pattern.contains('{')) return true;
    try {
        std::regex{pattern};
        return true;
    } catch (std::regex_error const&) {
        return false;
    }
}

class Check {
public:
    Check(Value const& config, std::filesystem::path const& folder)
        : config_(config), folder_(folder), providers_(mapping_in(config, "proxy-providers")) {}

    Result<> run() {
        TRY(ports());
        TRY(mode());
        TRY(nodes());
        TRY(group_names());
        for (auto const& [name, provider] : providers_)
            TRY(proxy_provider(text_of(name), provider)
                    .context("parse proxy provider {} error", text_of(name)));
        TRY(groups());
        TRY(dialers());
        for (auto const& [name, provider] : mapping_in(config_, "rule-providers"))
            TRY(rule_provider(provider));
        return rules();
    }

private:
    Result<> ports() const {
        for (auto key : {"port", "socks-port", "mixed-port", "redir-port", "tproxy-port"})
            if (auto const& port = config_[key]; !port.is_null() && !port.is_number())
                return fail("yaml: unmarshal errors:\n  cannot unmarshal {} into int", write_json(port));
        return {};
    }

    Result<> mode() const {
        auto const mode = ascii_lower(text_in(config_, "mode"));
        if (config_["mode"].is_null() || mode == "rule" || mode == "global" || mode == "direct") return {};
        return fail("invalid mode");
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
        for (auto const key : {"filter", "exclude-filter"})
            if (auto const filter = text_in(provider, key); !is_expression(filter))
                return fail("invalid {} regex: error parsing regexp: `{}`",
                            std::string_view(key) == "filter" ? key : "excludeFilter", filter);
        auto const type = text_in(provider, "type");
        if (!is_one_of(type, vehicles)) return fail("unsupport vehicle type: {}", type);
        if (type != "inline") return path_of(provider);
        int position = 0;
        for (auto const& node : list_in(provider, "payload"))
            TRY(check_node(node).context("proxy {} error", position++));
        return position > 0 ? Result<>() : fail("file doesn't have any proxy");
    }

    Result<> path_of(Value const& provider) const {
        auto const path = text_in(provider, "path");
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
        if (auto const filter = text_in(group, "filter"); !is_expression(filter))
            return Panic{fmt::format("regexp2: Compile(`{0}`): error parsing regexp: `{0}`", filter)};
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
        if (!is_one_of(type, group_types)) return fail("unsupported type: {}", type);
        return {};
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
        constexpr std::string_view behaviors[] = {"domain", "ipcidr", "classical"};
        constexpr std::string_view formats[] = {"", "yaml", "text", "mrs"};
        TRY(check_fields("rule provider", provider));
        if (auto const behavior = text_in(provider, "behavior"); !is_one_of(behavior, behaviors))
            return fail("unsupported behavior type: {}", behavior);
        if (auto const format = text_in(provider, "format"); !is_one_of(format, formats))
            return fail("unsupported format type: {}", format);
        if (auto const type = text_in(provider, "type"); !is_one_of(type, vehicles))
            return fail("unsupported vehicle type: {}", type);
        return path_of(provider);
    }

    Result<> rules() const {
        auto const sets = mapping_in(config_, "rule-providers");
        int position = 0;
        for (auto const& entry : list_in(config_, "rules")) {
            auto const text = text_of(entry);
            auto const rule = TRY(read_rule(text).context("rules[{}] [{}] error", position, text));
            if (rule.type != "SUB-RULE" && !names_.contains(rule.target))
                return fail("rules[{}] [{}] error: proxy [{}] not found", position, text, rule.target);
            if (!rule_type(rule.type))
                return fail("rules[{}] [{}] error: unsupported rule type: {}", position, text, rule.type);
            if (rule.type == "RULE-SET" && !sets.find(rule.payload))
                return fail("rules[{}] [{}] error: rule set [{}] not found", position, text, rule.payload);
            ++position;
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

}  // namespace tolmo::standin
