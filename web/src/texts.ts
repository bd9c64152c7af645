// The page's words in the user's language: t("overview"), t("failed", { reason })
import { computed, signal } from "@preact/signals";
import { en } from "./texts/en.ts";
import { zh } from "./texts/zh.ts";

const languages = { en, zh };
export type Language = keyof typeof languages;
export type TextName = keyof typeof en;

// The first of the user's languages that the page speaks: "zh-Hant-TW" is served with "zh".
export function bestLanguage(wanted: readonly string[]): Language {
    const known = wanted.map((tag) => tag.toLowerCase().split("-")[0]).find((tag) => Object.hasOwn(languages, tag!));
    return (known as Language | undefined) ?? "en";
}

export const language = signal<Language>(bestLanguage(globalThis.navigator?.languages ?? []));
const words = computed(() => languages[language.value]);

export function t(name: TextName, values: Record<string, string> = {}): string {
    return words.value[name].replace(/\{(\w+)\}/g, (whole, key) => values[key] ?? whole);
}
