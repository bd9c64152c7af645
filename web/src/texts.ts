// The page's words in the user's language: t("overview"), t("delete_question", { name })
import { computed, signal } from "@preact/signals";
import { type Language, languages } from "./languages.ts";
import { en, type Words } from "./texts/en.ts";

export type TextName = keyof Words;
export const isTextName = (name: string): name is TextName => Object.hasOwn(en, name);

const current = signal<{ code: Language; words: Words }>({ code: "en", words: en });
export const language = computed(() => {
    const { code } = current.value;
    const { tag, rightToLeft } = languages[code];
    // Digits of one kind: those of addresses, versions and number fields.
    return { code, tag, rightToLeft, locale: `${tag}-u-nu-latn` };
});

let latest: Language;
export async function loadLanguage(code: Language) {
    latest = code;
    const words = await languages[code].load();
    if (latest === code) current.value = { code, words };
}

export function t(name: TextName, values: Record<string, string | number> = {}): string {
    const { locale, rightToLeft } = language.value;
    return current.value.words[name].replace(/\{(\w+)\}/g, (whole, key: string) => {
        const value = values[key] ?? whole;
        const text = typeof value === "number" ? value.toLocaleString(locale) : value;
        return rightToLeft ? `\u2068${text}\u2069` : text; // isolated, or a Latin name would reorder the sentence
    });
}
