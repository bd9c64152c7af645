// brask-tolmo-gio does what the program needs of `gsettings` and `gio`, see gio_tool.h. Arguments and output are the same.
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include <gio/gdesktopappinfo.h>
#include <gio/gio.h>

namespace {

int fail(char const* why) {
    std::fprintf(stderr, "%s\n", why);
    return 1;
}

GSettingsSchema* find_schema(char const* name) {
    auto* source = g_settings_schema_source_get_default();
    return source ? g_settings_schema_source_lookup(source, name, true) : nullptr;
}

void list_recursively(GSettings* settings) {
    GSettingsSchema* schema = nullptr;
    g_object_get(settings, "settings-schema", &schema, nullptr);
    for (auto** key = g_settings_schema_list_keys(schema); *key; ++key) {
        auto* value = g_variant_print(g_settings_get_value(settings, *key), true);
        std::printf("%s %s %s\n", g_settings_schema_get_id(schema), *key, value);
    }
    for (auto** child = g_settings_list_children(settings); *child; ++child)
        list_recursively(g_settings_get_child(settings, *child));
}

int set(GSettings* settings, GSettingsSchema* schema, char const* key, char const* text) {
    if (!g_settings_schema_has_key(schema, key)) return fail("No such key");
    auto const* type = g_settings_schema_key_get_value_type(g_settings_schema_get_key(schema, key));
    GError* error = nullptr;
    auto* value = g_variant_parse(type, text, nullptr, nullptr, &error);
    if (!value) return fail(error->message);
    if (!g_settings_set_value(settings, key, value)) return fail("The key is not writable");
    g_settings_sync();
    return 0;
}

int make_default(char const* type, char const* entry) {
    auto* program = g_desktop_app_info_new(entry);
    if (!program) return fail("No such desktop entry");
    GError* error = nullptr;
    if (!g_app_info_set_as_default_for_type(G_APP_INFO(program), type, &error)) return fail(error->message);
    // Browsers in a sandbox are offered only what is recommended, and every second call above takes that away.
    return g_app_info_add_supports_type(G_APP_INFO(program), type, &error) ? 0 : fail(error->message);
}

}  // namespace

// Nothing is freed, since the process ends.
int main(int count, char** arguments) {
    unsetenv("GIO_MODULE_DIR");  // can lead to another installation's modules, without dconf
    std::string_view const command = count > 2 ? arguments[1] : "";
    if (command == "mime" && count == 4) return make_default(arguments[2], arguments[3]);
    if (command != "list-recursively" && !(command == "set" && count == 5)) return fail("Unknown command");
    auto* schema = find_schema(arguments[2]);
    if (!schema) return fail("No such schema");
    auto* settings = g_settings_new_full(schema, nullptr, nullptr);
    if (command == "set") return set(settings, schema, arguments[3], arguments[4]);
    list_recursively(settings);
    return 0;
}
