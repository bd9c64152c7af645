// The inside of a window: the view that shows a page of ours, and nothing else.
#pragma once

#include "shell/gtk/live_page.h"

namespace tolmo {

class PageView {
public:
    PageView(GtkShell& shell, WindowSettings const& settings);
    ~PageView();
    PageView(PageView const&) = delete;
    PageView& operator=(PageView const&) = delete;

    // Nothing for a view that isn't ours.
    static PageView* of(_WebKitWebView* view);

    _WebKitWebView* widget() const { return view_; }
    void emit(std::string_view event, std::string_view json, CallInProgress::Origin const& origin);
    std::optional<PageFile> take_large_answer(std::string_view path);
    void set_background(Color color);
    void look_at(PageArea area, std::function<void(bool)> answer);  // see Window
    // Starts the page anew if its process has ended.
    void revive();

private:
    void add_scripts(std::string const& script);
    void follow_page();
    void on_end();
    void guard_address();
    void keep_menu_for_text();
    void follow_leaving_pointer();
    void flush_drawings();
    void begin_page();
    void receive(_JSCValue* message, _WebKitScriptMessageReply* reply);

    GtkShell& shell_;
    std::string const label_;
    std::string const token_;  // see page_script.h
    _WebKitWebView* view_;
    std::shared_ptr<LivePage> page_;

    // The page's process.
    bool died_ = false;
    std::optional<Instant> loaded_;  // since when it shows the page; none while that loads
    int quick_ends_ = 0;             // in a row
};

}  // namespace tolmo
