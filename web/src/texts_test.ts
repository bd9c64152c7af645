import assert from "node:assert/strict";
import { test } from "node:test";
import { duration, perSecond } from "./format.ts";
import { bestLanguage, language, t } from "./texts.ts";

test("the page speaks the first of the user's languages that it knows", () => {
    const cases: [string[], string][] = [
        [["zh-Hant-TW"], "zh"],
        [["fr", "zh-CN", "en"], "zh"],
        [["FR", "EN"], "en"],
        [["constructor", "C"], "en"],
        [[], "en"],
    ];
    for (const [wanted, expected] of cases) assert.equal(bestLanguage(wanted), expected, wanted.join());
});

test("texts take their values as they are", () => {
    language.value = "en";
    assert.equal(t("failed", { reason: "a {page} $& failed" }), "No answer: a {page} $& failed");
});

test("a duration is told in its two largest units", () => {
    const minute = 60_000, hour = 60 * minute, day = 24 * hour;
    language.value = "en";
    const cases: [number, string][] = [
        [-5, "0 sec"],
        [999, "0 sec"],
        [59_999, "59 sec"],
        [3 * minute + 5_000, "3 min 5 sec"],
        [hour, "1 hr 0 min"],
        [2 * day + 3 * hour + 59 * minute, "2 days 3 hr"],
    ];
    for (const [time, expected] of cases) assert.equal(duration(time), expected);
    language.value = "zh";
    assert.equal(duration(3 * minute), "3分钟 0秒");
});

test("traffic is told in a unit that fits", () => {
    language.value = "en";
    const cases: [number, string][] = [
        [0, "0 kB/s"],
        [512, "0.512 kB/s"],
        [999_999, "1,000 kB/s"],
        [1_234_567, "1.23 MB/s"],
        [12_345_678_901_234, "12,300 GB/s"],
    ];
    for (const [bytes, expected] of cases) assert.equal(perSecond(bytes), expected);
});
