// The languages of the page, by the program's codes. Each is one file in texts/, loaded when it is chosen.
import { en, type Words } from "./texts/en.ts";

interface Definition {
    name: string; // in the language itself
    tag: string; // for `lang` and `Intl`
    rightToLeft?: true;
    load(): Promise<Words>;
}

const definitions = {
    ar: { name: "العربية", tag: "ar", rightToLeft: true, load: async () => (await import("./texts/ar.ts")).ar },
    de: { name: "Deutsch", tag: "de", load: async () => (await import("./texts/de.ts")).de },
    en: { name: "English", tag: "en", load: async () => en },
    es: { name: "Español", tag: "es", load: async () => (await import("./texts/es.ts")).es },
    fa: { name: "فارسی", tag: "fa", rightToLeft: true, load: async () => (await import("./texts/fa.ts")).fa },
    id: { name: "Bahasa Indonesia", tag: "id", load: async () => (await import("./texts/id.ts")).id },
    jp: { name: "日本語", tag: "ja", load: async () => (await import("./texts/jp.ts")).jp },
    ko: { name: "한국어", tag: "ko", load: async () => (await import("./texts/ko.ts")).ko },
    pt: { name: "Português", tag: "pt", load: async () => (await import("./texts/pt.ts")).pt },
    ru: { name: "Русский", tag: "ru", load: async () => (await import("./texts/ru.ts")).ru },
    tr: { name: "Türkçe", tag: "tr", load: async () => (await import("./texts/tr.ts")).tr },
    tt: { name: "Татарча", tag: "tt", load: async () => (await import("./texts/tt.ts")).tt },
    vi: { name: "Tiếng Việt", tag: "vi", load: async () => (await import("./texts/vi.ts")).vi },
    zh: { name: "简体中文", tag: "zh", load: async () => (await import("./texts/zh.ts")).zh },
    zhtw: { name: "繁體中文", tag: "zh-Hant", load: async () => (await import("./texts/zhtw.ts")).zhtw },
} satisfies Record<string, Definition>;

export type Language = keyof typeof definitions;
export const languages: Record<Language, Definition> = definitions;

const aliases = new Map<string, Language>([
    ["ja", "jp"], ["zh-tw", "zhtw"], ["zh-hk", "zhtw"], ["zh-mo", "zhtw"], ["zh-cht", "zhtw"], ["zh-hant", "zhtw"],
]);

// As the program resolves it, so that page and tray agree: "zh_Hant_TW" is "zhtw", an unknown code "zh".
export function resolveLanguage(code: string): Language {
    for (const parts = code.toLowerCase().split(/[-_]/); parts.length > 0; parts.pop()) {
        const start = parts.join("-");
        const found = aliases.get(start) ?? (Object.hasOwn(languages, start) ? start as Language : undefined);
        if (found) return found;
    }
    return "zh";
}
