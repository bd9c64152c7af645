#include "brask-tolmo-runtime-bundle/normalize.h"

#include <gmock/gmock.h>

#include "base/ascii_lower.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::MatchesRegex;
using testing::StartsWith;

std::string path_of(Mapping const& config, std::string_view provider) {
    for (auto const* section : {"proxy-providers", "rule-providers"})
        if (auto const* found = config[section][provider].untagged().mapping())
            return (*found)["path"].untagged().text()->str();
    return "";
}

Mapping normalized(std::string_view yaml, std::string_view profile = "R1") {
    auto config = *read_core_yaml(yaml).take().mapping();
    normalize_runtime_providers(config, profile);
    return config;
}

// Whatever they say. Geo data, another profile's lists and the user's own files lie beside that place.
TEST(RuntimeProviders, DownloadIntoTheirProfilesOwnPlace) {
    auto const place = download_folder("R1") + "/[0-9a-f]{64}";
    for (auto const* written :
         {"path: rules.yaml", "path: geosite.dat", "path: x/../geosite.dat", "path: /etc/passwd", "path: ..",
          "path: 'x\\..\\cache.db'", "path: ''", "path: 5", "interval: 1", "Path: cache.db",
          "PATH: unused, path: cache.db", "!t path: cache.db", "!!binary cGF0aA==: cache.db"}) {
        auto const config = normalized(
            fmt::format("{{Rule-Providers: !t {{a: !u {{Type: http, !t url: u, {}}}}}}}", written));
        EXPECT_THAT(path_of(config, "a"), MatchesRegex(place)) << written;
        auto const& provider = *config["rule-providers"].untagged()["a"].untagged().mapping();
        for (auto const& [key, _] : provider) EXPECT_EQ(key, Value(ascii_lower(*key.text()))) << written;
    }
}

TEST(RuntimeProviders, ShareAFileOnlyIfTheyWantTheSame) {
    auto const yaml = R"(
proxy-providers:
  a: {type: http, url: u, path: ./list.yaml}
  same: {type: http, url: u, path: .\\list.yaml}
  other-url: {type: http, url: v, path: ./list.yaml}
  other-path: {type: http, url: u, path: other.yaml}
  reads: {type: file, path: list.yaml}
  users-own: {type: file, path: ./mine.yaml}
  written-here: {type: inline, payload: []}
rule-providers:
  same-again: {type: http, url: u, path: list.yaml}
)";
    auto const config = normalized(yaml);
    auto const file = path_of(config, "a");
    for (auto name : {"same", "same-again", "reads"}) EXPECT_EQ(path_of(config, name), file) << name;
    EXPECT_NE(path_of(config, "other-url"), file);
    EXPECT_NE(path_of(config, "other-path"), file);
    EXPECT_EQ(path_of(config, "users-own"), "./mine.yaml");
    EXPECT_FALSE(config["proxy-providers"]["written-here"].mapping()->contains("path"));
    EXPECT_EQ(path_of(normalized(yaml), "a"), file);
    EXPECT_THAT(path_of(normalized(yaml, "R2"), "a"), StartsWith(download_folder("R2")));
}

// Otherwise a subscription's node could join the user's network with the login of another profile, or replace it.
TEST(RuntimeProviders, LeaveEachProfileItsOwnTailscaleLogin) {
    auto const login = [](std::string_view profile, std::string_view more) {
        auto const config =
            normalized(fmt::format("proxies: [{{type: ss}}, {{type: tailscale{}}}]", more), profile);
        auto const& nodes = *config["proxies"].list();
        EXPECT_FALSE(nodes[0].mapping()->contains("state-dir"));
        return nodes[1]["state-dir"].text()->str();
    };
    EXPECT_THAT(login("R1", ""), StartsWith(download_folder("R1")));
    EXPECT_EQ(login("R1", ""), login("R1", ", auth-key: used-up"));
    EXPECT_NE(login("R1", ""), login("R1", ", state-dir: second"));
    EXPECT_NE(login("R1", ", state-dir: x"), login("R2", ", state-dir: x"));
    auto const inlined = normalized("proxy-providers: {a: {type: inline, payload: [{type: tailscale}]}}");
    EXPECT_EQ((*inlined["proxy-providers"]["a"]["payload"].list())[0]["state-dir"], Value(login("R1", "")));
}

TEST(RuntimeProviders, ShareNoFolderWithADashboard) {
    auto place = [&](std::string_view folder, std::string_view url) {
        Mapping config{{"external-ui", folder}, {"external-ui-url", url}};
        normalize_runtime_providers(config, "R1");
        return config["external-ui"].text()->str();
    };
    EXPECT_EQ(write_core_yaml(normalized("{external-ui: '', external-ui-name: x}")), "{}\n");
    EXPECT_EQ(write_core_yaml(normalized("{external-ui: 5, external-ui-name: x}")), "{}\n");
    for (auto folder : {"board", "./proxies/board", "board/..", "/etc/board/", "C:\\x\\board"})
        EXPECT_EQ(place(folder, ""), "ui/board") << folder;
    for (auto folder : {".", "/", "../.."}) EXPECT_EQ(place(folder, ""), "ui/page") << folder;
    EXPECT_THAT(place("board", "a"), MatchesRegex("ui/btn-[0-9a-f]{64}"));
    EXPECT_NE(place("board", "a"), place("board", "b"));
}

// In quadratic time these would take hours, during which no other configuration could be applied.
TEST(RuntimeProviders, AreNotHeldUpByAHugePath) {
    auto repeated = [](std::string_view step) {
        return fmt::format("{}", fmt::join(std::vector(200'000, step), ""));
    };
    for (auto path : {"/x" + repeated("/a"), "/x" + repeated("/."), repeated("a/") + repeated("../")}) {
        Mapping const provider{{"type", "http"}, {"url", "u"}, {"path", path}};
        Mapping config{{"rule-providers", Mapping{{"huge", provider}}}};
        normalize_runtime_providers(config, "R1");
        EXPECT_THAT(path_of(config, "huge"), StartsWith(download_folder("R1")));
    }
}

}  // namespace
}  // namespace tolmo
