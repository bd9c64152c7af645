/*
 * Sets up the WebKit context for a shell's pages and answers requests for the program's own scheme
 * from memory. Once the scheme is registered, WebKit calls `serve()`, which looks for a file and
 * passes it to `answer()`, or ends the request with an error. The shell is handed to the callbacks
 * as a bare pointer, so it must outlive their use.
 */
#include "shell/gtk/web_context.h"

#include <webkit2/webkit2.h>

#include "shell/gtk/page_view.h"

namespace tolmo {

namespace {
void answer(WebKitURISchemeRequest* request, PageFile file) {
    // The text moves to the heap before its address is taken, as moving a short string would
    // change that address. The bytes own it from then on and delete it once WebKit has let go of
    // the stream.
    auto* content = new std::string(std::move(file.content));
    auto* bytes = g_bytes_new_with_free_func(
        content->data(), content->size(), [](gpointer text) { delete static_cast<std::string*>(text); },
        content);
    auto* stream = g_memory_input_stream_new_from_bytes(bytes);
    webkit_uri_scheme_request_finish(request, stream, static_cast<gint64>(g_bytes_get_size(bytes)),
                                     file.type.c_str());
    g_object_unref(stream);
    g_bytes_unref(bytes);
}

void serve(WebKitURISchemeRequest* request, gpointer shell) {
    std::string_view path = webkit_uri_scheme_request_get_path(request);
    std::optional<PageFile> file;
    if (is_own_page(webkit_uri_scheme_request_get_uri(request))) {
        auto* view = PageView::of(webkit_uri_scheme_request_get_web_view(request));
        // A waiting answer of the view goes before a file of the same path. Without a view only
        // the files are asked.
        if (view) file = view->take_large_answer(path);
        if (!file) file = static_cast<GtkShell*>(shell)->settings().files(path);
    }
    if (file) return answer(request, *std::move(file));
    // A foreign address and an unknown path end alike. Either way the request must be finished, or
    // the page would wait on.
    auto* error = g_error_new(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "there is no such page");
    webkit_uri_scheme_request_finish_error(request, error);
    g_error_free(error);
}

// The session asks for a view to drive: it gets the one that is there.
void allow_automation(WebKitWebContext* context, GtkShell& shell) {
    webkit_web_context_set_automation_allowed(context, true);
    auto started = [](WebKitWebContext*, WebKitAutomationSession* session, GtkShell* shell) {
        auto view = [](WebKitAutomationSession*, GtkShell* shell) { return shell->any_view(); };
        g_signal_connect(session, "create-web-view", G_CALLBACK(+view), shell);
    };
    g_signal_connect(context, "automation-started", G_CALLBACK(+started), &shell);
}
}  // namespace

WebKitWebContext* new_web_context(GtkShell& shell) {
    auto const& settings = shell.settings();
    auto* storage =
        webkit_website_data_manager_new("base-data-directory", settings.page_data.c_str(),
                                        "base-cache-directory", settings.page_cache.c_str(), nullptr);
    auto* context = webkit_web_context_new_with_website_data_manager(storage);
    g_object_unref(storage);
    // This model turns WebKit's caches off.
    webkit_web_context_set_cache_model(context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);

    // Without them the page would follow the process's locale, and "C" breaks its formats.
    std::vector<char const*> languages;
    for (auto const& language : settings.languages) languages.push_back(language.c_str());
    // WebKit expects a list that ends in null. The pointers borrow from the settings, which
    // outlast the call.
    languages.push_back(nullptr);
    webkit_web_context_set_preferred_languages(context, languages.data());

    std::string scheme(own_page.substr(0, own_page.find(':')));
    auto* security = webkit_web_context_get_security_manager(context);
    // Pages of the scheme then count as secure, as those from https do, and the next call admits
    // cross-origin requests to it under the CORS rules.
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme.c_str());
    webkit_web_context_register_uri_scheme(context, scheme.c_str(), serve, &shell, nullptr);

    if (settings.automated) allow_automation(context, shell);
    return context;
}

}  // namespace tolmo
