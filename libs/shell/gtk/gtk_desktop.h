// The desktop around the windows of GTK: its theme, its clipboard, and what opens files and addresses.
#pragma once

#include "shell/desktop.h"
#include "shell/window.h"

struct _GSettings;

namespace tolmo {

class GtkDesktop final : public Desktop {
public:
    GtkDesktop();
    ~GtkDesktop() override;

    bool is_light() const override;
    Result<> copy(std::string text) override;
    Result<> open(std::string const& what) override;

    // Paints windows, and what pages are told of the desktop, in this theme from now on.
    void use_theme(Theme theme);

private:
    void paint();

    _GSettings* const interface_;  // the desktop's choices; nothing where it has none
    Theme theme_ = Theme::System;
};

}  // namespace tolmo
