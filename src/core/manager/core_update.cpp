#include "core/manager/core_update.h"

#include "base/ascii_lower.h"
#include "base/shortened.h"
#include "core/validate/validator.h"
#include "data/yaml.h"
#include "enhance/runtime_generator.h"

namespace tolmo {

namespace {

struct Key {
    std::string_view name;
    CoreUpdate update;
    Value if_absent = {};  // for the patch
};

// All others take a reload.
std::span<Key const> keys() {
    using enum CoreUpdate;
    static Key const keys[] = {
        {"mode", Patch, "rule"},
        {"log-level", Patch, "info"},
        {"allow-lan", Patch, false},
        {"mixed-port", Patch, 0},
        {"socks-port", Patch, 0},
        {"port", Patch, 0},
        // Our own changes of these take a reload, which TUN mode follows too. Those of another program end with a patch.
        {"ipv6", Reload, true},
        {"interface-name", Reload, ""},
        {"tcp-concurrent", Reload, false},
        // A reload leaves the controller as it is. While it is closed, these don't count.
        {"external-controller", Restart},
        {"external-controller-tls", Restart},
        {"external-controller-cors", Restart},
        {"external-doh-server", Restart},
        {"external-ui", Restart},
        {"external-ui-name", Restart},
        {"secret", Restart},
        {"tls", Restart},
    };
    return keys;
}

Key const* find_key(Value const& name) {
    auto const key = std::ranges::find_if(keys(), [&](Key const& key) { return name == Value(key.name); });
    return key == keys().end() ? nullptr : &*key;
}

// Calls `visit` with the name of each top-level key that differs.
void for_each_difference(Mapping const& running, Mapping const& next, auto const& visit) {
    for (auto const& [name, value] : next)
        if (auto const* before = running.find(name); !before || !same_in_order(*before, value)) visit(name);
    for (auto const& [name, _] : running)
        if (!next.find(name)) visit(name);
}

CoreUpdate update_for(Value const& name, Mapping const& next) {
    auto const* key = find_key(name);
    auto const* value = next.find(name);
    if (!key || key->update != CoreUpdate::Patch || !value) return key ? key->update : CoreUpdate::Reload;
    // A value that the core might refuse needs a check of the whole configuration, which only a reload brings.
    auto const line = write_yaml(Mapping{{name, *value}});
    return is_always_accepted(line.substr(0, line.find('\n'))) ? CoreUpdate::Patch : CoreUpdate::Reload;
}

// The core opens the ports one after the other, so one that passes from a listener to another would be lost.
bool port_changes_hands(Mapping const& running, Mapping const& next) {
    static constexpr std::string_view listeners[] = {"mixed-port", "socks-port", "port"};
    for (auto to : listeners)
        for (auto from : listeners)
            if (from != to && next.find(to) && next[to] != Value(0) && next[to] == running[from]) return true;
    return false;
}

bool has_controller(Mapping const& config) {
    return std::ranges::any_of(std::array{"external-controller", "external-controller-tls"}, [&](auto key) {
        auto const* address = config[key].untagged().text();
        return address && !address->empty();
    });
}

// In lowercase; the core writes it in its own way.
std::string tun_stack(Mapping const& config) {
    auto const* stack = config["tun"].untagged()["stack"].untagged().text();
    return stack ? ascii_lower(*stack) : "";
}

// The device of every other stack stays busy for a while, and ends at once only with its core.
bool lets_go_of_device(Mapping const& config) {
    auto const stack = tun_stack(config);
    return stack == "system" || stack == "mixed";
}

}  // namespace

bool has_tun_device(Mapping const& config) {
    return config["tun"].untagged()["enable"].untagged().boolean(false);
}

bool tun_device_changes(Mapping const& running, Mapping const& next) {
    auto const fake_addresses = [](Mapping const& config) {
        return config["dns"].untagged()["fake-ip-range"];
    };
    return has_tun_device(running) && (running["tun"] != next["tun"] || running["ipv6"] != next["ipv6"] ||
                                       fake_addresses(running) != fake_addresses(next));
}

NeededUpdate update_needed(Mapping const& running, Mapping const& next) {
    auto update = CoreUpdate::None;
    std::string changed;
    bool const controller_counts = has_controller(running) || has_controller(next);
    for_each_difference(running, next, [&](Value const& name) {
        if (auto const* text = name.text(); text && changed.size() < 200)
            changed += fmt::format("{}{:?}", changed.empty() ? "" : ", ", shortened(*text, 40, 0));
        auto const needed = update_for(name, next);
        if (needed != CoreUpdate::Restart || controller_counts)
            update = std::max(update, needed);
        else if (name == Value("tls"))  // which also says whose certificates nodes may have
            update = std::max(update, CoreUpdate::Reload);
    });
    bool const device_is_busy =
        has_tun_device(next) && tun_device_changes(running, next) && !lets_go_of_device(running);
    // A reload keeps the mode of an earlier configuration if the next one has none.
    bool const has_other_geo_data =
        running["geox-url"] != next["geox-url"] || running["geodata-mode"] != next["geodata-mode"];
    if (port_changes_hands(running, next) || device_is_busy || has_other_geo_data)
        update = CoreUpdate::Restart;
    return {update, "its configuration has changed in " + changed};
}

Mapping patch_between(Mapping const& running, Mapping const& next) {
    Mapping patch;
    for_each_difference(running, next, [&](Value const& name) {
        auto const* value = next.find(name);
        if (auto const* key = find_key(name)) patch.set(key->name, value ? *value : key->if_absent);
    });
    return patch;
}

Mapping patch_to_restore(Mapping const& reported, Mapping const& wanted) {
    Mapping patch;
    for (auto const& key : keys()) {
        auto const* given = wanted.find(key.name);
        auto const& value = given ? *given : key.if_absent;
        auto const* now = reported.find(key.name);
        if (key.update == CoreUpdate::Restart || !now) continue;
        auto const *word = value.text(), *word_now = now->text();  // which the core writes in its own way
        if (!word != !word_now) continue;                          // "yes" counts as true
        if (word ? ascii_lower(*word) != ascii_lower(*word_now) : value != *now) patch.set(key.name, value);
    }
    if (!has_tun_device(reported)) return patch;
    auto const stack = tun_stack(wanted);
    if (!has_tun_device(wanted))
        patch.set("tun", Mapping{{"enable", false}});
    else if (!stack.empty() && stack != tun_stack(reported))
        patch.set("tun", Mapping{{"enable", true}, {"stack", stack}});
    return patch;
}

}  // namespace tolmo
