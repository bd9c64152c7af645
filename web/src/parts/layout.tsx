// What pages are laid out with: the page itself, cards, facts, and what stands in place of missing content.
import { useSignal } from "@preact/signals";
import type { ComponentChildren, RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";
import { explain } from "../failure.ts";
import { lastUpdate } from "../format.ts";
import type { Live } from "../live.ts";
import { type routes, type Route } from "../route.ts";
import { coreIsStopped, coreRuns } from "../run_state.ts";
import { t } from "../texts.ts";
import { now } from "../visibility.ts";
import "./layout.css";

interface Frame {
    buttons?: ComponentChildren;
    children: ComponentChildren;
}

// The page's own styles nest under the class `${name}-page`.
export function Page({ name, buttons, children }: Frame & { name: typeof routes[Route] }) {
    return (
        <div class={`page ${name}-page`}>
            <header><h1>{t(name)}</h1><div class="buttons">{buttons}</div></header>
            {children}
        </div>
    );
}

export function Card({ title, wide, buttons, children }: Frame & { title: string; wide?: boolean }) {
    return (
        <section class="card" data-wide={wide} aria-label={title}>
            <header><h2>{title}</h2>{buttons}</header>
            {children}
        </section>
    );
}

// Those without a value are left out.
export function Facts({ facts }: { facts: [name: string, value: ComponentChildren][] }) {
    return (
        <dl class="facts">
            {facts.map(([name, value]) => value ? <div key={name}><dt>{name}</dt><dd><bdi>{value}</bdi></dd></div> : null)}
        </dl>
    );
}

// Without a fraction, how far it has come is unknown.
export function Progress({ fraction, label, warning }: { fraction?: number; label: string; warning?: boolean }) {
    const percent = fraction === undefined ? undefined : Math.round(Math.max(0, Math.min(1, fraction)) * 100);
    return (
        <div class="progress" role="progressbar" aria-label={label} aria-valuenow={percent} aria-busy={percent === undefined} data-warning={warning || undefined}>
            <div style={{ width: `${percent ?? 100}%` }} />
        </div>
    );
}

export function Empty({ text, hint, children }: { text: string; hint?: string; children?: ComponentChildren }) {
    return <div class="empty"><p>{text}</p>{hint && <p class="hint">{hint}</p>}{children}</div>;
}

export const Loading = () => <div class="empty" role="status"><p class="hint">{t("loading")}</p></div>;

const longestSilence = 10_000;
const minute = 60_000;

// How old an answer is that can't be renewed.
export function Age({ of: { answer, failure, asOf = 0 } }: { of: Live<unknown> }) {
    const age = now.value - asOf;
    if (answer === undefined || !failure || age < longestSilence) return null;
    return <p class="hint" role="status">{t("load_failed")} {age >= minute && lastUpdate(asOf, now.value)}</p>;
}

// The answer once it is there; until then, that it is loading or why it has failed.
export function Loaded<T>({ from, children }: { from: Live<T>; children(answer: T): ComponentChildren }) {
    const { answer, failure } = from;
    if (answer !== undefined) return <><Age of={from} />{children(answer)}</>;
    if (!failure) return <Loading />;
    const { reason, advice = "" } = explain(failure);
    return <Empty text={t("load_failed")} hint={`${reason} ${advice}`} />;
}

// For what only a running core can tell. Its last answers would be stale.
export function WithCore({ children }: { children: ComponentChildren }) {
    if (coreRuns.value) return <>{children}</>;
    return coreIsStopped.value ? <Empty text={t("no_core")} hint={t("no_core_hint")} /> : <Loading />;
}

// The inner size of an element, 0 before the first layout.
export function useSize(element: RefObject<HTMLElement | null>): { width: number; height: number } {
    const size = useSignal({ width: 0, height: 0 });
    useLayoutEffect(() => {
        const measure = () => {
            const { clientWidth: width, clientHeight: height } = element.current!;
            if (width !== size.peek().width || height !== size.peek().height) size.value = { width, height };
        };
        const watch = new ResizeObserver(measure);
        watch.observe(element.current!);
        measure();
        return () => watch.disconnect();
    }, []);
    return size.value;
}
