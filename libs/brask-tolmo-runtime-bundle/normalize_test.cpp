#include "brask-tolmo-runtime-bundle/normalize.h"

#include <gmock/gmock.h>

#include <fstream>

#include "data/yaml.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using testing::MatchesRegex;

// A config root with a few files, and another folder beside it.
class RuntimeProviders : public testing::Test {
protected:
    RuntimeProviders() {
        fs::create_directories(root / "rules");
        fs::create_directories(base / "root-beside");
        for (auto file : {"root/rules/local.yaml", "root/a\\b.yaml", "root-beside/out.yaml"})
            std::ofstream(base / file);
        fs::create_symlink(root, base / "link");
    }

    TemporaryFolder folder;
    fs::path const base = fs::canonical(folder.path());
    fs::path const root = base / "root";
    Mapping origins;
};

std::string outcome(Result<std::string> const& result) {
    return result ? *result : result.failure().message();
}

TEST_F(RuntimeProviders, DestinationsStayBelowTheRoot) {
    auto remote = [&](std::string path) { return outcome(resolve_remote_destination(root, path)); };
    auto const climbs = "runtime provider destination traverses outside the runtime";
    EXPECT_EQ(remote("./rules//new.yaml"), "rules/new.yaml");
    EXPECT_EQ(remote("rules\\new.yaml"), "rules/new.yaml");
    EXPECT_EQ(remote((root / "new/deep.yaml").string()), "new/deep.yaml");
    EXPECT_EQ(remote((base / "link/new.yaml").string()), "new.yaml");
    EXPECT_EQ(remote("a/../b"), climbs);
    EXPECT_EQ(remote("a\\..\\..\\b"), climbs);
    EXPECT_EQ(remote((root / "../root/b").string()), climbs);
    EXPECT_EQ(remote("./"), "local runtime provider destination is empty");
    auto beside = (base / "root-beside/new.yaml").string();
    EXPECT_EQ(remote(beside), "runtime provider path is outside the config root: \"" + beside + "\"");
}

TEST_F(RuntimeProviders, LocalFilesExistBelowTheRoot) {
    EXPECT_EQ(resolve_local_provider(root, "./rules/local.yaml").take(), root / "rules/local.yaml");
    auto missing = resolve_local_provider(root, "gone.yaml");
    EXPECT_EQ(missing.failure().full(), "local runtime provider is unavailable: \"" +
                                            (root / "gone.yaml").string() + "\": No such file or directory");
    auto outside = resolve_local_provider(root, "../root-beside/out.yaml");
    ASSERT_FALSE(outside);
    EXPECT_EQ(outside.failure().find<RuntimeBundleError>()->kind,
              RuntimeBundleError::Kind::LocalProviderOutsideRoot);
}

TEST(HashedDestination, StaysInItsFolderAndIsUnique) {
    ClaimedDestinations claimed;
    // The digest of "p/a.yaml", a zero byte and "u".
    auto const digest = "d3c75fd4a2c59d1ee384fe46b81d7c35a876670cb6267edcff54f00ef4fef8e3";
    EXPECT_EQ(hashed_destination("p/a.yaml", "u", claimed), fmt::format("p/btn-{}.yaml", digest));
    EXPECT_EQ(hashed_destination("p/a.yaml", "u", claimed), fmt::format("p/btn-{}-1.yaml", digest));
    EXPECT_THAT(hashed_destination(".hidden", "u", claimed), MatchesRegex("btn-[0-9a-f]{64}"));
    EXPECT_THAT(hashed_destination("a.", "u", claimed), MatchesRegex("btn-[0-9a-f]{64}\\."));
}

// Which providers keep their path, and that the others get one of their own outside our folders.
TEST_F(RuntimeProviders, GetFilesOfTheirOwnWhereOthersWrite) {
    constexpr std::string_view own_names[] = {"tolmo.yaml", "profiles"};
    auto config = read_yaml(fmt::format(R"(
proxy-providers:
  same-1: {{type: http, url: u1, path: ./same.yaml}}
  same-2: {{type: http, url: u1, path: same.yaml}}
  contested-1: {{type: http, url: u1, path: p/contested.yaml, interval: 5}}
  contested-2: {{type: http, url: u2, path: '{0}/p/contested.yaml'}}
  guarded: {{type: http, url: u1, path: rules/local.yaml}}
  no-path: {{type: http, url: u1}}
  settings: {{type: http, url: u1, path: .\tolmo.yaml}}
  script: {{type: http, url: u1, path: profiles/Script.js}}
  below-a-file: {{type: http, url: u1, path: tolmo.yaml/x}}
  detour: {{type: http, url: u1, path: ../root/x/../tolmo.yaml}}
  reads: {{type: file, path: profiles/Script.js}}
  climbs: {{type: http, url: u1, path: ../x.yaml}}
  geo: {{type: http, url: u1, path: geoip.dat}}
  odd-path: {{type: http, url: u1, Path: tolmo.yaml}}
  odd-type: {{Type: http, url: u1, path: tolmo.yaml}}
  odd-url: {{type: http, !t url: u1, PATH: unused, path: tolmo.yaml}}
  tagged: {{type: http, url: u1, !t path: tolmo.yaml}}
rule-providers:
  contested-3: {{type: http, url: u2, path: p/contested.yaml}}
  contested-4: !t {{type: http, url: u3, path: rules/local.yaml}}
  local: {{type: file, path: rules/local.yaml}}
)",
                                        root.string()))
                      .take();
    auto const before = config;
    ASSERT_TRUE(normalize_runtime_providers(*config.mapping(), base / "link", own_names, origins));

    auto path = [&](std::string_view section, std::string_view name) {
        return config[section][name].untagged()["path"].text()->str();
    };
    for (auto name : {"same-1", "same-2", "guarded", "no-path", "reads", "climbs", "geo"})
        EXPECT_EQ(config["proxy-providers"][name], before["proxy-providers"][name]) << name;
    EXPECT_EQ(config["rule-providers"]["contested-4"], before["rule-providers"]["contested-4"]);
    EXPECT_THAT(path("proxy-providers", "contested-1"), MatchesRegex("p/btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_THAT(path("proxy-providers", "contested-2"), MatchesRegex("p/btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_NE(path("proxy-providers", "contested-1"), path("proxy-providers", "contested-2"));
    EXPECT_EQ(path("rule-providers", "contested-3"), path("proxy-providers", "contested-2"));
    EXPECT_THAT(path("proxy-providers", "settings"), MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
    for (auto name : {"detour", "odd-path", "odd-type", "odd-url", "tagged"}) {
        EXPECT_EQ(path("proxy-providers", name), path("proxy-providers", "settings")) << name;
        EXPECT_EQ(config["proxy-providers"][name].mapping()->size(), 3) << name;
    }
    EXPECT_THAT(path("proxy-providers", "script"), MatchesRegex("btn-[0-9a-f]{64}\\.js"));
    EXPECT_THAT(path("proxy-providers", "below-a-file"), MatchesRegex("btn-[0-9a-f]{64}"));

    Mapping untouched;
    EXPECT_FALSE(normalize_runtime_providers(untouched, base / "gone", own_names, origins));
}

TEST_F(RuntimeProviders, DoNotShareAFileWithOtherAddressesInAnotherProfile) {
    auto const path = [&](std::string_view url) {
        Mapping const provider{{"type", "http"}, {"url", url}, {"path", "./sub.yaml"}};
        Mapping config{{"proxy-providers", Mapping{{"sub", provider}}}};
        EXPECT_TRUE(normalize_runtime_providers(config, root, {}, origins));
        return config["proxy-providers"]["sub"]["path"].text()->str();
    };
    EXPECT_EQ(path("a"), "./sub.yaml") << "the first one takes over what is there";
    auto const other = path("b");
    EXPECT_THAT(other, MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_EQ(path("a"), "./sub.yaml");
    EXPECT_EQ(path("b"), other);
    EXPECT_NE(path("c"), other);
}

TEST_F(RuntimeProviders, LeaveNoDashboardAmongOurFiles) {
    constexpr std::string_view own_names[] = {"profiles"};
    auto is_kept = [&](std::string_view folder) {
        Mapping config{{"external-ui", folder}};
        EXPECT_TRUE(normalize_runtime_providers(config, base / "link", own_names, origins));
        return config.contains("external-ui");
    };
    for (auto folder : {"ui", "./ui/x", "", "../root-beside", "ui/profiles"})
        EXPECT_TRUE(is_kept(folder)) << folder;
    for (auto folder : {".", "./", "ui/..", "profiles", "x/../profiles/"})
        EXPECT_FALSE(is_kept(folder)) << folder;
    for (auto const& folder : {root, base / "link/profiles"})
        EXPECT_FALSE(is_kept(folder.native())) << folder;
}

// In quadratic time these would take hours, during which no other configuration could be applied.
TEST_F(RuntimeProviders, AreNotHeldUpByAHugePath) {
    auto repeated = [](std::string_view step) {
        return fmt::format("{}", fmt::join(std::vector(200'000, step), ""));
    };
    for (auto path : {root.string() + repeated("/a"), root.string() + repeated("/."),
                      repeated("a/") + repeated("../") + "a"}) {
        Mapping const provider{{"type", "http"}, {"url", "u"}, {"path", path}};
        Mapping config{{"rule-providers", Mapping{{"huge", provider}}}};
        auto const before = config;
        ASSERT_TRUE(normalize_runtime_providers(config, root, {}, origins));
        EXPECT_TRUE(config == before);
    }
}

TEST(RuntimeBundleError, HasADiagnosticForm) {
    using enum RuntimeBundleError::Kind;
    EXPECT_EQ(debug_text(RuntimeBundleError{PathOutsideRoot, "/a"}), R"(ProviderOutsideRoot("/a"))");
    EXPECT_EQ(debug_text(RuntimeBundleError{LocalDestinationEmpty}), "EmptyDestination");
    auto const missing = resolve_local_provider("/nowhere", "a.yaml");
    EXPECT_EQ(debug_lines(*missing.failure().find<RuntimeBundleError>()),
              "LocalProviderUnavailable {\n"
              "    path: \"/nowhere/a.yaml\",\n"
              "    source: \"No such file or directory\",\n"
              "}");
}

}  // namespace
}  // namespace tolmo
