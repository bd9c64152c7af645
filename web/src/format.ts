// Numbers, times and durations as people of the page's language write them.
import { language } from "./texts.ts";

const units = [["day", 86_400], ["hour", 3_600], ["minute", 60], ["second", 1]] as const;

// The two largest units: "2 days 4 hr", "3 min 5 sec"
export function duration(milliseconds: number): string {
    let rest = Math.max(0, Math.floor(milliseconds / 1000));
    const first = Math.max(0, units.findIndex(([, seconds]) => rest >= seconds));
    const start = rest === 0 ? units.length - 1 : first;
    return units.slice(start, start + 2).map(([unit, seconds]) => {
        const count = Math.floor(rest / seconds);
        rest -= count * seconds;
        return new Intl.NumberFormat(language.value, { style: "unit", unit, unitDisplay: "short" }).format(count);
    }).join(" ");
}

// "1.2 MB/s"
export function perSecond(bytes: number): string {
    const sizes = ["kilobyte", "megabyte", "gigabyte"];
    const size = Math.min(sizes.length - 1, Math.floor(Math.log10(Math.max(1000, bytes)) / 3) - 1);
    const style = { style: "unit", unit: `${sizes[size]}-per-second`, unitDisplay: "short" } as const;
    return new Intl.NumberFormat(language.value, { ...style, maximumSignificantDigits: 3 }).format(bytes / 1000 ** (size + 1));
}

export function milliseconds(count: number): string {
    return new Intl.NumberFormat(language.value, { style: "unit", unit: "millisecond", unitDisplay: "short" }).format(count);
}

export function timeOfDay(time: Date): string {
    return new Intl.DateTimeFormat(language.value, { timeStyle: "medium" }).format(time);
}

export function dateOf(time: Date): string {
    return new Intl.DateTimeFormat(language.value, { dateStyle: "medium" }).format(time);
}
