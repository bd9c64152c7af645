import assert from "node:assert/strict";
import { test } from "node:test";
import { duration, lastUpdate, perSecond } from "./format.ts";
import { type Language, languages, resolveLanguage } from "./languages.ts";
import { loadLanguage, quotes, t, type TextName } from "./texts.ts";
import { en } from "./texts/en.ts";

test("a language's code is resolved as the program does it", () => {
    const cases = { "zh-Hant-TW": "zhtw", "zh_HK": "zhtw", "zh-Hans-CN": "zh", "ja_JP": "jp", "EN-us": "en", "zhtw": "zhtw", "fr": "zh", "constructor": "zh" };
    for (const [code, expected] of Object.entries(cases)) assert.equal(resolveLanguage(code), expected, code);
});

test("every language has the placeholders of the English texts, and a tag that Intl takes", async () => {
    const placeholders = (text: string) => (text.match(/\{\w*\}|%(host|port|secret|proxy_host%|mixed-port%)/g) ?? []).sort();
    for (const [code, { load, tag }] of Object.entries(languages)) {
        assert.doesNotThrow(() => new Intl.NumberFormat(tag));
        const words = await load();
        for (const name of Object.keys(en) as TextName[]) assert.deepEqual(placeholders(words[name]), placeholders(en[name]), `${code}: ${name}`);
    }
});

test("texts take their values as they are, isolated where the script runs from the right", async () => {
    await loadLanguage("en");
    assert.equal(t("delete_question", { name: "a {name} $&" }), "Delete “a {name} $&”?");
    await loadLanguage("ar");
    assert.match(t("switch_failed", { name: "HK 01" }), /^\u200f.*\u2068HK 01\u2069/);
});

test("a text tells whether it names something, in every language", async () => {
    for (const code of Object.keys(languages) as Language[]) {
        await loadLanguage(code);
        assert.deepEqual(["a", "HK 01", "01"].map((name) => quotes(t("switch_failed", { name: "HK 01" }), name)), [false, true, false], code);
    }
});

test("durations, speeds and times are told in a unit that fits", async () => {
    await loadLanguage("en");
    const minute = 60_000;
    const now = Date.parse("2025-03-01T10:00:00Z");
    const cases = [
        [duration(-5), "0 sec"],
        [duration(59_999), "59 sec"],
        [duration(61 * minute), "1 hr"],
        [perSecond(512), "0.5 kB/s"],
        [perSecond(1_048_000), "1 MB/s"],
        [lastUpdate(now - 5 * minute, now), "Updated 5 minutes ago"],
        [lastUpdate(now + 9000, now), "Updated now"],
        [lastUpdate("0001-01-01T00:00:00Z", now), "Never updated"],
    ];
    for (const [told, expected] of cases) assert.equal(told, expected);
    await loadLanguage("zh");
    assert.equal(duration(3 * minute), "3分钟");
    await loadLanguage("fa");
    assert.match(duration(3 * minute) + t("rule_count", { count: 12 }), /3.*12/, "digits as in addresses");
});
