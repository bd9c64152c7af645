// Short messages about what has happened once. Successes fade; the others stay until they are dismissed.
import { signal } from "@preact/signals";
import { explain, type Explanation, faultOf, type Remedy } from "./failure.ts";
import { titleAtFault } from "./profile_list.ts";
import { go } from "./route.ts";
import { announce } from "./speech.ts";
import { quotes, t } from "./texts.ts";

export interface Notice extends Partial<Explanation> {
    tone: "success" | "warning" | "failure";
    text: string;
    about?(): string | undefined; // the name of what it is about
}

const most = 10;
const fadesAfter = 4000;
export const notices = signal<readonly Notice[]>([]);

export const identityOf = ({ text, about }: Notice) => `${about?.() ?? ""}\n${text}`;

// A repeated notice stands once.
export function tell(notice: Notice): Notice {
    const identity = identityOf(notice);
    notices.value = [...notices.peek().filter((other) => identityOf(other) !== identity), notice].slice(-most);
    announce(notice);
    if (notice.tone === "success") setTimeout(() => dismiss(notice), fadesAfter);
    return notice;
}

export const tellSuccess = (text: string, about?: string) => tell({ tone: "success", text, about: () => about });

// What didn't work, in the user's words, and why, in the program's. A profile that is to blame is named too.
export function tellFailure(text: string, failure: unknown, remedy?: Remedy): Notice {
    const name = titleAtFault(faultOf(failure));
    const blame = name && !quotes(text, name) ? { about: () => name, remedy: { label: t("profiles"), run: () => go("/profile") } } : {};
    return tell({ tone: "failure", text, ...blame, ...remedy && { remedy }, ...explain(failure) });
}

// Takes those with this text away, since their cause has ended.
export function withdraw(...texts: string[]) {
    notices.value = notices.peek().filter(({ text }) => !texts.includes(text));
}

export function dismiss(notice: Notice) {
    notices.value = notices.peek().filter((other) => other !== notice);
}

// The latest one, unless Escape has closed something else.
export function dismissWithEscape(key: KeyboardEvent) {
    const latest = notices.peek().at(-1);
    if (latest && key.key === "Escape" && !key.defaultPrevented) dismiss(latest);
}
