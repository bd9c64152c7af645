#include "core/hotkey.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"

namespace tolmo {

namespace {

using ShortcutAndFunction = std::pair<std::string, std::string>;

// Trimmed. Of the entries for one shortcut, however it is spelled, the last one counts.
std::vector<ShortcutAndFunction> effective_entries(std::vector<Text> const& entries) {
    std::vector<ShortcutAndFunction> all;
    for (auto const& entry : entries) {
        auto const setting = split_hotkey_setting(entry);
        if (!setting) continue;
        if (auto const shortcut = parse_shortcut(setting->shortcut))
            std::erase_if(all, [&](ShortcutAndFunction const& earlier) {
                return parse_shortcut(earlier.first).value_or({}) == *shortcut;
            });
        all.emplace_back(trimmed(setting->shortcut), trimmed(setting->function));
    }
    return all;
}

// A registered key reaches no other program.
bool is_needed_for_typing(Shortcut const& keys) {
    bool const is_function_key = keys.key.starts_with('F');  // "F9"; the letter is "f"
    return !(keys.control || keys.alt || keys.super || is_function_key);
}

}  // namespace

bool Hotkey::keys_are_wanted() const {
    return !suspended_ && (focused_ || needs_.config.settings.latest()->enable_global_hotkey != false);
}

void Hotkey::setup() {
    (void)needs_.shell.ask([&] {
        if (keys_are_wanted()) return init();
        log_debug(LogCategory::Hotkey, "skip register all hotkeys");
        unregister_all();
    });
}

void Hotkey::set_suspended(bool suspended) {
    (void)needs_.shell.ask([&] {
        if (std::exchange(suspended_, suspended) != suspended) setup();
    });
}

void Hotkey::on_focus(bool gained) {
    focused_ = gained;
    if (!gained) set_suspended(false);
    if (needs_.config.settings.latest()->enable_global_hotkey != false) return;
    keys_are_wanted() ? init() : unregister_all();
}

void Hotkey::init() {
    auto const settings = needs_.config.settings.latest();
    log_debug(LogCategory::Hotkey, "Initializing global hotkeys: {}",
              value_of<&ITolmo::enable_global_hotkey>(*settings));
    if (!settings->hotkeys) return log_debug(LogCategory::Hotkey, "No hotkeys configured");
    log_debug(LogCategory::Hotkey, "Has {} hotkeys need to register", settings->hotkeys->size());
    for (auto const& entry : *settings->hotkeys) {
        auto const setting = split_hotkey_setting(entry);
        if (!setting) {
            log_error(LogCategory::Hotkey, "Invalid hotkey configuration: `{}`:`{}`", "None", entry);
            continue;
        }
        auto const [function, shortcut] = *setting;
        log_debug(LogCategory::Hotkey, "Registering hotkey: {} -> {}", shortcut, function);
        if (auto registered = register_hotkey(std::string(shortcut), function))
            log_debug(LogCategory::Hotkey, "Successfully registered hotkey {} -> {}", shortcut, function);
        else
            log_error(LogCategory::Hotkey, "Failed to register hotkey {} -> {}: {}", shortcut, function,
                      registered.failure().full());
    }
    current_ = *settings->hotkeys;
}

Result<> Hotkey::update(std::vector<Text> const& entries) {
    return needs_.shell.ask([&] {
        auto const before = bindings_;
        auto applied = apply_difference(entries);
        if (applied) {
            current_ = entries;
        } else if (needs_.config.settings.data()->hotkeys == entries) {
            // A restored backup's list is committed already, so it can't be refused. As at a start, the
            // entries that can be registered work and the others are logged.
            unregister_all();
            init();
            applied = {};
        } else {
            restore(before);
        }
        if (!keys_are_wanted()) unregister_all();  // they were registered only to see that they can be
        return applied;
    });
}

Result<> Hotkey::apply_difference(std::vector<Text> const& entries) {
    auto const before = effective_entries(current_), after = effective_entries(entries);
    for (auto const& entry : before)
        if (std::ranges::count(after, entry) == 0) (void)unregister(entry.first);
    for (auto const& entry : after)
        if (std::ranges::count(before, entry) == 0) TRY(register_hotkey(entry.first, entry.second));
    return {};
}

void Hotkey::restore(Bindings const& before) {
    unregister_all();
    for (auto const& [shortcut, binding] : before)
        if (auto restored = register_system_hotkey(binding.text, binding.function); !restored)
            log_failure(LogCategory::Hotkey, restored.failure());
}

Result<> Hotkey::register_hotkey(std::string const& shortcut, std::string_view function) {
    auto const wanted = TRY(parse_hotkey_function(function));
    if (is_needed_for_typing(TRY(parse_shortcut(shortcut))))
        return fail("\"{}\" needs Ctrl, Alt or Super, since only function keys work without", shortcut);
    return register_system_hotkey(shortcut, wanted);
}

Result<> Hotkey::register_system_hotkey(std::string const& shortcut, HotkeyFunction function) {
    log_debug(LogCategory::Hotkey, "Attempting to register hotkey: {} for function: {}", shortcut,
              text_of(function));
    auto& keys = needs_.shell.keys();
    if (TRY(keys.registered(shortcut))) {
        log_debug(LogCategory::Hotkey, "Hotkey {} was already registered, unregistering first", shortcut);
        TRY(unregister(shortcut));
    }
    TRY(keys.add(shortcut));
    bindings_[TRY(parse_shortcut(shortcut))] = {shortcut, function};
    log_debug(LogCategory::Hotkey, "Successfully registered hotkey {} for {}", shortcut, text_of(function));
    return {};
}

Result<> Hotkey::unregister(std::string const& shortcut) {
    TRY(needs_.shell.keys().remove(shortcut));
    bindings_.erase(TRY(parse_shortcut(shortcut)));
    log_debug(LogCategory::Hotkey, "Unregister hotkey {}", shortcut);
    return {};
}

void Hotkey::unregister_all() {
    (void)needs_.shell.keys().remove_all();
    bindings_.clear();
}

void Hotkey::on_shortcut(std::string const& shortcut, bool pressed) {
    auto const found = bindings_.find(parse_shortcut(shortcut).value_or({}));
    if (found == bindings_.end()) return;
    auto& [key, binding] = *found;
    bool const was_pressed = std::exchange(binding.pressed, pressed);
    if (!pressed) return;
    if (was_pressed) return log_debug(LogCategory::Hotkey, "Ignoring repeated hotkey press: {}", shortcut);
    log_debug(LogCategory::Hotkey, "Hotkey pressed: {}", shortcut);
    if (may_act(key, binding.function)) needs_.execute(binding.function);
}

bool Hotkey::may_act(Shortcut const& shortcut, HotkeyFunction function) const {
    auto const* window = needs_.shell.window(main_window);
    bool const focused = window && window->focused();
    // Ctrl+Q in another program is meant for that program.
    if (function == HotkeyFunction::Quit && shortcut.key == "q") {
        if (focused) log_debug(LogCategory::Hotkey, "Executing quit function");
        return focused;
    }
    log_debug(LogCategory::Hotkey, "Executing function directly");
    return needs_.config.settings.data()->enable_global_hotkey != false || (focused && window->visible());
}

}  // namespace tolmo
