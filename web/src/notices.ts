// Short messages about what has happened once. Successes fade; the others stay until they are dismissed.
import { signal } from "@preact/signals";
import { explain, type Explanation } from "./failure.ts";

export interface Remedy {
    label: string;
    run(): unknown;
}

export interface Notice extends Partial<Explanation> {
    tone: "success" | "warning" | "failure";
    text: string;
    remedy?: Remedy;
}

const most = 4;
const fadesAfter = 4000;
export const notices = signal<readonly Notice[]>([]);

// A repeated notice stands once.
export function tell(notice: Notice) {
    notices.value = [...notices.peek().filter((other) => other.text !== notice.text), notice].slice(-most);
    if (notice.tone === "success") setTimeout(() => dismiss(notice), fadesAfter);
}

export const tellSuccess = (text: string) => tell({ tone: "success", text });

// What didn't work, in the user's words, and why, in the program's.
export const tellFailure = (text: string, failure: unknown) => tell({ tone: "failure", text, ...explain(failure) });

export function dismiss(notice: Notice) {
    notices.value = notices.peek().filter((other) => other !== notice);
}

// The latest one, unless Escape has closed something else.
export function dismissWithEscape(key: KeyboardEvent) {
    const latest = notices.peek().at(-1);
    if (latest && key.key === "Escape" && !key.defaultPrevented) dismiss(latest);
}
