/*
 * Brings the keys of a core configuration into the form and order that the rest of the program
 * relies on. Most functions build a new mapping from the old one and then put it in its place,
 * since keys may merge, vanish or move. For nodes, groups and providers, ItemKeys pairs a list of
 * known names with the way to compare them, and spell_item_keys applies one such list at each
 * level. Items are checked before they are edited, so that unchanged lists stay shared.
 */
#include "brask-tolmo-config-render/config_keys.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/shortened.h"
#include "brask-tolmo-config-render/keys.h"
#include "data/json.h"

namespace tolmo {

namespace {

// Where case doesn't count, Unicode has two more letters that are an "s" and a "k".
bool is_same_key(std::string_view key, std::string_view name, bool has_underscores) {
    // Each letter of `name` takes its match off the front of `key`, so `name` has to be in
    // lowercase already. With underscores allowed, "State_Dir" matches "state-dir": S counts as s,
    // _ as - and D as d. The two special letters take two and three bytes in UTF-8.
    for (char const usual : name) {
        auto const is_other = [&](char letter, std::string_view other) {
            return usual == letter && key.starts_with(other);
        };
        if (is_other('s', "\u017F"))
            key.remove_prefix(2);
        else if (is_other('k', "\u212A"))
            key.remove_prefix(3);
        else if (!key.empty() &&
                 (ascii_lower(key[0]) == usual || (has_underscores && key[0] == '_' && usual == '-')))
            key.remove_prefix(1);
        else
            return false;
    }
    // What is left over makes it another key: "types" isn't "type".
    return key.empty();
}

// What the program looks for. Other keys stay as they are written.
struct ItemKeys {
    std::span<KeyName const> names;
    bool has_underscores = false;

    // Null if the key is spelled so already, or none of these.
    KeyName const* usual(Value const& key) const {
        auto const is_usual = [](char c) { return (c >= 'a' && c <= 'z') || c == '-'; };
        // Most keys end here: an untagged one of only a to z and hyphens can't be an odd spelling.
        // A tagged key goes on even if its text is the usual one, so that it loses its tag.
        if (auto const* plain = key.text(); plain && std::ranges::all_of(plain->view(), is_usual))
            return nullptr;
        auto const* text = key.untagged().text();
        auto const is_it = [&](KeyName name) { return text && is_same_key(*text, name, has_underscores); };
        auto const name = std::ranges::find_if(names, is_it);
        return name == names.end() ? nullptr : &*name;
    }
    // Only reads, so callers can ask first and leave shared values alone.
    bool are_odd_in(Value const& item) const {
        auto const* fields = item.untagged().mapping();
        return fields && std::ranges::any_of(*fields, [&](Entry const& entry) { return usual(entry.key); });
    }
    void spell(Value& item) const {
        if (!are_odd_in(item)) return;
        auto& fields = *item.edit_untagged().mapping();
        Mapping spelled;
        // `PATH: b, path: d` leaves only d, whichever comes first. `PATH: b, Path: c` has no usual
        // spelling, so the first one, b, wins.
        for (auto const& [key, value] : fields) {
            auto const* name = usual(key);
            if (!name)
                spelled.set(key, value);
            else if (!fields.contains(*name) && !spelled.contains(*name))  // else the core takes that one
                spelled.set(*name, value);
        }
        // Not earlier, as the loop reads `fields` and asks it for the usual spelling.
        fields = std::move(spelled);
    }
    // A list without any stays shared.
    void spell_each(Mapping& parent, std::string_view list) const {
        auto const* items = parent[list].untagged().list();
        if (!items || std::ranges::none_of(*items, [&](Value const& item) { return are_odd_in(item); }))
            return;
        // Neither pointer can be null here, since `items` was found by the same path.
        for (auto& item : parent.edit(list)->edit_untagged().list()->edit()) spell(item);
    }
};

constexpr KeyName node_names[] = {"name", "type", "udp", "alpn", "state-dir", "certificate", "private-key"};
constexpr KeyName group_names[] = {"name",
                                   "type",
                                   "proxies",
                                   "use",
                                   "hidden",
                                   "default-selected",
                                   "include-all",
                                   "empty-fallback",
                                   "include-all-proxies",
                                   "include-all-providers",
                                   "interval"};
constexpr KeyName provider_names[] = {"type",     "url",      "path",         "payload",
                                      "override", "behavior", "health-check", "dialer-proxy"};
constexpr KeyName override_names[] = {"udp", "dialer-proxy", "skip-cert-verify"},
                  check_names[] = {"interval"};
// Only nodes take an underscore for a hyphen; `include_all` in a group stays as it is.
constexpr ItemKeys node_keys{node_names, true}, group_keys{group_names}, provider_keys{provider_names},
    override_keys{override_names}, check_keys{check_names};

}  // namespace

bool is_node_key(Value const& key, std::string_view name) {
    // The same comparison as in spell_item_keys, but also for names that `node_names` lacks. A
    // tagged key counts by its text.
    auto const* text = key.untagged().text();
    return text && is_same_key(*text, name, true);
}

void spell_item_keys(Mapping& config) {
    node_keys.spell_each(config, "proxies");
    group_keys.spell_each(config, "proxy-groups");
    for (auto const section : {"proxy-providers", "rule-providers"}) {
        if (!config[section].untagged().mapping()) continue;
        for (auto [name, provider] : config.edit(section)->edit_untagged().mapping()->edit()) {
            // Has to come first: the steps below find `Payload`, `Override` and `Health-Check`
            // only by their usual names.
            provider_keys.spell(provider);
            auto* const fields = provider.edit_untagged().mapping();
            if (!fields) continue;
            // Rule providers pass through here too. Entries that aren't mappings have no keys to
            // spell, so a list of plain texts stays untouched.
            node_keys.spell_each(*fields, "payload");
            for (auto const& [key, names] :
                 {std::pair("override", &override_keys), {"health-check", &check_keys}})
                if (names->are_odd_in((*fields)[key])) names->spell(*fields->edit(key));
        }
    }
}

Mapping& edit_section(Mapping& config, std::string_view key) {
    auto& value = config.edit_or_add(key);
    if (value.mapping()) return *value.mapping();
    auto* inside = value.untagged().mapping();
    // The conditional yields a copy, so `value` can be overwritten although `inside` points into
    // it.
    value = inside ? *inside : Mapping();
    return *value.mapping();
}

void lowercase_config_keys(Mapping& config) {
    Mapping lowered;
    for (auto const& [key, value] : config) {
        auto* text = key.untagged().text();
        if (!text) continue;
        auto const name = ascii_lower(*text);
        // Looked up in the old mapping, so `DNS: 1, dns: 2, Dns: 3` sets 2 three times, at the
        // place of the first. Without an exact key, each later value replaces the one before.
        auto* exact = config.find(name);
        lowered.set(name, exact ? *exact : value);
    }
    config = std::move(lowered);
}

void untag_section_keys(Mapping& config, std::string_view section) {
    auto const* mapping = config[section].untagged().mapping();
    if (!mapping || std::ranges::none_of(*mapping, [](Entry const& entry) { return entry.key.tag(); }))
        return;
    Mapping plain;
    // If a tagged key and a plain one become equal, the later value wins.
    for (auto const& [key, value] : *mapping) plain.set(key.untagged(), value);
    // This replaces what `mapping` points to, so it has to follow the loop. The section's own tag
    // goes as well.
    config.set(section, std::move(plain));
}

void sort_config_keys(Mapping& config) {
    Mapping sorted;
    // Finds a key by its exact text, so `Mode` isn't taken for `mode`.
    auto put = [&](std::string_view key) {
        if (auto* value = config.find(key)) sorted.set(key, *value);
    };
    std::ranges::for_each(leading_keys, put);
    for (auto const& [key, value] : config) {
        auto* text = key.untagged().text();
        // Keys that aren't texts are dropped. So is a tagged key with a listed name, such as `!t
        // mode`: it is skipped here, and `put` doesn't find it. After lowercase_config_keys no
        // tags are left.
        if (text && !std::ranges::count(leading_keys, text->view()) &&
            !std::ranges::count(trailing_keys, text->view()))
            sorted.set(key, value);
    }
    std::ranges::for_each(trailing_keys, put);
    config = std::move(sorted);
}

std::string describe_setting(std::string_view key, Value const& value) {
    // In JSON a text has quotes, which tells "1" from 1 in the notice.
    return fmt::format("{}: {}", key, shortened(write_json(value), 70, 30));
}

}  // namespace tolmo
