/*
 * Checks that a Tailscale node's login folder follows from the profile and the written
 * "state-dir", wherever the node stands.
 */
#include "brask-tolmo-runtime-bundle/tailscale_logins.h"

#include <gmock/gmock.h>

#include "brask-tolmo-runtime-bundle/normalize.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::StartsWith;

Mapping with_logins(std::string_view yaml, std::string_view profile = "R1") {
    auto config = *read_core_yaml(yaml).take().mapping();
    normalize_runtime_providers(config, profile);
    set_tailscale_login_folders(config, profile);
    return config;
}

// Otherwise a subscription's node could join the user's network with the login of another profile, or replace it.
TEST(TailscaleLogins, AreEachProfilesOwn) {
    // Returns the second node's folder, after checking that the first, of another type, got none.
    // `more` is put right behind the type, hence its leading comma.
    auto const login = [](std::string_view profile, std::string_view more) {
        auto const config =
            with_logins(fmt::format("proxies: [{{type: ss}}, {{type: tailscale{}}}]", more), profile);
        auto const& nodes = *config["proxies"].list();
        EXPECT_FALSE(nodes[0].mapping()->contains("state-dir"));
        return nodes[1]["state-dir"].text()->str();
    };
    EXPECT_THAT(login("R1", ""), StartsWith(download_folder("R1")));
    // A changed key leaves the folder as it is, so the node still finds its login.
    EXPECT_EQ(login("R1", ""), login("R1", ", auth-key: used-up"));
    EXPECT_NE(login("R1", ""), login("R1", ", state-dir: second"));
    EXPECT_NE(login("R1", ", state-dir: x"), login("R2", ", state-dir: x"));
    auto const inlined = with_logins("proxy-providers: {a: {type: inline, payload: [{type: tailscale}]}}");
    // Neither of the two nodes writes a "state-dir", so both hash an empty text for "R1" and get
    // the same folder.
    EXPECT_EQ((*inlined["proxy-providers"]["a"]["payload"].list())[0]["state-dir"], Value(login("R1", "")));
}

}  // namespace
}  // namespace tolmo
