/*
 * Checks the compiled texts and the lookup around them. Every English key must exist in each
 * language with the same placeholders, locale codes must resolve to the right table, and translate
 * must follow set_language and fall back as promised. The current language is shared by the whole
 * process, so the steps of the last test depend on their order and it ends by restoring English.
 */
#include "brask-tolmo-i18n/translation.h"

#include <set>

#include <gtest/gtest.h>

namespace tolmo {
namespace {

// Collects names with their braces, in no particular order, since languages arrange a sentence
// differently. A multiset also notices a placeholder that is used twice in one text and once in
// the other.
std::multiset<std::string_view> placeholders(std::string_view text) {
    std::multiset<std::string_view> found;
    // In "a {b} c" the brace is at 2 and its end at 4, so 3 characters are taken. Without a
    // closing brace the length wraps round and the rest of the text is taken, which then shows up
    // as a mismatch.
    for (auto at = text.find('{'); at != text.npos; at = text.find('{', at + 1))
        found.insert(text.substr(at, text.find('}', at) + 1 - at));
    return found;
}

// clang-format off
constexpr std::pair<std::string_view, std::string_view> english[] = {
#include "brask-tolmo-i18n/texts/en.inc"
};
// clang-format on

TEST(Translation, IsFoundInEveryLanguageWithItsPlaceholders) {
    for (auto language : supported_languages())
        for (auto [key, text] : english) {
            auto const translated = lookup_translation(language, key);
            // A missing text is replaced by a placeholder of its own, so it fails even where the
            // English text has none.
            EXPECT_EQ(placeholders(translated.value_or("{no text}")), placeholders(text))
                << language << " " << key;
        }
}

TEST(Translation, ResolvesLanguageCodes) {
    for (auto [code, language] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"ZH", "zh"},
             {"zh_CN", "zh"},
             {"zh-Hans-CN", "zh"},
             {"zh-HK", "zhtw"},
             {"zhtw", "zhtw"},
             {"zh-Hant-TW", "zhtw"},
             {"ja", "jp"},
             {"ja_JP", "jp"},
             {"pt-BR", "pt"},
             {"tt-RU", "tt"},
             {"en-US", "en"},
         })
        EXPECT_EQ(resolve_supported_language(code), language) << code;
    // Only whole parts between separators count: "english" doesn't match en by its beginning, and
    // "e" isn't completed.
    for (auto code : {"", "fr", "fr-FR", "-", "e", "english"})
        EXPECT_EQ(resolve_supported_language(code), std::nullopt) << code;
}

TEST(Translation, FollowsTheCurrentLanguage) {
    EXPECT_EQ(translate("tray.tooltip.tun"), "TUN");
    EXPECT_EQ(translate("tray.exit"), "Exit");
    set_language("zh_TW");
    EXPECT_EQ(translate("tray.tooltip.tun"), "虛擬網路介面卡");
    set_language("de-AT");
    EXPECT_EQ(translate("tray.exit"), "Beenden");
    for (auto unknown : {"", "fr-FR"}) {
        // Set to German first, so that the Chinese text below proves a change and not merely a
        // language left from before.
        set_language("de");
        set_language(unknown);
        EXPECT_EQ(translate("tray.exit"), "退出");
    }
    // Neither Chinese, which is current here, nor English has this key, so it comes back itself.
    EXPECT_EQ(translate("tray.missing"), "tray.missing");
    EXPECT_EQ(translate("_version"), "1");
    set_language("es");
    EXPECT_EQ(translate_sentence("notifications.profileSwitchFailed.body", {{"name", "HK"}}),
              "No se puede usar «HK».");
    set_language("fa");
    // Persian runs from the right: the sentence starts with a direction mark and the name is
    // isolated. The Spanish one above has neither.
    EXPECT_EQ(translate_sentence("notifications.profileSwitchFailed.body", {{"name", "HK"}}),
              "\u200f"
              "نمی‌توان از «\u2068HK\u2069» استفاده کرد.");
    set_language("en");  // as at the program's start
}

}  // namespace
}  // namespace tolmo
