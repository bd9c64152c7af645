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

// What runs from the right begins with a mark of its direction, which a Latin word or name at its start would decide
// otherwise: in titles, tooltips and lists. A name inside is isolated, or it would reorder the sentence.
const directed = (text: string) => language.value.rightToLeft ? `\u200f${text}` : text;
const isolated = (name: string) => language.value.rightToLeft ? `\u2068${name}\u2069` : name;

export function t(name: TextName, values: Record<string, string | number> = {}): string {
    return directed(current.value.words[name].replace(/\{(\w+)\}/g, (whole, key: string) => {
        const value = values[key] ?? whole;
        return isolated(typeof value === "number" ? value.toLocaleString(language.value.locale) : value);
    }));
}

// "Work · Merge document"
export const joined = (...parts: string[]) => directed(parts.map(isolated).join(" · "));

// Whether a text of the page is about this name: all languages put names in quotation marks.
export const quotes = (text: string, name: string) => text.split(/[“”„«»「」\u2068\u2069]/).includes(name);
