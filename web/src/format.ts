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

export function timeOfDay(time: Date): string {
    return new Intl.DateTimeFormat(language.value, { timeStyle: "medium" }).format(time);
}
