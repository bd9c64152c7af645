// Numbers, times and durations as people of the page's language write them.
import { language, t } from "./texts.ts";

// Making a formatter takes far longer than using it, and tables use them for every cell.
const formatters = new Map<string, unknown>();
function formatter<T>(name: string, make: (locale: string) => T): T {
    const { locale } = language.value;
    const key = `${locale} ${name}`;
    if (!formatters.has(key)) formatters.set(key, make(locale));
    return formatters.get(key) as T;
}

export function inUnit(count: number, unit: string, maximumFractionDigits = 0): string {
    const isWordy = language.value.rightToLeft && unit.includes("byte"); // the short form of "kB/s" is two words in Arabic and Persian
    const options = { style: "unit", unit, unitDisplay: isWordy ? "narrow" : "short", maximumFractionDigits } as const;
    return formatter(`${unit} ${maximumFractionDigits}`, (locale) => new Intl.NumberFormat(locale, options)).format(count);
}

const units = [["day", 86_400], ["hour", 3_600], ["minute", 60], ["second", 1]] as const;
const largestUnit = (seconds: number) => units.find(([, length]) => seconds >= length) ?? units[3];

// In its largest unit: "2 days", "3 min"
export function duration(milliseconds: number): string {
    const seconds = Math.max(0, milliseconds / 1000);
    const [unit, length] = largestUnit(seconds);
    return inUnit(Math.floor(seconds / length), unit);
}

// "5 minutes ago", "in 2 hours"; within a minute, "now"
export function relativeTime(time: number, now: number): string {
    const seconds = (time - now) / 1000;
    const [unit, length] = largestUnit(Math.abs(seconds));
    const format = formatter("relative", (locale) => new Intl.RelativeTimeFormat(locale, { numeric: "auto" }));
    return format.format(unit === "second" ? 0 : Math.round(seconds / length), unit);
}

// The core gives the year 1 for what it has never loaded.
export function lastUpdate(time: string | number | null | undefined, now: number): string {
    const at = new Date(time ?? 0).getTime();
    return at > 0 ? t("updated", { when: relativeTime(at, now) }) : t("never_updated");
}

const sizes = ["kilobyte", "megabyte", "gigabyte", "terabyte"];

// In steps of 1,024, as providers count their allowances: "1.2 MB"
export function size(bytes: number, per = ""): string {
    let count = bytes / 1024;
    let step = 0;
    for (; count >= 999.5 && step < sizes.length - 1; step++) count /= 1024;
    return inUnit(count, sizes[step] + per, count < 100 ? 1 : 0);
}

export const perSecond = (bytes: number) => size(bytes, "-per-second");
export const delayText = (delay: number) => delay === 0 ? t("no_answer") : inUnit(delay, "millisecond");

function dateFormat(name: string, options: Intl.DateTimeFormatOptions) {
    return (time: number | string) => {
        const date = new Date(time);
        return Number.isNaN(date.getTime()) ? "" : formatter(name, (locale) => new Intl.DateTimeFormat(locale, options)).format(date);
    };
}
export const timeOfDay = dateFormat("time", { timeStyle: "medium", hourCycle: "h23" });
export const dateOf = dateFormat("date", { dateStyle: "medium" });
export const dateAndTime = dateFormat("date and time", { dateStyle: "medium", timeStyle: "medium" });
