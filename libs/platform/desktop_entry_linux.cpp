#include "platform/desktop_entry.h"

#include <unistd.h>

#include "base/files.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "platform/folders.h"
#include "platform/gio_tool.h"

namespace tolmo {

extern std::string_view const brask_tolmo_desktop;  // the part of an entry that is always the same

namespace {

using std::filesystem::path;

std::string entry_name() { return fmt::format("{}.desktop", app_name); }

Result<path> autostart_entry() { return TRY(config_root()) / "autostart" / entry_name(); }

// A path as the value of a key that holds a plain text.
std::string text_value(path const& file) {
    std::string value;
    for (char c : file.native()) {
        if (c == '\\')
            value += R"(\\)";
        else if (c == '\n')
            value += R"(\n)";
        else if (c == '\r')
            value += R"(\r)";
        else
            value += c;
    }
    return value;
}

// With this key, the desktop hides an entry whose program has gone. Xfce reads the path as a shell would, others as it is.
// Where that differs, Xfce would always hide the entry, so it goes without.
std::string try_exec(path const& program) {
    bool const is_read_alike = program.native().find_first_of(" \t\r\n\"'\\") == std::string::npos;
    return is_read_alike ? fmt::format("TryExec={}\n", program.native()) : "";
}

Result<> write_entry(path const& file) {
    auto const program = TRY(own_program().context("failed to get the app executable path"));
    auto const icon = TRY(program_icon());
    auto const entry = fmt::format("{}Exec={} %u\n{}Icon={}\n", brask_tolmo_desktop, TRY(exec_value(program)),
                                   try_exec(program), text_value(icon));
    // The desktop rebuilds its menus after every change in these folders.
    if (auto old = read_bytes(file); old && *old == entry) return {};
    if (is_missing(file.parent_path())) TRY(make_private_folder(file.parent_path()));
    return save_file_atomically(file, entry);
}

}  // namespace

Result<path> program_icon() { return TRY(resource_root()) / "icons" / "128x128@2x.png"; }

// Two levels of escaping: an argument, inside a string value of the file. Where xdg-open doesn't know the desktop, it
// can't run a quoted one, so only a path that needs quotes has them.
Result<std::string> exec_value(path const& program) {
    if (find_invalid_utf8(program.native()))
        return fail("the path \"{}\" is not valid UTF-8", shown(program));
    std::string value;
    for (char c : program.native()) {
        switch (c) {
            case '"':
            case '`':
            case '$':
                value.append(R"(\\)").push_back(c);
                break;
            case '\\':
                value += R"(\\\\)";
                break;
            case '%':
                value += "%%";
                break;
            case '\n':
                value += R"(\n)";
                break;
            case '\r':
                value += R"(\r)";
                break;
            default:
                value += c;
        }
    }
    auto const& text = program.native();
    bool const is_plain =
        text.find_first_of("\"'\\><~|&;$*?#()`") == text.npos && find_white_space(text) == text.size();
    return is_plain ? value : fmt::format("\"{}\"", value);
}

Result<> add_autostart_entry() { return write_entry(TRY(autostart_entry())); }

Result<bool> remove_autostart_entry() {
    auto entry = TRY(autostart_entry());
    if (unlink(entry.c_str()) == 0) return true;
    if (errno == ENOENT || errno == ENOTDIR) return false;
    return SystemError();
}

AutostartedProgram autostarted_program() {
    using enum AutostartedProgram;
    auto const file = autostart_entry();
    auto const entry = "\n" + (file ? read_bytes(*file).value_or("") : "");
    bool const is_off =
        entry.contains("\nHidden=true\n") || entry.contains("\nX-GNOME-Autostart-enabled=false\n");
    if (is_off || !entry.contains("\nExec=")) return None;
    auto const program = own_program();
    auto const ours = program ? exec_value(*program) : program.failure();
    for (auto const* quote : {"", "\""})  // earlier versions quoted every path
        if (ours && entry.contains(fmt::format("\nExec={0}{1}{0} ", quote, *ours))) return This;
    return Other;
}

Result<> add_menu_entry() { return write_entry(TRY(data_root()) / "applications" / entry_name()); }

Result<> register_url_scheme(std::string_view scheme, Wait const& wait) {
    auto const type = fmt::format("x-scheme-handler/{}", scheme);
    auto const set = TRY(run_program({.path = TRY(gio_tool()),
                                      .arguments = {"mime", type, entry_name()},
                                      .environment = {{"LD_LIBRARY_PATH", ""}}},
                                     wait));
    if (set.code == 0) return {};
    return fail("failed to register the handler of {}: {}", type, trimmed(repair_utf8(set.err)));
}

}  // namespace tolmo
