/*
 * Applies a merge document and a script to a configuration and records what they did.
 * apply_item_pair() takes a snapshot of the guarded keys before each step and compares it
 * afterwards, to warn of changes. A script gets a converted copy: keys in lower case, names as
 * texts, then the JSON form with long numbers as texts. What it returns is matched with that
 * input, so that values it left alone get their earlier form back before the configuration is
 * replaced.
 */
#include "brask-tolmo-config-render/apply_items.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/merge.h"
#include "data/content.h"
#include "data/json.h"

namespace tolmo {

namespace {

bool is_long_number(Value const& value) {
    // 2^53 + 1 is the first integer that a double can't hold; it becomes 2^53, hence >= and not >.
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

// What a script returned, with all that it left alone as it was before: JSON can't hold the way in which a
// number is written, or a tag, and JavaScript has no 1.0. `sent` is the JSON form of `before`.
Value restore_unchanged(Value returned, Value const& sent, Value const& before) {
    // Without is_number() two texts would match, as neither has a number. With it, a 1 returned
    // for 1.0 gives back the 1.0.
    bool const is_same_number = returned.is_number() && returned.number() == sent.number();
    if (is_same_number || same_in_order(returned, sent)) return before;
    if (returned.mapping() && sent.mapping() && before.mapping()) {
        // Entries that the script added stay as returned, and those that it removed stay away.
        for (auto [key, member] : returned.mapping()->edit())
            if (auto const *member_sent = sent.mapping()->find(key),
                *member_before = before.mapping()->find(key);
                member_sent && member_before)
                member = restore_unchanged(std::move(member), *member_sent, *member_before);
    } else if (returned.list() && sent.list() && before.list()) {
        // Items are matched by position. If a script puts "x" in front of [1.0, 2.0], the returned
        // 1 is compared with 2.0 and stays 1.
        auto const common = std::min(returned.list()->size(), sent.list()->size());
        for (std::size_t i = 0; i < common; ++i) {
            auto& item = returned.list()->edit()[i];
            item = restore_unchanged(std::move(item), (*sent.list())[i], (*before.list())[i]);
        }
    }
    return returned;
}

Value name_as_text(Value const& name) {
    return name.untagged().is_number() ? Value(core_name(name.untagged()).value_or("")) : name;
}

// Scripts look for words in them, and a script that fails at `name: 2024` leaves the profile without what it does.
Mapping with_names_as_texts(Mapping config) {
    auto const is_number = [](Value const& name) { return name.untagged().is_number(); };
    auto const names_number = [&](Value const& item) {
        return is_number(item.untagged()["name"]) || is_number(item.untagged()["default-selected"]) ||
               std::ranges::any_of(list_in(item.untagged()["proxies"]), is_number);
    };
    for (auto const section : {"proxies", "proxy-groups"}) {
        if (std::ranges::none_of(list_in(config[section]), names_number)) continue;
        // names_number() has found an item, so the section is there and holds a list.
        for (auto& item : config.edit(section)->edit_untagged().list()->edit()) {
            if (!names_number(item)) continue;
            auto& fields = *item.edit_untagged().mapping();
            for (auto const key : {"name", "default-selected"})
                if (fields.contains(key)) fields.set(key, name_as_text(fields[key]));
            List members;
            for (auto const& member : list_in(fields["proxies"])) members.append(name_as_text(member));
            // An item without proxies doesn't get an empty list.
            if (!members.empty()) fields.set("proxies", members);
        }
    }
    return config;
}

Result<Value> script_input(Mapping const& config) {
    // Names go first, while numbers still have their spelling; long numbers go last, in the form
    // that the script will see.
    return with_long_numbers_as_texts(TRY(json_form(with_names_as_texts(config))));
}

std::vector<ScriptLogEntry> run_script_item(std::string const& script, Mapping& config,
                                            std::set<std::string>& present_keys, ItemContext const& context) {
    auto lowered = config;
    lowercase_config_keys(lowered);
    if (script == default_script) {
        config = std::move(lowered);
        return {};
    }
    auto const input = script_input(lowered);
    auto [result, logs] = input ? run_profile_script(script, *input, context.profile_name, context.wait)
                                : ScriptRunResult{.result = input.failure()};
    if (!result) {
        logs.push_back({"exception", result.failure().full()});
        return logs;
    }
    // A failed script has returned above with config untouched, even in the case of its keys.
    config = std::move(*restore_unchanged(result.take(), *input, lowered).mapping());
    lowercase_config_keys(config);
    for (auto const& [key, value] : config) {
        auto* old = lowered.find(key);
        // The values are restored by now, so a 1.0 that came back as 1 doesn't count as changed.
        // Keys that the script removed aren't added.
        if (!old || *old != value) present_keys.insert(key.text()->str());
    }
    return logs;
}

}  // namespace

void apply_item_pair(Mapping& config, std::set<std::string>& present_keys, ItemLogs& logs,
                     ChainItem const& merge, ChainItem const& script, ItemContext const& context) {
    // Compares with config as it is at the call, so it must run after the item was applied. It
    // reports and doesn't put the old value back.
    auto warn_of_discarded = [&](GuardSnapshot const& before, std::vector<ScriptLogEntry>& log) {
        for (auto const& key :
             collect_discarded_keys(context.guard, before, snapshot_guarded_keys(context.guard, config)))
            log.push_back(
                {"warn",
                 fmt::format("`{}` is managed by Settings; the value written here was discarded", key)});
    };

    if (merge.type == ChainType::Merge) {
        // Unlike with a script, a key counts even if its value is the same as before.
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
        // Unlike the warnings of a merge document, this log is stored even if empty, and it
        // replaces what stood under the uid.
        logs[script.uid] = std::move(log);
    }
}

}  // namespace tolmo
