#include "brask-tolmo-runtime-bundle/bundle.h"

#include <gmock/gmock.h>

#include <fstream>

#include "data/yaml.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

class RuntimeBundle : public testing::Test {
protected:
    void file(std::string_view name) {
        auto path = root / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path) << "x";
    }
    std::string at(std::string_view name) const { return (root / name).string(); }

    TemporaryFolder folder;
    std::filesystem::path root = std::filesystem::canonical(folder.path());
};

TEST_F(RuntimeBundle, GathersWhatTheCoreNeeds) {
    for (auto name : {"rules/a.yaml", "key", "geoip.dat", "Country.mmdb"}) file(name);
    std::filesystem::create_symlink("ASN.mmdb", root / "ASN.mmdb");  // leads nowhere
    std::ofstream(root / "run.yaml") << fmt::format(R"(
proxies:
  - {{type: ssh, name: one, private-key: key}}
  - {{type: ssh, name: two, private-key: ./key}}
  - {{type: ssh, private-key: '-----BEGIN PRIVATE KEY-----'}}
  - {{type: ssh, private-key: gone}}
  - {{type: http, private-key: key}}
proxy-providers:
  remote: {{type: http, url: u, path: ./r.yaml, interval: 5}}
  shares: {{type: http, url: u, path: r.yaml}}
  no-url: {{type: http, path: n.yaml}}
  inline: {{type: inline, payload: [{{type: ssh, private-key: '{0}/key'}}]}}
rule-providers:
  local: {{type: file, path: '{0}/rules/a.yaml'}}
  again: {{type: file, path: rules/a.yaml}}
  gone: {{type: file, path: gone.yaml}}
  folder: {{type: file, path: ./rules}}
  country: {{type: http, url: v, path: Country.mmdb}}
)",
                                                    root.string());
    auto loaded = load_service_runtime_bundle(root / "run.yaml", root);
    ASSERT_TRUE(loaded) << loaded.failure().full();
    auto const& [assets, remote, config] = *loaded;

    EXPECT_THAT(remote, ElementsAre(RemoteRuntimeProvider{"remote", "u", "proxy-providers", "r.yaml"},
                                    RemoteRuntimeProvider{"country", "v", "rule-providers", "Country.mmdb"}));
    ASSERT_EQ(assets.size(), 6u);
    EXPECT_EQ(assets[0], (RuntimeAsset{at("rules/a.yaml"), "rules/a.yaml"}));
    auto const key = assets[1].destination;
    EXPECT_THAT(key, MatchesRegex("btn-[0-9a-f]{64}"));
    EXPECT_EQ(assets[2], (RuntimeAsset{at("key"), key + "-1"}));
    EXPECT_EQ(assets[3], (RuntimeAsset{at("key"), key + "-2"}));
    EXPECT_EQ(assets[4], (RuntimeAsset{at("key"), "key"}));
    EXPECT_EQ(assets[5], (RuntimeAsset{at("geoip.dat"), "geoip.dat"}));

    auto const& proxies = *config["proxies"].list();
    EXPECT_EQ(proxies[0]["private-key"], Value(key));
    EXPECT_EQ(proxies[3]["private-key"], Value("gone"));
    EXPECT_EQ(proxies[4]["private-key"], Value("key"));
    EXPECT_EQ(config["rule-providers"]["local"]["path"], Value("rules/a.yaml"));
    EXPECT_EQ(config["rule-providers"]["gone"]["path"], Value("gone.yaml"));
    EXPECT_EQ(config["rule-providers"]["folder"]["path"], Value("./rules"));
    EXPECT_EQ(config["proxy-providers"]["no-url"]["path"], Value("n.yaml"));
    EXPECT_EQ(collect_remote_providers(config, root).take(), remote);
}

TEST_F(RuntimeBundle, TakesWhatALinkLeadsToUnderTheLinksName) {
    TemporaryFolder elsewhere;
    auto const mine = std::filesystem::canonical(elsewhere.path()) / "mine.yaml";
    std::ofstream(mine) << "x";
    create_symlink(mine, root / "list.yaml");
    auto const sources = [&](std::string_view path) {
        auto const yaml = fmt::format("rule-providers: {{a: {{type: file, path: {}}}}}", path);
        return build_service_runtime_bundle(*read_yaml(yaml).take().mapping(), root).take().assets;
    };
    EXPECT_THAT(sources("./list.yaml"), ElementsAre(RuntimeAsset{mine, "list.yaml"}));
    file("key");
    std::ofstream(mine) << "proxies: [{name: a, private-key: ./key}]";
    EXPECT_THAT(sources("./list.yaml"),
                ElementsAre(RuntimeAsset{mine, "list.yaml"}, RuntimeAsset{at("key"), "key"}));
    EXPECT_THAT(sources(fmt::format("../{}/mine.yaml", elsewhere.path().filename().native())), IsEmpty());
}

// Whichever comes first.
TEST_F(RuntimeBundle, CopiesNoListThatTheCoreDownloads) {
    file("a.yaml");
    auto const remote = "{type: http, url: u, path: a.yaml}", local = "{type: file, path: ./a.yaml}";
    for (auto const& [first, second] : {std::pair(remote, local), std::pair(local, remote)}) {
        auto const yaml =
            fmt::format("{{proxy-providers: {{a: {}}}, rule-providers: {{b: {}}}}}", first, second);
        auto const bundle = build_service_runtime_bundle(*read_yaml(yaml).take().mapping(), root).take();
        EXPECT_THAT(bundle.assets, IsEmpty());
        EXPECT_EQ(bundle.remote_providers.size(), 1u);
        EXPECT_EQ(bundle.config["proxy-providers"]["a"]["path"],
                  bundle.config["rule-providers"]["b"]["path"]);
    }
}

TEST_F(RuntimeBundle, SaysWhatIsWrongWithTheFile) {
    auto message = [&](std::string_view name) {
        return load_service_runtime_bundle(root / name, root).failure().message();
    };
    EXPECT_EQ(message("gone.yaml"), fmt::format("failed to read runtime config \"{}\"", at("gone.yaml")));
    file("text.yaml");
    EXPECT_EQ(message("text.yaml"), fmt::format("failed to parse runtime config \"{}\"", at("text.yaml")));
}

}  // namespace
}  // namespace tolmo
