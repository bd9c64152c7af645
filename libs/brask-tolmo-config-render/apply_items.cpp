#include "brask-tolmo-config-render/apply_items.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/merge.h"
#include "data/json.h"

namespace tolmo {

namespace {

bool is_long_number(Value const& value) {
    return value.kind() == Value::Kind::integer && std::abs(*value.number()) >= 0x1p53;
}

bool has_long_number(Value const& value) {
    if (auto* list = value.list()) return std::ranges::any_of(*list, has_long_number);
    if (auto* mapping = value.mapping()) return std::ranges::any_of(*mapping, has_long_number, &Entry::value);
    return is_long_number(value);
}

// JavaScript would round them. They are passwords and ids that were written without quotes.
Value with_long_numbers_as_texts(Value value) {
    if (!has_long_number(value)) return value;
    if (auto* list = value.list())
        for (auto& item : list->edit()) item = with_long_numbers_as_texts(std::move(item));
    else if (auto* mapping = value.mapping())
        for (auto [key, member] : mapping->edit()) member = with_long_numbers_as_texts(std::move(member));
    else
        value = write_json(value);
    return value;
}

// The configuration as scripts get it: keys lowercased and sorted. "dns" wins over "DNS".
Result<Value> script_input(Mapping const& config) {
    auto form = TRY(json_form(config));
    std::map<std::string, Value> members;
    for (auto const& [key, value] : *form.mapping())
        members.insert_or_assign(ascii_lower(*key.text()), value);
    Mapping input;
    for (auto& [key, value] : members) input.set(key, with_long_numbers_as_texts(std::move(value)));
    return Value(std::move(input));
}

ScriptRunResult run(std::string const& script, Mapping const& config, ItemContext const& context) {
    auto input = script_input(config);
    if (!input) return {.result = input.failure()};
    return run_profile_script(script, *input, context.profile_name, context.wait);
}

std::vector<ScriptLogEntry> run_script_item(std::string const& script, Mapping& config,
                                            std::set<std::string>& present_keys, ItemContext const& context) {
    if (script == default_script) {
        lowercase_config_keys(config);
        return {};
    }
    auto [result, logs] = run(script, config, context);
    if (!result) {
        logs.push_back({"exception", result.failure().message()});
        return logs;
    }
    auto const before = std::exchange(config, result.take());
    lowercase_config_keys(config);
    for (auto const& [key, value] : config) {
        auto* old = before.find(key);
        if (!old || *old != value) present_keys.insert(key.text()->str());
    }
    return logs;
}

}  // namespace

void apply_item_pair(Mapping& config, std::set<std::string>& present_keys, ItemLogs& logs,
                     ChainItem const& merge, ChainItem const& script, ItemContext const& context) {
    auto warn_of_discarded = [&](GuardSnapshot const& before, std::vector<ScriptLogEntry>& log) {
        for (auto const& key :
             collect_discarded_keys(context.guard, before, snapshot_guarded_keys(context.guard, config)))
            log.push_back(
                {"warn",
                 fmt::format("`{}` is managed by Settings; the value written here was discarded", key)});
    };

    if (merge.type == ChainType::Merge) {
        for (auto const& [key, value] : merge.merge)
            if (auto* text = key.untagged().text()) present_keys.insert(ascii_lower(*text));
        auto before = snapshot_guarded_keys(context.guard, config);
        merge_into_config(config, merge.merge);
        // Only a document with something to report shows up in the logs.
        std::vector<ScriptLogEntry> warnings;
        warn_of_discarded(before, warnings);
        if (!warnings.empty()) {
            auto& log = logs[merge.uid];
            log.insert(log.end(), warnings.begin(), warnings.end());
        }
    }
    if (script.type == ChainType::Script) {
        auto before = snapshot_guarded_keys(context.guard, config);
        auto log = run_script_item(script.script, config, present_keys, context);
        warn_of_discarded(before, log);
        logs[script.uid] = std::move(log);
    }
}

}  // namespace tolmo
