/*
 * Pins down the tables that decide which page may call which command, along with the core
 * permissions and the updater settings. Most tests build a fresh grant table from the core
 * manifest and ask it about made-up call origins. The exact counts and positions make any change
 * to the tables show up here.
 */
#include "context/app_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/base64.h"

namespace tolmo {
namespace {

using ::testing::SizeIs;

constexpr CallOrigin main_page{"main", "main", true};

TEST(CommandGrants, ListEveryCommandAndGrant) {
    auto table = command_grants(core_api_permissions());
    EXPECT_THAT(table.allowed, SizeIs(233));
    std::size_t grants = 0, views = 0;
    std::set<std::string> plugins;
    for (auto const& [command, list] : table.allowed) {
        grants += list.size();
        views += std::ranges::count(list, true, &CommandGrant::main_view);
        // Cuts "plugin:fs|exists" down to "plugin:fs". The 20 names are the 19 rows of the
        // built-in table and mihomo.
        plugins.insert(command.substr(0, command.find('|')));
    }
    EXPECT_EQ(grants, 330u);
    EXPECT_EQ(views, 89u);
    EXPECT_THAT(plugins, SizeIs(20));
}

TEST(CommandGrants, DecideWhoMayCallWhat) {
    auto table = command_grants(core_api_permissions());
    // Each origin departs from main_page in one respect that matters: main_view has only the
    // view's name right, wrong_case only the spelling, and foreign has both names but isn't our
    // page.
    CallOrigin const other_window{"other", "other", true}, main_view{"other", "main", true},
        wrong_case{"Main", "Main", true}, foreign{"main", "main", false};
    // Commands without the "plugin:" prefix need no entry, so get_profiles is open to any own
    // page. The fs grants ask for the window "main", while those of mihomo also accept a view
    // "main" elsewhere.
    struct {
        std::string_view command;
        CallOrigin from;
        bool admitted;
    } const cases[] = {
        {"get_profiles", main_page, true},
        {"get_profiles", other_window, true},
        {"get_profiles", foreign, false},
        {"plugin:fs|exists", main_page, true},
        {"plugin:fs|exists", other_window, false},
        {"plugin:fs|exists", main_view, false},
        {"plugin:fs|exists", wrong_case, false},
        {"plugin:fs|Exists", main_page, false},
        {"plugin:fs|remove", main_page, false},
        {"plugin:window|destroy", main_page, false},
        {"plugin:shell|execute", main_page, false},
        {"plugin:mihomo|get_version", main_page, true},
        {"plugin:mihomo|get_version", main_view, true},
        {"plugin:mihomo|get_version", other_window, false},
        {"plugin:mihomo|get_version", foreign, false},
    };
    for (auto const& [command, from, admitted] : cases)
        EXPECT_EQ(table.admits(command, from), admitted) << command << " from " << from.window;
}

TEST(CommandGrants, NameTheirScopes) {
    auto table = command_grants(core_api_permissions());
    auto fetch = table.matching("plugin:http|fetch", main_page);
    // The row says "vvv1": three equal grants, of which only the last has a scope.
    ASSERT_THAT(fetch, SizeIs(3));
    EXPECT_FALSE(fetch[1].scope);
    EXPECT_EQ(fetch[2].scope, 1u);
    EXPECT_EQ(table.matching("plugin:opener|open_url", main_page)[0].scope, 6u);
    EXPECT_THAT(table.command_scopes, SizeIs(6));

    auto const& files = table.global_scopes.at("fs").allow;
    // Six plain patterns, then 20 and 8 entries with a path make 34. Index 19 is the last of the
    // second folder in the second round: 6 + 10 + 4 - 1.
    ASSERT_THAT(files, SizeIs(34));
    EXPECT_EQ(files[5], Value("**"));
    EXPECT_EQ(files[19]["path"], Value("$APPDATA/**"));
    EXPECT_EQ(files[33]["path"], Value("$APPCONFIG/**"));
}

TEST(CorePermissions, AllowAndDenyEachCommand) {
    auto manifest = core_api_permissions();
    EXPECT_THAT(manifest.default_set, SizeIs(39));
    // Twice the 39 of the default set, as each command has a permission to allow it and one to
    // deny it.
    EXPECT_THAT(manifest.permissions, SizeIs(78));
    EXPECT_EQ(manifest.default_set.front(), "allow-update-controller");
    EXPECT_EQ(manifest.permissions.rbegin()->first, "deny-ws-traffic");
    EXPECT_THAT(manifest.permissions.at("deny-get-proxies").denied, ::testing::ElementsAre("get_proxies"));
}

TEST(Product, HasAnUpdateKeyOfTheRightForm) {
    auto updater = product_settings().plugins["updater"];
    auto key = from_base64(*updater["pubkey"].text());
    ASSERT_TRUE(key);
    // The decoded text has two lines, a comment and 56 characters that begin with RW.
    EXPECT_THAT(*key, ::testing::MatchesRegex("untrusted comment: [^\n]*\nRW.{54}\n"));
    EXPECT_THAT(*updater["endpoints"].list(), SizeIs(3));
}

}  // namespace
}  // namespace tolmo
