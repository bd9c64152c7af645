/*
 * Checks where normalize_runtime_providers() has providers store their downloads and how it limits
 * their size. Each test normalises a configuration for a profile, "R1" unless it names another,
 * and looks at the paths that result. Hostile spellings, sharing between providers and huge paths
 * each have a test.
 */
#include "brask-tolmo-runtime-bundle/normalize.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::MatchesRegex;
using testing::StartsWith;

// Searches the proxy providers first, so a name should occur in one section only. A provider that
// is found must have a text as its path; a name found nowhere gives "".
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
    // Nothing of what is written may show in the result, which ends in a digest. A number or no
    // path at all is hashed like an empty one.
    for (auto const* written :
         {"path: rules.yaml", "path: geosite.dat", "path: x/../geosite.dat", "path: /etc/passwd", "path: ..",
          "path: 'x\\..\\cache.db'", "path: ''", "path: 5", "interval: 1", "!!binary cGF0aA==: cache.db"}) {
        // The tags !t and !u must not hide the section or the provider.
        auto const config =
            normalized(fmt::format("{{rule-providers: !t {{a: !u {{type: http, url: u, {}}}}}}}", written));
        EXPECT_THAT(path_of(config, "a"), MatchesRegex(place)) << written;
    }
}

TEST(RuntimeProviders, DownloadNoMoreThanTheCoreCanHold) {
    // 32 << 20 is 33554432 bytes. A missing limit, 0 and a larger number all become that; 1000 is
    // below it and stays.
    for (auto const& [written, limit] : {std::pair("a: 1", 32 << 20),
                                         {"size-limit: 0", 32 << 20},
                                         {"size-limit: 99999999999", 32 << 20},
                                         {"size-limit: 1000", 1000}}) {
        auto const config =
            normalized(fmt::format("{{proxy-providers: {{a: {{type: http, url: u, {}}}}}}}", written));
        EXPECT_EQ(config["proxy-providers"]["a"]["size-limit"], Value(limit)) << written;
    }
}

TEST(RuntimeProviders, ShareAFileOnlyIfTheyWantTheSame) {
    // The two backslashes of "same" reach the path as they are and become "//". The empty part
    // between is dropped, which leaves "list.yaml", as for "a".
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
    // Both "a" and "other-url" write the path "list.yaml". "reads" gets the file of the first,
    // because emplace() keeps the entry that is already there.
    for (auto name : {"same", "same-again", "reads"}) EXPECT_EQ(path_of(config, name), file) << name;
    EXPECT_NE(path_of(config, "other-url"), file);
    EXPECT_NE(path_of(config, "other-path"), file);
    EXPECT_EQ(path_of(config, "users-own"), "./mine.yaml");
    // An inline provider is no download and has no path that could match one, so it must not gain
    // a path.
    EXPECT_FALSE(config["proxy-providers"]["written-here"].mapping()->contains("path"));
    // A second run has to arrive at the same file, so nothing random may enter the name.
    EXPECT_EQ(path_of(normalized(yaml), "a"), file);
    EXPECT_THAT(path_of(normalized(yaml, "R2"), "a"), StartsWith(download_folder("R2")));
}

// In quadratic time these would take hours, during which no other configuration could be applied.
TEST(RuntimeProviders, AreNotHeldUpByAHugePath) {
    auto repeated = [](std::string_view step) {
        return fmt::format("{}", fmt::join(std::vector(200'000, step), ""));
    };
    // The last path has 200,000 names and as many steps up, 1,000,000 bytes in all.
    for (auto path : {"/x" + repeated("/a"), "/x" + repeated("/."), repeated("a/") + repeated("../")}) {
        Mapping const provider{{"type", "http"}, {"url", "u"}, {"path", path}};
        Mapping config{{"rule-providers", Mapping{{"huge", provider}}}};
        normalize_runtime_providers(config, "R1");
        EXPECT_THAT(path_of(config, "huge"), StartsWith(download_folder("R1")));
    }
}

}  // namespace
}  // namespace tolmo
