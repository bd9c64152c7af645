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

    // Returns a PATH whose "gsettings" first runs the shell commands last given to `break_gsettings`.
    std::string path_with_breakable_gsettings() const {
        auto tool = home_ / "bin/gsettings";
        create_directories(tool.parent_path());
        std::ofstream(tool) << fmt::format(
            "#!/bin/sh\n[ -f '{0}' ] && . '{0}'\nPATH=${{PATH#*:}}\nexec gsettings \"$@\"\n",
            fault().string());
        permissions(tool, std::filesystem::perms::owner_all);
        return fmt::format("{}:{}", tool.parent_path().string(), getenv("PATH"));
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
