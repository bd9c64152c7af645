// The schema "org.gnome.system.proxy". A key's name is "SCHEMA KEY"; values are GVariant text.
#include <charconv>
#include <sstream>

#include <fmt/ranges.h>

#include "base/number.h"
#include "platform/gio_tool.h"
#include "sysrelay/bypass.h"
#include "sysrelay/proxy_store.h"

namespace tolmo {

namespace {

constexpr std::string_view schema = "org.gnome.system.proxy";

std::string key(std::string_view name) { return fmt::format("{} {}", schema, name); }
std::string key(std::string_view protocol, std::string_view name) {
    return fmt::format("{}.{} {}", schema, protocol, name);
}

std::string variant_text(std::string_view text) {
    std::string quoted = "'";
    for (char c : text) {
        if (c == '\\' || c == '\'') quoted += '\\';
        if (static_cast<unsigned char>(c) < 0x20)
            quoted += fmt::format("\\u{:04x}", static_cast<int>(c));
        else
            quoted += c;
    }
    return quoted + "'";
}

std::string variant_list(std::vector<std::string> texts) {
    for (auto& text : texts) text = variant_text(text);
    return fmt::format("[{}]", fmt::join(texts, ", "));
}

void append_utf8(std::string& text, char32_t code) {
    int const following = code < 0x80 ? 0 : code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    constexpr unsigned first_byte[] = {0, 0xC0, 0xE0, 0xF0};
    text += static_cast<char>(first_byte[following] | (code >> (6 * following)));
    for (int i = following - 1; i >= 0; --i) text += static_cast<char>(0x80 | ((code >> (6 * i)) & 0x3F));
}

char take_char(std::string_view& rest) {
    char c = rest.front();
    rest.remove_prefix(1);
    return c;
}

// `rest` begins after the backslash.
void append_unescaped(std::string& text, std::string_view& rest) {
    constexpr std::string_view letters = "abfnrtv", controls = "\a\b\f\n\r\t\v";
    char c = take_char(rest);
    if (c == 'u' || c == 'U') {
        auto digits = rest.substr(0, c == 'u' ? 4 : 8);
        std::uint32_t code = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
        rest.remove_prefix(digits.size());
        return append_utf8(text, code);
    }
    text += letters.contains(c) ? controls[letters.find(c)] : c;
}

// The strings in a printed value. GLib quotes with " those that contain a '.
std::vector<std::string> texts_in(std::string_view rest) {
    std::vector<std::string> texts;
    while (!rest.empty()) {
        char quote = take_char(rest);
        if (quote != '\'' && quote != '"') continue;
        auto& text = texts.emplace_back();
        for (char c; !rest.empty() && (c = take_char(rest)) != quote;) {
            if (c == '\\' && !rest.empty())
                append_unescaped(text, rest);
            else
                text += c;
        }
    }
    return texts;
}

std::string text_in(std::string_view printed) {
    auto texts = texts_in(printed);
    return texts.empty() ? "" : texts.front();
}

// A printed value in the form in which we write it.
std::string normalized(std::string_view printed) {
    if (printed.ends_with(']')) return variant_list(texts_in(printed));
    if (printed.ends_with('\'') || printed.ends_with('"')) return variant_text(text_in(printed));
    return std::string(printed);
}

class GSettingsStore final : public ProxyStore {
    std::string_view name() const override { return "gsettings"; }
    std::string exceptions_key() const override { return key("ignore-hosts"); }

    std::vector<ProxyKey> keys_of(ProxySetting const& setting) const override {
        if (auto const* pac = std::get_if<Autoproxy>(&setting))
            return {{key("autoconfig-url"), variant_text(pac->url)}, {key("mode"), "'auto'"}};
        auto const* fixed = std::get_if<Sysproxy>(&setting);
        if (!fixed) return {{key("mode"), "'none'"}};

        std::vector<ProxyKey> keys;
        for (auto const* protocol : {"http", "https", "socks"}) {
            keys.push_back({key(protocol, "host"), variant_text(fixed->host)});
            keys.push_back({key(protocol, "port"), std::to_string(fixed->port)});
        }
        keys.push_back({exceptions_key(), variant_list(bypass_entries(fixed->bypass))});
        keys.push_back({key("mode"), "'manual'"});
        return keys;
    }

    DesktopProxy setting_of(StoredKeys keys) const override {
        auto mode = text_in(keys[key("mode")]);
        return {
            .fixed = {.host = text_in(keys[key("http", "host")]),
                      .bypass = fmt::to_string(fmt::join(texts_in(keys[exceptions_key()]), ";")),
                      .port = parse_decimal<std::uint16_t>(keys[key("http", "port")]).value_or(0),
                      .enable = mode == "manual"},
            .pac = {.url = mode == "auto" ? text_in(keys[key("autoconfig-url")]) : "",
                    .enable = mode == "auto"},
        };
    }

    Result<std::optional<StoredKeys>> read(std::vector<ProxyKey> const&, Wait const& wait) const override {
        auto listed = run_tool(TRY(gio_tool()), {"list-recursively", std::string(schema)}, wait);
        if (!listed) {
            auto const& said = listed.failure().message();
            if (said.contains("No such schema") || said.contains("No schemas installed")) return std::nullopt;
            return listed.failure();
        }
        if (!*listed) return std::nullopt;

        StoredKeys keys;
        std::istringstream lines(**listed);
        for (std::string line; std::getline(lines, line);)
            if (auto end = line.find(' ', line.find(' ') + 1); end != line.npos)
                keys[line.substr(0, end)] = normalized(line.substr(end + 1));
        return keys;
    }

    Result<> write(ProxyKey const& key, Wait const& wait) const override {
        TRY(run_tool(TRY(gio_tool()), arguments_to_set(key), wait));
        return {};
    }

    // dconf stores a value only with the help of a bus.
    Result<> write_without_session(ProxyKey const& key, Wait const& wait) const override {
        auto arguments = arguments_to_set(key);
        arguments.insert(arguments.begin(), {"--", TRY(gio_tool())});
        TRY(run_tool("dbus-run-session", std::move(arguments), wait));
        return {};
    }

    // The files of dconf and of GLib's keyfile backend, which is used where there is no dconf.
    std::vector<std::filesystem::path> files(std::filesystem::path const& config_root) const override {
        return {config_root / "dconf/user", config_root / "glib-2.0/settings/keyfile"};
    }

    static std::vector<std::string> arguments_to_set(ProxyKey const& key) {
        auto const blank = key.name.find(' ');
        return {"set", key.name.substr(0, blank), key.name.substr(blank + 1), key.value};
    }
};

}  // namespace

ProxyStore const& gsettings_store() {
    static GSettingsStore const store;
    return store;
}

}  // namespace tolmo
