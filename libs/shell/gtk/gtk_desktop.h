// The desktop around the windows of GTK: its theme, clipboard and dialogs, and what opens files and addresses.
#pragma once

#include "shell/desktop.h"

struct _GSettings;

namespace tolmo {

class GtkDesktop final : public Desktop {
public:
    using Notify = std::function<void(std::string title, std::string body)>;
    explicit GtkDesktop(Notify notify);
    ~GtkDesktop() override;

    bool is_light() const override;
    void use_theme(Theme theme) override;
    void notify(std::string title, std::string body) override { notify_(std::move(title), std::move(body)); }
    Result<> copy(std::string text) override;
    void paste(TextPasted pasted) override;
    Result<> open(std::string const& what) override;
    void ask(Dialog dialog, DialogAnswered answered) override;

private:
    void paint();

    Notify const notify_;
    _GSettings* const interface_;  // the desktop's choices; nothing where it has none
    Theme theme_ = Theme::System;
};

}  // namespace tolmo
