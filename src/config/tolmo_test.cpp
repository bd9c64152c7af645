/*
 * Checks how settings survive the way through YAML or JSON text, and what a patch does to them. A
 * patch is an ITolmo too: merge lays it over complete settings, and marks_of derives the effects
 * from the fields it sets. The tests share no state, only the two helpers for written output and
 * refusals.
 */
#include "config/tolmo.h"

#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

// Writes and parses again, so a test sees the keys and nulls of the YAML itself, in their written
// order.
Mapping written(ITolmo const& settings) { return *read_yaml(write_yaml(settings).take())->mapping(); }

std::string refusal(std::string_view yaml) { return read_yaml<ITolmo>(yaml).failure().full(); }

TEST(Settings, AreWrittenWithAllButTheOmittedKeys) {
    auto const empty = written({}), defaults = written(ITolmo::defaults());
    // An unset field is written as null, but a key such as brask_core is left out until it has a
    // value.
    for (auto const& [key, value] : empty) EXPECT_TRUE(value.is_null()) << key.text()->str();
    EXPECT_EQ(empty.begin()->key, Value("app_log_level"));
    EXPECT_TRUE(defaults.contains("brask_core"));
    EXPECT_FALSE(empty.contains("brask_core"));
}

TEST(Settings, ReadWhatPeopleWrite) {
    // Scalars adapt to their field: 0x1ED9 is 4096 + 3584 + 208 + 9 = 7897, and the bare numbers
    // 8080 and 12 become text. Keys are case-sensitive, so Primary_Color is an unknown key, and
    // its list is skipped instead of refused.
    auto settings = read_yaml<ITolmo>(R"(# by hand
enable_external_controller: TRUE
tolmo_mixed_port: 0x1ED9
proxy_host: 8080
language: ~
profile_dns_settings:
theme_setting: {primary_color: 12, Primary_Color: [ignored]}
test_list: [{url: a}]
home_cards: {b: 1, a: .inf}
start_page: 'null'
unknown: {deep: [1, 2]}
)")
                        .take();
    EXPECT_EQ(settings.enable_external_controller, true);
    EXPECT_EQ(settings.tolmo_mixed_port, 7897);
    EXPECT_EQ(settings.proxy_host, "8080");
    EXPECT_FALSE(settings.language);
    EXPECT_EQ(settings.theme_setting->primary_color, "12");
    EXPECT_EQ(settings.start_page, "null");
    auto yaml = write_yaml(settings).take();
    // The keys come out sorted, and infinity turns into null.
    EXPECT_THAT(yaml, testing::HasSubstr("home_cards:\n  a: null\n  b: 1\n"));
    // Without the quotes this text would be read back as null.
    EXPECT_THAT(yaml, testing::HasSubstr("start_page: 'null'\n"));
    EXPECT_THAT(yaml, testing::Not(testing::HasSubstr("unknown")));

    // A document without content counts as empty settings, whereas an explicit ~ is refused.
    for (auto empty : {"", "# comment", "---", "{}"}) EXPECT_TRUE(read_yaml<ITolmo>(empty)) << empty;
}

TEST(Settings, RefuseWhatDoesNotFit) {
    // The largest u16 is 65535 and the largest u8 is 255, so 70000 and 256 don't fit.
    struct {
        std::string_view yaml;
        std::string_view problem;
    } const cases[] = {
        {"enable_tun_mode: 'true'", "invalid type: string \"true\", expected a boolean"},
        {"enable_tun_mode: yes", "invalid type: string \"yes\", expected a boolean"},
        {"tolmo_mixed_port: 70000", "invalid value: integer `70000`, expected u16"},
        {"tolmo_mixed_port: 07897", "expected u16"},
        {"proxy_layout_column: 256", "expected u8"},
        {"profile_dns_settings: ~", "expected a map"},
        {"profile_dns_settings: {R1: {confirmation: x}}", "missing field `enabled`"},
        {"language: en\nlanguage: en", "duplicate field `language`"},
        {"test_list: [~]", "expected struct ITolmoTestItem"},
        {"[1]", "expected struct ITolmo"},
        {"~", "expected struct ITolmo"},
        {"{}\n---\n", "document"},
    };
    for (auto const& [yaml, problem] : cases) EXPECT_THAT(refusal(yaml), testing::HasSubstr(problem)) << yaml;
}

TEST(Settings, TakeOverAPatch) {
    auto settings = ITolmo::defaults();
    settings.hotkeys = {{"quit,Q", "toggle_tun_mode,T"}};
    settings.theme_setting = {.primary_color = "red", .font_family = "serif"};
    settings.profile_dns_settings["R1"] = {.enabled = true};
    auto patch = read_json<ITolmo>(R"({"hotkeys": ["quit,X"], "theme_setting": {"primary_color": "blue"},
        "profile_dns_settings": {}, "webdav_password": "", "app_log_level": null})")
                     .take();
    // A field that is set replaces the old one whole: the new theme_setting brings no font_family,
    // so "serif" is gone. An empty map leaves R1 in place, but an empty text is a value.
    merge(settings, patch);
    EXPECT_THAT(*settings.hotkeys, testing::ElementsAre("quit,X"));
    EXPECT_EQ(settings.theme_setting->primary_color, "blue");
    EXPECT_FALSE(settings.theme_setting->font_family);
    EXPECT_TRUE(settings.profile_dns_settings.contains("R1"));
    EXPECT_EQ(settings.webdav_password, "");
    EXPECT_EQ(settings.language, ITolmo::defaults().language);
}

TEST(Settings, KnowWhatAPatchBringsAbout) {
    using enum SettingsEffect;
    EXPECT_EQ(marks_of(ITolmo()), 0);
    // Being set is what counts, so false has effects too.
    EXPECT_EQ(marks_of(ITolmo{.enable_tun_mode = false}),
              effects(UpdateCoreConfig, TrayMenu, TrayIcon, TrayTooltip));
    EXPECT_EQ(marks_of(ITolmo{.language = "en", .enable_system_proxy = true}),
              effects(Language, SystemProxy, TrayMenu, TrayIcon, TrayTooltip));
    EXPECT_EQ(marks_of(ITolmo{.auto_backup_on_change = true}), effects(AutoBackup));
}

TEST(Settings, NameALogLevel) {
    struct {
        std::optional<Text> text;
        LogLevel level;
    } const cases[] = {
        {std::nullopt, LogLevel::Info}, {"WARN", LogLevel::Warn},   {"warning", LogLevel::Info},
        {"Silent", LogLevel::Off},      {"trace", LogLevel::Trace}, {" debug", LogLevel::Info},
    };
    // Letter case doesn't matter, but an unknown name, a leading blank or no text at all gives
    // Info.
    for (auto const& [text, level] : cases)
        EXPECT_EQ(ITolmo{.app_log_level = text}.get_log_level(), level) << text.value_or("none").view();
}

}  // namespace
}  // namespace tolmo
