#include "tests/agreement.h"

#include <gtest/gtest.h>

#include "data/json.h"
#include "tests/support/eventually.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

std::string desktop_proxy(TestDesktop const& desktop) {
    auto const mode = desktop.get("mode");
    return mode == "'manual'" ? fmt::format("{} {}", mode, desktop.get("http port")) : mode;
}

// Neither the language nor a picture of the user's own matters.
Mapping shown_by(Value const& tray) {
    auto const icon = std::filesystem::path(tray["icon"].text()->str()).filename().native();
    std::istringstream tooltip(tray["tooltip"].text()->str());
    std::string version, proxy, tun;
    for (auto* line : {&version, &proxy, &tun}) std::getline(tooltip, *line);
    return {{"icon", icon.substr(0, icon.find_first_of(".-"))},
            {"proxy", proxy.ends_with(": on")},
            {"tun", tun.ends_with(": on")}};
}

struct Picture {
    Mapping expected, found;
};

Picture compare(DrivenProgram& program) {
    auto const core = program.ask({{"cmd", "plugin:mihomo|get_base_config"}})["ok"];  // null without a core
    auto const settings = program.call("get_tolmo_config");
    auto const state = program.call("get_runtime_state");

    auto const port = core["mixedPort"].integer<int>().value_or(0);
    bool const proxy = port && settings["enable_system_proxy"] == Value(true);
    bool const tun = core["tun"]["enable"] == Value(true);
    auto const* const icon = tun ? "tun" : proxy ? "sysproxy" : "common";
    auto const wanted = !proxy                                         ? "'none'"
                        : settings["proxy_auto_config"] == Value(true) ? "'auto'"
                                                                       : fmt::format("'manual' {}", port);
    Picture picture{.expected = {{"desktop", wanted},
                                 {"systemProxyActive", proxy},
                                 {"tunActive", tun},
                                 {"tray", Mapping{{"icon", icon}, {"proxy", proxy}, {"tun", tun}}}},
                    .found = {{"desktop", desktop_proxy(TestDesktop(program.home()))},
                              {"systemProxyActive", state["systemProxyActive"]},
                              {"tunActive", state["tunActive"]},
                              {"tray", shown_by(program.shell("state")["tray"])}}};
    if (core.is_null()) return picture;

    auto const committed = program.call("get_runtime_config");
    for (auto const& [key, name] : {std::pair("mode", "mode"), {"ipv6", "ipv6"}, {"allow-lan", "allowLan"}}) {
        picture.expected.set(key, committed[key]);
        picture.found.set(key, core[name]);
    }
    // TUN stays switched on while the service that it needs waits for its repair.
    if (state["serviceNeedsAttention"] != Value(true)) {
        picture.expected.set("enable_tun_mode", tun);
        picture.found.set("enable_tun_mode", settings["enable_tun_mode"] == Value(true));
    }
    return picture;
}

}  // namespace

void expect_agreement(DrivenProgram& program) {
    Picture picture;
    EXPECT_TRUE(eventually([&] {
        if (program.shell("state")["windows"].list()->empty()) {
            program.shell("tray-click");
            return false;
        }
        picture = compare(program);
        return Value(picture.expected) == Value(picture.found);
    })) << "expected "
        << write_json(picture.expected) << "\nfound    " << write_json(picture.found);
}

}  // namespace tolmo
