/*
 * Sets up a web view for the program's own pages and passes what happens in it to the shell's
 * events. The constructor connects the handlers and adds the scripts before it loads the address,
 * since the scripts run as a document starts. Each committed load replaces `page_`, through which
 * events go out and calls are answered. When the page's process ends, `on_end` counts quick ends,
 * and `revive` loads the page again or reports that it failed.
 */
#include "shell/gtk/page_view.h"

#include <webkit2/webkit2.h>

#include "base/base64.h"
#include "base/secret.h"
#include "shell/gtk/page_script.h"

namespace tolmo {

namespace {
constexpr char view_key[] = "page-view";
constexpr char handler_name[] = "program";

// The context, the content manager and automation can only be set at construction, hence
// g_object_new. The view keeps its own references to the settings and the manager. Its floating
// reference is sunk, so the caller owns one and must release it.
WebKitWebView* new_view(GtkShell& shell) {
    auto* settings = webkit_settings_new();
    // With some drivers for graphics cards, windows stay blank.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    webkit_settings_set_enable_developer_extras(settings, true);
    webkit_settings_set_enable_back_forward_navigation_gestures(settings, false);
    auto* content = webkit_user_content_manager_new();
    auto* view = g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", shell.web_context(), "settings", settings,
                              "user-content-manager", content, "is-controlled-by-automation",
                              shell.settings().automated, nullptr);
    g_object_unref(content);
    g_object_unref(settings);
    return WEBKIT_WEB_VIEW(g_object_ref_sink(view));
}

std::string bytes_of(JSCValue* text) {
    // Read with its size, a text keeps zero characters within it; a C string would end at the
    // first.
    auto* bytes = jsc_value_to_string_as_bytes(text);
    gsize size = 0;
    auto const* data = static_cast<char const*>(g_bytes_get_data(bytes, &size));
    std::string copy(data, size);
    g_bytes_unref(bytes);
    return copy;
}

Payload payload_of(JSCValue* text, bool is_base64) {
    auto data = bytes_of(text);
    if (is_base64) data = from_base64(data).value_or("");
    return {std::move(data), is_base64};
}

// Looks for contrast in the area. Each of a pixel's four bytes has its own least and most over the
// pixels seen so far, and a spread of 24 in one of them is enough: 30 and 53 are too close, 30 and
// 54 are not. An area without pixels shows nothing.
bool shows_anything(cairo_surface_t* picture, PageArea const& area) {
    constexpr int least_difference = 24;  // of 255; the eye hardly tells less
    int const width = cairo_image_surface_get_width(picture),
              height = cairo_image_surface_get_height(picture);
    auto const at = [](double share, int length) {
        // Shares outside 0 to 1 are cut to the picture's edge, so that no pixel beyond it is read.
        // A share of 0.25 of 601 pixels gives 150.
        return static_cast<int>(std::clamp(share, 0.0, 1.0) * length);
    };
    std::array<int, 4> least, most;
    least.fill(255);
    most.fill(0);
    for (int y = at(area.top, height); y < at(area.bottom, height); ++y) {
        auto const* row = cairo_image_surface_get_data(picture) + y * cairo_image_surface_get_stride(picture);
        for (int x = at(area.left, width); x < at(area.right, width); ++x)
            for (int part = 0; part < 4; ++part) {
                int const value = row[4 * x + part];
                least[part] = std::min(least[part], value);
                most[part] = std::max(most[part], value);
                if (most[part] - least[part] >= least_difference) return true;
            }
    }
    return false;
}
}  // namespace

PageView::PageView(GtkShell& shell, WindowSettings const& settings)
    : shell_(shell), label_(settings.label), token_(random_token()), view_(new_view(shell)) {
    g_object_set_data(G_OBJECT(view_), view_key, this);
    set_background(settings.background);
    add_scripts(settings.script);
    follow_page();
    guard_address();
    keep_menu_for_text();
    follow_leaving_pointer();
    flush_drawings();
    // `starts_with` serves as a count of characters to drop, 1 or 0, so "/notes" and "notes" lead
    // to the same address.
    auto address = std::string(own_page) + settings.page.substr(settings.page.starts_with('/'));
    webkit_web_view_load_uri(view_, address.c_str());
}

// Calls still being answered may share the page, so it is told first. A container may hold the
// view beyond our own reference, so the handlers that point to this object are cut and the entry
// for `of` is cleared. Handlers connected without data use nothing of this object and can stay.
PageView::~PageView() {
    if (page_) page_->close();
    g_signal_handlers_disconnect_by_data(view_, this);
    g_signal_handlers_disconnect_by_data(webkit_web_view_get_user_content_manager(view_), this);
    g_object_set_data(G_OBJECT(view_), view_key, nullptr);
    g_object_unref(view_);
}

PageView* PageView::of(WebKitWebView* view) {
    return view ? static_cast<PageView*>(g_object_get_data(G_OBJECT(view), view_key)) : nullptr;
}

void PageView::set_background(Color color) {
    GdkRGBA rgba{color.red / 255.0, color.green / 255.0, color.blue / 255.0, 1};
    webkit_web_view_set_background_color(view_, &rgba);
}

// The picture comes later, on the event loop. `taken` uses the Look, which it frees, and nothing
// of this object, so the answer may come after the PageView has gone.
void PageView::look_at(PageArea area, std::function<void(bool)> answer) {
    struct Look {
        PageArea area;
        std::function<void(bool)> answer;
    };
    auto taken = [](GObject* view, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Look> const look(static_cast<Look*>(data));
        auto* picture = webkit_web_view_get_snapshot_finish(WEBKIT_WEB_VIEW(view), result, nullptr);
        // Without a picture, nothing can be said against the page.
        look->answer(!picture || shows_anything(picture, look->area));
        if (picture) cairo_surface_destroy(picture);
    };
    webkit_web_view_get_snapshot(view_, WEBKIT_SNAPSHOT_REGION_VISIBLE, WEBKIT_SNAPSHOT_OPTIONS_NONE, nullptr,
                                 taken, new Look{area, std::move(answer)});
}

void PageView::emit(std::string_view event, std::string_view json, CallInProgress::Origin const& origin) {
    if (page_) page_->emit(event, json, origin);
}

std::optional<PageFile> PageView::take_large_answer(std::string_view path) {
    return page_ ? page_->take_large_answer(path) : std::nullopt;
}

void PageView::add_scripts(std::string const& script) {
    auto* content = webkit_web_view_get_user_content_manager(view_);
    webkit_user_content_manager_register_script_message_handler_with_reply(content, handler_name, nullptr);
    auto received = [](WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                       PageView* self) -> gboolean {
        self->receive(message, reply);
        return true;
    };
    g_signal_connect(content, "script-message-with-reply-received::program", G_CALLBACK(+received), this);

    std::string bridge = page_script;
    bridge.replace(bridge.find("TOKEN"), 5, token_);
    auto const ours = fmt::format("{}*", own_page);
    char const* const only_ours[] = {ours.c_str(), nullptr};
    // The bridge goes in first, so that the window's script can use what it defines. Both run only
    // in the top frame of own pages, which keeps the token out of other frames.
    for (auto const& source : {bridge, script}) {
        auto* added = webkit_user_script_new(source.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                             WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, only_ours, nullptr);
        webkit_user_content_manager_add_script(content, added);
        webkit_user_script_unref(added);
    }
}

void PageView::follow_page() {
    auto changed = [](WebKitWebView*, WebKitLoadEvent event, PageView* self) {
        // The commit comes before the finish, so calls made while the page still loads already
        // find their LivePage. A reload commits too, and thereby closes the old one.
        if (event == WEBKIT_LOAD_COMMITTED) self->begin_page();
        if (event != WEBKIT_LOAD_FINISHED) return;
        self->loaded_ = Clock::now();
        self->shell_.tell([&](ShellEvents& events) {
            if (auto* window = self->shell_.window(self->label_)) events.on_page_loaded(*window);
        });
    };
    auto died = [](WebKitWebView*, WebKitWebProcessTerminationReason, PageView* self) { self->on_end(); };
    g_signal_connect(view_, "load-changed", G_CALLBACK(+changed), this);
    g_signal_connect(view_, "web-process-terminated", G_CALLBACK(+died), this);
}

// The page's state is in the program, so a reload loses nothing. A hidden window's page is loaded again only when the
// window is shown, since a loaded page shows its window.
void PageView::on_end() {
    constexpr auto quick = std::chrono::seconds(3);
    died_ = true;
    // An end before the page has loaded, or within 3 seconds after, is quick: one after 2 seconds
    // adds to the count, one after 5 sets it back to 0.
    quick_ends_ = !loaded_ || Clock::now() - *loaded_ < quick ? quick_ends_ + 1 : 0;
    // A page that hasn't finished loading is revived even while hidden, since its window may be
    // waiting for it.
    if (!loaded_ || gtk_widget_get_mapped(GTK_WIDGET(view_))) revive();
}

void PageView::revive() {
    constexpr int most_quick_ends = 3;
    if (!died_) return;
    // The first and second quick end in a row load the page again, the third reports a failure.
    // `died_` stays true then, so the next time the window is shown this is tried anew, with the
    // count at 0.
    if (quick_ends_ == most_quick_ends || shell_.is_outdated()) {
        quick_ends_ = 0;
        return shell_.tell([&](ShellEvents& events) {
            if (auto* window = shell_.window(label_)) events.on_page_failed(*window);
        });
    }
    died_ = false;
    loaded_.reset();
    // A page that has been shown is reloaded: given just its address, WebKit may draw nothing. Any other can't be reloaded.
    if (webkit_back_forward_list_get_current_item(webkit_web_view_get_back_forward_list(view_)))
        return webkit_web_view_reload(view_);
    std::string const address = webkit_web_view_get_uri(view_);
    webkit_web_view_load_uri(view_, address.c_str());
}

// Only our own pages are shown here. A link to anywhere else opens in the desktop's browser, if a
// user clicked it.
void PageView::guard_address() {
    auto decide = [](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                     PageView* self) -> gboolean {
        // A response is another type of decision, so it must leave before the cast below. False
        // hands it to WebKit's own handling.
        if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;
        auto* action = webkit_navigation_policy_decision_get_navigation_action(
            WEBKIT_NAVIGATION_POLICY_DECISION(decision));
        std::string address = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
        bool new_window = type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION;
        bool ours = is_own_page(address) || address == "about:srcdoc";  // a frame written by our own page
        if (ours && !new_window) return false;
        webkit_policy_decision_ignore(decision);
        bool outside = address.starts_with("https://") || address.starts_with("http://");
        // A clicked https link opens in the browser. The same address reached by a script without
        // a click is dropped, and so is a mailto link in either case.
        if (outside && webkit_navigation_action_is_user_gesture(action))
            (void)self->shell_.desktop().open(address);
        return true;
    };
    g_signal_connect(view_, "decide-policy", G_CALLBACK(+decide), this);
}

// A browser's menu makes no sense here, except where there is text to cut, copy and paste.
void PageView::keep_menu_for_text() {
    auto opens = [](WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* place,
                    void*) -> gboolean {
        return !webkit_hit_test_result_context_is_editable(place) &&
               !webkit_hit_test_result_context_is_selection(place);
    };
    g_signal_connect(view_, "context-menu", G_CALLBACK(+opens), nullptr);
}

// On Wayland, the pointer leaves an X11 window from where it was last seen there, and WebKit would take it to be there still.
void PageView::follow_leaving_pointer() {
    auto leaves = [](GtkWidget*, GdkEventCrossing* event, void*) -> gboolean {
        constexpr auto pressed = GDK_BUTTON1_MASK | GDK_BUTTON2_MASK | GDK_BUTTON3_MASK;
        // The point (-1, -1) lies outside the view. With a button held, a drag may go on past the
        // edge, and a crossing caused by a grab is no real move, so both keep their place.
        // WebKit's own handler runs after this one and sees the changed event.
        if (event->mode == GDK_CROSSING_NORMAL && !(event->state & pressed)) event->x = event->y = -1;
        return false;
    };
    g_signal_connect(view_, "leave-notify-event", G_CALLBACK(+leaves), nullptr);
}

// The input method XIM makes GTK give the view an X11 window of its own. GTK draws directly on such a window and never
// flushes it, so a page that is drawn without OpenGL would stay in cairo's buffer.
void PageView::flush_drawings() {
    auto drawn = [](GtkWidget* view, cairo_t* picture, void*) -> gboolean {
        if (gdk_window_has_native(gtk_widget_get_window(view)))
            cairo_surface_flush(cairo_get_target(picture));
        return false;
    };
    // Connected to run after the view's own drawing; before it, there would be nothing to flush
    // yet.
    g_signal_connect_after(view_, "draw", G_CALLBACK(+drawn), nullptr);
}

void PageView::begin_page() {
    // Unfinished calls may still share the old page, so dropping our pointer alone wouldn't tell
    // it that it has gone.
    if (page_) page_->close();
    page_ = std::make_shared<LivePage>(shell_, view_);
}

// [token, command, arguments, whether they are bytes, the call's id]
void PageView::receive(JSCValue* message, WebKitScriptMessageReply* reply) {
    std::array<JSCValue*, 5> parts;
    // Each part is a new reference, released at the end on both paths. A missing one reads as
    // undefined, so a message of another shape fails at the token.
    for (guint i = 0; i < parts.size(); ++i) parts[i] = jsc_value_object_get_property_at_index(message, i);
    auto [token, command, arguments, bytes, id] = parts;
    if (page_ && is_same_secret(bytes_of(token), token_)) {
        PageCall call{.command = bytes_of(command),
                      .arguments = payload_of(arguments, jsc_value_to_boolean(bytes)),
                      .window = label_,
                      .url = webkit_web_view_get_uri(view_),
                      .page = page_,
                      .answer = page_->answer_to(reply),
                      .id = jsc_value_to_int32(id)};
        shell_.tell([&](ShellEvents& events) { events.on_call(std::move(call)); });
    } else {
        // The bridge takes a rejection that starts with { or / for an answer. This text starts
        // otherwise, so the caller gets it as an error.
        webkit_script_message_reply_return_error_message(reply, "only the program's own page may call");
    }
    for (auto* part : parts) g_object_unref(part);
}

}  // namespace tolmo
