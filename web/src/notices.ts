// Short messages about what the user has just tried to do.
import { signal } from "@preact/signals";

export interface Notice {
    number: number;
    text: string;
    reason: string;
}
export const notices = signal<readonly Notice[]>([]);
let number = 0;

// What didn't work, in the user's words, and why, in the program's. A repeated one stands once.
export function tellFailure(text: string, failure: Error) {
    const notice = { number: ++number, text, reason: failure.message };
    const others = notices.peek().filter((other) => other.text !== text);
    notices.value = [...others, notice].slice(-3);
}

export function dismiss(notice: Notice) {
    notices.value = notices.peek().filter((other) => other !== notice);
}
