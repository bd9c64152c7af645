// The core's log: what the program has kept of it, then its feed.
import { computed, effect, signal, untracked } from "@preact/signals";
import { call } from "../../bridge.ts";
import { follow, mayBeSilent } from "../../feed.ts";
import { matcher } from "../../matcher.ts";
import type { Channel, CoreLogLine } from "../../program.ts";
import { coreRuns, whileCoreIsShown, whyStopped } from "../../run_state.ts";

export const levels = ["debug", "info", "warning", "error"] as const;
export type Level = typeof levels[number];

export interface Line {
    number: number;
    time: number;
    level: string;
    text: string;
}

const most = 5000;
const lines = signal<readonly Line[]>([]);
let waiting: Line[] = [];
let count = 0;
let newest = 0; // the time of the last line, also if that was cleared

export const level = signal<Level>("info");
export const filter = signal("");
export const paused = signal(false);

export const hasLines = computed(() => lines.value.length > 0);
export const shownLines = computed(() => {
    const matches = matcher(filter.value);
    const hidden: string[] = levels.slice(0, levels.indexOf(level.value));
    return lines.value.filter((line) => !hidden.includes(line.level) && matches(line.text));
});

function showWaiting() {
    if (paused.peek() || waiting.length === 0) return;
    lines.value = lines.peek().concat(waiting).slice(-most);
    waiting = [];
}

// A flood is drawn four times a second, since each time costs much more than a hundred lines.
function add(line: Omit<Line, "number">) {
    newest = line.time;
    if (waiting.push({ ...line, number: count++ }) === 1) setTimeout(showWaiting, 250);
    if (waiting.length > 2 * most) waiting = waiting.slice(-most);
}

export function clear() {
    lines.value = [];
    waiting = [];
}

const unescaped = (quoted: string) => quoted.replace(/\\(["\\n])/g, (_, character: string) => character === "n" ? "\n" : character);
const printedLine = /time="([^"]+)" level=(\w+) msg=(?:"(.*)"|(.*))\s*$/;

// Printed lines that the feed brings too, just before or after them.
let alsoInFeed: string[] = [];

// Adds the printed lines that are newer than what is there. A line without a time has that of the line before it.
export function takePrinted(printed: readonly string[], feedOpenedAt = Infinity) {
    const known = newest;
    let time = known === 0 ? Date.now() : 0;
    for (const whole of printed) {
        const [, stamp = "", level = "info", quoted, bare] = printedLine.exec(whole) ?? [];
        time = Date.parse(stamp) || time;
        if (time <= known) continue;
        const text = quoted === undefined ? bare ?? whole : unescaped(quoted);
        add({ time, level, text });
        if (time >= feedOpenedAt) alsoInFeed.push(text);
    }
    setTimeout(() => void (alsoInFeed = []), 1000);
    showWaiting();
}

export function takeFromFeed({ type, payload }: CoreLogLine) {
    const at = alsoInFeed.indexOf(payload);
    if (at >= 0) alsoInFeed.splice(at, 1);
    else add({ time: Date.now(), level: type, text: payload });
}

function followFeed(least: Level): () => void {
    let meanwhile: CoreLogLine[] | undefined; // while the printed lines are fetched
    async function open(onMessage: Channel<CoreLogLine | string>) {
        const openedAt = Date.now();
        const lines = meanwhile = [];
        const feed = await call("plugin:mihomo|ws_logs", { level: least === "debug" ? "DEBUG" : "INFO", onMessage });
        takePrinted(await call("get_brask_logs").catch(() => []), openedAt);
        meanwhile = undefined;
        lines.forEach(takeFromFeed);
        return feed;
    }
    return follow<CoreLogLine>(open, (line) => meanwhile ? void meanwhile.push(line) : takeFromFeed(line), mayBeSilent);
}

// For as long as the page is shown. The feed has the lines of all levels but "debug" unless those are wanted.
export function followLogs(): () => void {
    const least = computed(() => level.value === "debug" ? "debug" : "info");
    paused.value = false;
    const stopResuming = paused.subscribe(showWaiting);
    const leave = effect(() => {
        const wanted = least.value;
        return untracked(() => whileCoreIsShown(() => followFeed(wanted)));
    });
    const forgetEnd = whyStopped.subscribe(({ answer }) => answer && !coreRuns.peek() && takePrinted(answer.message.split("\n")));
    return () => {
        stopResuming();
        leave();
        forgetEnd();
    };
}
