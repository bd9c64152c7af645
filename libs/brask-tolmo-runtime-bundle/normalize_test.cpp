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

// Which providers keep their path, and that the others get one of their own.
TEST_F(RuntimeProviders, GetFilesOfTheirOwnWhereOthersWrite) {
    auto config = read_yaml(fmt::format(R"(
proxy-providers:
  same-1: {{type: http, url: u1, path: ./same.yaml}}
  same-2: {{type: http, url: u1, path: same.yaml}}
  contested-1: {{type: http, url: u1, path: p/contested.yaml, interval: 5}}
  contested-2: {{type: http, url: u2, path: '{0}/p/contested.yaml'}}
  users-own: {{type: http, url: u1, path: rules/local.yaml}}
  no-path: {{type: http, url: u1}}
  reads: {{type: file, path: nodes}}
  climbs: {{type: http, url: u1, path: ../x.yaml}}
rule-providers:
  contested-3: {{type: http, url: u2, path: p/contested.yaml}}
  contested-4: !t {{type: http, url: u3, path: rules/local.yaml}}
  local: {{type: file, path: rules/local.yaml}}
)",
                                        root.string()))
                      .take();
    auto const before = config;
    ASSERT_TRUE(normalize_runtime_providers(*config.mapping(), base / "link", origins));

    auto path = [&](std::string_view section, std::string_view name) {
        return config[section][name].untagged()["path"].text()->str();
    };
    for (auto name : {"same-1", "same-2", "no-path", "reads", "climbs"})
        EXPECT_EQ(config["proxy-providers"][name], before["proxy-providers"][name]) << name;
    EXPECT_EQ(config["rule-providers"]["local"], before["rule-providers"]["local"]);
    EXPECT_THAT(path("proxy-providers", "users-own"), MatchesRegex("rules/btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_NE(path("rule-providers", "contested-4"), path("proxy-providers", "users-own"));
    EXPECT_THAT(path("proxy-providers", "contested-1"), MatchesRegex("p/btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_THAT(path("proxy-providers", "contested-2"), MatchesRegex("p/btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_NE(path("proxy-providers", "contested-1"), path("proxy-providers", "contested-2"));
    EXPECT_EQ(path("rule-providers", "contested-3"), path("proxy-providers", "contested-2"));

    Mapping untouched;
    EXPECT_FALSE(normalize_runtime_providers(untouched, base / "gone", origins));
}

TEST_F(RuntimeProviders, DoNotWriteWhereTheCoreKeepsSomethingElse) {
    fs::create_directories(root / "state.yaml");
    auto const md5 = std::string(32, 'a');
    for (auto const& written : std::vector<std::string>{
             "path: geoip.dat", "path: ./GEOSITE.DAT", "path: .\\cache.db", "path: Country.mmdb/x.yaml",
             "path: proxies", "path: nodes/state", "path: rules/" + md5, "path: tailscale/tailscaled.state",
             "path: ui/x/index.html", "path: x/btn-1.txt", "path: state.yaml", "path: rules/local.yaml/x",
             "path: ../root/x/../cache.db", "Path: cache.db", "PATH: unused, path: cache.db",
             "!t path: cache.db"}) {
        auto const providers = read_yaml(fmt::format("a: {{Type: http, !t url: u, {}}}", written)).take();
        Mapping whole{{"rule-providers", providers}};
        ASSERT_TRUE(normalize_runtime_providers(whole, root, origins));
        auto const& provider = whole["rule-providers"]["a"];
        EXPECT_THAT(provider["path"].text()->str(), MatchesRegex("btn-[0-9a-f]{64}(\\.[a-zA-Z]+)?"))
            << written;
        EXPECT_EQ(provider.mapping()->size(), 3) << written;
    }
}

TEST_F(RuntimeProviders, DoNotShareAFileWithOtherAddressesInAnotherProfile) {
    auto const path = [&](std::string_view url) {
        Mapping const provider{{"type", "http"}, {"url", url}, {"path", "./sub.yaml"}};
        Mapping config{{"proxy-providers", Mapping{{"sub", provider}}}};
        EXPECT_TRUE(normalize_runtime_providers(config, root, origins));
        return config["proxy-providers"]["sub"]["path"].text()->str();
    };
    EXPECT_EQ(path("a"), "./sub.yaml");
    auto const other = path("b");
    EXPECT_THAT(other, MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_EQ(path("a"), "./sub.yaml");
    EXPECT_EQ(path("b"), other);
    EXPECT_NE(path("c"), other);
    fs::create_directory(root / other);  // by another profile's node
    EXPECT_THAT(path("b"), MatchesRegex("btn-[0-9a-f]{64}-1\\.yaml"));
}

TEST_F(RuntimeProviders, DoNotReadAnotherProfilesNodesUnlessTheUserSaysSo) {
    auto const path = [&](std::string_view providers, bool is_users_own = false) {
        Mapping config{{"proxy-providers", read_yaml(providers).take()}};
        EXPECT_TRUE(normalize_runtime_providers(config, root, origins, is_users_own));
        return config["proxy-providers"]["local"]["path"].text()->str();
    };
    constexpr auto local = "local: {type: file, path: ./sub.yaml}";
    EXPECT_EQ(path(fmt::format("{{{}}}", local)), "./sub.yaml") << "the user's own";
    auto const both = fmt::format("{{{}, sub: {{type: http, url: u, path: sub.yaml}}}}", local);
    EXPECT_EQ(path(both), "./sub.yaml");
    EXPECT_THAT(path(fmt::format("{{{}}}", local)), MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_THAT(path(fmt::format("{{{}, sub: {{type: http, url: other, path: sub.yaml}}}}", local)),
                MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
    EXPECT_EQ(path(both), "./sub.yaml");
    auto const unnamed = fmt::format("{{local: {{type: file, path: proxies/{}}}}}", std::string(32, 'a'));
    EXPECT_THAT(path(unnamed), MatchesRegex("btn-[0-9a-f]{64}"));

    constexpr bool is_users_own = true;
    EXPECT_EQ(path(fmt::format("{{{}}}", local), is_users_own), "./sub.yaml");
    EXPECT_THAT(path("{local: {type: http, url: other, path: sub.yaml}}", is_users_own),
                MatchesRegex("btn-[0-9a-f]{64}\\.yaml"))
        << "the list is another's to write";
    EXPECT_THAT(path(fmt::format("{{{}}}", local)), MatchesRegex("btn-[0-9a-f]{64}\\.yaml"));
}

TEST_F(RuntimeProviders, ShareNoFolderWithADashboard) {
    auto place = [&](std::string_view folder, std::string_view url) {
        Mapping config{{"external-ui", folder}, {"external-ui-url", url}};
        EXPECT_TRUE(normalize_runtime_providers(config, root, origins));
        return config["external-ui"].text()->str();
    };
    EXPECT_EQ(place("", "a"), "");
    for (auto folder : {"board", "./proxies/board", "board/..", "/etc/board/", "C:\\x\\board"})
        EXPECT_EQ(place(folder, "a"), "ui/board") << folder;
    for (auto folder : {".", "/", "../.."}) EXPECT_EQ(place(folder, "a"), "ui/page") << folder;
    EXPECT_THAT(place("board", "b"), MatchesRegex("ui/btn-[0-9a-f]{64}")) << "another page";
}

// In quadratic time these would take hours, during which no other configuration could be applied.
TEST_F(RuntimeProviders, AreNotHeldUpByAHugePath) {
    auto repeated = [](std::string_view step) {
        return fmt::format("{}", fmt::join(std::vector(200'000, step), ""));
    };
    for (auto path : {root.string() + repeated("/a") + ".yaml", root.string() + repeated("/."),
                      repeated("a/") + repeated("../") + "a.yaml"}) {
        Mapping const provider{{"type", "http"}, {"url", "u"}, {"path", path}};
        Mapping config{{"rule-providers", Mapping{{"huge", provider}}}};
        auto const before = config;
        ASSERT_TRUE(normalize_runtime_providers(config, root, origins));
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
