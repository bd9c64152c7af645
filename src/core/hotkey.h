// The keyboard shortcuts of the setting `hotkeys`: keeps them registered, and decides whether a press acts.
//
//     hotkey.setup();                        // at the start
//     TRY(hotkey.update(*patch.hotkeys));    // all of the change, or none of it
//
// With `enable_global_hotkey` false they are registered only while the main window has the focus. All state
// belongs to the event loop's thread, so registrations and changes of the focus happen one after the other.
#pragma once

#include <map>

#include "core/hotkey_setting.h"
#include "shell/shell.h"
#include "shell/shortcut.h"

namespace tolmo {

class Config;

class Hotkey {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        std::function<void(HotkeyFunction)> execute;  // on the event loop's thread, so it must not wait
    };
    explicit Hotkey(Needs needs) : needs_(std::move(needs)) {}

    // These three from any thread.

    // Registers what the latest settings list, or unregisters it if the keys are not to work now. An entry
    // that fails is logged.
    void setup();
    // Touches only the entries that changed. After a failure the old keys work as before.
    // Never refuses the list of the committed settings: of that, the usable entries are registered.
    Result<> update(std::vector<Text> const& entries);
    // Releases the keys while the page records a combination, which a registered key would never reach. The
    // suspension also ends when the window loses the focus or the page loads anew.
    void set_suspended(bool suspended);

    // Events of the shell.
    void on_focus(bool gained);
    void on_shortcut(std::string const& shortcut, bool pressed);

private:
    struct ShortcutBinding {
        std::string text;  // as registered
        HotkeyFunction function;
        bool pressed = false;  // until the release; a held key repeats its press
    };
    using Bindings = std::map<Shortcut, ShortcutBinding>;

    bool keys_are_wanted() const;
    void init();
    Result<> apply_difference(std::vector<Text> const& entries);
    void restore(Bindings const& before);
    Result<> register_hotkey(std::string const& shortcut, std::string_view function);
    Result<> register_system_hotkey(std::string const& shortcut, HotkeyFunction function);
    Result<> unregister(std::string const& shortcut);
    void unregister_all();
    bool may_act(Shortcut const& shortcut, HotkeyFunction function) const;

    Needs const needs_;
    std::vector<Text> current_;  // the entries applied last, also those that failed
    Bindings bindings_;
    bool focused_ = false;
    bool suspended_ = false;
};

}  // namespace tolmo
