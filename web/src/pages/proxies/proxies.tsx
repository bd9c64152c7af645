// The core's groups with their nodes, to choose from and to test.
import { useSignal } from "@preact/signals";
import { useEffect, useLayoutEffect, useMemo, useRef } from "preact/hooks";
import { attempt } from "../../action.ts";
import { Button } from "../../parts/button.tsx";
import { CutName } from "../../parts/cut_name.tsx";
import { DialogButton } from "../../parts/dialog.tsx";
import { whenPageMayMove } from "../../parts/docked.tsx";
import { bind, SearchField } from "../../parts/form.tsx";
import { Icon } from "../../parts/icon.tsx";
import { Empty, Loaded, Page, useSize, WithCore } from "../../parts/layout.tsx";
import { OutsideIcon } from "../../parts/outside_icon.tsx";
import { type ListControl, VirtualList } from "../../parts/virtual_list.tsx";
import { followLink } from "../../route.ts";
import { coreRuns } from "../../run_state.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { ChainButton } from "./chain_dialog.tsx";
import { columnsFor } from "./columns.ts";
import { ModeChoice, NodeDelay } from "./controls.tsx";
import { isGroupTested, isListUntested, testGroup } from "./delays.ts";
import { LetterIndex } from "./letter_index.tsx";
import { ProvidersDialog } from "./providers_dialog.tsx";
import { columns, fastestFirst, isOpen, pickedGroup, type Row, rows, search, toggle } from "./rows.ts";
import { canChoose, choose, currentOf, fixedOf, type Group, type Member, mode, nameDifferences, proxyView, recordOf, shownNode } from "./state.ts";
import "./proxies.css";

export function Proxies() {
    return (
        <Page name="proxies" buttons={coreRuns.value && <PageButtons />}>
            <Tools />
            <WithCore><Loaded from={proxyView.value}>{() => <Groups />}</Loaded></WithCore>
        </Page>
    );
}

function PageButtons() {
    return (
        <>
            {proxyView.value.answer?.providers.length ? <DialogButton icon="providers" dialog={<ProvidersDialog />}>{t("providers")}</DialogButton> : null}
            <ChainButton />
        </>
    );
}

function Tools() {
    return (
        <div class="tools">
            <ModeChoice />
            <SearchField label={t("search_nodes")} {...bind(search)} />
            <Button icon="sort" title={t("fastest_first")} pressed={fastestFirst.value} onClick={() => void (fastestFirst.value = !fastestFirst.value)} />
        </div>
    );
}

function renewList() {
    isListUntested.value = false;
    void proxyView.reload();
}

const automaticColumns = 6;
const besideNodes = 40; // the letters and the scrollbar

function Groups() {
    const place = useRef<HTMLDivElement>(null);
    const list = useRef<ListControl>(null);
    const { width } = useSize(place);
    const wanted = settings.value.proxy_layout_column;
    const font = width > 0 ? getComputedStyle(place.current!).fontFamily : "";
    const fitting = useMemo(() => columnsFor([...nameDifferences.value.keys()], width - besideNodes, font), [nameDifferences.value, width, font]);
    // Then its order is outdated too, but no node may move away from below the pointer.
    useEffect(() => isListUntested.value ? whenPageMayMove(renewList, () => place.current!.matches(":hover")) : undefined, [isListUntested.value]);
    const across = wanted < automaticColumns ? wanted : fitting;
    useLayoutEffect(() => {
        if (width > 0) columns.value = across; // else the rows would be made twice
    }, [across, width > 0]);
    const picked = width > 0 && columns.value === across ? pickedGroup.value : undefined;
    useLayoutEffect(() => {
        const index = picked === undefined ? -1 : rows.peek().findIndex(({ group }) => group.name === picked);
        if (index < 0) return;
        list.current!.scrollToRow(index);
        pickedGroup.value = undefined;
    }, [picked, rows.value]);
    return (
        <div class="groups" ref={place}>
            {rows.value.length === 0 ? <NoGroups /> : (
                <VirtualList items={rows.value} rowHeight={60} keyOf={(row) => row.key} headingOf={(row) => row.heading ?? row}
                    label={t("proxies")} resetOn={search.value} control={list}>
                    {(row) => row.members ? <Members row={row} /> : <Heading group={row.group} />}
                </VirtualList>
            )}
            {mode.value === "rule" && <LetterIndex onJump={(index) => list.current?.scrollToRow(index)} />}
        </div>
    );
}

function NoGroups() {
    if (search.value) return <Empty text={t("no_match")} />;
    return <Empty text={t("no_groups")} hint={t("no_groups_hint")}><a href="/profile" onClick={followLink}>{t("to_profiles")}</a></Empty>;
}

const leastDrag = 60;

// A heading that is dragged sideways takes its tools to that side: its own at once, all others on release.
function useToolsDrag(onPlainClick: () => void) {
    const pressedAt = useRef<number | undefined>(undefined);
    const draggedTo = useSignal<"left" | "right" | undefined>(undefined);
    const wasDragged = useRef(false);
    function onPointerDown({ button, clientX, currentTarget, pointerId }: PointerEvent) {
        if (button !== 0) return;
        (currentTarget as Element).setPointerCapture(pointerId); // the release may come outside the heading
        pressedAt.current = clientX;
        wasDragged.current = false;
    }
    function onPointerMove({ clientX }: PointerEvent) {
        const distance = clientX - (pressedAt.current ?? clientX);
        draggedTo.value = Math.abs(distance) < leastDrag ? undefined : distance < 0 ? "left" : "right";
        if (draggedTo.value) wasDragged.current = true;
    }
    function onPointerCancel() {
        pressedAt.current = draggedTo.value = undefined;
    }
    function onPointerUp() {
        const side = draggedTo.value;
        const failure = t("setting_failed", { name: t("proxy_group_tools_position") });
        if (side) void attempt(failure, () => changeSettings({ proxy_group_tools_position: side }));
        onPointerCancel();
    }
    function onClick({ detail }: MouseEvent) {
        if (detail === 0 || !wasDragged.current) onPlainClick(); // 0 for a key
    }
    return {
        side: draggedTo.value ?? settings.value.proxy_group_tools_position,
        handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel, onClick },
    };
}

function Heading({ group }: { group: Group }) {
    const { side, handlers } = useToolsDrag(() => toggle(group));
    // A group that spreads its connections uses no node in particular.
    const current = currentOf(group) ?? (canChoose(group) && t("no_node"));
    return (
        <div class="group" role="gridcell" data-tools={side}>
            <button class="fold" tabIndex={-1} aria-expanded={isOpen(group)} {...handlers}>
                <Icon name="open" />
                {settings.value.enable_group_icon && group.icon && <OutsideIcon source={group.icon} />}
                <span class="pick">
                    <span class="name"><bdi>{group.name}</bdi></span>
                    <span class="about">{group.type}{current && <> · <bdi>{shownNode(current)}</bdi></>}</span>
                </span>
                <span class="badge">{group.members.length}</span>
            </button>
            <Button icon="test" tabIndex={-1} title={t("test_group", { group: group.name })} busy={isGroupTested(group)} onClick={() => testGroup(group)} />
        </div>
    );
}

function Members({ row: { group, members } }: { row: Row }) {
    return (
        <div class="members" style={{ "--columns": String(columns.value) }}>
            {members!.map((member, at) => <Node key={at} group={group} member={member} />)}
        </div>
    );
}

function Node({ group, member }: { group: Group; member: Member }) {
    const isCurrent = currentOf(group) === member.name;
    const isKept = fixedOf(group) === member.name;
    return (
        <div class="node" role="gridcell" data-current={isCurrent || undefined}>
            <button class="pick" tabIndex={-1} disabled={!canChoose(group)} aria-pressed={isCurrent} title={isKept ? t("release_node") : member.name}
                onClick={() => choose(group, member.name)}>
                <CutName name={member.name} differsAt={nameDifferences.value.get(member.name)} />
                <span class="about">{isKept && <Icon name="kept" />}{recordOf(member)?.type}</span>
            </button>
            <NodeDelay group={group} member={member} tabIndex={-1} />
        </div>
    );
}
