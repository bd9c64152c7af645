/*
 * Compares what should hold with what can be observed, again and again until both match or the
 * wait ends. Each attempt fills a Picture, two mappings with the same keys: what the settings, the
 * committed configuration and the core's ports call for, and what the desktop, the tray, the run
 * state and the core report. The helpers first bring each source into a form that can be compared.
 * With both sides in one value, a failure can print the last attempt whole.
 */
#include "tests/agreement.h"

#include <gtest/gtest.h>

#include "base/ascii_lower.h"
#include "base/replace_all.h"
#include "data/json.h"
#include "tests/support/eventually.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

// The port counts in manual mode alone, so that a proxy that still points at an old port shows up
// as a difference. The quotes belong to the mode's text; compare() builds the wanted text in the
// same form, such as "'manual' 7897".
std::string desktop_proxy(TestDesktop const& desktop) {
    auto const mode = desktop.get("mode");
    return mode == "'manual'" ? fmt::format("{} {}", mode, desktop.get("http port")) : mode;
}

// Neither the language nor a picture of the user's own matters.
Mapping shown_by(Value const& tray) {
    // Cut at the first "." or "-" below, so that both "tun.png" and "tun-dark.png" would give
    // "tun".
    auto const icon = std::filesystem::path(tray["icon"].text()->str()).filename().native();
    std::istringstream tooltip(tray["tooltip"].text()->str());
    std::string version, proxy, tun;
    // The lines are told apart by their order alone. A line that is missing leaves its text empty,
    // which then counts as off.
    for (auto* line : {&version, &proxy, &tun}) std::getline(tooltip, *line);
    return {{"icon", icon.substr(0, icon.find_first_of(".-"))},
            {"proxy", proxy.ends_with(": on")},
            {"tun", tun.ends_with(": on")}};
}

struct Picture {
    Mapping expected, found;

    // Sets the key on both sides at once, so that a mismatch comes from the values and not from a
    // key that one side lacks.
    void add(std::string_view key, Value wanted, Value present) {
        expected.set(key, std::move(wanted));
        found.set(key, std::move(present));
    }
};

// By its name in the configuration: "mixed-port" is "mixedPort" there.
Value find_reported(Value const& settings, std::string_view name) {
    // Hyphens are taken from the configuration's name and case from both: "mixed-port" and
    // "mixedPort" meet as "mixedport".
    auto const plain = ascii_lower(replace_all(std::string(name), "-", ""));
    for (auto const& [key, value] : *settings.mapping())
        if (ascii_lower(key.text()->str()) == plain) return value;
    // A null value, which add_settings takes as "not reported" and skips.
    return {};
}

// All that the core reports of what it was given. It writes words in its own way: "gVisor".
void add_settings(Picture& picture, Mapping const& committed, Value const& core,
                  std::string const& place = {}) {
    for (auto const& [key, value] : committed) {
        auto const name = key.text()->str();
        auto const reported = find_reported(core, name);
        // Silence of the core isn't a mismatch: a setting is compared where both sides have a
        // value, and lists are left out.
        if (reported.is_null() || value.is_null() || value.list()) continue;
        if (name == "device" && reported == Value("")) continue;  // most plans give the stand-in core none
        if (name == "strict-route") continue;                     // the kernel decides, not the user
        if (auto const* inner = value.mapping())
            add_settings(picture, *inner, reported, name + ".");
        else
            picture.add(place + name, ascii_lower(write_json(value)), ascii_lower(write_json(reported)));
    }
}

Picture compare(DrivenProgram& program) {
    auto const core = program.ask({{"cmd", "plugin:mihomo|get_base_config"}})["ok"];  // null without a core
    auto const settings = program.call("get_tolmo_config");
    auto const state = program.call("get_runtime_state");

    bool const runs = !core.is_null();
    // Without a core this is 0, which rules out the proxy below whatever its switch says.
    auto const port = core["mixedPort"].integer<int>().value_or(0);
    bool const proxy = port && settings["enable_system_proxy"] == Value(true);
    bool const tun = core["tun"]["enable"] == Value(true);
    // TUN wins over the proxy, since there is one icon for both; the tooltip has a line for each.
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
    picture.add("core runs", runs, state["mode"] != Value("NotRunning"));
    picture.add("has mixed port", runs, port != 0);
    // With no core there are no settings to compare. Instead there must be a reason that the user
    // can find: a startup error, a service that needs attention or a pending action.
    if (!runs) {
        picture.add("why there is no core", true,
                    !program.call("get_core_startup_error").is_null() ||
                        state["serviceNeedsAttention"] == Value(true) || !state["pendingAction"].is_null());
        return picture;
    }

    // A copy, since "tun" may be taken out of it before the comparison.
    auto committed = *program.call("get_runtime_config").mapping();
    // TUN stays switched on while the service that it needs waits for its repair.
    if (state["serviceNeedsAttention"] == Value(true))
        committed.remove("tun");
    else
        picture.add("enable_tun_mode", tun, settings["enable_tun_mode"] == Value(true));
    add_settings(picture, committed, core);
    return picture;
}

}  // namespace

void expect_agreement(DrivenProgram& program) {
    Picture picture;
    EXPECT_TRUE(eventually([&] {
        // The closed window is opened by a click on the tray, and the comparison waits for the
        // next attempt.
        if (program.shell("state")["windows"].list()->empty()) {
            program.shell("tray-click");
            return false;
        }
        // Kept outside the lambda, so that the message below shows the last attempt.
        picture = compare(program);
        return Value(picture.expected) == Value(picture.found);
    })) << "expected "
        << write_json(picture.expected) << "\nfound    " << write_json(picture.found);
}

}  // namespace tolmo
