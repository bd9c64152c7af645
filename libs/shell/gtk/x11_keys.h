// Global shortcuts as key grabs on the X server's root window.
#pragma once

#include <map>

#include "shell/desktop.h"
#include "shell/shortcut.h"

namespace tolmo {

class X11Keys final : public GlobalKeys {
public:
    using OnKey = std::function<void(std::string const& shortcut, bool pressed)>;

    // Without X, `add` fails.
    explicit X11Keys(OnKey on_key);
    ~X11Keys() override;

    Result<bool> registered(std::string const& shortcut) override;
    Result<> add(std::string const& shortcut) override;
    Result<> remove(std::string const& shortcut) override;
    Result<> remove_all() override;
    bool work_everywhere() const override;

private:
    struct Filter;
    struct Grab {
        std::string text;
        unsigned keycode;  // 0 while the keyboard's layout lacks the key
        unsigned modifiers;
        bool is_down = false;
        std::uint32_t pressed_at = 0;  // the X server's time in ms, also of a repeated press
    };

    bool on_key_event(unsigned keycode, unsigned modifiers, bool pressed, std::uint32_t time);
    void follow_new_layout();

    OnKey const on_key_;
    std::map<Shortcut, Grab> grabs_;
};

}  // namespace tolmo
