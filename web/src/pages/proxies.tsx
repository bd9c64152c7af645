// The core's groups with their nodes, to choose from and to test.
import { useLayoutEffect, useRef } from "preact/hooks";
import { milliseconds } from "../format.ts";
import { Icon } from "../parts/icon.tsx";
import { NoCore } from "../parts/no_core.tsx";
import { VirtualList } from "../parts/virtual_list.tsx";
import type { ProxyGroupView as ProxyGroup } from "../program.ts";
import {
    canChoose, changeMode, choose, columns, currentOf, delayOf, fastestFirst, isOpen, isTested, type Member,
    mode, modes, type Row, rows, search, testGroup, testNode, toggle, typeOf, view,
} from "../proxies.ts";
import { follow } from "../route.ts";
import { t } from "../texts.ts";
import { coreIsGone } from "../traffic.ts";
import "./proxies.css";

export function Proxies() {
    const { answer, failure } = view.value;
    // Of a core that has gone, the last answer is still there.
    if (coreIsGone.value || (!answer && failure)) return <NoCore hint={t("no_core_groups")} reason={failure?.message} />;
    if (!answer) return null;
    return (
        <>
            <div class="tools">
                <Mode />
                <label class="search">
                    <Icon name="search" />
                    <input type="search" placeholder={t("search_nodes")} value={search} onInput={(event) => void (search.value = event.currentTarget.value)} />
                </label>
                <button class="plain" title={t("fastest_first")} aria-pressed={fastestFirst.value} onClick={() => void (fastestFirst.value = !fastestFirst.value)}>
                    <Icon name="sort" />
                </button>
            </div>
            <Groups />
        </>
    );
}

function Mode() {
    const current = mode.value.answer;
    return (
        <div class="choice" role="group" aria-label={t("mode")}>
            {modes.map((one) => (
                <button key={one} aria-pressed={one === current} title={t(`mode_${one}_hint`)} onClick={() => changeMode(one)}>
                    {t(`mode_${one}`)}
                </button>
            ))}
        </div>
    );
}

const narrowest = 190;

function Groups() {
    const place = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const watch = new ResizeObserver(() => void (columns.value = Math.max(1, Math.floor(place.current!.clientWidth / narrowest))));
        watch.observe(place.current!);
        return () => watch.disconnect();
    }, []);
    // What is found begins at the top.
    useLayoutEffect(() => place.current!.querySelector(".virtual-list")?.scrollTo(0, 0), [search.value]);
    return (
        <div class="groups" ref={place}>
            {rows.value.length === 0
                ? search.value ? <div class="nothing"><p>{t("no_match")}</p></div> : <NoGroups />
                : (
                    <VirtualList items={rows.value} rowHeight={60} keyOf={(row) => row.key} headingOf={(row) => row.heading ?? row} label={t("proxies")}>
                        {(row) => row.members ? <Members row={row} /> : <Heading group={row.group} />}
                    </VirtualList>
                )}
        </div>
    );
}

function NoGroups() {
    return (
        <div class="nothing">
            <p>{t("no_groups")}</p>
            <p>{t("no_groups_hint")}</p>
            <p><a href="/profile" onClick={follow}>{t("to_profiles")}</a></p>
        </div>
    );
}

function Heading({ group }: { group: ProxyGroup }) {
    // A group that spreads its connections uses no node in particular.
    const current = currentOf(group) ?? (canChoose(group) && t("no_node"));
    return (
        <div class="group">
            <button class="fold" aria-expanded={isOpen(group)} onClick={() => toggle(group)}>
                <Icon name="open" />
                <span class="name">{group.name}</span>
                <span class="about">{[group.type, current].filter(Boolean).join(" · ")}</span>
            </button>
            <button class="plain" title={t("test_group", { group: group.name })} disabled={isTested(group)} onClick={() => testGroup(group)}>
                <Icon name="test" />
            </button>
        </div>
    );
}

function Members({ row: { group, members } }: { row: Row }) {
    return (
        <div class="members" style={`--columns: ${columns.value}`}>
            {members!.map((member, at) => <Node key={at} group={group} member={member} />)}
        </div>
    );
}

function Node({ group, member }: { group: ProxyGroup; member: Member }) {
    const isCurrent = currentOf(group) === member.name;
    const isKept = group.fixed === member.name && group.type !== "Selector";
    return (
        <div class="node" data-current={isCurrent || undefined}>
            <button class="pick" disabled={!canChoose(group)} aria-pressed={isCurrent} title={isKept ? t("release_node") : member.name} onClick={() => choose(group, member.name)}>
                <span class="name">{member.name}</span>
                <span class="about">{isKept && <Icon name="kept" />}{typeOf(member)}</span>
            </button>
            <Delay group={group} member={member} />
        </div>
    );
}

function Delay({ group, member }: { group: ProxyGroup; member: Member }) {
    const delay = delayOf(member);
    const busy = isTested(member) || isTested(group);
    return (
        <button class="delay" data-speed={speedOf(delay)} aria-busy={busy} title={t("test_node", { name: member.name })} onClick={() => testNode(group, member)}>
            {delay === undefined ? <Icon name="test" /> : delay === 0 ? t("no_answer") : milliseconds(delay)}
        </button>
    );
}

function speedOf(delay: number | undefined): string | undefined {
    if (delay === undefined) return undefined;
    if (delay === 0) return "none";
    return delay < 200 ? "good" : delay < 500 ? "fair" : "poor";
}
