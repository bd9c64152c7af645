// The proxy setting of a desktop that lives in a test's home, seen through the desktop's own tools:
//
//     TestDesktop desktop(home);
//     desktop.set("mode", "'none'");
//     EXPECT_EQ(desktop.get("http port"), "7897");
//     EXPECT_EQ(desktop.kde("ProxyType"), "1");
#pragma once

#include <fstream>

#include "base/white_space.h"
#include "platform/child.h"

namespace tolmo {

class TestDesktop {
public:
    explicit TestDesktop(std::filesystem::path home) : home_(std::move(home)) {}

    // `key` is one of "org.gnome.system.proxy", or "PROTOCOL KEY". Values are GVariant text.
    std::string get(std::string_view key) const { return gsettings("get", key, {}); }
    void set(std::string_view key, std::string value) const { gsettings("set", key, {std::move(value)}); }
    std::string kde(std::string key) const {
        return run("kreadconfig5", {"--file", "kioslaverc", "--group", "Proxy Settings", "--key", key});
    }

    // Returns a tool for BRASK_TOLMO_GIO that works on settings only after the shell commands last given to
    // `break_gsettings`.
    std::string breakable_gio_tool() const {
        auto const tool = home_ / "bin/brask-tolmo-gio", working = home_ / "bin/working";
        create_directories(tool.parent_path());
        copy_file(sibling_program("brask-tolmo-gio").take(), working,
                  std::filesystem::copy_options::skip_existing);
        std::ofstream(tool) << fmt::format(
            "#!/bin/sh\n[ \"$1\" = mime ] || [ ! -f '{0}' ] || . '{0}'\nexec '{1}' \"$@\"\n",
            fault().string(), working.string());
        permissions(tool, std::filesystem::perms(0755));
        return tool;
    }
    void break_gsettings(std::string_view commands) const { std::ofstream(fault()) << commands << '\n'; }

    // Runs a tool in this desktop's environment and returns its output.
    std::string run(std::string_view tool, std::vector<std::string> arguments) const {
        auto ran = run_program({.path = tool,
                                .arguments = std::move(arguments),
                                .environment = {{"HOME", home_},
                                                {"PATH", "/usr/bin:/bin"},
                                                {"GSETTINGS_BACKEND", "keyfile"},
                                                {"LC_ALL", "C.UTF-8"}},
                                .knows_our_environment = false},
                               Wait(std::chrono::minutes(5)));
        if (!ran || ran->code != 0)
            throw std::runtime_error(fmt::format("{}: {}", tool, ran ? ran->err : ran.failure().full()));
        return std::string(trimmed(ran->out));
    }

private:
    std::filesystem::path fault() const { return home_ / "bin/fault"; }

    std::string gsettings(std::string verb, std::string_view key, std::vector<std::string> arguments) const {
        std::string schema = "org.gnome.system.proxy";
        if (auto blank = key.find(' '); blank != key.npos) {
            schema += fmt::format(".{}", key.substr(0, blank));
            key.remove_prefix(blank + 1);
        }
        arguments.insert(arguments.begin(), {std::move(verb), schema, std::string(key)});
        return run("/usr/bin/gsettings", std::move(arguments));
    }

    std::filesystem::path const home_;
};

}  // namespace tolmo
